/*
 * Parses the built-in configuration text once, on first use, and hands out references into that
 * one tree.
 */
#include "core/services.h"

extern const char services_text[];

const json::Value& services_section(std::string_view section) {
    static const json::Value all = json::parse(services_text);
    if (const json::Value* found = all.find(section)) return *found;
    throw Error("config/services.json has no section \"" + std::string(section) + "\"");
}
