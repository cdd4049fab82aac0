/*
 * Walks and extends nested objects: lookups answer a missing step with nullptr or empty text.
 */
#include "core/json/value.h"

namespace json {

const Value* Value::find(std::string_view key) const {
    const Object* object = get<Object>();
    if (object == nullptr) return nullptr;
    auto found = object->find(key);
    return found == object->end() ? nullptr : &found->second;
}

const Value* Value::find(std::initializer_list<std::string_view> path) const {
    // An empty path gives this value itself.
    const Value* value = this;
    for (std::string_view key : path) {
        value = value->find(key);
        if (value == nullptr) return nullptr;
    }
    return value;
}

std::string Value::text_at(std::initializer_list<std::string_view> path) const {
    const std::string* text = find<std::string>(path);
    return text == nullptr ? std::string() : *text;
}

Value& Value::operator[](std::string_view key) {
    // Anything but an object, be it null, text or an array, is replaced by an empty object here.
    if (get<Object>() == nullptr) held_ = Object();
    return (*get<Object>())[std::string(key)];
}

} // namespace json
