// The event "download-progress", by which the page shows all that precedes a game's start as one bar.
#pragma once

#include "core/events.h"

#include <array>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

struct LauncherDownloadProgress {
    std::string stage;
    std::string file; // or a line for the user
    std::uint64_t downloaded = 0;
    std::uint64_t total = 0;
    std::uint32_t percent = 0; // of the whole way to the game
};
inline constexpr EventOf<LauncherDownloadProgress> download_progress_event{"download-progress"};

template <>
struct json::Describe<LauncherDownloadProgress> {
    using R = LauncherDownloadProgress;
    static constexpr Field fields[] = {
        field<&R::stage>(), field<&R::file>(),    field<&R::downloaded>(),
        field<&R::total>(), field<&R::percent>(),
    };
    static constexpr Info info{"LauncherDownloadProgress", fields};
};

/// `cause` is the queued download on whose behalf it happens; empty for none.
void emit_download_progress(Events& events, const LauncherDownloadProgress& progress,
                            std::string_view cause = {});
/// A step before the game's files are looked at, in words for the user.
void emit_download_init(Events& events, std::string message, std::uint32_t percent,
                        std::string_view cause = {});

/// The steps run at once but are told one after the other: what a step has to tell while one before it is
/// unfinished waits for its turn.
class ProgressInTurn {
public:
    enum class Step { java, version, client, libraries, assets, end };
    using Tell = std::function<void(const LauncherDownloadProgress&)>;

    explicit ProgressInTurn(Tell tell) : tell_(std::move(tell)) {}

    void tell(Step step, LauncherDownloadProgress progress);
    /// The step tells nothing more.
    void finish(Step step);

private:
    struct Waiting {
        std::vector<LauncherDownloadProgress> told;
        bool finished = false;
    };
    Waiting& at(Step step) { return steps_[static_cast<std::size_t>(step)]; }

    const Tell tell_;
    std::mutex mutex_; // guards what follows; held while an event is heard, so that none overtakes another
    Step current_ = Step::java;
    std::array<Waiting, static_cast<std::size_t>(Step::end)> steps_;
};
