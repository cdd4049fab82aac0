/*
 * Serves a page over two descriptors: the calling thread reads and orders the calls, tasks run
 * those that aren't immediate, and one writer thread sends the lines that come of them. Events
 * share the queue with the answers and are counted by name, so that an answer made before an event
 * isn't queued behind it. The queue has to outlive the subscription and the tasks, which refer to
 * it. A single call goes without reader and order, and writes its result directly.
 */
#include "app/page.h"

#include "core/call_order.h"
#include "core/files/descriptor.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <climits>

namespace {

constexpr std::size_t longest_call = 64 << 20;       // pictures travel inside calls
constexpr std::size_t most_waiting_bytes = 16 << 20; // beyond this, passing lines are dropped
constexpr int patience_at_end_milliseconds = 2000;

struct Call {
    json::Value id;
    std::string command;
    json::Object args;
};

// The text goes in as it stands, so it must be JSON already: id 7, key ok and text true give
// {"id":7,"ok":true}.
std::string answer(const json::Value& id, std::string_view key, std::string_view json_text) {
    std::string line = "{\"id\":" + json::write_compact_json(id) + ",\"";
    return line.append(key).append("\":").append(json_text).append("}\n");
}

std::string event_line(const Event& event) {
    std::string line = "{\"event\":" + json::write_compact_json(event.name) + ",\"payload\":";
    return line.append(event.payload).append("}\n");
}

// A command that throws still yields a line for its caller. Its result is taken as JSON, while the
// error's text is plain and has to be encoded.
std::string run(const CallOrder::Run& command, const Call& call, std::stop_token stop) {
    try {
        return answer(call.id, "ok", command(call.args, stop));
    } catch (const std::exception& error) {
        return answer(call.id, "error", json::write_compact_json(std::string_view(error.what())));
    }
}

/// Hands out the lines of a stream. A line that is too long comes out as nothing, and is never held whole.
class LineReader {
public:
    explicit LineReader(int descriptor) : descriptor_(descriptor) {}

    /// False at the end of the input.
    bool next(std::optional<std::string>& line) {
        bool too_long = false;
        // Up to here the buffer has no line feed, so a call that arrives in many reads isn't
        // searched from its start each time.
        std::size_t searched = 0;
        for (;;) {
            std::size_t end = buffer_.find('\n', searched);
            if (end != std::string::npos) {
                line = too_long ? std::nullopt : std::optional(buffer_.substr(0, end));
                buffer_.erase(0, end + 1);
                return true;
            }
            // Drops what has come so far but reads on to the line feed, or the rest would pass for
            // a call of its own. The buffer thus holds at most 64 MiB and one read of 64 KiB.
            if (buffer_.size() > longest_call) {
                too_long = true;
                buffer_.clear();
            }
            searched = buffer_.size();
            buffer_.resize(searched + 65536);
            ssize_t count = read(descriptor_, buffer_.data() + searched, 65536);
            buffer_.resize(searched + static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
            if (count < 0 && errno == EINTR) continue;
            if (count <= 0) {
                // The last line may lack its line feed.
                line = too_long ? std::nullopt : std::optional(std::move(buffer_));
                // An unfinished last line is still handed out; the call after it finds nothing
                // more and returns false.
                bool something = too_long || !line->empty();
                buffer_.clear();
                return something;
            }
        }
    }

private:
    int descriptor_;
    std::string buffer_;
};

} // namespace

// A specialization can't stand in the unnamed namespace, which is therefore closed before it and
// opened again after it.
template <>
struct json::Describe<Call> {
    static constexpr Field fields[] = {
        field<&Call::id>(),
        field<&Call::command>(),
        field<&Call::args>().defaulted().null_as_default(),
    };
    static constexpr Info info = Info{"Call", fields}.only_as_object();
};

namespace {

/// The call's id, so that the error finds its caller; null when none can be read.
json::Value caller_of(std::string_view line) {
    // Lives outside the lambda, so an id that was read before the fault is kept.
    json::Value id;
    pass_over_errors([&] {
        json::TextReader reader(line, {.passes_over_faults = true});
        if (reader.next().kind != json::Token::Kind::object) return;
        for (std::string_view key; reader.member(key);) {
            if (key == "id")
                json::read(reader, id);
            else
                reader.skip();
        }
    });
    return id;
}

/// Answers and events on their way to the page.
class PageLines {
public:
    explicit PageLines(int output) : lines_(output) {}

    void add_event(const Event& event) {
        std::string line = event_line(event);
        std::lock_guard lock(mutex_);
        // Counted and queued under one lock: add_answer sees both or neither.
        ++told_[std::string(event.name)];
        lines_.add(std::move(line), event.name == "game-log-line");
    }
    void add_answer(const Command& command, const std::function<std::string()>& make) {
        // If the event was told while the answer was made, the answer may be older than the event
        // and is made again: 3 before and 4 after means another round. So such a command may run
        // several times. It runs without the lock, which add_event needs meanwhile.
        for (;;) {
            const std::uint64_t before = times_told(command.same_as_event);
            std::string line = make();
            std::lock_guard lock(mutex_);
            if (told_[command.same_as_event] != before) continue;
            lines_.add(std::move(line));
            return;
        }
    }
    void refuse(const json::Value& id, std::string_view text) {
        lines_.add(answer(id, "error", json::write_compact_json(text)));
    }

private:
    std::uint64_t times_told(const std::string& event) {
        std::lock_guard lock(mutex_);
        return told_[event];
    }

