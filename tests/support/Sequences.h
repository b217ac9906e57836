// Operations follow each other at random, and a test compares all that can be read with a small model after each. The short run
// always has the same sequences. FQ_SOAK: so many seconds with other ones. FQ_SEED: only the one that a failure has named.
#pragma once
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>
#include <string>

class Sequence {
public:
    explicit Sequence(uint32_t seed) : m_seed(seed), m_random(seed) {}
    uint32_t Seed() const { return m_seed; }  // for those who draw otherwise
    uint32_t Below(uint32_t limit) { return uint32_t(m_random() % limit); }
    bool OneIn(uint32_t count) { return !Below(count); }
    template <class T, size_t size> T& OneOf(T (&values)[size]) { return values[Below(size)]; }
    void Note(const std::string& operation)
    {
        m_operations += "\n  " + operation;
        if (std::getenv("FQ_TELL"))  // for those that end the process
            fprintf(stderr, "  %s\n", operation.c_str());
    }
    const std::string& Operations() const { return m_operations; }

private:
    const uint32_t m_seed;
    std::mt19937 m_random;
    std::string m_operations;
};

// Each run begins anew, with another sequence.
template <class Run> void RunSequences(uint32_t count, Run run)
{
    using Clock = std::chrono::steady_clock;
    const char *const soak = std::getenv("FQ_SOAK"), *const only = std::getenv("FQ_SEED");
    const auto end = Clock::now() + std::chrono::seconds(soak ? std::atoi(soak) : 0);
    const uint32_t first = only ? uint32_t(std::strtoul(only, nullptr, 10)) : soak ? std::random_device()() : 1;
    for (uint32_t seed = first; only ? seed == first : soak ? Clock::now() < end : seed - first < count; seed++) {
        Sequence sequence(seed);
        run(sequence);
        if (testing::Test::HasFailure()) {
            ADD_FAILURE() << "FQ_SEED=" << seed << sequence.Operations();
            return;
        }
    }
}
