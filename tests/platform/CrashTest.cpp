/*
 * Checks in gtest's child processes that a fatal signal still ends the process. The crash handler
 * itself calls abort, so SIGFPE has to end as SIGABRT, with the text on stderr.
 */
#include "platform/Console.h"
#include <csignal>
#include <cstdlib>
#include <gtest/gtest.h>
#include <unistd.h>

TEST(Crash, EndsTheProcessAlsoWhenItsDescriptionFails)
{
    const auto crash = [] {
        alarm(60);  // ends a test that hangs
        DescribeCrashes([] {
            WriteToConsole("The engine crashed\n");
            abort();
        });
        raise(SIGFPE);
    };
    EXPECT_EXIT(crash(), testing::KilledBySignal(SIGABRT), "The engine crashed");
}

TEST(Crash, EndsTheProcessAlsoWhenSomebodySendsIt) { EXPECT_EXIT(raise(SIGILL), testing::KilledBySignal(SIGILL), ""); }
