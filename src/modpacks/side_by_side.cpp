/*
 * Runs the many steps of an installation in parallel while keeping their order where it matters,
 * and spares it repeated waits for a service that doesn't answer. Entries are grouped by target,
 * and the groups, not the entries, are spread over the workers. Progress and the choice of the
 * error to throw go by the position in the list, not by the time at which something ended.
 * SilentServices keeps its memory per service name under a mutex, which it releases while a
 * request runs.
 */
#include "modpacks/side_by_side.h"

#include "content/file_checks.h"
#include "core/http/address.h"
#include "core/tasks/tasks.h"

namespace modpacks {

void place_side_by_side(const std::vector<std::string>& targets, std::size_t limit, std::stop_token stop,
                        const std::function<void(std::size_t index, std::stop_token stop)>& work,
                        const std::function<void(std::size_t index)>& finished) {
    std::vector<std::vector<std::size_t>> groups;
    // The keys are views into targets, which outlives this map.
    std::unordered_map<std::string_view, std::size_t> group_of;
    for (std::size_t index = 0; index < targets.size(); ++index) {
        // emplace changes nothing for a known target, so known->second is its group either way.
        // Targets a, b, a give the groups {0, 2} and {1}.
        const auto [known, is_new] = group_of.emplace(targets[index], groups.size());
        if (is_new) groups.emplace_back();
        groups[known->second].push_back(index);
    }

    std::mutex mutex; // guards the four below; held while `finished` runs
    std::vector<bool> ended(targets.size());
    std::size_t told = 0;
    // One past the last index means that nothing has failed. It is atomic because workers read it
    // before an entry without taking the mutex.
    std::atomic<std::size_t> first_failed = targets.size();
    std::exception_ptr failure;
    for_each_parallel(groups, limit, stop, [&](const std::vector<std::size_t>& group, std::stop_token inner) {
        for (const std::size_t index : group) {
            if (inner.stop_requested()) throw Stopped();
            // Only entries after the failed one are dropped. If 5 has failed and 3 is still to
            // come in another group, 3 runs, since its error would be the earlier one.
            if (index > first_failed) return;
            try {
                work(index, inner);
            } catch (const Error&) {
                const std::lock_guard lock(mutex);
                // Asked again under the mutex, as an earlier entry may have failed while this one
                // was running.
                if (index > first_failed) return;
                first_failed = index;
                failure = std::current_exception();
                return;
            }
            const std::lock_guard lock(mutex);
            // If the entries end in the order 2, 0, 1, the first tells nothing, the second tells 0
            // and the third tells 1 and 2. An entry that failed never counts as ended, so nothing
            // after it is told.
            ended[index] = true;
            while (finished && told < ended.size() && ended[told]) finished(told++);
        }
    });
    if (failure) std::rethrow_exception(failure);
}

bool is_no_answer(const Error& error) {
    // The status alone decides here: 503 is no answer, 404 is one.
    if (const auto* answer = dynamic_cast<const http::ErrorStatus*>(&error)) return answer->status >= 500;
    return dynamic_cast<const http::Failure*>(&error) && !dynamic_cast<const http::WrongFile*>(&error) &&
           !dynamic_cast<const content::WrongContent*>(&error);
}

void SilentServices::ask(const std::string& name, const std::function<void()>& request) {
    std::unique_lock lock(mutex_);
    // The reference stays valid without the lock, because a map doesn't move its elements and none
    // is erased.
    Service& service = services_[name];
    if (!service.silence.empty()) throw http::TimedOut(service.silence);
    const std::size_t answers_before = service.answers;
    lock.unlock();
    try {
        request();
    } catch (const http::TimedOut& error) {
        lock.lock();
        // An answer to another request in the meantime shows that the service is alive. If answers
        // was 4 before and is 5 now, this timeout isn't remembered.
        if (service.answers == answers_before) service.silence = error.what();
        throw;
    }
    lock.lock();
    ++service.answers;
    service.silence.clear();
}

http::ReceivedFile SilentServices::download(const content::PlatformAccess& access, const std::string& url,
                                            const http::Destination& destination, std::stop_token stop,
                                            content::Addresses allowed) {
    std::optional<http::ReceivedFile> file;
    // The origin of the address is the key, so all files from one host share one memory of its
    // silence.
    ask(http::Address::parse(url).origin,
        [&] { file.emplace(access.download_with_retries(url, destination, stop, allowed)); });
    return std::move(*file);
}

} // namespace modpacks
