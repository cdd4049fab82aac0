// docs/commands.md names every command and event, and docs/records.md every record that they take or give,
// each with its types.
#include "accounts/microsoft_sessions.h"
#include "accounts/microsoft_sign_in_flow.h"
#include "app/launcher.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "downloads/download_records.h"
#include "integrations/update/updater.h"
#include "launch/game_events.h"
#include "modpacks/install_records.h"
#include "packs/apply/application.h"
#include "servers/relaunch.h"
#include "sharing/external_import.h"
#include "sharing/share_operations.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/launcher_program.h"
#include "versions/download_progress.h"
#include "versions/java_runtimes.h"

#include <re2/re2.h>

namespace {

using Lines = std::vector<std::string>;

// Takes the payload's type from the event constant itself, so the name and the type can't be
// paired wrongly in the list below.
template <class Payload>
std::pair<std::string, json::Type> told_by(EventOf<Payload> event) {
    return {event.name, json::type_of<Payload>()};
}

// Sorted and looked up by event name. A new event must be added here by hand;
// DocumentedEvents.AreAll finds those that were forgotten.
const std::map<std::string, json::Type> events = {
    told_by(microsoft_login_event),
    told_by(session_expired_event),
    told_by(download_progress_event),
    told_by(java_download_event),
    told_by(game_status_event),
    told_by(game_instances_event),
    told_by(game_log_line_event),
    told_by(downloads_event),
    told_by(install_issues_event),
    told_by(modpacks::install_event),
    told_by(modpacks::import_event),
    told_by(packs::pack_progress_event),
    told_by(sharing::share_progress_event),
    told_by(sharing::external_import_event),
    told_by(servers::server_sync_error_event),
    told_by(integrations::update_download_event),
};

/// The rows of a page's tables without their last cell, which is for people. In docs/records.md each begins
/// with its record's name.
Lines documented(const char* page) {
    Lines rows;
    std::string heading;
    // Must outlive the loop, whose lines are views into it.
    const std::string text = read_file(project_folder() / "docs" / page);
    for (const std::string_view line : split_lines(text)) {
        // Stays in force until the next such heading. "### Profile" puts "Profile " before each of
        // its rows; before the first heading nothing is added.
        if (line.starts_with("### ")) heading = std::string(line.substr(4)) + " ";
        // Starts the search one sign before the closing bar, and so finds the bar in front of the
        // last cell: "| `id` | text | note |" becomes "| `id` | text |". Headers and rulers don't
        // begin with a backtick and drop out.
        if (line.starts_with("| `"))
            rows.push_back(heading + std::string(line.substr(0, line.rfind('|', line.size() - 2) + 1)));
    }
    return rows;
}

/// Shows the lines as they should stand in the page.
void expect_same(const Lines& built, const Lines& told, const std::string& page) {
    // Keeps the order of `these`, but neither order nor the number of repeats counts in the
    // comparison.
    const auto only_in = [](const Lines& these, const Lines& others) {
        std::string found;
        for (const std::string& line : these) {
            if (std::ranges::find(others, line) == others.end()) found += "\n" + line;
        }
        return found;
    };
    const std::string missing = only_in(built, told), wrong = only_in(told, built);
    // ADD_FAILURE lets the test go on, so one run shows both the missing rows and the surplus
    // ones.
    if (!missing.empty()) ADD_FAILURE() << "missing in docs/" << page << missing;
    if (!wrong.empty()) ADD_FAILURE() << "only in docs/" << page << wrong;
}

/// "| a | b |"; an empty cell is one blank.
std::string row(const std::vector<std::string>& cells) {
    std::string row = "|";
    for (const std::string& cell : cells) row += (cell.empty() ? "" : " " + cell) + " |";
    return row;
}

std::string in_backticks(std::string_view word) { return "`" + std::string(word) + "`"; }

/// The tables that a page's calls and answers are made of, and the words for their types.
class Records {
public:
    /// Notes the tables in a type. `place` tells two of one name apart.
    void meet(const json::Type& type, bool is_given, const std::string& place = {}) {
        // Lists, nullable values and the like have no table of their own; only their parts are
        // looked through.
        if (!type.record && !type.tagged) {
            for (const json::Type::Of part : type.parts) meet(part(), is_given, place);
            return;
        }
        // Entered before its members are walked, so a record that contains itself ends the
        // recursion. The reference stays valid meanwhile, because a std::map doesn't move its
        // entries when others are added.
        const auto [entry, is_new] = met_.try_emplace(key_of(type), Met{type, ""});
        Met& met = entry->second;
        if (is_new) {
            met.name = type.record ? type.record->name : type.tagged->name;
            // The first type of a name keeps it. A later one is called after the member that led
            // to it, such as "Profile.icon".
            if (!names_.insert(met.name).second) met.name = place;
        } else if (met.is_given || !is_given) {
            // Goes on for a known type only when it is now given for the first time. Its members
            // must then be walked again to be marked as given too, so a type is walked at most
            // twice.
            return;
        }
        met.is_given = is_given;
        if (type.record) meet_members(*type.record, met);
        // Each part of a tagged union must be a record, as it is used here without a check.
        for (const json::Type::Of part : type.parts) meet_members(*part().record, met);
    }

