/*
 * Checks that a Thread runs its proc on a named task of its own and can be started again, even
 * after a failed start. Observer notes what the task finds out about itself and how often it ran.
 * The tests read these fields after waitForExit or release, when the task is done with them.
 */
#include "hyx/osdep/OSException.h"
#include "hyx/osdep/Thread.h"
#include "platform/Tasks.h"
#include <clocale>
#include <gtest/gtest.h>
#include <thread>

using namespace fq::hyx::osdep;

namespace {

// Records the properties of its own task.
class Observer : public Thread {
public:
    // The task must end here: in the base destructor, the members and the proc of this class would
    // be gone already.
    ~Observer() override { release(); }

    TaskInfo info{};
    int32_t runs = 0;

protected:
    int32_t proc() override
    {
        ++runs;
        // This comes before the renaming, so the test sees the name given at the start.
        taskInfoGet(0, &info);
        setName("tRenamed");
        EXPECT_EQ(taskNameToId("tRenamed"), taskIdSelf());
        EXPECT_NE(uselocale(nullptr), LC_GLOBAL_LOCALE) << "the thread must have its own locale, as external libraries may change the global one";
        return 0;
    }
};

}  // namespace

TEST(Thread, RunsOnATaskOfItsOwn)
{
    Observer first, second;
    // A stack of 1000 bytes is raised to 32768, while the larger request below is kept.
    first.start(1000);
    first.waitForExit();
    second.start(100000);
    second.waitForExit();
    EXPECT_STREQ(first.info.name, "tFqHyx0");
    EXPECT_STREQ(second.info.name, "tFqHyx1");
    EXPECT_EQ(first.info.priority, 100);
    EXPECT_EQ(first.info.stackSize, 32768u);
    EXPECT_EQ(second.info.stackSize, 100000u);

    std::thread other([&] { first.waitForExit(); });  // later callers return at once
    other.join();
    first.release();
    first.start();
    // release has to wait for the second run, otherwise runs could still be 1 below.
    first.release();
    EXPECT_EQ(first.runs, 2);
}

TEST(Thread, ReturnsAtOnceWhenNothingRuns)
{
    Observer never;
    never.setName("tNobody");
    EXPECT_EQ(taskNameToId("tNobody"), -1);
    never.waitForExit();
    never.release();

    Observer failed;
    EXPECT_THROW(failed.start(0xF0000000), PosixError);  // the address space has no room for such a stack
    failed.waitForExit();
    failed.release();
    // The failed start must leave nothing behind that blocks this one.
    failed.start();
    failed.waitForExit();
    EXPECT_EQ(failed.runs, 1);
}
