// A user who is signed in at the pretended backend and connected with it.
#pragma once

#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_backend.h"

class BackendTest : public LauncherTest {
protected:
    PretendedTorvane torvane{internet};
    PretendedBackend backend{internet, torvane};
    const std::string host = PretendedBackend::host();

    BackendTest() {
        sign_in_with_maker(torvane, "anna");
        internet.forget_requests();
    }

    /// Answers for a path below the API in the backend's place.
    void answer(const std::string& path, PretendedAnswer given) {
        internet.answer(host, "/api" + path, std::move(given));
    }
    void answer_data(const std::string& path, const std::string& data) {
        answer(path, {.body = R"({"data":)" + data + "}"});
    }

    /// The requests since the last call, a line each: the method, the path below the API without the scope
    /// that all have, and the body.
    std::string sent() {
        std::string lines;
        for (const PretendedRequest& request : internet.requests(host)) {
            const bool is_renewal = request.path == "/api/oauth/token";
            const std::size_t scope = request.path.rfind("serviceScope=");
            EXPECT_TRUE(is_renewal || scope != std::string::npos) << request.path;
            lines += lines.empty() ? "" : "\n";
            lines += is_renewal ? "renewal"
                                : request.method + " " + request.path.substr(4, scope - 5) +
                                      (request.body.empty() ? "" : " " + request.body);
        }
        internet.forget_requests();
        return lines;
    }
};
