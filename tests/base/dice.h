#pragma once
// Random numbers that a test can repeat: a failure prints their seed, and the environment variable TEST_SEED sets it.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>

class Dice : public std::mt19937 {
public:
    explicit Dice(unsigned usualSeed = std::random_device()()) : Dice(std::getenv("TEST_SEED"), usualSeed) {}

private:
    Dice(const char* given, unsigned usualSeed)
        : m_seed(given ? unsigned(std::strtoul(given, nullptr, 10)) : usualSeed),
          m_trace(__FILE__, __LINE__, "TEST_SEED=" + std::to_string(m_seed)) {
        seed(m_seed);
    }

    const unsigned m_seed;
    const testing::ScopedTrace m_trace;  // adds the seed to failures on the thread that has created the dice
};
