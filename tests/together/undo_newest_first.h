// What a player does who is told that another application has to be undone first.
#pragma once

#include "app/online_program.h"

#include <gtest/gtest.h>

struct Undone {
    std::string backup, error, answer;
};

/// Undoes this one of so many applications, or the newest one that a refusal leads to.
inline Undone undo_newest_first(OnlineProgram& launcher, const std::string& pack, std::string backup,
                                std::size_t applications, std::ostream& story) {
    const std::string asks_for_newer = "Bitte zuerst die neuere Anwendung ";
    for (; applications > 0; --applications) {
        const json::Value said = launcher.answer_to(
            launcher.begin("restore_prepared_backup", {{"packId", pack}, {"backupId", backup}}));
        const Undone undone{backup, said.text_at("error"), said.text_at("ok")};
        story << "   restore_prepared_backup " << backup << " " << undone.error << undone.answer << "\n";
        if (!undone.error.starts_with(asks_for_newer)) return undone;
        backup = undone.error.substr(asks_for_newer.size(), backup.size());
    }
    ADD_FAILURE() << "no application is the newest";
    return {};
}
