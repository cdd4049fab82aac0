/*
 * Opens the real sign-in window against a pretended internet and a pretended desktop, and checks
 * how it ends: with a last address, closed by the user, stopped, or by a failure of its program.
 * The window calls the test's check with an address and acts on the answer, so the checks both
 * steer the run and record it. Test pages report what they found by navigating to an address that
 * carries the finding. Afterwards the running processes are searched for the temporary home, to
 * see that nothing was left behind.
 */
#include "platform/sign_in_window.h"

#include "core/error.h"
#include "core/files/files.h"
#include "stand_ins/launcher_program.h"
#include "stand_ins/pretended_desktop.h"
#include "stand_ins/pretended_internet.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <thread>

using namespace std::chrono_literals;

namespace {

// As main does.
[[maybe_unused]] const auto pipes_may_break = std::signal(SIGPIPE, SIG_IGN);

// The header lets scripts of other origins read the page. Without it the fetch in the certificate
// test would fail even with an accepted certificate, and the test would prove nothing.
PretendedAnswer page(std::string html) {
    return {.headers = {{"Access-Control-Allow-Origin", "*"}}, .body = std::move(html), .type = "text/html"};
}

/// What the user reads when the window ends without a result.
std::string failure_of(const SignInWindow& window, const std::string& address, const NavigationCheck& check,
                       std::stop_token stop = {}) {
    try {
        window(address, check, stop);
    } catch (const Error& error) {
        return error.what();
    }
    // Empty stands for a window that returned normally, which matches none of the expected
    // messages.
    return "";
}

// Never answers with the last navigation, so a window given this check has to end in some other
// way.
NavigationCheck allow_all = [](const std::string&) { return Navigation::allowed; };

struct SignInWindowTest : testing::Test {
    /// Nothing else of the session that runs the test, which may have a desktop and a proxy of its own.
    Environment environment() const {
        // Of the session's variables only PATH is taken over; the pretended internet and desktop
        // then add theirs.
        const Environment base{{{"HOME", home.path()}, {"PATH", Environment::of_process().get("PATH")}}};
        return desktop.environment(internet.environment(base));
    }
    /// The running programs that have this home: the window's and its helpers.
    int programs() const {
        int count = 0;
        for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
            try {
                const std::string variables = read_file(entry.path() / "environ");
                // The variables in environ are separated by null bytes. Searching with the closing
                // null keeps a home such as /tmp/a from matching /tmp/ab.
                count += variables.find("HOME=" + home.path().string() + '\0') != variables.npos;
            } catch (const SystemError&) { // no program, or not any more
            }
        }
        return count;
    }
    /// The programs and what they show; nothing tells when they have ended.
    bool all_is_gone_soon() const {
        auto is_gone = [&] { return programs() == 0 && desktop.windows().empty(); };
        // Polls up to 500 times with 10 ms between, about five seconds, and then looks once more
        // for the result.
        for (int i = 0; i < 500 && !is_gone(); ++i) std::this_thread::sleep_for(10ms);
        return is_gone();
    }

    TemporaryFolder home;
    PretendedInternet internet;
    PretendedDesktop desktop;
    // Stays the last member: its initializer calls environment(), which reads the home, the
    // internet and the desktop, and members are built in the order of their declaration.
    SignInWindow window = sign_in_window(environment(), launcher_program());
};

} // namespace

