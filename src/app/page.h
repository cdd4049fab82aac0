// The page protocol: calls come in as JSON objects, one a line, and answers and events go out the same way.
//
//     {"id":7,"command":"get_settings","args":{}}      in
//     {"id":7,"ok":RESULT}  {"id":7,"error":"TEXT"}    out
//     {"event":"game-status","payload":{...}}          out
#pragma once

#include "core/commands.h"
#include "core/events.h"
#include "core/tasks/tasks.h"

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

/// Lines for a page that may read slowly or not at all: they are queued, and one thread writes them.
class LineQueue {
public:
    explicit LineQueue(int descriptor);
    /// Writes what is left, unless the reader has stopped reading.
    ~LineQueue();

    /// A passing line may be dropped when the reader has fallen far behind.
    void add(std::string line, bool passing = false);

private:
    struct Line {
        std::string text;
        bool passing;
    };
    void write_lines();
    /// False when nobody reads any more.
    bool write_all(std::string_view text);

    int descriptor_;
    std::mutex mutex_; // guards the members below
    std::condition_variable changed_;
    std::deque<Line> lines_;
    std::size_t waiting_bytes_ = 0;
    bool closing_ = false;
    std::thread writer_;
};

/// Answers calls until the input ends, then stops the tasks. `begin_work` is called once the page hears what
/// comes of it. When `exit_requested` is true after an immediate command,
/// that call is the last, as if the input ended there.
void serve_page(const Commands& commands, Events& events, Tasks& tasks,
                const std::function<void()>& begin_work, int input, int output,
                const std::function<bool()>& exit_requested = {});

/// Runs one command: its result on `output`, events as lines on `errors`. Throws the command's error. Returns
/// when `wait_for_work` does: the command may have begun something that goes on.
void run_single_call(const Commands& commands, Events& events, std::string_view command,
                     std::string_view arguments, const std::function<void()>& wait_for_work, int output,
                     int errors);
