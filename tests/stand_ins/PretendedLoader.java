/** What the records of the pretended mod loaders start: it says what it was given, and goes on to the game. */
public final class PretendedLoader {
    public static void main(String[] arguments) throws Exception {
        System.out.println("loader: " + System.getProperty("loader"));
        System.out.println("class path: " + System.getProperty("java.class.path"));
        Class.forName("PretendedGame").getMethod("main", String[].class).invoke(null, (Object) arguments);
    }
}
