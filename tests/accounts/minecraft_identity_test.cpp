/*
 * Drives verify_minecraft_identity against a pretended internet and pins down the text of its
 * errors, how long an answer is reused and which answers are reused at all. The tests set an
 * answer for the profile path, call verify() and then look at the returned text or count the
 * requests that reached the host. Identity, clock and generation are shared within a test, so a
 * case that follows another voids the earlier checks or advances the clock before its own answer
 * can show.
 */
#include "accounts/minecraft_identity.h"

#include "accounts/account_fixture.h"

#include <future>

using namespace std::chrono_literals;

class MinecraftIdentityTest : public OnlineAccountTest {
protected:
    MinecraftIdentity identity{web, generation, clock};
    const std::string path = "/minecraft/profile", host = "api.minecraftservices.com";

    std::string verify(const std::string& uuid = "ab-cd", const std::string& token = "a-token-1") {
        return error_of([&] { identity.verify_minecraft_identity(uuid, token, {}); });
    }
};

TEST_F(MinecraftIdentityTest, TellsWhyASessionIsNoGood) {
    // Ids are compared without dashes and case: "ab-cd" matches "abcd" and "AB-CD" but not "abce".
    const std::pair<PretendedAnswer, std::string> cases[] = {
        {{.body = R"({"id":"abcd","name":"x"})"}, ""},
        {{.body = R"({"id":"AB-CD"})"}, ""},
        {{.body = R"({"id":"abce"})"},
         "Microsoft-Sitzung passt nicht zum gespeicherten Minecraft-Profil. Bitte erneut anmelden."},
        {{.body = R"({"name":"a-token-2"})"},
         "Microsoft-Sitzung konnte nicht gelesen werden: missing field `id`"},
        {{.status = 404}, "Für dieses Konto wurde kein Minecraft-Java-Profil gefunden."},
        {{.status = 410}, "Microsoft-Sitzung konnte nicht geprüft werden: HTTP 410 Gone"},
        {{.status = 401}, "Microsoft-Sitzung wurde abgelehnt. Es erfolgt keine automatische Neuanmeldung."},
    };
    for (const auto& [answer, text] : cases) {
        internet.answer(host, path, answer);
        // Without this the answer remembered from the case before could be given again.
        generation.void_account_checks();
        EXPECT_EQ(verify().substr(0, text.size()), text) << verify();
        // An empty expected text is the start of any message, so the line above can't notice an
        // unwanted error; this one does.
        EXPECT_EQ(verify().empty(), text.empty());
    }
}

TEST_F(MinecraftIdentityTest, AnAnswerHoldsForAMinuteAndForItsTokenOnly) {
    // Real time must not add to the 59 seconds below.
    clock.stop();
    internet.answer(host, path, PretendedAnswer{.body = R"({"id":"abcd"})"});
    verify();
    clock.advance(59s);
    verify();
    EXPECT_EQ(internet.requests(host).size(), 1u);
    // At 59 + 1 = 60 seconds the answer no longer holds, which makes the second request; the other
    // token makes the third.
    clock.advance(1s);
    verify();
    verify("ab-cd", "a-token-2");
    EXPECT_EQ(internet.requests(host).size(), 3u);
}

TEST_F(MinecraftIdentityTest, OnlyWhatTheServiceSaysOfTheSessionIsRemembered) {
    const PretendedAnswer remembered[] = {
        {.body = R"({"id":"abcd"})"}, {.body = R"({"id":"other"})"}, {.status = 401}, {.status = 403}};
    const PretendedAnswer not_remembered[] = {{.status = 500}, {.status = 404}, {.body = "<html>"}};
    // Thirty seconds lie within the minute for which an answer holds, so a second request means
    // that the first answer wasn't kept.
    const auto asked_twice = [&](const PretendedAnswer& answer) {
        internet.answer(host, path, answer);
        generation.void_account_checks();
        internet.forget_requests();
        clock.advance(2h); // past the guard's pauses
        verify();
        clock.advance(30s);
        verify();
        return internet.requests(host).size() == 2;
    };
    for (const PretendedAnswer& answer : remembered) EXPECT_FALSE(asked_twice(answer)) << answer.status;
    for (const PretendedAnswer& answer : not_remembered) EXPECT_TRUE(asked_twice(answer)) << answer.status;

    clock.advance(2h);
    internet.answer(host, path, PretendedAnswer{.body = R"({"id":"abcd"})"});
    // A failed connection says nothing about the session, so 30 seconds later the check has to ask
    // again and succeed.
    internet.unplug();
    EXPECT_NE(verify(), "");
    internet.unplug(false);
    clock.advance(30s);
    EXPECT_EQ(verify(), "");
}

