import java.io.File;
import java.net.URL;
import java.net.URLClassLoader;

/**
 * What the records of the pretended mod loaders start: it says what it was given, and goes on to the game. Where an
 * installer has changed that, the loader knows its place among the libraries by itself.
 */
public final class PretendedLoader {
    public static void main(String[] arguments) throws Exception {
        System.out.println("loader: " + System.getProperty("loader"));
        System.out.println("class path: " + System.getProperty("java.class.path"));
        ClassLoader classes = PretendedLoader.class.getClassLoader();
        if (System.getProperty("changedGame") != null) {
            File game = new File(System.getProperty("libraryDirectory"), System.getProperty("changedGame"));
            System.out.println("changed game: " + game);
            classes = new URLClassLoader(new URL[] {game.toURI().toURL()}, classes);
        }
        classes.loadClass("PretendedGame").getMethod("main", String[].class).invoke(null, (Object) arguments);
    }
}
