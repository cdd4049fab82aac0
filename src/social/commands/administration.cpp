// For those who run the platform. Who may do this is for the backend to say.
#include "social/commands/topics.h"

namespace {

struct AdminUserDetail {
    std::string id;
    std::string username;
    std::string displayName; // empty when the user chose none
    std::optional<std::string> avatarUrl;
    std::optional<std::string> roleName;
    std::optional<std::string> bio;
    std::optional<std::string> createdAt;
    bool banned = false;
    std::optional<std::string> banReason;
    std::optional<std::uint64_t> coinBalance;
};

struct PlatformStats {
    std::uint64_t totalUsers = 0;
    std::uint64_t onlineUsers = 0;
    std::uint64_t activeSessions = 0;
};

} // namespace

template <>
struct json::Describe<AdminUserDetail> {
    using R = AdminUserDetail;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::username>(),
        field<&R::displayName>().defaulted().null_as_default(),
        field<&R::avatarUrl>(),
        field<&R::roleName>().defaulted(),
        field<&R::bio>().defaulted(),
        field<&R::createdAt>().defaulted(),
        field<&R::banned>().defaulted(),
        field<&R::banReason>().defaulted(),
        field<&R::coinBalance>().defaulted(),
    };
    static constexpr Info info{"AdminUserDetail", fields};
};

template <>
struct json::Describe<PlatformStats> {
    using R = PlatformStats;
    static constexpr Field fields[] = {
        field<&R::totalUsers>().defaulted(),
        field<&R::onlineUsers>().defaulted(),
        field<&R::activeSessions>().defaulted(),
    };
    static constexpr Info info{"PlatformStats", fields};
};

void social::add_administration_commands(Commands& commands, SocialApi& api) {
    commands.add("admin_get_platform_stats", {},
                 [&](std::stop_token stop) { return api.get<PlatformStats>("/admin/stats", stop); });
    commands.add("admin_broadcast", {"message", "level"},
                 [&](std::stop_token stop, std::string message, std::string level) {
                     api.post("/admin/broadcast", json::Object{{"level", level}, {"message", message}}, stop);
                 });

    commands.add("admin_search_users", {"query"}, [&](std::stop_token stop, std::string query) {
        return search_users(api, "/admin/users/search?q={}&limit=20", query, stop);
    });
    commands.add("admin_get_user", {"userId"}, [&](std::stop_token stop, std::string user_id) {
        return api.get<AdminUserDetail>(api_path("/admin/users/{}", {user_id}), stop);
    });
    commands
        .add("admin_ban_user", {"userId", "reason"},
             [&](std::stop_token stop, std::string user_id, std::optional<std::string> reason) {
                 api.post(api_path("/admin/users/{}/ban", {user_id}),
                          json::Object{{"reason", json::to_json_value(reason)}}, stop);
             })
        .in_order("ban", {"userId"});
    commands
        .add("admin_unban_user", {"userId"},
             [&](std::stop_token stop, std::string user_id) {
                 api.remove(api_path("/admin/users/{}/ban", {user_id}), stop);
             })
        .in_order("ban", {"userId"});
    commands
        .add("admin_set_user_role", {"userId", "role"},
             [&](std::stop_token stop, std::string user_id, std::string role) {
                 api.patch(api_path("/admin/users/{}/role", {user_id}), json::Object{{"role", role}}, stop);
             })
        .in_order("role", {"userId"});
    commands.add("admin_grant_coins", {"userId", "amount"},
                 [&](std::stop_token stop, std::string user_id, std::uint64_t amount) {
                     api.post(api_path("/admin/users/{}/coins/grant", {user_id}),
                              json::Object{{"amount", amount}}, stop);
                 });
}
