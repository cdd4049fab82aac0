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

namespace {

Ledger load_consent_ledger(const std::filesystem::path& file) {
    const std::optional<std::string> text = read_json_text(file);
    if (!text) return {};
    try {
        return json::read_record_text<Ledger>(*text);
    } catch (const json::ReadError& error) {
        throw Error("Zustimmungsnachweise konnten nicht gelesen werden: " + std::string(error.what()));
    }
}

} // namespace

ConsentLedger::ConsentLedger(const std::filesystem::path& launcher_data_dir, const Clock& clock)
    : file_(launcher_data_dir / "consent-ledger.json"), clock_(clock) {}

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
    const StoreLock lock(file_);
    Ledger ledger = load_consent_ledger(file_);
    std::erase_if(ledger.records, [&](const ConsentRecord& record) {
        return record.userId == user_id && record.authProvider == provider;
    });
    const json::Digits now = {std::to_string(clock_.unix_milliseconds())};
    ledger.records.push_back(
        {user_id, provider, s.launcherVersion, s.mcServiceVersion, s.homepageVersion, s.nerritVersion, now});
    write_json_atomic(file_, ledger);
}

bool ConsentLedger::has_current_consent(std::string_view user_id, std::string_view provider) const {
    try {
        const Ledger ledger = load_consent_ledger(file_);
        return std::any_of(ledger.records.begin(), ledger.records.end(), [&](const ConsentRecord& record) {
            return record.userId == user_id && record.authProvider == provider && is_current(record);
        });
    } catch (const Error&) {
        return false;
    }
}
