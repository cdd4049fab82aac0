// The tokens that must not leave this machine in a log: those that the launcher holds, and those that it has
// started a game with. A game or a mod may print one in any form.
#pragma once

#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <vector>

class KnownTokens {
public:
    /// Tells the tokens that a room holds at this moment. One that throws an Error holds none.
    using Holder = std::function<std::vector<std::string>()>;
    /// Only while the rooms are made.
    void add_holder(Holder holder) { holders_.push_back(std::move(holder)); }

    /// For the start of a game: these tokens and those held now stay known when they are renewed or dropped.
    void remember_with_held(std::vector<std::string> given);

    /// The text with "[REDACTED]" in the place of every known token, and of whatever has the form of a signed
    /// one ("eyJ….….…").
    std::string redact(std::string text) const;

private:
    std::vector<std::string> held() const;

    std::vector<Holder> holders_;
    mutable std::mutex mutex_; // guards remembered_; held for moments only
    std::set<std::string> remembered_;
};