    std::string text(const json::Type& type) const {
        if (type.record || type.tagged) {
            // at() throws for a type that was not met, so every type has to pass through meet()
            // before any text is made.
            const std::string& name = met_.at(key_of(type)).name;
            // The anchor is the name in lower case without dots: "Profile.icon" leads to
            // records.md#profileicon.
            return "[" + name + "](records.md#" + to_lower(replace_all(name, ".", "")) + ")";
        }
        std::vector<std::string> words;
        for (const json::Type::Of part : type.parts) words.push_back(text(part()));
        if (type.word == "or null") return words[0] + " or null";
        // Several parts stand for places in a fixed order: text and number give "array: text, then
        // number".
        if (type.word == "array of") return "array: " + join(words, ", then ");
        // The brackets tie "or null" to the part. Without them a list of nullable texts would read
        // like a nullable list of texts.
        if (!words.empty() && words[0].ends_with(" or null")) words[0] = "(" + words[0] + ")";
        if (!words.empty()) return std::string(type.word) + " " + words[0];

        // Reached only by types without parts: choices are listed by name, and anything else falls
        // back to its plain word.
        for (const std::string_view name : type.names) words.push_back(in_backticks(name));
        for (const json::Variant& variant : type.variants) {
            words.push_back(variant.type
                                ? "`{\"" + std::string(variant.name) + "\": " + text(variant.type()) + "}`"
                                : in_backticks(variant.name));
        }
        return words.empty() ? std::string(type.word) : join(words, ", ");
    }

    /// "`port` (number), `taskId`?": a text needs no word.
    std::string argument(std::string_view key, bool is_optional, const json::Type& type) const {
        // Drops "or null" from arguments: an optional nullable number called port becomes "`port`?
        // (number)".
        const std::string words = text(type.word == "or null" ? type.parts[0]() : type);
        return in_backticks(key) + (is_optional ? "?" : "") + (words == "text" ? "" : " (" + words + ")");
    }

    /// "Profile | `id` | text |" for each member of each record, and the same for the choices of a union.
    Lines rows() const {
        Lines rows;
        // The map is ordered by address, so the order of the rows means nothing; expect_same
        // doesn't look at it.
        for (const auto& [key, met] : met_) {
            const std::string begin = met.name + " ";
            // For a union names[i] belongs to parts[i], and each choice becomes one row with all
            // its members in the second cell.
            for (std::size_t i = 0; i < met.type.names.size(); ++i) {
                std::vector<std::string> members;
                for (const json::Field& field : met.type.parts[i]().record->fields)
                    members.push_back(argument(field.key, is_optional(field), field.type()));
                rows.push_back(begin + row({in_backticks(met.type.names[i]), join(members, ", ")}));
            }
            if (!met.type.record) continue;
            for (const json::Field& field : met.type.record->fields) {
                // A given record may lack what its reader doesn't require, while a received one
                // lacks only what its writer leaves out. A record that goes both ways is marked as
                // a given one.
                const bool may_be_missing = met.is_given ? is_optional(field) : field.left_out;
                const std::string mark = may_be_missing ? "?" : "";
                rows.push_back(begin +
                               (field.type ? row({in_backticks(field.written_key) + mark, text(field.type())})
                                           : row({"`…`", "any JSON"})));
            }
        }
        return rows;
    }

private:
    // `is_given` changes from false to true at most once and never back; meet() relies on this to
    // stop.
    struct Met {
        json::Type type;
        std::string name;
        bool is_given = false;
    };

