// For tests that let dice choose what a player does. Its days are a class with these two:
//
//     void make(std::uint32_t number); // each move has dice of its own, so that others can be left out
//     std::string story() const;
//
// A failure tells the seed and the moves. To play them again, or only some of them, or for longer:
//
//     DICE_SEED=7 DICE_MOVES="3 8 12" build/quick/tests-together --gtest_filter='DaysOfPlay.*'
//     DICE_SECONDS=3600 DICE_LENGTH=150 build/quick/tests-together --gtest_filter='DaysOfData.*'
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <random>
#include <sstream>

/// The same numbers on every machine.
class Dice {
public:
    explicit Dice(std::uint32_t seed) : engine_(seed) {}
    std::size_t below(std::size_t end) { return engine_() % end; }
    bool one_in(std::size_t count) { return below(count) == 0; }
    template <class List>
    auto& one_of(List& list) {
        return list[below(std::size(list))];
    }

private:
    std::mt19937 engine_;
};

inline std::uint32_t number_from(const char* variable, std::uint32_t otherwise) {
    const char* value = std::getenv(variable);
    return value == nullptr ? otherwise : static_cast<std::uint32_t>(std::stoul(value));
}

inline std::vector<std::uint32_t> chosen_moves(std::uint32_t moves_a_seed) {
    std::vector<std::uint32_t> numbers;
    if (const char* chosen = std::getenv("DICE_MOVES")) {
        std::istringstream text(chosen);
        for (std::uint32_t number = 0; text >> number;) numbers.push_back(number);
    } else {
        for (std::uint32_t number = 1; number <= number_from("DICE_LENGTH", moves_a_seed); ++number)
            numbers.push_back(number);
    }
    return numbers;
}

/// Ends with the first failure. With a thread or address sanitizer each seed has ten moves.
template <class Days>
void play_days(std::uint32_t seeds, std::uint32_t moves_a_seed) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(number_from("DICE_SECONDS", 0));
    const std::uint32_t first = number_from("DICE_SEED", 1);
    const std::uint32_t last = std::getenv("DICE_SEED") == nullptr ? seeds : first;
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    moves_a_seed = 10;
#endif
    int moves_made = 0;
    for (std::uint32_t seed = first; seed <= last || std::chrono::steady_clock::now() < end; ++seed) {
        Days days(seed);
        for (const std::uint32_t number : chosen_moves(moves_a_seed)) {
            days.make(number);
            ++moves_made;
            if (testing::Test::HasFailure()) {
                FAIL() << "DICE_SEED=" << seed << ", after these moves:\n" << days.story();
            }
        }
    }
    std::printf("%d moves\n", moves_made);
}
