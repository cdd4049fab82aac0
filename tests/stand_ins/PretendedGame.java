import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.nio.file.Paths;

/**
 * What tests start in the game's place. It prints what it was given, one thing a line, and then waits for the file
 * "end" in its folder, which holds the exit code. With GAME_EXIT=3 it doesn't wait.
 */
public final class PretendedGame {
    public static void main(String[] arguments) throws Exception {
        System.err.println("a warning");
        System.out.println("memory: " + Runtime.getRuntime().maxMemory() / (1 << 20) + " MB");
        System.out.println("profile: " + System.getProperty("torvane.profile"));
        System.out.println("folder: " + Paths.get("").toAbsolutePath());
        System.out.println("arguments: " + String.join("|", arguments));
        System.out.println("the game runs");

        String code = System.getenv("GAME_EXIT");
        Path end = Paths.get("end");
        for (int waited = 0; code == null && waited < 60_000; waited += 10) {
            Thread.sleep(10);
            if (Files.exists(end)) code = new String(Files.readAllBytes(end), StandardCharsets.UTF_8);
        }
        System.out.print("the last words");
        System.exit(code == null ? 99 : Integer.parseInt(code.trim()));
    }
}
