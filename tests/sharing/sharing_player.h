// A player of the built launcher, with a data folder of his own and connected to the maker's backend.
#pragma once

#include "accounts/vault.h"
#include "app/online_program.h"
#include "sharing/sharing_fixture.h"

struct SharingPlayer {
    SharingPlayer(PretendedInternet& internet, PretendedTorvane& torvane, const std::string& name) {
        // The account and its refresh token must be stored before the program starts, because
        // social_connect below relies on them instead of a sign-in. The temporary Vault is gone at
        // the end of this statement, before the program gets the same folder.
        Vault({folder.path(), folder / "data", folder / "config"}).change([&](SavedAccounts& saved) {
            saved.torvaneAccount.emplace().id = "id-of-" + name;
            saved.socialRefreshToken = torvane.refresh_token_of(name);
        });
        program.emplace(folder, internet);
        program->run("social_connect");
    }

    /// Shares these files of a profile.
    json::Value prepare(const fs::path& game_dir, const json::Array& paths) {
        // The directory has the form profiles/<id>/.minecraft, as import returns it, so the name
        // of its parent is the profile's ID.
        return program->run("profile_share_prepare",
                            {{"operationId", operation_id},
                             {"paths", paths},
                             {"name", "Insel"},
                             {"profileId", game_dir.parent_path().filename().native()}});
    }
    json::Value publish(const json::Value& draft) {
        return program->run("social_publish_profile_share", {{"operationId", operation_id},
                                                             {"draftId", draft.text_at("draftId")},
                                                             {"expiresInDays", 30},
                                                             {"redistributionConfirmed", true}});
    }
    /// Looks at the preview and agrees. Gives the new game directory.
    fs::path import(const std::string& code) {
        // The hash seen in the preview goes back as expectedSha256, which ties the import to the
        // archive that was looked at.
        const json::Value preview = program->run("social_get_profile_share", {{"code", code}});
        const json::Value made = program->run(
            "social_import_profile_share", {{"operationId", operation_id},
                                            {"code", code},
                                            {"name", "Annas Insel"},
                                            {"expectedSha256", preview.text_at({"share", "archiveSha256"})}});
        return data_dir / "profiles" / made.text_at("id") / ".minecraft";
    }

    std::uint64_t most_memory_in_kilobytes() {
        // VmHWM is the peak of resident memory that Linux records for a process, so the program
        // must still be running. The 6 skips "VmHWM:"; stoull then passes over the blanks and
        // stops before the unit.
        const std::string status = read_file("/proc/" + std::to_string(program->process().pid()) + "/status");
        return std::stoull(status.substr(status.find("VmHWM:") + 6));
    }

    // Declared before program and therefore destroyed after it, so the program doesn't lose its
    // folder while it exists.
    TemporaryFolder folder;
    const fs::path data_dir = folder / "data/torvane-launcher";
    std::optional<OnlineProgram> program;
};
