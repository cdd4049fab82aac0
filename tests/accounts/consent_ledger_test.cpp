/*
 * Checks a ledger that keeps each user's consent to four rule sets in one JSON file. The tests
 * record a consent, then read or rewrite the file on disk and ask the ledger again, so its answers
 * have to follow what the file holds at that moment. Refusals come back as error text, while an
 * unreadable or outdated file merely counts as no consent.
 */
#include "accounts/consent_ledger.h"

#include "core/text/text.h"
#include "profiles/profile_fixture.h"

namespace {

// Four versions, then the four flags in the same order. The tests copy this and spoil one member
// at a time, so it has to stay acceptable as a whole.
const ConsentSubmission complete = {"2026-09-02", "2026-09-02", "2026-09-02", "2026-09-02",
                                    true,         true,         true,         true};

class ConsentLedgerTest : public ProfileTest {
protected:
    const std::filesystem::path file = data / "consent-ledger.json";
    ConsentLedger ledger{data, clock, log};

    // Gives the error's text, or an empty string when the ledger took the consent.
    std::string record(const std::string& user, const ConsentSubmission& submission = complete,
                       const std::string& provider = "torvane") {
        return error_of([&] { ledger.record_consent(user, provider, submission); });
    }
};

} // namespace

TEST_F(ConsentLedgerTest, HoldsTheLatestConsentOfEachUser) {
    EXPECT_FALSE(ledger.has_current_consent("1", "torvane"));
    clock.set(std::chrono::sys_days(std::chrono::September / 3 / 2026));
    // User 1 comes twice: the second consent replaces the first and moves to the end, hence the
    // order 2, 1 in the file.
    for (const char* user : {"1", "2", "1"}) EXPECT_EQ(record(user), "");
    record("1", complete, "other");
    EXPECT_TRUE(ledger.has_current_consent("1", "torvane"));
    EXPECT_FALSE(ledger.has_current_consent("3", "torvane"));

    const std::string text = read_file(file);
    const json::Value written = json::parse(text);
    std::string users;
    for (const json::Value& r : *written.find("records")->get<json::Array>())
        users += r.text_at("userId") + r.text_at("authProvider") + " ";
    EXPECT_EQ(users, "2torvane 1torvane 1other ");
    // The time is compared by its first 8 of 13 digits, which leaves room for the 100 seconds
    // after midnight UTC.
    EXPECT_TRUE(text.starts_with(R"({
  "records": [
    {
      "userId": "2",
      "authProvider": "torvane",
      "launcherVersion": "2026-09-02",
      "mcServiceVersion": "2026-09-02",
      "homepageVersion": "2026-09-02",
      "nerritVersion": "2026-09-02",
      "acceptedAtUnixMs": 17883936)"))
        << text;
}

TEST_F(ConsentLedgerTest, KeepsTheTimesOfOthersAsTheyAre) {
    record("1");
    // This number is far beyond 64 bits, so it survives the rewrite for user 2 only if its digits
    // are carried over unchanged.
    const std::string time = R"("acceptedAtUnixMs": 340282366920938463463374607431768211455)";
    std::string text = read_file(file);
    const std::size_t written = text.find(R"("acceptedAtUnixMs")");
    text.replace(written, text.find('\n', written) - written, time);
    write_file_atomic(file, text);
    EXPECT_TRUE(ledger.has_current_consent("1", "torvane"));
    EXPECT_EQ(record("2"), "");
    EXPECT_NE(read_file(file).find(time + "\n"), std::string::npos) << read_file(file);

    for (const char* wrong : {"-1", "1.5", "1e3", "\"1\"", "null"}) {
        // Starts from the text saved before user 2 was added, so a wrong time spoils the one
        // record there is.
        write_file_atomic(file, replace_all(text, time, "\"acceptedAtUnixMs\": " + std::string(wrong)));
        EXPECT_FALSE(ledger.has_current_consent("1", "torvane")) << wrong;
    }
}

TEST_F(ConsentLedgerTest, TakesOnlyAllFourCurrentRuleSets) {
    const std::string required = "CONSENT_REQUIRED: Alle vier aktuellen Regelwerke müssen vor der Anmeldung "
                                 "einzeln akzeptiert werden.";
    for (bool ConsentSubmission::*accepted :
         {&ConsentSubmission::launcherAccepted, &ConsentSubmission::mcServiceAccepted,
          &ConsentSubmission::homepageAccepted, &ConsentSubmission::nerritAccepted}) {
        ConsentSubmission submission = complete;
        submission.*accepted = false;
        EXPECT_EQ(record("1", submission), required);
    }
    for (std::string ConsentSubmission::*version :
         {&ConsentSubmission::launcherVersion, &ConsentSubmission::mcServiceVersion,
          &ConsentSubmission::homepageVersion, &ConsentSubmission::nerritVersion}) {
        ConsentSubmission submission = complete;
        // Versions are compared exactly: a trailing space is enough for a refusal.
        submission.*version += " ";
        EXPECT_EQ(record("1", submission), required);
    }
    EXPECT_FALSE(std::filesystem::exists(file));

    record("1");
    // Turns the stored 2026-09-02 into 2025-09-02: a consent once valid lapses when its version is
    // no longer the current one.
    write_file_atomic(
        file, replace_all(read_file(file), R"("homepageVersion": "2026)", R"("homepageVersion": "2025)"));
    EXPECT_FALSE(ledger.has_current_consent("1", "torvane"));
}

TEST_F(ConsentLedgerTest, ADamagedOneIsSetAsideByTheNextSignInAlone) {
    for (const std::string text : {"", "{", R"({"records":[{"userId":"1"}]})", "\xff"}) {
        write_file_atomic(file, text);
        EXPECT_FALSE(ledger.has_current_consent("1", "torvane"));
        // Asking must not touch the damaged file; it is moved aside when the next consent is
        // recorded.
        EXPECT_EQ(read_file(file), text);

        EXPECT_EQ(record("1"), "");
        EXPECT_TRUE(ledger.has_current_consent("1", "torvane"));
        std::string kept;
        for (const auto& entry : std::filesystem::directory_iterator(data)) {
            if (!entry.path().filename().native().starts_with("consent-ledger.damaged-")) continue;
            kept += read_file(entry.path());
            // Removed so that the next round finds its own copy alone.
            std::filesystem::remove(entry.path());
        }
        EXPECT_EQ(kept, text);
    }
    write_file_atomic(file, "{}");
    EXPECT_EQ(record("1"), "");
}
