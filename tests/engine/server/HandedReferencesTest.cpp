// A client opens a unit to call it, and passes its reference to another unit, which calls the first one, too.
#include "engine/support/RunningEngine.h"
#include "server/refs/KQRef.h"
#include "support/TimeLimit.h"

class HandedReferences : public RunningEngine {
protected:
    enum Terminal : int32_t { kTarget, kLeft, kRight, kTotal, kError };

    // Opens the unit as a client on the network does.
    static uint32_t Open(const char* file)
    {
        Place(file);
        const PathRef path(std::string("/c/") + file, PathRef::kStringUnix);
        uint32_t ref = 0;
        EXPECT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefReserve}, &ref), kNoErr);
        return ref;
    }

    const TimeLimit m_limit;
};

TEST_F(HandedReferences, AreCalled)
{
    for (const char* const file : {"sum.kq", "times.kq"}) {  // the second has an instance for each caller
        const uint32_t ref = Open(file);
        Gexon* const caller = Load("remotesum.kq");
        Set(caller, kTarget, ref);
        Set(caller, kLeft, 3);
        Set(caller, kRight, 4);
        RunToEnd(caller);
        EXPECT_EQ(Get(caller, kError), 0) << file;
        EXPECT_EQ(Get(caller, kTotal), file[0] == 's' ? 7 : 12) << file;
        RemoveUnit(caller);
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([] { return !gKQRefJar.Size(); });
    }
}

TEST_F(HandedReferences, EndWithTheirUnitDuringTheCall)
{
    const uint32_t ref = Open("stalls.kq");
    Gexon *const caller = Load("remotesum.kq"), *const called = TargetKQ(ref);
    Set(caller, kTarget, ref);
    ASSERT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr);
    RunUntil([=] { return KQIsCalledByRef(called); });
    RunUntil([=] { return called->m_execution.dataBlock->Header()->running != 0; });
    RemoveUnit(called);
    RunUntil([=] { return !IsActive(caller); });
    EXPECT_EQ(Get(caller, kError), kStoppedErr);
    RunUntil([] { return !gKQRefJar.Size(); });
    RemoveUnit(caller);
}
