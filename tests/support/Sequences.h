// Tests with random operations: after each operation, everything that can be read is compared with a small model. The short run always
// has the same sequences. FQ_SOAK runs other sequences for so many seconds. FQ_SEED runs only the one that a failure has named.
#pragma once
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <iostream>
#include <optional>
#include <random>
#include <string>

class Sequence {
public:
    explicit Sequence(uint32_t seed) : m_seed(seed), m_random(seed) {}
    uint32_t Seed() const { return m_seed; }  // for tests with random numbers of their own
    uint32_t Below(uint32_t limit) { return uint32_t(m_random() % limit); }
    bool OneIn(uint32_t count) { return !Below(count); }
    template <class T, size_t size> T& OneOf(T (&values)[size]) { return values[Below(size)]; }
    void Note(const std::string& operation)
    {
        m_operations += "\n  " + operation;
        if (std::getenv("FQ_TELL"))  // also shows the operations if the process ends
            fprintf(stderr, "  %s\n", operation.c_str());
    }
    const std::string& Operations() const { return m_operations; }

private:
    const uint32_t m_seed;
    std::mt19937 m_random;
    std::string m_operations;
};

inline std::optional<std::chrono::milliseconds> SoakTime()
{
    const char* const soak = std::getenv("FQ_SOAK");
    return soak ? std::optional<std::chrono::milliseconds>(std::chrono::seconds(std::atoi(soak))) : std::nullopt;
}
// The time for tests without separate sequences, such as threads that disturb one another.
inline std::chrono::milliseconds TimeToRun(std::chrono::milliseconds usual) { return SoakTime().value_or(usual); }

// The seed for a test that uses one generator all the time. Long runs get a new seed each time, and print it.
inline uint32_t SeedOfRun(uint32_t usual)
{
    const char* const only = std::getenv("FQ_SEED");
    if (!only && !SoakTime())
        return usual;
    const uint32_t seed = only ? uint32_t(std::strtoul(only, nullptr, 10)) : std::random_device()();
    std::cout << "FQ_SEED=" << seed << std::endl;
    return seed;
}

// Runs sequences one after the other, each with a new seed.
template <class Run> void RunSequences(uint32_t count, Run run)
{
    using Clock = std::chrono::steady_clock;
    const char* const only = std::getenv("FQ_SEED");
    const auto soak = SoakTime();
    const auto end = Clock::now() + TimeToRun({});
    const uint32_t first = only ? uint32_t(std::strtoul(only, nullptr, 10)) : soak ? std::random_device()() : 1;
    for (uint32_t seed = first; only ? seed == first : soak ? Clock::now() < end : seed - first < count; seed++) {
        Sequence sequence(seed);
        if (soak)
            std::cout << "FQ_SEED=" << seed << std::endl;  // printed first, in case the sequence hangs
        run(sequence);
        if (testing::Test::HasFailure()) {
            ADD_FAILURE() << "FQ_SEED=" << seed << sequence.Operations();
            return;
        }
    }
}

// Counts the rounds of a test: for (Rounds rounds(1000); rounds.GoOn();). With FQ_SOAK, the time decides instead of the number.
class Rounds {
public:
    explicit Rounds(uint32_t usual) : m_usual(usual) {}
    bool GoOn()
    {
        if (testing::Test::HasFailure() || (m_isLong ? std::chrono::steady_clock::now() > m_end : m_count == m_usual))
            return false;
        m_count++;
        return true;
    }
    uint32_t Count() const { return m_count; }  // 1 in the first round

private:
    const bool m_isLong = SoakTime().has_value();
    const std::chrono::steady_clock::time_point m_end = std::chrono::steady_clock::now() + TimeToRun({});
    const uint32_t m_usual;
    uint32_t m_count = 0;
};