TEST_F(MinecraftIdentityTest, WhatElseItsHostRefusesKeepsNobodyFromPlaying) {
    clock.stop();
    const std::string exchange = "/authentication/login_with_xbox", skins = "/minecraft/profile/skins";
    const http::Headers own = {{"Authorization", "Bearer a-token-1"}};
    const std::tuple<std::string, http::Headers, int> refusals[] = {
        {exchange, {}, 503}, {exchange, {}, 429}, {exchange, {}, 403}, {exchange, {}, 401}, {skins, own, 401},
    };
    for (const auto& [refused, headers, status] : refusals) {
        internet.answer(host, "*", PretendedAnswer{.status = status});
        internet.answer(host, path, PretendedAnswer{.body = R"({"id":"abcd"})"});
        clock.advance(2h); // past the pauses of the case before
        // Goes through the same web as the identity's own request, so whatever is noted about the
        // host's refusal is in force when verify() follows.
        web.send_guarded_request({}, {"POST", "https://" + host + refused, headers, {}, {}, {}});
        EXPECT_EQ(verify(), "") << refused << " " << status;
    }

    // Nor does another account's session.
    for (const int status : {401, 403, 429, 503}) {
        internet.answer(host, path, [status = status](const PretendedRequest& request) {
            if (request.header("authorization") == "Bearer a-token-1")
                return PretendedAnswer{.body = R"({"id":"abcd"})"};
            return PretendedAnswer{.status = status};
        });
        clock.advance(2h);
        EXPECT_NE(verify("ef-gh", "a-token-2"), "");
        EXPECT_EQ(verify(), "") << status;
    }
}

TEST_F(MinecraftIdentityTest, AllWhoWaitForACheckGetItsOneFailure) {
    std::atomic<int> asking = 0;
    PretendedService service(internet);
    // The answer is held back until all five threads have counted themselves, and then 500 ms
    // more, so that those between the count and verify() can still join.
    service.answer(host, path, [&](const PretendedRequest&) {
        while (asking < 5) std::this_thread::yield();
        return PretendedAnswer{.status = 404, .delay_milliseconds = 500};
    });
    std::vector<std::future<std::string>> answers;
    for (int i = 0; i < 5; ++i) {
        answers.push_back(std::async(std::launch::async, [&] {
            ++asking;
            return verify();
        }));
    }
    // A 404 isn't remembered, so fewer requests than callers means that they shared one.
    for (auto& answer : answers) EXPECT_NE(answer.get(), "");
    EXPECT_LT(internet.requests(host).size(), 5u); // usually one; a thread may come late
}

TEST_F(MinecraftIdentityTest, ASignInMeanwhileMakesTheAnswerWorthless) {
    // The checks are voided while the first request is still being answered; the second runs
    // undisturbed.
    internet.answer(host, path, [&](const PretendedRequest&) {
        if (internet.requests(host).size() == 1) generation.void_account_checks();
        return PretendedAnswer{.body = R"({"id":"abcd"})"};
    });
    EXPECT_EQ(verify(), "Anmeldung wurde geändert. Bitte erneut versuchen.");
    EXPECT_EQ(verify(), "");
    EXPECT_EQ(internet.requests(host).size(), 2u);
}
