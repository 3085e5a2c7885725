#pragma once
// Random numbers that a test can have again: a failure shows its seed, and TEST_SEED in the environment sets it.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>

class Dice : public std::mt19937 {
public:
    Dice() : Dice(chosenSeed()) {}

private:
    explicit Dice(unsigned seed)
        : std::mt19937(seed), m_trace(__FILE__, __LINE__, "TEST_SEED=" + std::to_string(seed)) {}
    static unsigned chosenSeed() {
        const char* const given = std::getenv("TEST_SEED");
        return given ? unsigned(std::strtoul(given, nullptr, 10)) : std::random_device()();
    }

    const testing::ScopedTrace m_trace;  // for failures on the thread that has made the dice
};