    LineQueue lines_;
    std::mutex mutex_;                          // guards told_; held until the line is queued
    std::map<std::string, std::uint64_t> told_; // how often each event was
};

} // namespace

// The thread may start here because writer_ is declared last: the members it uses exist already.
LineQueue::LineQueue(int descriptor) : descriptor_(descriptor), writer_([this] { write_lines(); }) {}

LineQueue::~LineQueue() {
    {
        std::lock_guard lock(mutex_);
        closing_ = true;
    }
    changed_.notify_one();
    writer_.join();
}

void LineQueue::add(std::string line, bool passing) {
    {
        std::lock_guard lock(mutex_);
        waiting_bytes_ += line.size();
        lines_.push_back({std::move(line), passing});
        // Drops the oldest passing lines first, and if need be the new one too. Other lines stay,
        // so without passing ones the queue may outgrow the limit.
        for (auto oldest = lines_.begin(); waiting_bytes_ > most_waiting_bytes && oldest != lines_.end();) {
            if (!oldest->passing) {
                ++oldest;
                continue;
            }
            waiting_bytes_ -= oldest->text.size();
            oldest = lines_.erase(oldest);
        }
    }
    changed_.notify_one();
}

void LineQueue::write_lines() {
    std::unique_lock lock(mutex_);
    bool somebody_reads = true;
    for (;;) {
        changed_.wait(lock, [&] { return closing_ || !lines_.empty(); });
        // Empty after the wait means closing_: the thread ends only when nothing is left to write.
        if (lines_.empty()) return;
        std::string text;
        while (!lines_.empty() && text.size() < 65536) {
            waiting_bytes_ -= lines_.front().text.size();
            text += lines_.front().text;
            lines_.pop_front();
        }
        // Nobody who adds a line waits for a slow reader, and write_all can take the mutex itself.
        lock.unlock();
        // Once writing has failed, lines are still taken out but thrown away, so the queue doesn't
        // grow for a reader who is gone.
        somebody_reads = somebody_reads && write_all(text);
        lock.lock();
    }
}

bool LineQueue::write_all(std::string_view text) {
    int waited = 0;
    while (!text.empty()) {
        pollfd ready{descriptor_, POLLOUT, 0};
        if (poll(&ready, 1, 100) == 0) {
            std::lock_guard lock(mutex_);
            // Only waits after closing_ count: 20 of 100 milliseconds make up the 2000. Before
            // that, a reader may pause for as long as it likes.
            if (closing_ && (waited += 100) >= patience_at_end_milliseconds) return false;
            continue;
        }
        // A pipe that is ready takes at least this much without blocking.
        ssize_t count = write(descriptor_, text.data(), std::min<std::size_t>(text.size(), PIPE_BUF));
        if (count < 0 && errno != EINTR && errno != EAGAIN) return false;
        if (count > 0) text.remove_prefix(static_cast<std::size_t>(count));
    }
    return true;
}

void serve_page(const Commands& commands, Events& events, Tasks& tasks,
                const std::function<void()>& begin_work, int input, int output,
                const std::function<bool()>& exit_requested) {
    PageLines lines(output);
    auto subscription = events.listen("", [&](const Event& event) { lines.add_event(event); });
    begin_work();

    CallOrder order;
    LineReader reader(input);
    std::optional<std::string> line;
    while (reader.next(line)) {
        if (!line) {
            lines.refuse(nullptr, "Der Aufruf ist zu lang.");
            continue;
        }
        try {
            Call call = json::read_record_text<Call>(*line);
            const Command& command = commands.find(call.command);
            if (command.immediate) {
                // Runs on the reading thread, so the next call isn't read until this one is
                // answered.
                lines.add_answer(command, [&] { return run(command.run, call, {}); });
                if (exit_requested && exit_requested()) break;
                continue;
            }
            if (command.when_called) command.when_called(call.args);
            // Admitted here and not in the task, because tasks may start in another order than the
            // calls came in.
            CallOrder::Run in_turn = order.admit(command, call.args);
            tasks.start([&lines, &command, in_turn = std::move(in_turn),
                         call = std::move(call)](std::stop_token stop) {
                lines.add_answer(command, [&] { return run(in_turn, call, stop); });
            });
        } catch (const std::exception& error) {
            // The id is read again from the line, since the fault may have kept the call from
            // being made at all.
            lines.refuse(caller_of(*line), error.what());
        }
    }
    // Every call is answered before the page is left.
    tasks.stop();
}

void run_single_call(const Commands& commands, Events& events, std::string_view command,
                     std::string_view arguments, const std::function<void()>& wait_for_work, int output,
                     int errors) {
    json::Value given = json::parse(arguments);
    // Events go to a descriptor of their own, so that the output holds nothing but the result.
    // None is marked as passing here, so none is dropped.
    LineQueue event_lines(errors);
    auto subscription = events.listen("", [&](const Event& event) { event_lines.add(event_line(event)); });
    std::string result = commands.run(command, given);
    write_all(output, result + "\n");
    // The subscription still stands, so events of work that goes on are written too.
    wait_for_work();
}
