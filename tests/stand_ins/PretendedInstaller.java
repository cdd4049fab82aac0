import java.io.InputStream;
import java.nio.file.Files;
import java.nio.file.Path;
import java.nio.file.Paths;
import java.nio.file.StandardCopyOption;
import java.util.Collections;
import java.util.jar.JarEntry;
import java.util.jar.JarFile;

/**
 * What tests run in the place of a mod loader's installer. Like a real one it insists on a folder with launcher
 * profiles; then it puts there what it carries below "files", in its order: first a version's record, then libraries.
 * The game's own jar, below "game", it takes as it is there, and makes it only when it is missing. In the end it
 * complains where Java packs other bytes than its maker's did: here one that runs with -DpacksOtherBytes=true.
 */
public final class PretendedInstaller {
    public static void main(String[] arguments) throws Exception {
        Path folder = Paths.get(arguments[1]);
        if (!arguments[0].equals("--installClient") || !Files.exists(folder.resolve("launcher_profiles.json"))) {
            System.err.println("There are no launcher profiles in " + folder);
            System.exit(1);
        }
        try (JarFile self = new JarFile(System.getProperty("java.class.path"))) {
            for (JarEntry entry : Collections.list(self.entries())) {
                boolean isGame = entry.getName().startsWith("game/");
                if (!isGame && !entry.getName().startsWith("files/")) continue;
                Path target = folder.resolve(entry.getName().substring(entry.getName().indexOf('/') + 1));
                if (!isGame || !Files.exists(target)) {
                    System.out.println("Installing " + target.getFileName());
                    Files.createDirectories(target.getParent());
                    try (InputStream content = self.getInputStream(entry)) {
                        Files.copy(content, target, StandardCopyOption.REPLACE_EXISTING);
                    }
                }
                if (isGame) new JarFile(target.toFile()).close();
            }
        }
        if (Boolean.getBoolean("packsOtherBytes")) {
            System.out.println("Processor failed, invalid outputs:");
            System.exit(1);
        }
    }
}