// A page as large services have them: a redirect to it, a script of another host, a form that sends itself to
// a third one, frames.
TEST_F(SignInWindowTest, AsksBeforeEachNavigationUntilTheLast) {
    internet.answer("login.example.net", "/start",
                    PretendedAnswer{.status = 302, .headers = {{"Location", "/page"}}});
    internet.answer("login.example.net", "/page", page(R"(<iframe srcdoc="in the page"></iframe>
        <form method="post" action="https://account.example.org/agree"><input name="token" value="a b"></form>
        <script src="https://scripts.example.com/send.js"></script>)"));
    // Neither of the first two may take the page's place.
    internet.answer("scripts.example.com", "/send.js",
                    PretendedAnswer{.body = R"(
        const steps = [() => location = URL.createObjectURL(new Blob(['made'], {type: 'text/html'})),
                       () => location = 'http://login.example.net/plain',
                       () => document.forms[0].submit()];
        onload = () => steps.forEach((step, i) => setTimeout(step, i * 100));)",
                                    .type = "text/javascript"});
    // Puts the method and the form's field into the next address, so the test can see there that
    // the form arrived as a POST with its token.
    internet.answer("account.example.org", "/agree", [](const PretendedRequest& request) {
        return page("<script>location = 'https://login.example.net/done?code=" + request.method +
                    request.parameter("token") + "'</script>");
    });

    std::vector<std::string> asked;
    std::vector<PretendedDesktop::Window> windows;
    window("https://login.example.net/start",
           [&](const std::string& address) {
               // The same address asked about twice in a row is kept once, so the list doesn't
               // depend on such repeats.
               if (asked.empty() || asked.back() != address) asked.push_back(address);
               // Blocking has to leave the page standing. Its steps start at 0, 100 and 200 ms, so
               // the form is sent after this address was tried; had the page been replaced, its
               // remaining timer would be lost and /done never reached.
               if (address.starts_with("http:")) return Navigation::blocked;
               if (address.find("/done") == address.npos) return Navigation::allowed;
               // Taken while the check is still running, because the window is gone once the call
               // has returned.
               windows = desktop.windows();
               return Navigation::last;
           },
           {});
    EXPECT_TRUE(all_is_gone_soon());

    EXPECT_EQ(asked.front(), "https://login.example.net/start");
    // The method POST and the token "a b" are joined to "POSTa b", whose space is written as %20
    // in an address.
    EXPECT_EQ(asked.back(), "https://login.example.net/done?code=POSTa%20b");
    EXPECT_NE(std::ranges::find(asked, "http://login.example.net/plain"), asked.end());
    EXPECT_TRUE(internet.requests("login.example.net", "/plain").empty());
    // The last address is only handed to the check; it is not requested from the server.
    EXPECT_TRUE(internet.requests("login.example.net", "/done").empty());
    ASSERT_EQ(windows.size(), 1u);
    EXPECT_EQ(windows[0].title, "Microsoft-Anmeldung — Torvane");
    EXPECT_EQ(std::pair(windows[0].width, windows[0].height), std::pair(480, 700));
}

