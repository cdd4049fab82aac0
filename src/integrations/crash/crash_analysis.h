// Why a game has crashed, as far as its logs give it away, and what the user can do about it. Nothing of a
// log is copied into the diagnosis.
#pragma once

#include "core/json/records.h"
#include "integrations/crash/crash_logs.h"

namespace integrations {

enum class CrashCategory {
    outOfMemory,
    wrongJavaVersion,
    nativeCrash,
    mixinConflict,
    loaderError,
    modConflict,
    missingDependency,
    unknown
};

struct CrashSuggestion {
    std::string label;
    std::string detail;
    std::string action; // the page knows what it opens
};

struct CrashAnalysis {
    CrashCategory category = CrashCategory::unknown;
    std::string title;
    std::string description;
    std::vector<CrashSuggestion> suggestions;
    std::uint32_t logLineCount = 0;
};

/// The exit code decides nothing; it is shown when the cause is unknown.
CrashAnalysis classify_crash_log(const CrashLogs& logs, std::optional<std::int32_t> exit_code);

} // namespace integrations

template <>
struct json::Describe<integrations::CrashCategory> {
    static constexpr std::string_view names[] = {"outOfMemory",       "wrongJavaVersion", "nativeCrash",
                                                 "mixinConflict",     "loaderError",      "modConflict",
                                                 "missingDependency", "unknown"};
};

template <>
struct json::Describe<integrations::CrashSuggestion> {
    using R = integrations::CrashSuggestion;
    static constexpr Field fields[] = {field<&R::label>(), field<&R::detail>(), field<&R::action>()};
    static constexpr Info info{"CrashSuggestion", fields};
};

template <>
struct json::Describe<integrations::CrashAnalysis> {
    using R = integrations::CrashAnalysis;
    static constexpr Field fields[] = {
        field<&R::category>(),    field<&R::title>(),        field<&R::description>(),
        field<&R::suggestions>(), field<&R::logLineCount>(),
    };
    static constexpr Info info{"CrashAnalysis", fields};
};
