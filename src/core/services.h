// The outside services that the launcher talks to: config/services.json, built into the program.
#pragma once

#include "core/json/records.h"

#include <string_view>

/// One section of the file, read into the record of the room that uses it.
template <class Section>
Section read_services(std::string_view section);

const json::Value& services_section(std::string_view section);

template <class Section>
Section read_services(std::string_view section) {
    return json::read_record_value<Section>(services_section(section));
}