// They abort WebKit where there is no graphics card.
TEST_F(SignInWindowTest, PagesGetNoViewTransitions) {
    const std::string between_pages = "<!doctype html><style>@view-transition { navigation: auto }</style>";
    // The frame posts its own finding to this page, which adds it to the page's finding and moves
    // on after 500 ms. That gives /next?false,false when neither document has the function.
    internet.answer("login.example.net", "/", page(between_pages + R"(<script>
        let found = 'startViewTransition' in document;
        onmessage = event => setTimeout(() => location = `/next?${found},${event.data}`, 500);
        </script><iframe src="https://account.example.org/frame"></iframe>)"));
    internet.answer("account.example.org", "/frame",
                    page("<script>parent.postMessage('startViewTransition' in document, '*')</script>"));
    // Keeps the two findings from the query and adds a third: whether the change of pages came
    // with a transition, although both pages ask for one in their style.
    internet.answer("login.example.net", "/next", page(between_pages + R"(<script>
        onpagereveal = event => location = `/done${location.search},${event.viewTransition != null}`;
        </script>)"));
    std::string last;
    window("https://login.example.net/",
           [&](const std::string& address) {
               last = address;
               return address.find("/done") == address.npos ? Navigation::allowed : Navigation::last;
           },
           {});
    // In order: the function in the page, the function in the frame, and the transition between
    // the pages.
    EXPECT_EQ(last, "https://login.example.net/done?false,false,false");
}

TEST_F(SignInWindowTest, EndsWhenItIsClosedOrNoLongerWanted) {
    internet.answer("login.example.net", "/", page("waiting"));
    // Waits for the request as well as the window, then forgets the requests so that the second
    // use waits for its own page instead of seeing the first one's.
    auto until_shown = [&] {
        while (internet.requests("login.example.net", "/").empty() || desktop.windows().empty())
            std::this_thread::sleep_for(1ms);
        internet.forget_requests();
    };
    {
        // The window call blocks this thread, so the user has to act from another one. The thread
        // is joined at the end of the block, before the second half starts.
        std::jthread user([&] {
            until_shown();
            desktop.close(desktop.windows().at(0));
        });
        EXPECT_EQ(failure_of(window, "https://login.example.net/", allow_all),
                  "Microsoft-Anmeldung abgebrochen.");
    }
    std::stop_source stop;
    {
        std::jthread limit([&] {
            until_shown();
            stop.request_stop();
        });
        // Being stopped arrives as an exception of its own, not as the message for a closed
        // window.
        EXPECT_THROW(window("https://login.example.net/", allow_all, stop.get_token()), Stopped);
    }
    EXPECT_TRUE(all_is_gone_soon());
}

// Starts the window's program directly and plays the launcher through its input: first the
// address, then the answers to its questions. The answers are written ahead because the test
// doesn't read the questions.
TEST_F(SignInWindowTest, EndsWithTheLauncher) {
    internet.answer("login.example.net", "/", page("waiting"));
    Process::Options options;
    options.arguments = {launcher_program().parent_path() / "torvane-sign-in-window"};
    options.variables = environment().variables;
    options.input = Process::Stream::pipe;
    Process program(options);
    program.write_input("https://login.example.net/\nyes\nyes\n");
    while (internet.requests("login.example.net", "/").empty()) std::this_thread::sleep_for(1ms);
    // The system closes a launcher's pipes when it ends, however it ends, so the closed input is
    // what the program would notice then.
    program.close_input();
    EXPECT_TRUE(all_is_gone_soon());
}

// The first page comes over plain http and needs no certificate. Its script then fetches from an
// https host and turns success or failure into the next address.
TEST_F(SignInWindowTest, RefusesCertificatesThatNobodyVouchesFor) {
    internet.answer("plain.example.net", "/", page(R"(<script>
        fetch('https://login.example.net/').then(() => location = '/trusted', () => location = '/refused')
        </script>)"));
    internet.answer("login.example.net", "/", page(""));
    Environment variables = environment();
    // Both the variable and the local string get this path, so the window is pointed at a
    // certificate that has nothing to do with the pretended internet.
    const std::string other = variables.variables["SSL_CERT_FILE"] = home / "other.pem";
    run_process({.arguments = {"openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj",
                               "/CN=Other", "-keyout", home / "key.pem", "-out", other},
                 .folder = {},
                 .variables = variables.variables},
                10s);
    // Without the file the refusal could simply come from having no certificates to read.
    ASSERT_TRUE(std::filesystem::exists(other));

    std::string last;
    sign_in_window(variables, launcher_program())("http://plain.example.net/",
                                                  [&](const std::string& address) {
                                                      last = address;
                                                      // Only the first address ends with a slash; /trusted
                                                      // and /refused both end the window, so a wrong
                                                      // outcome fails the test instead of hanging it.
                                                      return address.ends_with('/') ? Navigation::allowed
                                                                                    : Navigation::last;
                                                  },
                                                  {});
    EXPECT_EQ(last, "http://plain.example.net/refused");
}

TEST(SignInWindow, SaysHowItsProgramFailed) {
    const std::pair<std::string, std::string> cases[] = {
        {"exit 0", "Microsoft-Anmeldung abgebrochen."},
        {"exit 1", "Microsoft-Anmeldefenster konnte nicht geöffnet werden."},
        {"echo https://login.example.net/; read answer; kill -9 $$",
         "Microsoft-Anmeldefenster wurde beendet."},
    };
    TemporaryFolder folder;
    const SignInWindow window = sign_in_window(Environment::of_process(), folder / "launcher");
    // Nothing has been written to the folder yet, so this is the case of a program that can't be
    // started.
    EXPECT_EQ(failure_of(window, "https://login.example.net/", allow_all),
              "Microsoft-Anmeldefenster konnte nicht geöffnet werden.");
    // The window's program is looked for beside the launcher's path, so a script of that name
    // takes its place. The last script asks about an address and waits for the answer before it
    // kills itself, which puts its end in the middle of a sign-in.
    for (const auto& [script, text] : cases) {
        const std::filesystem::path program = folder / "torvane-sign-in-window";
        write_file_atomic(program, "#!/bin/sh\nread address\n" + script + "\n");
        std::filesystem::permissions(program, std::filesystem::perms(0755));
        EXPECT_EQ(failure_of(window, "https://login.example.net/", allow_all), text) << script;
    }
}
