#include "core/DeferredActions.h"
#include "support/DebugLines.h"
#include <gmock/gmock.h>
#include <stdexcept>

TEST(DeferredActions, WaitForTheOutermostOperation)
{
    DebugLines lines;
    DeferredActionAgent agent;
    std::string done;
    agent.Begin();
    agent.Begin();
    agent.Add([&] {
        done += 'a';
        agent.Add([&] { done += 'c'; });
    });
    agent.Add([] { throw std::runtime_error("fails"); });
    agent.Add([&] { done += 'b'; });
    agent.Finish();
    EXPECT_EQ(done, "");
    agent.Finish();
    EXPECT_EQ(done, "ab");
    lines.Take();
    agent.Finish();
    EXPECT_EQ(done, "abc");
    EXPECT_THAT(lines.Take(), testing::ElementsAre(DebugLine{kDWarn, "DeferredActionAgent count is negative"}));
    EXPECT_FALSE(agent.InProgress());
}
