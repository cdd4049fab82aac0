import java.io.ByteArrayOutputStream;
import java.io.File;
import java.io.IOException;
import java.io.InputStream;
import java.io.RandomAccessFile;
import java.net.Socket;
import java.nio.ByteBuffer;
import java.nio.channels.FileChannel;
import java.nio.channels.FileLock;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.nio.file.Paths;
import java.nio.file.StandardOpenOption;

/**
 * What tests start in the game's place. It prints what it was given, one thing a line, and then waits for the file
 * "end" in its folder, which holds the exit code. With GAME_EXIT=3 it doesn't wait. The file "leave" ends only this
 * game, which takes it away. The line in a file "x.ask" goes over the bridge, with the capability in the place of
 * CAPABILITY, and what comes back is put into "x.answer". With GAME_WORLD=Insel it plays that world, and with
 * GAME_OLD_WORLD=Insel as versions up to 1.15.2 do. What the file "to-log" holds it writes through the logging
 * library in its class path. With GAME_OPENS=browser it starts a program, whose process id comes into the file
 * "browser", and saves into the file "saved" when it ends.
 */
public final class PretendedGame {
    // Each ends when nothing refers to it.
    private static FileLock played;
    private static RandomAccessFile region;

    public static void main(String[] arguments) throws Exception {
        System.err.println("a warning");
        System.out.println("memory: " + Runtime.getRuntime().maxMemory() / (1 << 20) + " MB");
        System.out.println("profile: " + System.getProperty("torvane.profile"));
        System.out.println("folder: " + Paths.get("").toAbsolutePath());
        System.out.println("arguments: " + String.join("|", arguments));
        if (System.getenv("GAME_WORLD") != null) play(System.getenv("GAME_WORLD"));
        if (System.getenv("GAME_OLD_WORLD") != null) playOld(System.getenv("GAME_OLD_WORLD"));
        if (Files.exists(Paths.get("to-log"))) log(read(Paths.get("to-log")));
        if (System.getenv("GAME_OPENS") != null) open(System.getenv("GAME_OPENS"));
        System.out.println("the game runs");

        String code = System.getenv("GAME_EXIT");
        Path end = Paths.get("end");
        for (int waited = 0; code == null && waited < 60_000; waited += 10) {
            Thread.sleep(10);
            String[] names = new File("").getAbsoluteFile().list();
            if (names == null) break; // the test is over
            for (String name : names) {
                if (name.endsWith(".ask")) ask(name);
            }
            if (Files.exists(end)) code = read(end);
            if (Files.deleteIfExists(Paths.get("leave"))) code = "0";
        }
        System.out.print("the last words");
        System.exit(code == null ? 99 : Integer.parseInt(code.trim()));
    }

    /** The game holds this lock as long as the world is open, and leaves the file behind. */
    private static void play(String world) throws IOException {
        Path file = Paths.get("saves", world, "session.lock");
        played = FileChannel.open(file, StandardOpenOption.CREATE, StandardOpenOption.WRITE).tryLock();
    }

    /** These games lock nothing. They write the time, and keep the regions open that they have loaded. */
    private static void playOld(String world) throws IOException {
        Path folder = Paths.get("saves", world);
        byte[] time = ByteBuffer.allocate(8).putLong(System.currentTimeMillis()).array();
        Files.write(folder.resolve("session.lock"), time);
        region = new RandomAccessFile(folder.resolve("region/r.0.0.mca").toFile(), "rw");
    }

    private static void open(String name) throws Exception {
        Runtime.getRuntime().addShutdownHook(new Thread(PretendedGame::save));
        String script = "echo $$ > " + name + " && cd / && exec sleep 600 > /dev/null 2>&1";
        new ProcessBuilder("sh", "-c", script).start();
        while (!Files.exists(Paths.get(name)) || read(Paths.get(name)).isEmpty()) Thread.sleep(10);
    }

    private static void save() {
        try {
            Thread.sleep(200);
            Files.write(Paths.get("saved"), new byte[0]);
        } catch (IOException | InterruptedException error) {
            error.printStackTrace();
        }
    }

    private static void log(String line) throws Exception {
        Object logger = Class.forName("org.apache.logging.log4j.LogManager").getMethod("getLogger", String.class)
                .invoke(null, "game");
        Class.forName("org.apache.logging.log4j.Logger").getMethod("info", String.class).invoke(logger, line);
    }

    private static String read(Path file) throws IOException {
        return new String(Files.readAllBytes(file), StandardCharsets.UTF_8);
    }

    private static void ask(String name) throws IOException {
        String line = read(Paths.get(name));
        Files.delete(Paths.get(name));
        new Thread(() -> {
            try {
                Path written = Files.write(Paths.get(name + "ed"), speak(line));
                Files.move(written, Paths.get(name.replace(".ask", ".answer")));
            } catch (IOException error) {
                error.printStackTrace();
            }
        }).start();
    }

    private static byte[] speak(String line) {
        String port = System.getenv("TORVANE_CORE_PORT"), capability = System.getenv("TORVANE_CORE_CAPABILITY");
        if (port == null && capability == null) return "no bridge".getBytes(StandardCharsets.UTF_8);
        try (Socket socket = new Socket("127.0.0.1", Integer.parseInt(port))) {
            socket.getOutputStream().write(line.replace("CAPABILITY", capability).getBytes(StandardCharsets.UTF_8));
            ByteArrayOutputStream answer = new ByteArrayOutputStream();
            InputStream input = socket.getInputStream();
            byte[] piece = new byte[8192];
            for (int count; (count = input.read(piece)) > 0;) answer.write(piece, 0, count);
            return answer.toByteArray();
        } catch (IOException | RuntimeException error) {
            return error.toString().getBytes(StandardCharsets.UTF_8);
        }
    }
}
