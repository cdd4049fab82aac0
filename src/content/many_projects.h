// The records of many projects or versions: 200 in a request, which keeps its address short enough.
#pragma once

#include "core/http/web.h"
#include "core/tasks/tasks.h"

#include <algorithm>

namespace content {

/// ask_for_all(ids, stop) gives those that there are, and ask_for_one(id, stop) is for the ids of an answer
/// that can't be read: one strange project may have spoilt it. Those that can't be had alone either are
/// missing.
template <class Project, class Id, class AskForAll, class AskForOne>
std::vector<Project> fetch_many_projects(const std::vector<Id>& ids, std::stop_token stop,
                                         AskForAll ask_for_all, AskForOne ask_for_one) {
    constexpr std::size_t most_in_a_request = 200;
    /// Half of what the request guard admits for one host, so that the user's search gets through meanwhile.
    constexpr std::size_t requests_at_once = 16;

    std::vector<std::vector<Id>> batches;
    for (std::size_t begin = 0; begin < ids.size(); begin += most_in_a_request) {
        const auto first = ids.begin() + begin;
        batches.emplace_back(first, first + std::min(most_in_a_request, ids.size() - begin));
    }
    std::mutex mutex; // guards projects
    std::vector<Project> projects;
    const auto add = [&](Project project) {
        const std::lock_guard lock(mutex);
        projects.push_back(std::move(project));
    };
    for_each_parallel(
        batches, requests_at_once, stop, [&](const std::vector<Id>& batch, std::stop_token inner) {
            std::vector<Project> found;
            try {
                found = ask_for_all(batch, inner);
            } catch (const http::Failure&) {
                throw;
            } catch (const http::Refused&) {
                throw;
            } catch (const Error&) {
                for_each_parallel(batch, requests_at_once, inner,
                                  [&](const Id& id, std::stop_token innermost) {
                                      pass_over_errors([&] { add(ask_for_one(id, innermost)); });
                                  });
            }
            for (Project& project : found) add(std::move(project));
        });
    return projects;
}

} // namespace content
