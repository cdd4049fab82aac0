#include "profiles/known_tokens.h"

#include "core/error.h"
#include "core/text/text.h"

#include <re2/re2.h>

#include <algorithm>

std::vector<std::string> KnownTokens::held() const {
    std::vector<std::string> tokens;
    for (const Holder& holder : holders_)
        pass_over_errors([&] { std::ranges::move(holder(), std::back_inserter(tokens)); });
    return tokens;
}

void KnownTokens::remember_with_held(std::vector<std::string> given) {
    std::ranges::move(held(), std::back_inserter(given));
    std::lock_guard lock(mutex_);
    remembered_.insert(given.begin(), given.end());
}

std::string KnownTokens::redact(std::string text) const {
    std::vector<std::string> tokens = held();
    {
        std::lock_guard lock(mutex_);
        tokens.insert(tokens.end(), remembered_.begin(), remembered_.end());
    }
    // The longest first: one may be the beginning of another.
    std::ranges::sort(tokens, std::greater(), &std::string::size);
    for (const std::string& token : tokens) {
        if (!token.empty() && text.find(token) != std::string::npos)
            text = replace_all(text, token, "[REDACTED]");
    }
    // Others, such as one from before the last renewal, are known by their form.
    static const RE2 signed_token(R"(eyJ[\w-]*(?:\.[\w-]*){2,})");
    RE2::GlobalReplace(&text, signed_token, "[REDACTED]");
    return text;
}