    void meet_members(const json::Info& record, const Met& met) {
        for (const json::Field& field : record.fields) {
            // A member without a type takes any JSON, so it leads to no further table.
            if (field.type) meet(field.type(), met.is_given, met.name + "." + std::string(field.key));
        }
    }
    // The address of the description tells types apart, since two of them may share a name.
    static const void* key_of(const json::Type& type) {
        return type.record ? static_cast<const void*>(type.record) : type.tagged;
    }
    static bool is_optional(const json::Field& field) {
        return field.presence != json::Field::Presence::required;
    }

    std::map<const void*, Met> met_;
    // Names already handed out, so that meet() notices a second type with the same one.
    std::set<std::string> names_;
};

class Documentation : public LauncherTest {
protected:
    // Meets everything before either test runs, as text() and rows() know only what was met. The
    // first type of a command is its result, which the caller receives; the others are arguments,
    // which he gives. Events are received like results.
    Documentation() {
        for (const std::string& name : launcher().commands().names()) {
            const Command& command = launcher().commands().find(name);
            records.meet(command.types[0](), false);
            for (const json::Type::Of argument : command.types.subspan(1)) records.meet(argument(), true);
        }
        for (const auto& [name, type] : events) records.meet(type, false);
    }

    Records records;
};

bool launches(const std::string& command) {
    return command.starts_with("launch_") || command == "join_server";
}

} // namespace

TEST_F(Documentation, ListsEveryCommandAndEvent) {
    Lines built;
    for (const std::string& name : launcher().commands().names()) {
        const Command& command = launcher().commands().find(name);
        std::vector<std::string> arguments;
        // keys[i] belongs to types[i + 1], because types[0] is the result.
        for (std::size_t i = 0; i < command.keys.size(); ++i) {
            const std::string& key = command.keys[i];
            if (key == "profileId?" && launches(name)) continue; // the launcher fills it in
            const bool is_optional = key.ends_with('?');
            // Subtracting the bool cuts off the question mark: "taskId?" has 7 signs and keeps 6,
            // while a required key keeps all.
            arguments.push_back(records.argument(key.substr(0, key.size() - is_optional), is_optional,
                                                 command.types[i + 1]()));
        }
        built.push_back(row({in_backticks(name), join(arguments, ", "), records.text(command.types[0]())}));
    }
    // Events have no arguments, so their rows have one cell fewer than those of commands.
    for (const auto& [name, type] : events) built.push_back(row({in_backticks(name), records.text(type)}));
    expect_same(built, documented("commands.md"), "commands.md");
}

TEST_F(Documentation, ListsEveryRecord) {
    expect_same(records.rows(), documented("records.md"), "records.md");
}

TEST(DocumentedEvents, AreAll) {
    // Finds declarations such as EventOf<Payload> some_event{"some-name"} and catches some-name.
    // The type may not contain a semicolon, which keeps a match within one statement, while \s+
    // also allows a line break before the constant's name.
    const RE2 constant(R"re(EventOf<[^;]*>\s+\w+\{"([a-z-]+)"\})re");
    for (const std::string& file : files_below(project_folder() / "src")) {
        const std::string source = read_file(project_folder() / "src" / file);
        re2::StringPiece rest(source);
        for (std::string name; RE2::FindAndConsume(&rest, constant, &name);)
            EXPECT_TRUE(events.contains(name)) << name;
    }
}
