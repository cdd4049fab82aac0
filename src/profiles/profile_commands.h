// The commands by which the page works with profiles and looks into their game directories.
#pragma once

#include "core/commands.h"
#include "core/http/web.h"
#include "platform/desktop.h"
#include "profiles/known_tokens.h"
#include "profiles/profiles.h"

/// What the list of profiles asks of rooms that are built on it; app/rooms.cpp joins them.
struct ProfileNeighbours {
    /// Whether a Microsoft account is signed in.
    std::function<bool(const std::string& account_uuid)> is_signed_in;
    /// Installs the mods that every modded profile gets.
    std::function<void(const Profile& created, std::stop_token)> sync_mandatory_mods;
    /// Forgets a deleted profile.
    std::function<void(const std::string& profile_id)> remove_profile_from_sync_packs;
};

/// The list of profiles: get, select, create, update, delete.
void add_profile_commands(Commands& commands, Profiles& profiles, const ProfileNeighbours& neighbours);

/// Their files: tree, browser, worlds, logs and screenshots.
void add_profile_file_commands(Commands& commands, Profiles& profiles, http::Web& web,
                               const KnownTokens& tokens);

/// Whole profiles on their way to another machine or a second name: export, preview, import, duplicate.
void add_profile_transfer_commands(Commands& commands, Profiles& profiles, DiagnosticLog& log);

/// What the game has recorded: list, preview, update, delete, open.
void add_recording_commands(Commands& commands, Profiles& profiles, const Desktop& desktop);
