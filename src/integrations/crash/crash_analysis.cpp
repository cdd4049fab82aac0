/*
 * Looks for known phrases in a game's log and crash report and answers with a prepared German
 * diagnosis. diagnose() lowers both texts, cuts out harmless phrases and walks the table of causes
 * from the top; the first that fits is copied out, and when none does, the answer is unknown with
 * the exit code in its title. classify_crash_log() then adds the number of lines. The table
 * depends on its order and on signs in lower case.
 */
#include "integrations/crash/crash_analysis.h"

#include "core/text/text.h"

#include <algorithm>
#include <cstring>

namespace integrations {
namespace {

// The suggestions and loader_error are copied into causes when that is initialised. Globals of one
// file are initialised from top to bottom, so they have to stand above it.
const CrashSuggestion more_memory{
    "RAM erhöhen", "Öffne die Profileinstellungen und erhöhe den maximalen RAM auf mindestens 4 GB.",
    "open_profile_settings"};
const CrashSuggestion repair{"Profil reparieren",
                             "Fehlende oder beschädigte Spieldateien werden neu heruntergeladen.",
                             "repair_profile"};
const CrashSuggestion other_java{"Java herunterladen",
                                 "Gehe zu Einstellungen → Java und lade die passende Java-Version herunter.",
                                 "open_settings_java"};
const CrashSuggestion new_drivers{"Grafiktreiber aktualisieren",
                                  "Aktualisiere deine Grafiktreiber auf die neueste Version.",
                                  "open_external_gpu_drivers"};
const CrashSuggestion reinstall_loader{
    "Loader neu installieren",
    "Installiere den Mod-Loader für dieses Profil erneut über die Profileinstellungen.", "reinstall_loader"};

// Shared by two causes, one of which looks at log and report together while the other lets the
// report decide.
const CrashAnalysis loader_error{
    CrashCategory::loaderError,
    "Loader-Fehler beim Start",
    "Der Mod-Loader (Fabric / Forge / NeoForge) konnte nicht korrekt initialisiert werden.",
    {reinstall_loader, repair}};

// The title and the action are the same each time; the detail says what to look for in the mods.
CrashSuggestion check_mods(std::string detail) { return {"Mods prüfen", std::move(detail), "open_mods"}; }

struct Cause {
    // The text is lowered before the search but the signs are not, so one with a capital letter
    // would never be found.
    std::vector<std::string_view> signs; // any of them, in lower case
    CrashAnalysis diagnosis;
    // With a report, only that is searched; without one, the log has to do. A
    // "classnotfoundexception" that stands in the log alone thus counts when there is no report,
    // but not beside a report that lacks it.
    bool report_decides = false;            // its signs stand in many a log without harm
    // Works besides signs, not instead of them: one of those is enough by itself.
    std::string_view sign_beside_mods = {}; // counts only where "mod" stands too, however far away
};

/// The first that fits is the cause.
const Cause causes[] = {
    {{"lang.outofmemoryerror", "java heap space", "gc overhead limit exceeded"},
     {CrashCategory::outOfMemory,
      "Minecraft hatte zu wenig RAM",
      "Das Spiel ist abgestürzt, weil der Java-Heap-Speicher erschöpft war. Erhöhe den maximalen RAM in den "
      "Profileinstellungen.",
      {more_memory, repair}}},
    {{"unsupportedclassversionerror", "has been compiled by a more recent version", "class file version",
      "vm' (java) "},
     {CrashCategory::wrongJavaVersion,
      "Falsche Java-Version",
      "Das Spiel benötigt eine neuere Java-Version als die aktuell verwendete.",
      {other_java}}},
    {{"exception_access_violation", "segmentation fault",
      "a fatal error has been detected by the java runtime"},
     {CrashCategory::nativeCrash,
      "JVM-Absturz (nativer Fehler)",
      "Die Java Virtual Machine ist durch einen nativen Fehler abgestürzt. Ursachen sind häufig veraltete "
      "Grafiktreiber oder inkompatible Native-Bibliotheken.",
      {repair, new_drivers}}},
    {{"mixin apply failed", "mixin apply error", "mixinfailedexception", "mixinapplicationerror",
      "failed to apply mixin", "critical injection failure"},
     {CrashCategory::mixinConflict,
      "Mixin-Konflikt zwischen Mods",
      "Zwei oder mehr Mods verändern dieselben Spielklassen und sind inkompatibel.",
      {check_mods("Prüfe, ob du inkompatible oder veraltete Mods installiert hast."), repair}}},
    {{"duplicate mod", "conflicting modid"},
     {CrashCategory::modConflict,
      "Doppelte Mod-ID erkannt",
      "Eine Mod ist mehrfach im Profilordner vorhanden. Entferne doppelte Mod-Dateien.",
      {check_mods("Öffne die Mod-Verwaltung und entferne doppelte Mod-Dateien.")}},
     /*report_decides*/ false,
     /*sign_beside_mods*/ "already present"},
    {{"manifestentryverifier.<init>"}, loader_error}, // Forge 34.1.27 to 36.2.25 on a newer Java 8
    {{"incompatible mods found!", "incompatible mod set", "could not find required dependency",
      "missing required mod", "missing or unsupported mandatory dependencies", "\tcurrently, ",
      "nosuchmethoderror", "classnotfoundexception", "noclassdeffounderror"},
     {CrashCategory::missingDependency,
      "Fehlende Mod-Abhängigkeit",
      "Eine installierte Mod benötigt eine andere Mod oder Version, die nicht vorhanden ist.",
      {check_mods("Prüfe in der Mod-Verwaltung, ob alle Abhängigkeiten installiert sind."), repair}},
     /*report_decides*/ true},
    {{"fmlmixinerrored", ".loaderexception", "modloadingexception", "mod loading error",
      "loading errors encountered"},
     loader_error,
     /*report_decides*/ true},
};

/// In lower case.
std::string without_harmless_signs(std::string_view text) {
    std::string lowered = to_lower(text);
    // These would otherwise fit the signs of missingDependency. The opening bracket matters:
    // "caused by: java.lang.classnotfoundexception" has none before it, so it stays and counts.
    for (const std::string_view harmless : {
             "(java.lang.classnotfoundexception",          // a mixin for a mod that isn't there
             "noclassdeffounderror: could not initialize", // the class is there
         })
        lowered = replace_all(lowered, harmless, "");
    return lowered;
}

CrashAnalysis diagnose(const CrashLogs& logs, std::optional<std::int32_t> exit_code) {
    const std::string report = without_harmless_signs(logs.report.value_or(""));
    // The line break keeps the end of the log and the start of the report from forming a sign
    // together.
    const std::string both = without_harmless_signs(logs.log) + "\n" + report;
    // The order decides between several fitting causes: with "java heap space" and "mixin apply
    // failed" in the same text the result is outOfMemory, which stands higher. Put a narrow cause
    // above a broad one.
    for (const Cause& cause : causes) {
        const std::string& text = cause.report_decides && logs.report ? report : both;
        // Several times as fast as find(), which stops at every first letter.
        const auto stands = [&text](std::string_view sign) {
            // An empty sign would be found in every text, and most causes leave sign_beside_mods
            // empty.
            return !sign.empty() && memmem(text.data(), text.size(), sign.data(), sign.size()) != nullptr;
        };
        if (std::ranges::any_of(cause.signs, stands) || (stands(cause.sign_beside_mods) && stands("mod")))
            return cause.diagnosis;
    }
    // Without a code the title simply ends after "abgestürzt"; a code of 0 is shown like any
    // other.
    const std::string code = exit_code ? " (Exit-Code " + std::to_string(*exit_code) + ")" : "";
    return {CrashCategory::unknown,
            "Minecraft ist abgestürzt" + code,
            "Der genaue Absturzgrund konnte nicht automatisch erkannt werden. Lade das Protokoll hoch, um "
            "Support zu erhalten.",
            {repair}};
}

// A last line without a line break counts too: "a\nb" and "a\nb\n" both have 2 lines, an empty
// text has 0.
std::uint32_t count_lines(std::string_view text) {
    const bool last_is_open = !text.empty() && !text.ends_with('\n');
    return static_cast<std::uint32_t>(std::ranges::count(text, '\n') + last_is_open);
}

} // namespace

CrashAnalysis classify_crash_log(const CrashLogs& logs, std::optional<std::int32_t> exit_code) {
    CrashAnalysis analysis = diagnose(logs, exit_code);
    // Counts the texts as they were read, not the lowered ones with phrases cut out.
    analysis.logLineCount = count_lines(logs.log) + count_lines(logs.report.value_or(""));
    return analysis;
}

} // namespace integrations
