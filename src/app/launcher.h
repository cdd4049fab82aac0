// The launcher as a whole: its foundation, its rooms (rooms.h), and what runs from its start on.
#pragma once

#include "platform/foundation.h"

#include <filesystem>
#include <memory>
#include <stop_token>

struct Rooms;

/// One launcher at a time uses a data directory.
class DataDirectoryLock {
public:
    /// Throws Error when another launcher has it, and waits for one that quits.
    explicit DataDirectoryLock(const std::filesystem::path& data_dir);
    DataDirectoryLock(const DataDirectoryLock&) = delete;
    ~DataDirectoryLock();

    /// Tells the next launcher that it needs only a little patience.
    void note_quitting() const;

private:
    bool is_quitting() const;

    int descriptor_ = -1;
};

class Launcher {
public:
    /// `program` is what the user's session is to start.
    explicit Launcher(Environment environment, std::filesystem::path program = "torvane-launcher");
    /// Stops all tasks and waits for them before the rooms go.
    ~Launcher();

    const Commands& commands() const { return base_.commands; }
    Events& events() { return base_.events; }
    Tasks& tasks() { return base_.tasks; }
    Clock& clock() { return base_.clock; }
    http::Web& web() { return base_.web; }
    Rooms& rooms() { return *rooms_; }

    /// Follows the games again that earlier launchers have started. To be called before the first command,
    /// and when the page already listens.
    void resume_games();

    /// Friends see again that such a game is played. One that answers a single call leaves that alone.
    void resume_activity();

    /// Goes on with the downloads that were unfinished when the last launcher ended. One that answers a
    /// single call leaves them alone.
    void resume_downloads();

    /// Whether a command has asked the program to end: an installer waits to replace it.
    bool exit_requested() const;

    /// Until everything has ended that commands have begun: downloads, games, and what analytics send.
    void wait_for_work(std::stop_token stop = {});

private:
    void begin();

    struct NoteQuitting {
        const DataDirectoryLock& lock;
        void operator()() const { lock.note_quitting(); }
    };

    const DataDirectoryLock lock_;
    Foundation base_;
    const std::stop_callback<NoteQuitting> note_quitting_;
    const std::unique_ptr<Rooms> rooms_;
};
