#include "accounts/consent_ledger.h"

#include "core/files/json_store.h"

#include <algorithm>

namespace {

/// The version of all four rule sets that is in force.
constexpr std::string_view current_version = "2026-09-02";

struct ConsentRecord {
    std::string userId;
    std::string authProvider;
    std::string launcherVersion;
    std::string mcServiceVersion;
    std::string homepageVersion;
    std::string nerritVersion;
    json::Digits acceptedAtUnixMs;
};

struct Ledger {
    std::vector<ConsentRecord> records; // one for each user and provider, the latest last
};

/// Of a submission or a record.
template <class Versions>
bool is_current(const Versions& v) {
    return v.launcherVersion == current_version && v.mcServiceVersion == current_version &&
           v.homepageVersion == current_version && v.nerritVersion == current_version;
}

} // namespace

template <>
struct json::Describe<ConsentRecord> {
    using R = ConsentRecord;
    static constexpr Field fields[] = {
        field<&R::userId>(),           field<&R::authProvider>(),    field<&R::launcherVersion>(),
        field<&R::mcServiceVersion>(), field<&R::homepageVersion>(), field<&R::nerritVersion>(),
        field<&R::acceptedAtUnixMs>(),
    };
    static constexpr Info info{"ConsentRecord", fields};
};

template <>
struct json::Describe<Ledger> {
    static constexpr Field fields[] = {field<&Ledger::records>().defaulted()};
    static constexpr Info info{"ConsentLedger", fields};
};

ConsentLedger::ConsentLedger(const std::filesystem::path& launcher_data_dir, const Clock& clock,
                             DiagnosticLog& log)
    : file_(launcher_data_dir / "consent-ledger.json"), clock_(clock), log_(log) {}

void ConsentLedger::check_consent_submission(const ConsentSubmission& s) {
    if (s.launcherAccepted && s.mcServiceAccepted && s.homepageAccepted && s.nerritAccepted && is_current(s))
        return;
    throw Error(
        "CONSENT_REQUIRED: Alle vier aktuellen Regelwerke müssen vor der Anmeldung einzeln akzeptiert "
        "werden.");
}

void ConsentLedger::record_consent(const std::string& user_id, const std::string& provider,
                                   const ConsentSubmission& s) {
    check_consent_submission(s);
    const JsonStore<Ledger> store(file_, clock_, log_);
    const StoreLock lock = store.lock();
    Ledger ledger = with_prefix("Zustimmungsnachweise konnten nicht gelesen werden: ",
                                [&] { return store.read_or_set_aside().value_or(Ledger()); });
    std::erase_if(ledger.records, [&](const ConsentRecord& record) {
        return record.userId == user_id && record.authProvider == provider;
    });
    const json::Digits now = {std::to_string(clock_.unix_milliseconds())};
    ledger.records.push_back(
        {user_id, provider, s.launcherVersion, s.mcServiceVersion, s.homepageVersion, s.nerritVersion, now});
    store.overwrite(ledger);
}

bool ConsentLedger::has_current_consent(std::string_view user_id, std::string_view provider) const {
    const Ledger ledger = JsonStore<Ledger>(file_, clock_, log_).load();
    return std::any_of(ledger.records.begin(), ledger.records.end(), [&](const ConsentRecord& record) {
        return record.userId == user_id && record.authProvider == provider && is_current(record);
    });
}
