// consent-ledger.json: which users of the maker's service have accepted its four rule sets,
// and in which version.
#pragma once

#include "core/clock.h"
#include "core/diagnostic_log.h"
#include "core/json/records.h"

#include <filesystem>
#include <string>
#include <string_view>

/// What the page says that the user accepted.
struct ConsentSubmission {
    std::string launcherVersion;
    std::string mcServiceVersion;
    std::string homepageVersion;
    std::string nerritVersion;
    bool launcherAccepted = false;
    bool mcServiceAccepted = false;
    bool homepageAccepted = false;
    bool nerritAccepted = false;
};

template <>
struct json::Describe<ConsentSubmission> {
    using R = ConsentSubmission;
    static constexpr Field fields[] = {
        field<&R::launcherVersion>(),  field<&R::mcServiceVersion>(), field<&R::homepageVersion>(),
        field<&R::nerritVersion>(),    field<&R::launcherAccepted>(), field<&R::mcServiceAccepted>(),
        field<&R::homepageAccepted>(), field<&R::nerritAccepted>(),
    };
    static constexpr Info info{"ConsentSubmission", fields};
};

class ConsentLedger {
public:
    ConsentLedger(const std::filesystem::path& launcher_data_dir, const Clock& clock, DiagnosticLog& log);

    /// Throws unless all four are accepted in their current versions.
    static void check_consent_submission(const ConsentSubmission& submission);

    /// For a sign-in: replaces what the user accepted before. Throws when the submission isn't complete. A
    /// damaged ledger is set aside.
    void record_consent(const std::string& user_id, const std::string& provider,
                        const ConsentSubmission& submission);
    /// False, too, when the ledger can't be read, which is then left alone.
    bool has_current_consent(std::string_view user_id, std::string_view provider) const;

private:
    const std::filesystem::path file_;
    const Clock& clock_;
    DiagnosticLog& log_;
};
