// Errors that reach outputs which nobody reads, in the whole engine; the test is its main loop.
#include "app/RunningEngine.h"
#include "files/paths/PathFunctions.h"
#include "headless/AppSwitches.h"
#include "services/errors/ErrorClusters.h"

namespace {

// Runs careless.kq, a unit that leaves its errors unread, and checks how the engine passes them to
// the unit named by gPathDefaultErrorHandlerKQ. LoadCareless sets the flag for this on the loaded
// unit, and Name sets the path. The named unit may let the program go on, stop it, be unable to
// run or never finish; gErrorHandlerCall is set while such a call is out. TearDown expects it to
// be null.
enum CarelessTerminal : int32_t { kCode, kRounds, kHandled, kEnds };

class UnhandledErrors : public RunningEngine {
protected:
    void TearDown() override
    {
        // The path is a global and would otherwise still name this test's unit in the next test.
        FDestroyPath(&gPathDefaultErrorHandlerKQ);
        RunningEngine::TearDown();
        // Asked after the engine has gone down, since a call may still be out until then.
        EXPECT_EQ(gErrorHandlerCall, nullptr);
    }
    static void Name(const char* path)
    {
        const PathRef place(path, PathRef::kStringUnix);
        gPathDefaultErrorHandlerKQ = FEmptyPath(gPathDefaultErrorHandlerKQ);
        ASSERT_EQ(FPathCpy(gPathDefaultErrorHandlerKQ, &place), kNoErr);
    }
    Gexon* LoadCareless()
    {
        Gexon* const unit = Load("careless.kq");
        // Changes the unit in memory and not its file, so it has to be done after each load.
        unit->m_persistFlags2 |= kKQHandlesErrors;
        return unit;
    }
};

TEST_F(UnhandledErrors, GoToTheUnitThatIsNamedForThem)
{
    Gexon* const careless = LoadCareless();
    Place("consoles.kq");
    Name("/c/consoles.kq");
    Set(careless, kRounds, 3);
    RunToEnd(careless);
    // Three rounds, three errors handled and three ends: the program goes on after each of them.
    EXPECT_EQ(Get(careless, kHandled), 3) << Lines();
    EXPECT_EQ(Get(careless, kEnds), 3);
    RemoveUnit(careless);
}

TEST_F(UnhandledErrors, StopTheProgramIfThatUnitSaysSo)
{
    Gexon* const careless = LoadCareless();
    Place("consoles.kq");
    Name("/c/consoles.kq");
    Set(careless, kCode, 13);
    Set(careless, kRounds, 1000);
    RunToEnd(careless);
    // Of 1000 rounds the first is the last: the unit for errors answers code 13 by stopping the
    // program.
    EXPECT_EQ(Get(careless, kHandled), 1);
    RemoveUnit(careless);
}

// Nobody waits for a unit that can't run.
TEST_F(UnhandledErrors, NeverKeepTheirProgram)
{
    Gexon* const careless = LoadCareless();
    RunToEnd(careless);
    EXPECT_EQ(Get(careless, kHandled), 0) << "no unit is named";
    // The first path names no file, the second the very unit that is running. Both rounds have to
    // end in either case.
    for (const char* const path : {"/c/nowhere.kq", "/c/careless.kq"}) {
        Name(path);
        Set(careless, kRounds, 2);
        RunToEnd(careless);
        EXPECT_EQ(Get(careless, kEnds), 2) << path;
    }
    RemoveUnit(careless);
}

TEST_F(UnhandledErrors, EndWithTheEngine)
{
    Gexon* const careless = LoadCareless();
    Place("endless.kq");
    Name("/c/endless.kq");
    ASSERT_EQ(ContextRunKQ(careless, 0, 0, 0), kNoErr);
    // Leaves the call out and removes nothing; TearDown has to end both units.
    RunUntil([] { return gErrorHandlerCall.load(); });
}

// Also while the unit for errors goes on.
TEST_F(UnhandledErrors, LetTheirProgramBeStopped)
{
    Gexon* const careless = LoadCareless();
    Place("endless.kq");
    Name("/c/endless.kq");
    for (int32_t round = 0; round < 3; round++) {
        ASSERT_EQ(ContextRunKQ(careless, 0, 0, 0), kNoErr);
        // The first round stops the program right after its start, the later ones while the unit
        // for errors is running.
        if (round)
            RunUntil([] { return gErrorHandlerCall.load(); });
        EXPECT_EQ(ContextDoResetKQ(careless), kNoErr);
        RunUntil([=] { return !IsActive(careless); });
    }
    // The errors go with that unit; the program can still be stopped.
    const PathRef place("/c/endless.kq", PathRef::kStringUnix);
    // The engine loaded this unit by itself, so the test has to find it by its path.
    Gexon* const endless = FindKQByIdentity(LinkIdentity::LinkIdentityFromPath(&place, gEditorJQContext));
    ASSERT_TRUE(endless);
    RunUntil([=] { return Get(endless, 0); });  // a stop before it has begun would find nothing to stop
    EXPECT_EQ(ContextDoResetKQ(endless), kNoErr);
    RunUntil([] { return !gErrorHandlerCall.load(); });
    FDestroyPath(&gPathDefaultErrorHandlerKQ);
    // So many rounds that the program is surely still running when it is stopped. No unit is named
    // any more, so this stop meets the program alone.
    Set(careless, kRounds, 1000000000);
    ASSERT_EQ(ContextRunKQ(careless, 0, 0, 0), kNoErr);
    EXPECT_EQ(ContextDoResetKQ(careless), kNoErr);
    RunUntil([=] { return !IsActive(careless); });
    RemoveUnit(careless);
}

}  // namespace
