// Program units that run in the whole engine; the test is its main loop.
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "components/IDebugger.h"
#include "components/IEditor.h"
#include "components/PostWork.h"
#include "engine/support/Pumps.h"
#include "engine/support/RunningEngine.h"
#include "exec/calls/ResetList.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/CProcs.h"
#include "exec/running/ExternalCallers.h"
#include "exec/systems/ESystem.h"
#include "files/resources/ResourceManager.h"
#include "host/downloads/Hierarchy.h"
#include "host/RTEmbEditor.h"
#include "linker/close/AutoCloseOperation.h"
#include "loading/KQLoad.h"
#include "loading/OpenInstrument.h"
#include "platform/Processor.h"
#include "server/properties/KQProperties.h"
#include "server/refs/ClassByPath.h"
#include "server/refs/KQRef.h"
#include "services/files/FileRefnums.h"
#include "support/ClassFiles.h"
#include "support/Each.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include "support/TimeLimit.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/graph/BadRefs.h"
#include "units/KQDisposal.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <array>
#include <chrono>
#include <deque>
#include <fstream>
#include <malloc.h>
#include <random>
#include <thread>
#include <vector>

namespace {

// Loads compiled units into a running engine, sets their inputs by terminal number, runs them, and
// compares outputs, states, references and log lines. The test's thread is the engine's main
// thread, so the end of a run and whatever else is posted is handled while a test is in RunUntil,
// RunToEnd or RunIdleStep. A test therefore usually starts a unit, keeps the loop going until the
// unit is inactive, and then reads its outputs and removes it. Callees are found by name in memory
// or in folders, so they are loaded or placed before their callers. Later tests turn to damaged
// files, classes, libraries and priorities.
class RunUnitTest : public RunningEngine {
protected:
    using RunningEngine::RunningEngine;

    // Loads copies of the relay, each for an execution system of its own kind.
    std::vector<Gexon*> LoadRelays(int32_t count)
    {
        std::vector<Gexon*> units;
        for (int32_t i = 0; i < count; i++) {
            // Units are identified by their names, so each copy needs one of its own.
            units.push_back(Load("relay.kq", "relay" + std::to_string(i) + ".kq"));
            units[i]->m_priority = int16_t(i % kESystemPriorities);
            // Where the remainder is 0 the unit gets -1 instead, and so asks for no execution
            // system of its own.
            units[i]->m_prefExecSystem = i % kESystemClasses ? i % kESystemClasses : -1;
            // This comes after both assignments, which only change the unit's fields.
            MarkExecSystem(units[i]);
        }
        return units;
    }
    static IKQExecutionState* StateOf(Gexon* unit) { return &unit->m_execution; }
    static TargetExecBehavior* Behavior() { return GetMyComputerJQContext()->ExecBehavior(); }
};

// Terminals of sum.kq by number. The tests leave the right operand at its default, which is 2
// judging by the totals. The count goes up with each run, as the unit keeps it between runs.
enum SumTerminal : int32_t { kLeft, kRight, kTotal, kCount };
// A relay that runs to its end gives back the number of rounds that it was told to make.
enum RelayTerminal : int32_t { kRounds, kRelayTotal };

}  // namespace

TEST_F(RunUnitTest, TurnsInputsIntoOutputsAndIsIdleAgain)
{
    Gexon* const unit = Load("sum.kq");
    int32_t runs = 0;
    for (const int32_t left : {40, -2, 7}) {
        Set(unit, kLeft, left);
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr) << testing::PrintToString(m_lines.Take());
        // The run may be over on its thread already, but the main thread hasn't handled its end
        // yet. Until it does, the unit counts as active and a second start is refused.
        EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kWrongStateErr);
        RunUntil([=] { return !IsActive(unit); });
        // The inputs 40, -2 and 7 give 42, 0 and 9, so a total left over from the run before would
        // be noticed.
        EXPECT_EQ(Get<int32_t>(unit, kTotal), left + 2);
        EXPECT_EQ(Get<int32_t>(unit, kCount), ++runs);
        EXPECT_EQ(unit->m_execution.GetKQExecState(), uint32_t(kKQIdle));
    }
    RemoveUnit(unit);
}

// A unit with the callee's name is in memory already, but has other terminals.
TEST_F(RunUnitTest, AUnitThatWasCompiledForOtherTerminalsIsBad)
{
    // Loads another unit under the callee's name, so that the caller finds a unit with the right
    // name and the wrong terminals.
    Load("doubles.kq", "sum.kq");
    Gexon* const unit = Load("sumtwice.kq");
    EXPECT_EQ(unit->m_execution.GetKQExecState(), uint32_t(kKQBad));
    EXPECT_NE(ContextRunKQ(unit, 0, false, 0), kNoErr);
    // The new check finds a callee of the right name again, and must still compare the terminals
    // before it lets the caller run.
    RecheckKQBaseRefs(unit, false);  // as after a class that the unit uses has been loaded completely
    EXPECT_EQ(unit->m_execution.GetKQExecState(), uint32_t(kKQBad));
    RemoveUnit(unit);  // this also removes units that only it calls
}

// Terminals of sumtwice.kq. Its total is the sum of the three inputs, and the last terminal passes
// on the count that sum.kq keeps.
enum TwiceTerminal : int32_t { kFirst, kSecond, kThird, kTwiceTotal, kCalls };

TEST_F(RunUnitTest, CallsAnotherUnit)
{
    Gexon* const callee = Load("sum.kq");
    Gexon* const unit = Load("sumtwice.kq");
    // Each run calls the callee twice, so its count is 2, 4 and 6 after the three runs. The third
    // input follows it, which makes the totals 1202, 1204 and 1206.
    for (int32_t calls = 2; calls <= 6; calls += 2) {
        Set(unit, kFirst, 1000);
        Set(unit, kSecond, 200);
        Set(unit, kThird, calls);
        RunToEnd(unit);
        EXPECT_EQ(Get<int32_t>(unit, kTwiceTotal), 1200 + calls);
        EXPECT_EQ(Get<int32_t>(unit, kCalls), calls);
    }
    // The callee has to be idle again as well, although it was never started by itself.
    EXPECT_EQ(callee->m_execution.GetKQExecState(), uint32_t(kKQIdle));
    RemoveUnit(unit);
}

class AnxiousEngine : public RunUnitTest {
protected:
    // The setting is handed to the constructor because the engine has to find it when it starts.
    AnxiousEngine() : RunUnitTest("AnxiousMemoryDeallocation=True\n") {}
};

TEST_F(AnxiousEngine, TakesBackTheMemoryOfEachCallee)
{
    Load("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    Set(unit, 0, 2);
    // Drops the lines about loading, so that the line looked for below must come from the run.
    m_lines.Take();
    RunToEnd(unit);
    EXPECT_NE(Lines().find("Anxious deallocation recovered "), std::string::npos);
    RemoveUnit(unit);
}

TEST_F(RunUnitTest, LoadsWhatItCallsFromBesideIt)
{
    // The callee is only copied into the folder of its caller and not loaded, so loading the
    // caller has to bring it.
    std::filesystem::copy_file(UNIT_FILES "/sum.kq", RootFolder() + "/c/sum.kq");
    Gexon* const unit = Load("sumtwice.kq");
    Set(unit, kSecond, 7);
    RunToEnd(unit);
    // The first and the third input keep their defaults, so the total of 7 comes from the second
    // input alone.
    EXPECT_EQ(Get<int32_t>(unit, kTwiceTotal), 7);
    RemoveUnit(unit);
    EXPECT_EQ(FindKQByName("sum.kq"), nullptr);  // no other unit called it
}

TEST_F(RunUnitTest, LoadsWhatItCallsFromTheEnginesFolders)
{
    enum { kSide, kVolume };
    // The file lies in a subfolder of the library, so the search has to go deeper than the
    // library's own folder.
    const std::filesystem::path folder = RootFolder() + "/c/fq-rt/kq.lib/powers";
    std::filesystem::create_directories(folder);
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/cubes.kq", folder / "cubes.kq");
    Gexon* const unit = Load("volumes.kq");
    RunToEnd(unit);
    // No input is set, so this is computed from the default of the side; 27 is 3 * 3 * 3.
    EXPECT_EQ(Get(unit, kVolume), 27) << Lines();
    RemoveUnit(unit);
}

TEST_F(RunUnitTest, IsBadWithoutWhatItCalls)
{
    // The caller is loaded even though its callee is nowhere to be found, but it may not run.
    Gexon* unit = Load("sumtwice.kq");
    EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kKQBadErr);
    RemoveUnit(unit);
    Gexon* const callee = Load("sum.kq");
    // The caller is loaded again now that the callee is in memory, because the first copy was
    // removed.
    unit = Load("sumtwice.kq");
    EXPECT_FALSE(unit->IsBad());
    // Removing the callee must make the caller bad at once. Otherwise its next run would call a
    // unit that is gone.
    RemoveUnit(callee);
    EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kKQBadErr);
    RemoveUnit(unit);
}

TEST_F(RunUnitTest, NeitherAUnitWithoutItsCodeRunsNorItsCaller)
{
    Place("sum.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    int32_t file = 0;
    UHandle code = nullptr;
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &file, nullptr, nullptr), kNoErr);
    ASSERT_EQ(RGet(file, MakeQuadChar("KQCD"), 0, &code), kNoErr);
    // Takes the code out of the file and leaves the rest of the unit in place. The handle no
    // longer belongs to the file after this, so the test disposes of it.
    EXPECT_EQ(RRemove(code, file), kNoErr);
    DSDisposeHandle(code);
    EXPECT_EQ(RCloseFile(file), kNoErr);
    MgErr err = kNoErr;
    EXPECT_FALSE(LoadUnitAt("/c/sum.kq", GetMyComputerJQContext(), &err));
    EXPECT_NE(err, kNoErr);
    // The damaged callee lies beside the caller, so it is found but can't be loaded. The caller
    // must be as bad as if the file were missing.
    Gexon* const caller = Load("sumtwice.kq");
    EXPECT_EQ(ContextRunKQ(caller, 0, false, 0), kKQBadErr);
    RemoveUnit(caller);
}

TEST_F(RunUnitTest, FindsWhatItCallsInTheLibraries)
{
    // This is the user's library, where the engine's own was used above. Again the file lies in a
    // subfolder.
    const std::filesystem::path folder = std::filesystem::path(RootFolder()) / "c/fq-rt/user.lib/numbers";
    std::filesystem::create_directories(folder);
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/sum.kq", folder / "sum.kq");
    Gexon* const unit = Load("sumtwice.kq");
    EXPECT_FALSE(unit->IsBad()) << testing::PrintToString(m_lines.Take());
    RemoveUnit(unit);
}

// Terminals of tallies.kq: the number of rounds, the counts of two places that call a unit with
// instances of its own, and one of a unit with a pool.
enum TalliesTerminal : int32_t { kTallyRounds, kOften, kSeldom, kPooled };

TEST_F(RunUnitTest, GivesEachPlaceThatCallsAReentrantUnitAnInstance)
{
    Load("tally.kq");
    Load("pooltally.kq");
    Gexon* const unit = Load("tallies.kq");
    for (int32_t run = 1; run <= 3; run++) {
        Set(unit, kTallyRounds, 5);
        RunToEnd(unit);
        // The counts are 10, 20, 30 here and 1, 2, 3 at the other place. They grow over the runs
        // because each place keeps its instance, and they would mix if both places shared one.
        EXPECT_EQ(Get<int32_t>(unit, kOften), 10 * run);
        EXPECT_EQ(Get<int32_t>(unit, kSeldom), run);
        // Which instance of the pool serves a call isn't fixed, so no exact count can be expected.
        EXPECT_GT(Get<int32_t>(unit, kPooled), 0);
    }
    RemoveUnit(unit);
}

TEST_F(RunUnitTest, GivesPlacesAnInstanceBeforehandAlsoIfOthersShareAPool)
{
    Load("pooltally.kq");
    Gexon* const unit = Load("ownsboth.kq");
    for (int32_t run = 1; run <= 3; run++) {
        RunToEnd(unit);
        // The two places count separately over the runs, to 2, 4, 6 and 1, 2, 3, although another
        // callee has a pool.
        EXPECT_EQ(Get<int32_t>(unit, 0), 2 * run);
        EXPECT_EQ(Get<int32_t>(unit, 1), run);
    }
    RemoveUnit(unit);
}

TEST_F(RunUnitTest, HasTheOutputsClearedIfItsOptionsSaySo)
{
    struct Editor : IEditor {
        void ClearIndicators(Gexon* unit) override { cleared.push_back(unit); }
        std::vector<const Gexon*> cleared;
    };
    static Editor editor;  // static, as a thread may still leave one of its functions
    Gexon *const wipes = Load("wipes.kq"), *const sum = Load("sum.kq");
    IEditor* const usual = &Component<IEditor>::Get();
    Component<IEditor>::Provide(&editor);
    for (Gexon* const unit : {wipes, sum, wipes})
        RunToEnd(unit);
    Component<IEditor>::Provide(usual);
    // Only wipes.kq has the option. It ran twice, with a run of the other unit in between, so
    // exactly two entries are expected.
    EXPECT_EQ(editor.cleared, std::vector<const Gexon*>(2, wipes));
    RemoveUnit(wipes);
    RemoveUnit(sum);
}

// Callers that leave a value out use the unit's own place for it.
TEST_F(RunUnitTest, HasOnePlaceForAnOutputAndTheInputWhoseMemoryItShares)
{
    constexpr int32_t kList = 2, kLonger = 5;
    Gexon* const unit = Load("adjust.kq");
    const KQParam* const own = unit->m_execution.dataBlock->Header()->paramTable->Params();
    // Checked first, because two missing places would be equal as well.
    EXPECT_NE(own[kList].value, nullptr);
    EXPECT_EQ(own[kLonger].value, own[kList].value);
    RemoveUnit(unit);
}

// Neither call waits for the end of the other.
TEST_F(RunUnitTest, TwoClumpsCallAReentrantUnitAtTheSameTime)
{
    Load("meets.kq");
    Gexon* const unit = Load("pair.kq");
    for (int32_t run = 0; run < 3; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get<int32_t>(unit, 0), 2);
    }
    RemoveUnit(unit);
}

// Each nested call has the whole stack again, however deep the nesting is.
TEST_F(RunUnitTest, CallsLieAsDeepAsTheyLike)
{
    // One more call is nested for each step, and the unit gives back how deep it came. The number
    // has to be high enough that calls sharing one stack would run out of it.
    constexpr int32_t kSteps = 300;
    Gexon* const unit = Load("descends.kq");
    Set(unit, 0, kSteps);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, 1), kSteps);
    RemoveUnit(unit);
}

// A host may report a program as idle whose run is still in a call. The callee is removed only after that run has ended.
TEST_F(RunUnitTest, GoesTogetherWithWhatItCalls)
{
    const TimeLimit limit;
    Gexon* const units[] = {Load("endless.kq"), Load("caller.kq")};
    ASSERT_EQ(ContextRunKQ(units[1], 0, false, 0), kNoErr);
    // The counter of the endless unit moves once the call has arrived there, so the caller is now
    // in the middle of a call.
    RunUntil([&] { return Get(units[0], 0) > 0; });
    // Imitates such a host: the state says idle while the run is still in the callee.
    units[1]->m_execution.SetKQExecState(kKQIdle, false);
    const AutoCloseOperation operation(AutoCloseOperation::kDirect);
    // The callee comes first in the list. It must still stay until the run of its caller, which
    // comes second, has ended.
    for (Gexon* const unit : units)
        unit->MarkAndPurge(0, 1);
}

// By the time that all threads have left the callee, other memory lies where the caller's code was.
TEST_F(RunUnitTest, ACallersCodeMayGoBeforeAllThreadsHaveLeftTheCallee)
{
    Gexon* const callee = Load("lingers.kq");
    // Without this the callee would go together with its last caller, and the test needs it for
    // longer.
    callee->SetPurgeability(false);
    Gexon* const unit = Load("entrusts.kq");
    // A copy of the address and the size, because the unit and its block are gone when they are
    // compared below.
    const AlignedBlock code = *unit->m_execution.codeBlock;
    RunToEnd(unit);
    RemoveUnit(unit);

    std::vector<void*> others;
    // True if the block covers the first byte of the old code. With code at 0x5000 and a size of
    // 0x200, a block at 0x4f00 covers it, while one at 0x4e00 ends just before it.
    const auto liesThere = [&](void* other) { return other <= code.data && code.data < static_cast<uint8_t*>(other) + code.size; };
    do {
        // The blocks are kept until the end, so that each new one has to lie elsewhere and one of
        // them finally gets the old place. The search gives up after 100 blocks.
        others.push_back(CodeMemoryNew(uint32_t(code.size)));
        ASSERT_TRUE(others.back());
        // Overwrites what was there, so that a thread that came back to the caller's code would
        // not find it by luck.
        std::memset(others.back(), 0, size_t(code.size));
    } while (!liesThere(others.back()) && others.size() < 100);
    RunUntil([=] { return Get(callee, 0) == 1; });
    // Takes back the protection from above, so that the callee can now be removed.
    callee->SetPurgeability(true);
    RemoveUnit(callee);  // once no thread is in its code
    std::ranges::for_each(others, CodeMemoryDispose);
}

// Another thread may then run the clump before the first one has left its code. The unit may be removed only when both have left it.
TEST_F(RunUnitTest, AClumpWhoseWaitIsOverAtOnceGoesOn)
{
    // What is tested depends on how two threads happen to meet, so it is tried several times with
    // a freshly loaded unit.
    for (int32_t round = 0; round < 5; round++) {
        Gexon* const unit = Load("hurries.kq");
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, 0), 100);
        RemoveUnit(unit);
    }
}

TEST_F(RunUnitTest, StopsAUnitThatNeverEnds)
{
    Gexon* const unit = Load("endless.kq");
    for (int round = 0; round < 3; round++) {
        // The counter keeps its value from the run before, so progress has to be measured from
        // there and not from zero.
        const auto before = Get<uint32_t>(unit, 0);
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return Get<uint32_t>(unit, 0) > before; });
        // This only asks for the stop. The end comes through the main loop, which runs in the next
        // line.
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_FALSE(IsResetInProgress());
    }
    RemoveUnit(unit);
}

TEST_F(RunUnitTest, StopsWhatAStoppedUnitHasCalled)
{
    Gexon* const callee = Load("endless.kq");
    const std::vector<Gexon*> callers{Load("caller.kq"), Load("caller.kq", "caller2.kq")};  // the second waits for its turn
    for (int round = 0; round < 3; round++) {
        for (Gexon* const unit : callers)
            ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        // One caller is in the callee and the other is in its queue. Stopping has to work for both
        // situations.
        RunUntil([=] { return callee->m_execution.dataBlock->Header()->entry.waitQueue->count == 1; });
        // The stop of the first caller may let the second one into the callee before that is
        // stopped in turn.
        for (Gexon* const unit : callers) {
            EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
            RunUntil([=] { return !IsActive(unit); });
        }
    }
    EXPECT_FALSE(IsResetInProgress());
    std::ranges::for_each(callers, RemoveUnit);
}

// Each program's folder holds a callee of its own, but units are identified by their names.
TEST_F(RunUnitTest, TwoProgramsWithCalleesOfOneNameShareTheFirst)
{
    std::vector<std::string> problems;
    std::vector<Gexon*> programs;
    for (const std::string folder : {"one", "two"}) {
        // Each program lies as one.kq or two.kq in the folder of that name, with its own sum.kq
        // beside it.
        const std::string path = "/c/" + folder + "/" + folder + ".kq", host = RootFolder() + "/c/" + folder;
        std::filesystem::create_directory(host);
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/sumtwice.kq", RootFolder() + path);
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/sum.kq", host + "/sum.kq");
        const PathRef place(path, PathRef::kStringUnix);
        // It gathers the problems of the load that follows. It goes at the end of each pass, so
        // they are copied out before that.
        LoadState load(LinkIdentity::LinkIdentityFromPath(&place, GetMyComputerJQContext()), LoadStateFlags::kNoDialog);
        // A null pointer is appended first, and opening the unit fills it in through its address.
        EXPECT_EQ(OpenInstrument(GetMyComputerJQContext(), &place, &programs.emplace_back(), LoadStateFlags::kForceIdle), kNoErr);
        problems.insert(problems.end(), load.problems.begin(), load.problems.end());
    }
    EXPECT_EQ(problems, std::vector<std::string>{"/c/two/sum.kq: not loaded, because /c/one/sum.kq has its name, and is in memory"});
    // The check before this one doesn't end the test, so an empty list is possible here and must
    // not be indexed.
    EXPECT_NE(Lines().find(problems.empty() ? "no problem" : problems[0]), std::string::npos);
    for (Gexon* const program : programs)
        RemoveUnit(program);
}

// Two stops wait at the same time. Each caller may dispose of its unit as soon as its own stop returns, so neither may return too early.
TEST_F(RunUnitTest, WaitsForEachUnitThatIsStopped)
{
    // The posted procedure can't capture anything, so it gets the units through statics.
    static Gexon *first, *second;
    static bool secondRuns;
    first = Load("endless.kq"), second = Load("endless.kq", "endless2.kq");
    for (Gexon* const unit : {first, second}) {
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        // An entry with a caller shows that the run has begun, so both stops meet units that are
        // really running.
        RunUntil([=] { return unit->m_execution.dataBlock->Header()->entry.caller; });
    }
    const auto stopSecond = [](void*, void*, void*, void*) {
        ContextResetDataSpace(second->m_execution.dataBlock, 1);
        secondRuns = IsActive(second);
    };
    // Starts out true, so that the test also fails if the posted stop is never carried out.
    secondRuns = true;
    // The procedure is only posted here. It is carried out while the stop below waits, so the
    // second stop is nested in the first.
    EXPECT_EQ(WPostProcEvent(stopSecond, false, 0, -1), kNoErr);
    ContextResetDataSpace(first->m_execution.dataBlock, 1);
    // The value was taken directly after the inner stop had returned, and shows whether that one
    // waited long enough. The outer stop is checked by the next line.
    EXPECT_FALSE(secondRuns);
    EXPECT_FALSE(IsActive(first));
    RemoveUnit(first);
    RemoveUnit(second);
}

TEST_F(RunUnitTest, EndsTheEngineAsAProgramWishes)
{
    Gexon* const unit = Load("quits.kq");
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    // The program sets this once it has asked for the end. The loop must not be stopping yet,
    // because the program is still running.
    RunUntil([=] { return Get<uint8_t>(unit, 0) != 0; });
    EXPECT_FALSE(MainLoop_Default::Inst()->IsStopping());
    EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
    RunUntil([] { return MainLoop_Default::Inst()->IsStopping(); });
    // The test still needs the loop for the end of the unit, so it withdraws the program's wish
    // after having seen it.
    MainLoop_Default::Inst()->CancelStop();
    RunUntil([=] { return !IsActive(unit) && !IsResetInProgress(); });
    RemoveUnit(unit);
}

TEST_F(RunUnitTest, RunsUnitsOfAllPrioritiesAtOnce)
{
    const std::vector<Gexon*> units = LoadRelays(8);
    // The last unit runs on the main thread itself, between the other work of the loop.
    units[7]->m_prefExecSystem = kUISystem;
    for (int32_t round = 1; round <= 5; round++) {
        for (size_t i = 0; i < units.size(); i++) {
            // Each unit has a number of its own in each round, for example 2003 for unit 3 in
            // round 2. A total from another unit or an earlier round would be noticed.
            Set(units[i], kRounds, int32_t(1000 * round + i));
            ASSERT_EQ(ContextRunKQ(units[i], 0, false, 0), kNoErr);
        }
        RunUntil([&] { return std::ranges::none_of(units, IsActive); });
        for (size_t i = 0; i < units.size(); i++)
            EXPECT_EQ(Get<int32_t>(units[i], kRelayTotal), int32_t(1000 * round + i));
    }
    std::ranges::for_each(units, RemoveUnit);
}

TEST_F(RunUnitTest, StartsAndStopsUnitsInAnyOrder)
{
    const std::vector<Gexon*> units = LoadRelays(6);
    // The fixed seed repeats the same random numbers, though the timing of the threads still
    // differs.
    std::mt19937 random(1);
    for (int step = 0; step < 150; step++) {
        Gexon* const unit = units[random() % units.size()];
        if (!IsActive(unit)) {
            // In three of four cases the run is so long that it has to be stopped. In the others
            // it makes 3 rounds and may end at the same moment as it is stopped.
            Set(unit, kRounds, random() % 4 ? 1 << 30 : 3);
            ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        } else {
            (void)ContextResetKQ(unit->m_execution.dataBlock, random() % 2);  // it may just have ended
        }
        // Without a step of the loop, the next command meets a unit whose end or stop hasn't been
        // handled yet.
        if (random() % 2)
            RunIdleStep(true);
    }
    for (Gexon* const unit : units)
        (void)ContextResetKQ(unit->m_execution.dataBlock, 1);
    RunUntil([&] { return std::ranges::none_of(units, IsActive) && ProcessResetDataSpaces(); });
    // After all this each unit must work like a new one, with nothing left of earlier rounds or
    // stops.
    for (Gexon* const unit : units) {
        Set(unit, kRounds, 7);
        RunToEnd(unit);
        EXPECT_EQ(Get<int32_t>(unit, kRelayTotal), 7);
    }
    std::ranges::for_each(units, RemoveUnit);
}

// Carries out on the main thread what another thread wants of a unit. The unit may have to refuse it at that moment.
static void Command(Gexon* unit, uint32_t what, std::atomic<bool>* isDone)
{
    DataSpace* const dataSpace = unit->m_execution.dataBlock;
    switch (what) {
    case 0: (void)ContextResetKQ(dataSpace, 0); break;
    case 1: (void)ContextResetKQ(dataSpace, 1); break;
    // This command turns free running on or off, so it may start the unit or let it come to its
    // end.
    case 2: (void)GetMyComputerJQContext()->ExecBehavior()->DoFreeRunCommand(&unit->m_execution, 0); break;
    // The callers pass numbers from 0 to 7, so five of the eight are starts and two are stops.
    default: (void)ContextRunKQ(unit, 0, false, 0);
    }
    *isDone = true;
}

static void ExpectUnused(const Gexon* unit)
{
    // What starts, calls and stops have raised must be back at zero. This holds only after the
    // resets have been processed, so callers wait for that first.
    const DSHeader* const header = unit->m_execution.dataBlock->Header();
    EXPECT_EQ(unit->m_execution.GetKQExecState(), uint32_t(kKQIdle)) << unit;
    EXPECT_EQ(unit->m_execution.reservedCount, 0) << unit;
    EXPECT_EQ(header->reservationCount, 0u) << unit;
    EXPECT_FALSE(header->running || header->entry.caller || header->entry.waitQueue->count) << unit;
    for (uint32_t i = 0; i < header->clumpCount; i++)
        EXPECT_EQ(header->clumps[i].isBeingStopped, 0) << unit;
}

// The units share callees, and run on all execution systems.
TEST_F(RunUnitTest, ManyThreadsStartAndStopUnitsAtRandom)
{
    // Counted in whole seconds, and the last second is used up. A test of one second therefore
    // takes between one and two.
    const time_t end = time(nullptr) + TimeToRun(std::chrono::seconds(1)).count() / 1000;
    std::vector<Gexon*> units = LoadRelays(4);
    for (const char* name : {"sum.kq", "endless.kq", "tally.kq", "pooltally.kq", "factorial.kq", "tallies.kq"})
        units.push_back(Load(name));
    // Several callers with the same callees, which are loaded above, so that calls queue up and
    // stops meet calls of others.
    for (int32_t i = 0; i < 3; i++)
        for (const std::string name : {"sumtwice", "caller"})
            units.push_back(Load(name + ".kq", name + std::to_string(i) + ".kq"));
    std::atomic<int> running = 8;
    std::deque<EngineThread> threads;
    for (int i = 0; i < 8; i++)
        threads.emplace_back([&, i] {
            // Each thread has its number as its seed, so its choices are the same each time,
            // though not the order among the threads.
            for (std::mt19937 random(i); time(nullptr) <= end;) {
                // The flag lies on this thread's stack and the main thread writes to it later. So
                // the thread mustn't go on before the flag is set.
                std::atomic<bool> isDone = false;
                EXPECT_EQ(PostWork<Command>({}, units[random() % units.size()], random() % 8, &isDone), kNoErr);
                while (!isDone)
                    ThSleep(random() % 3);
            }
            running--;
        });
    // The commands are carried out by the loop, so the main thread has to keep it running until
    // the last thread is through.
    RunUntil([&] { return !running; });
    for (Gexon* const unit : units) {
        // This comes before the stop, since a unit that still ran freely would start once more.
        unit->m_execution.SetKQFreeRun(false);
        (void)ContextResetKQ(unit->m_execution.dataBlock, 1);
    }
    RunUntil([&] { return std::ranges::none_of(units, IsActive) && ProcessResetDataSpaces(); });
    std::ranges::for_each(units, ExpectUnused);
    std::ranges::for_each(units, RemoveUnit);  // callers last: a unit is removed with its last caller
    EXPECT_EQ(GetMyComputerJQContext()->FirstKQ(), nullptr);
}

// Both programs call the same unit. It passes a stop on to its own callees, and may already work for the other program by then.
TEST_F(RunUnitTest, AStoppedCallerLeavesTheCallsOfOthersAlone)
{
    enum { kCheckRounds, kWrong, kCheckDone };
    // Hides the relay's terminal of the same name within this test.
    constexpr int32_t kRounds = 100'000;
    Gexon *const relay = Load("relay.kq"), *const between = Load("between.kq");
    Gexon *const stopped = Load("checks.kq", "stopped.kq"), *const other = Load("checks.kq", "other.kq");
    const DSHeader* const shared = between->m_execution.dataBlock->Header();
    // The entry's caller belongs to the data space of the program that the shared unit works for
    // at present. It is null while nobody calls the unit.
    const auto worksForStopped = [=] {
        const QElement* const caller = shared->entry.caller;
        return caller && caller->dataSpace->unit == stopped;
    };
    int32_t resets = 0;
    // Practically endless, so this program ends only by being stopped.
    Set(stopped, kCheckRounds, 1 << 30);
    Set(other, kCheckRounds, kRounds);
    ASSERT_EQ(ContextRunKQ(other, 0, false, 0), kNoErr);
    // The stopped program is started again whenever it has ended, and is stopped only while the
    // shared unit works for it. That is when the stop has to be passed on and could hit the other
    // program.
    for (; IsActive(other); RunIdleStep(true))  // without a pause
        if (!IsActive(stopped))
            EXPECT_EQ(ContextRunKQ(stopped, 0, false, 0), kNoErr);
        else if (worksForStopped())
            (void)ContextResetKQ(stopped->m_execution.dataBlock, 0), resets++;
    EXPECT_EQ(Get(other, kWrong), 0);
    EXPECT_EQ(Get(other, kCheckDone), kRounds);
    // Without a single stop at the right moment the test would have shown nothing.
    EXPECT_GT(resets, 0);
    (void)ContextResetKQ(stopped->m_execution.dataBlock, 1);
    RunUntil([&] { return !IsActive(stopped) && ProcessResetDataSpaces(); });
    for (Gexon* const unit : {relay, between, stopped, other})
        RemoveUnit(unit);
}

TEST_F(RunUnitTest, RunsFreelyUntilToldOtherwise)
{
    Gexon* const unit = Load("sum.kq");
    Set(unit, kLeft, 5);
    EXPECT_EQ(Behavior()->DoFreeRunCommand(StateOf(unit), 0), kNoErr);
    // Three runs after one command show that the unit starts itself again.
    RunUntil([=] { return Get<int32_t>(unit, kCount) >= 3; });
    EXPECT_TRUE(IsActive(unit) && StateOf(unit)->GetKQFreeRun());
    // The same command again turns free running off. The unit isn't stopped by it, but finishes
    // the run that it is in.
    EXPECT_EQ(Behavior()->DoFreeRunCommand(StateOf(unit), 0), kNoErr);
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get<int32_t>(unit, kTotal), 7);
    RemoveUnit(unit);
}

TEST_F(RunUnitTest, CleansUpAfterEachRun)
{
    static int cleaned;
    cleaned = 0;
    const auto count = [](void*) { cleaned++; };
    Gexon* const unit = Load("sum.kq");
    // The two entries differ in their key and in the moment for which they are registered.
    EXPECT_EQ(RTSetCleanupProcForKey(unit, count, nullptr, kCleanupOnIdle), 1);
    EXPECT_EQ(RTSetCleanupProcForKey(unit, count, &cleaned, kCleanupOnReset), 1);
    RunToEnd(unit);
    // The run ended normally, so only the entry for idle units was used.
    EXPECT_EQ(cleaned, 1);
    RunToEnd(unit);
    // Still 1 after the second run: an entry is used up when it is called. The one for a reset
    // hasn't been used, so it can still be removed below.
    EXPECT_EQ(cleaned, 1);
    EXPECT_EQ(RTSetCleanupProc(count, &cleaned, kCleanupRemove), 1);
    RemoveUnit(unit);
}

TEST_F(RunUnitTest, RefusesCommandsThatTheStateForbids)
{
    Gexon* const unit = Load("sum.kq");
    IKQExecutionState* const state = StateOf(unit);
    // For each state, the error of a plain run command and of one that is marked as a retry. The
    // states are set by hand, without a run behind them.
    const struct {
        uint32_t state;
        MgErr run, retry;
    } cases[] = {
        {kKQBad, kKQBadErr, kKQBadErr},           {kKQActive, kWrongStateErr, kWrongStateErr},
        {kKQReserved, kWrongStateErr, kWrongStateErr}, {kKQActiveReserved, kWrongStateErr, kWrongStateErr},
        {kKQRunning, kWrongStateErr, kWrongStateErr},  {kKQResuming, kWrongStateErr, kWrongStateErr},
    };
    for (const auto& c : cases) {
        state->SetKQExecState(KQExecState(c.state), false);
        EXPECT_EQ(Behavior()->DoRunCommand(state, 0, 0), c.run) << c.state;
        EXPECT_EQ(Behavior()->DoRunCommand(state, 1, 0), c.retry) << c.state;
        // A refused command must leave the state as it was.
        EXPECT_EQ(state->GetKQExecState(), c.state);
    }
    state->SetKQExecState(kKQSuspended, false);
    EXPECT_EQ(Behavior()->DoRunCommand(state, 0, 0), kWrongStateErr);
    state->SetKQExecState(kKQIdle, false);
    // An idle unit can be paused, and this takes effect only when it runs.
    EXPECT_EQ(Behavior()->DoPauseCommand(state), kNoErr);  // it will stop at its first node
    EXPECT_TRUE(unit->GetDebugger()->IsPaused());
    unit->GetDebugger()->SetKQOn();
    EXPECT_EQ(ContextResetKQ(unit->m_execution.dataBlock, 0), kWrongStateErr);
    // The flag is set for one command only and taken back afterwards, so that the next refusal has
    // its own reason.
    unit->m_persistFlags1 |= kKQSubroutine;
    EXPECT_EQ(Behavior()->DoRunCommand(state, 0, 0), kWrongKQKindErr);
    unit->m_persistFlags1 &= ~kKQSubroutine;
    // The unit stays idle and is refused all the same, so being badly compiled is kept apart from
    // the state.
    state->SetCompiledBad();
    EXPECT_EQ(state->Go(), kKQBadErr);
    EXPECT_EQ(state->GetKQExecState(), uint32_t(kKQIdle));
    RemoveUnit(unit);
}

// A host may ask for the run with its own message. The run of a probe would never end.
TEST_F(RunUnitTest, StartsNoProbes)
{
    Gexon* const probe = Load("probe.kq");
    EXPECT_EQ(StateOf(probe)->Go(), kWrongKQKindErr);
    EXPECT_FALSE(IsActive(probe));
    RemoveUnit(probe);
}

// Counts the bytes that malloc has given out in the whole process, including those for other
// threads.
static size_t MemoryInUse() { return mallinfo2().uordblks; }  // 0 under the sanitizer

TEST_F(RunUnitTest, LeavesNoMemoryBehind)
{
    // Gives the growth in bytes, signed because memory may also have been given back in the
    // meantime.
    const auto grownIn = [&](int rounds) {
        const auto before = int64_t(MemoryInUse());
        for (int round = 0; round < rounds; round++) {
            Load("sum.kq");
            Gexon* const unit = Load("sumtwice.kq");
            // Runs in one round of ten, which makes 5 runs in a stretch of 50 rounds. Most rounds
            // only load and remove the unit.
            if (round % 10 == 0)
                RunToEnd(unit);
            RemoveUnit(unit);  // and the units that only it called
            Gexon* const waiting = Load("squares.kq");  // keeps its timer for further runs
            RunToEnd(waiting);
            RemoveUnit(waiting);
            // Lines that were kept would count as memory that has been left behind.
            m_lines.Take();
        }
        return int64_t(MemoryInUse()) - before;
    };
    grownIn(60);  // afterwards caches and tables have reached their size
    // This is less than the smallest block per round. Late allocations of threads appear in some stretches, a leak in all of them.
    constexpr int64_t kAllowed = 500;
    // A stretch may grow by 500 bytes in 50 rounds, which is 10 bytes a round. The loop below ends
    // at the first stretch within this limit, and takes the smallest growth of at most six.
    int64_t least = grownIn(50);
    for (int stretch = 1; stretch < 6 && least > kAllowed; stretch++)
        least = std::min(least, grownIn(50));
    EXPECT_LE(least, kAllowed);
}

TEST_F(RunUnitTest, EndsAUnitThatStopsAtAnError)
{
    static std::vector<std::string> aborted;
    aborted.clear();
    // The name begins with its length: for fails.kq, name[0] is 8 and the text starts one byte
    // later.
    const ExternalCallerAbortProc note = [](ConstPStr name) { aborted.emplace_back(reinterpret_cast<const char*>(name + 1), name[0]); };
    EXPECT_EQ(SetupExternalCallerAbortNotification(note), kNoErr);
    // The same procedure is refused a second time, so each abort is noted once.
    EXPECT_EQ(SetupExternalCallerAbortNotification(note), kArgErr);
    Gexon* const unit = Load("fails.kq");
    for (int32_t run = 1; run <= 2; run++) {
        RunToEnd(unit);
        // The unit counts its runs before it fails, which shows that the second run did begin.
        EXPECT_EQ(Get<int32_t>(unit, 0), run);
        EXPECT_EQ(ErrorOfRun(unit), "") << "the error must be cleared, or it would be reported for the next run";
    }
    EXPECT_EQ(aborted, (std::vector<std::string>{"fails.kq", "fails.kq"}));
    // The procedure is registered with the engine and not with the unit, so it has to be withdrawn
    // separately.
    EXPECT_EQ(ClearExternalCallerAbortNotification(note), kNoErr);
    RemoveUnit(unit);
}

// A damaged file either loads, or gives an error and leaves nothing in memory.
TEST_F(RunUnitTest, SurvivesDamagedFiles)
{
    std::ifstream file(std::string(UNIT_FILES) + "/sum.kq", std::ios::binary);
    const std::string whole((std::istreambuf_iterator<char>(file)), {});
    const PathRef path("/c/bad.kq", PathRef::kStringUnix);
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, GetMyComputerJQContext());
    int32_t loaded = 0;
    // Writes the bytes as a file and tries to load it. Whatever the outcome, no unit with this
    // identity may be in memory afterwards, or the next attempt would find that one instead of the
    // file.
    const auto tryFile = [&](const std::string& bytes, size_t at) {
        std::ofstream(RootFolder() + "/c/bad.kq", std::ios::binary) << bytes;
        Gexon* unit = nullptr;
        MgErr err = kNoErr;
        if (GetInstHandle(identity, &unit, LoadStateFlags::kNoDialog | LoadStateFlags::kNoSearch, nullptr, &err))
            loaded++, RemoveUnit(unit);
        else
            EXPECT_NE(err, kNoErr) << at;
        ASSERT_FALSE(FindKQByIdentity(identity)) << at;
    };
    // Inverts each byte in turn, and also cuts the file off at each eighth length. A file of 1000
    // bytes would give 1000 changed files and 125 cut ones.
    for (size_t at = 0; at < whole.size(); at++) {
        if (at % 8 == 0)
            tryFile(whole.substr(0, at), at);
        std::string flipped = whole;
        // Inverts all eight bits, for example 0x41 to 0xBE, so the byte is certain to differ.
        flipped[at] = char(~flipped[at]);
        tryFile(flipped, at);
    }
    m_lines.Take();
    // Some bytes don't matter to the loader. If nothing had loaded at all, the refusals would say
    // little about the damage.
    EXPECT_GT(loaded, 0);
}

// The unit has texts among its terminals. What the first load keeps for all later ones doesn't count.
TEST_F(RunUnitTest, DroppedUnitsLeaveNoHandles)
{
    const auto loadAndDrop = [this] { RemoveUnit(Load("boards.kq")); };
    loadAndDrop();
    loadAndDrop();
    // Made after the first loads, so that what these keep isn't counted.
    const LeakCheck leaks(20);
    for (int32_t i = 0; i < 200; i++)
        loadAndDrop();
}

struct LinksCase {
    const char* unit;
    QuadChar type;  // of the resource
};
class DamagedLinks : public RunUnitTest, public testing::WithParamInterface<LinksCase> {
protected:
    // Writes the undamaged file, lets the engine read one of its resources, and searches the file
    // for those bytes. The tests then know which part to change, without knowing the layout of the
    // file.
    std::string FileWithLinks(size_t* begin, size_t* end) const
    {
        std::ifstream file(UNIT_FILES + std::string("/") + GetParam().unit, std::ios::binary);
        const std::string whole((std::istreambuf_iterator<char>(file)), {});
        Write(whole);
        LoadInstrumentSource* source = nullptr;
        UHandle saved = nullptr;  // the source's
        EXPECT_EQ(OpenKQFileSourceAtPath(&source, Identity(), true), kNoErr);
        EXPECT_EQ(source->GetHandle(GetParam().type, 0, &saved), kNoErr);
        // The handle belongs to the source, so its bytes are copied before the source is closed.
        const std::string links(*saved, *saved + DSGetHandleSize(saved));
        EXPECT_EQ(source->Close(nullptr), kNoErr);
        *begin = whole.find(links);
        *end = *begin + links.size();
        EXPECT_NE(*begin, whole.npos);
        return whole;
    }
    void Write(const std::string& bytes) const { std::ofstream(RootFolder() + "/c/bad.kq", std::ios::binary) << bytes; }
    bool Loads()
    {
        Gexon* unit = nullptr;
        MgErr err = kNoErr;
        // The search is off, so no file elsewhere can take the place of the damaged one.
        if (!GetInstHandle(Identity(), &unit, LoadStateFlags::kNoDialog | LoadStateFlags::kNoSearch, nullptr, &err)) {
            EXPECT_NE(err, kNoErr);
            return false;
        }
        (void)NormalKQInitProc(unit->m_execution.dataBlock->Header());  // as for a run
        RemoveUnit(unit);
        return true;
    }

    static LinkIdentity Identity()
    {
        const PathRef path("/c/bad.kq", PathRef::kStringUnix);
        return LinkIdentity::LinkIdentityFromPath(&path, GetMyComputerJQContext());
    }
};

// Changes each bit of what the file says about the units and variables that a unit uses.
TEST_P(DamagedLinks, HurtNobodyElse)
{
    Place("sum.kq");
    size_t begin = 0, end = 0;
    const std::string whole = FileWithLinks(&begin, &end);
    int32_t loaded = 0, refused = 0;
    // Bits are numbered through the whole file. Bit 803 is in byte 803 / 8 = 100, with the mask 1
    // << 3 = 8.
    for (size_t bit = 8 * begin; bit < 8 * end; bit += kEach) {
        // A failure names the bit counted from the start of the resource, which doesn't depend on
        // where that lies in the file.
        SCOPED_TRACE(bit - 8 * begin);
        std::string flipped = whole;
        flipped[bit / 8] ^= char(1 << bit % 8);
        Write(flipped);
        (Loads() ? loaded : refused)++;
        ASSERT_FALSE(FindKQByIdentity(Identity()));
    }
    m_lines.Take();
    // Both outcomes must occur. With no refusal the changes would have missed the links, and with
    // no success not even harmless changes would be accepted.
    EXPECT_GT(loaded, 0);
    EXPECT_GT(refused, 0);
}
// The two resources under test: the links to data spaces and those to units. Each is tried with
// two units, which makes four cases.
constexpr QuadChar kOfDataSpaces = MakeQuadChar("LIds"), kOfUnits = MakeQuadChar("LIkq");
INSTANTIATE_TEST_SUITE_P(All, DamagedLinks,
                         testing::Values(LinksCase{"sumtwice.kq", kOfDataSpaces}, LinksCase{"levels.kq", kOfDataSpaces},
                                         LinksCase{"sumtwice.kq", kOfUnits}, LinksCase{"levels.kq", kOfUnits}));

TEST_F(RunUnitTest, OpenedUnitsRunAndLeaveAsTheyAreToldTo)
{
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/hello.kq", RootFolder() + "/c/hello.kq");
    JQContext* const context = GetMyComputerJQContext();
    const PathRef path("/c/hello.kq", PathRef::kStringUnix), name("hello.kq", PathRef::kStringUnix);
    // Looks the unit up by its identity and not through the pointer, which is of no use once the
    // unit has closed itself.
    const auto isLoaded = [&] { return FindKQByIdentity(LinkIdentity::LinkIdentityFromPath(&path, context)) != nullptr; };
    Gexon *unit = nullptr, *again = nullptr;
    // A name without a folder finds only what is in memory, and the unit isn't loaded yet. Further
    // down the same name succeeds.
    EXPECT_EQ(OpenInstrument(context, &name, &unit, LoadStateFlags::kNone), kNotFoundErr);
    // With both flags set, staying idle wins over running.
    ASSERT_EQ(OpenInstrument(context, &path, &unit, LoadStateFlags::kForceRun | LoadStateFlags::kForceIdle), kNoErr);
    EXPECT_FALSE(IsActive(unit));
    EXPECT_EQ(OpenInstrument(context, &name, &again, LoadStateFlags::kForceRun | LoadStateFlags::kNoCleanupProc), kNoErr);
    EXPECT_EQ(again, unit);
    EXPECT_TRUE(IsActive(unit));
    RunUntil([=] { return !IsActive(unit); });
    // The unit is still held after its run, so it stays in memory until a later opening asks for
    // its close.
    EXPECT_FALSE(KQHoldCountIsZero(unit));
    unit->SetPurgeability(true);
    // No pointer is asked for, because the unit may vanish as soon as its run has ended.
    ASSERT_EQ(OpenInstrument(context, &path, nullptr, LoadStateFlags::kForceRun | LoadStateFlags::kIdleClose), kNoErr);
    RunUntil([&] { return !isLoaded(); });
}

// Each unit that is made from a template is a separate unit, with a name that no file has.
TEST_F(RunUnitTest, NamesUnitsMadeOfTemplates)
{
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/hello.kq", std::filesystem::path(RootFolder()) / "c/hello.kq");
    const PathRef path("/c/hello.kq", PathRef::kStringUnix);
    Gexon *first = nullptr, *second = nullptr;
    ASSERT_EQ(OpenInstrument(GetMyComputerJQContext(), &path, &first, LoadStateFlags::kInstantiateTemplate), kNoErr);
    ASSERT_EQ(OpenInstrument(GetMyComputerJQContext(), &path, &second, LoadStateFlags::kInstantiateTemplate), kNoErr);
    // The same path gives two units here, whereas an ordinary second opening gives back the one
    // that is in memory.
    EXPECT_NE(first, second);
    EXPECT_TRUE(first->m_identity.HasEmptyPath() && second->m_identity.HasEmptyPath());
    EXPECT_NE(first->m_identity.GetDelimitedName(), second->m_identity.GetDelimitedName());
    for (Gexon* unit : {first, second})
        RemoveUnit(unit);
}

// The class is loaded with the unit that uses it, reserved while that runs, and unloaded with it.
TEST_F(RunUnitTest, BringsItsClasses)
{
    ClassFile("Pump.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("speed"))).Write();
    Gexon* const unit = Load("meter.kq");
    const LinkIdentity identity(QualifiedName("Pump.jqclass"), GetMyComputerJQContext(), nullptr);
    // Looks the library up anew each time, because it is gone after the unit's removal and a kept
    // pointer would dangle.
    const auto findClass = [&] { return static_cast<UDClassLibrary*>(LinkObjFindByName(identity, UDClassLibrary::kType)); };
    ASSERT_TRUE(findClass() && findClass()->GetClass()) << testing::PrintToString(m_lines.Take());
    EXPECT_FALSE(unit->IsBad()) << testing::PrintToString(m_lines.Take());
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr) << testing::PrintToString(m_lines.Take());
    // Holds even if the run is already over on its thread, because the loop hasn't run since the
    // start to handle its end.
    EXPECT_GT(findClass()->GetClass()->ReservationCount(), 0);
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get<int32_t>(unit, 0), 7);
    EXPECT_EQ(findClass()->GetClass()->ReservationCount(), 0);
    RemoveUnit(unit);
    EXPECT_FALSE(findClass());
}

TEST_F(RunUnitTest, WorksWithText)
{
    Gexon* const unit = Load("words.kq");
    // The second run starts with the texts that the first one has left in the unit.
    for (int run = 0; run < 2; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get<int32_t>(unit, 0), 0) << "a check failed in the program; this is its line, in run " << run << testing::PrintToString(m_lines.Take());
    }
    RemoveUnit(unit);
}

// Each run continues with the values of the run before.
TEST_F(RunUnitTest, ComputesWithValuesOfClasses)
{
    const int32_t speed = 42;
    ClassFile("Machine.jqclass", ClassData("power")).Write();
    ClassFile pump("Pump.jqclass", ClassData("speed"), &speed);
    // Set before the file is written. The unit's classes then include the parent, which also has
    // to be gone after the unit's removal.
    pump.parent = "Machine.jqclass";
    pump.Write();
    Gexon* const unit = Load("pumps.kq");
    for (int run = 0; run < 3; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get<int32_t>(unit, 0), 0) << "a check failed in the program; this is its line, in run " << run << testing::PrintToString(m_lines.Take());
    }
    RemoveUnit(unit);
    EXPECT_FALSE(LinkObjFindByName(LinkIdentity(QualifiedName("Machine.jqclass"), GetMyComputerJQContext(), nullptr), UDClassLibrary::kType));
}

enum FilesTerminal : int32_t { kPlace, kName, kText, kFailedLine, kLeftOpen };

TEST_F(RunUnitTest, KeepsTextAndRecordsInFiles)
{
    Gexon* const unit = Load("files.kq");
    RunToEnd(unit);
    EXPECT_EQ(Get<int32_t>(unit, kFailedLine), 0) << "a check failed in the program; this is its line " << testing::PrintToString(m_lines.Take());
    // The program leaves a file open on purpose and outputs its number. The number isn't zero, so
    // the file was opened, and it is no longer valid because the end of the run has closed it.
    EXPECT_TRUE(Get<uint32_t>(unit, kLeftOpen));
    EXPECT_FALSE(FIsARefNum(Get<uint32_t>(unit, kLeftOpen)));
    EXPECT_GT(std::filesystem::file_size(RootFolder() + "/c/made/deeper/notes"), 200u * 7);
    RemoveUnit(unit);
}

// The class of the value decides which unit runs when a method is called.
TEST_F(RunUnitTest, CallsTheMethodsOfItsValues)
{
    InstallTexts();
    WritePumps(std::filesystem::path(RootFolder()) / "c");
    Gexon* const unit = Load("station.kq");
    EXPECT_FALSE(unit->IsBad()) << testing::PrintToString(m_lines.Take());
    AutoRelease<OMUDClass> fast, missing;
    // Only looks among the loaded classes, so it succeeds because the station has brought this
    // one. The other call makes a placeholder for a class that has no file.
    ASSERT_EQ(AddOrGetClass(QualifiedName("Turbo.jqclass"), GetMyComputerJQContext(), fast.Slot(), kFindLoadedClass), kNoErr);
    ASSERT_EQ(AddOrGetClass(QualifiedName("Gone.jqclass"), GetMyComputerJQContext(), missing.Slot(), kFindOrMakePlaceholder), kNoErr);
    enum { kPump, kFlow };
    const auto flowOf = [&](const UDClassInstPtr& given) {
        Set(unit, kPump, given);
        RunToEnd(unit);
        return Get<int32_t>(unit, kFlow);
    };
    // The same call in the program gives 84 with the parent's method and 2042 with the child's, so
    // the value has chosen the method.
    EXPECT_EQ(flowOf(fast->GetParentClass()->DefaultDefault()), 84);
    EXPECT_EQ(flowOf(fast->DefaultDefault()), 2042);
    EXPECT_EQ(Lines().find("NULL"), std::string::npos) << "the log reports a method without a data space";
    EXPECT_EQ(flowOf(missing->DefaultDefault()), -1) << "a program that lacks a class must be stopped";
    EXPECT_NE(Lines().find("Gone.jqclass"), std::string::npos) << "the log must name the missing class";
    // The run before was stopped for lack of a class. The unit has to work normally again
    // afterwards.
    EXPECT_EQ(flowOf(fast->DefaultDefault()), 2042);
    for (const char* cls : {"Pump.jqclass", "Turbo.jqclass"}) {  // a host shows their methods as callees of the station
        QualifiedName method(cls);
        // Puts the method's name behind that of its class, which gives Pump.jqclass:flow.kq for
        // the first one.
        ASSERT_EQ(method.InsertPart("flow.kq", 1), kNoErr);
        EXPECT_EQ(HierCallerCount(FindKQByIdentity(LinkIdentity(method, GetMyComputerJQContext(), nullptr))), 1) << cls;
    }
    RemoveUnit(unit);
}

// These texts wait for the main loop, which never handles those of a removed unit. So they must be deleted with the unit.
TEST_F(RunUnitTest, TakesTextsAboutItsErrorsAlong)
{
    struct Text final : IKQErrorNotifyModifyString {
        void ModifyString(std::string*) override {}
        void ModifyString(PStr) override {}
        // Only counts, since the object lies on the test's stack and mustn't be freed.
        void Delete() override { deleted++; }
        int32_t deleted = 0;
    } text;
    Gexon* const unit = Load("tally.kq");
    // The loop doesn't run between this and the removal, so the text is still waiting when its
    // unit goes. It must then be deleted exactly once.
    ASSERT_EQ(PostErrorStop(unit->m_execution.DataBlock()->Header(), 0, kMemErr, unit, &text), kNoErr);
    RemoveUnit(unit);
    EXPECT_EQ(text.deleted, 1);
}

// Writes a unit that only stands for several others, one of which a program calls. It is never loaded itself.
static void WritePolymorphicUnit(const char* path)
{
    constexpr uint32_t kPlaceOfKind = 35;
    const PathRef place(path, PathRef::kStringUnix);
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/sum.kq", RootFolder() + path);
    int32_t file = 0;
    UHandle header = nullptr;
    ASSERT_EQ(ROpenFile(&place, kFMReadWrite, &file, nullptr, nullptr), kNoErr);
    ASSERT_EQ(RGet(file, MakeQuadChar("JQSR"), 0, &header), kNoErr);
    // Makes sure that the byte at this place holds the kind before it is overwritten, so a
    // different layout of the header would be noticed here.
    ASSERT_EQ((*header)[kPlaceOfKind], kStandardKQ);
    (*header)[kPlaceOfKind] = kPolyKQ;
    // The byte was changed in memory only, so the file has to be told before it is closed.
    EXPECT_EQ(RChanged(header), kNoErr);
    EXPECT_EQ(RCloseFile(file), kNoErr);
}

TEST_F(RunUnitTest, AClassMayHavePolymorphicMembers)
{
    WritePumps(std::filesystem::path(RootFolder()) / "c");
    WritePolymorphicUnit("/c/flows.kq");
    const int32_t speed = 42;
    // Written after WritePumps, so this replaces the class file from there by one that also lists
    // the polymorphic unit.
    ClassFile pump("Pump.jqclass", ClassData("speed"), &speed);
    pump.members = {{"flows.kq"}, {"flow.kq", true, 1, FactsOfMethod("Pump.jqclass", true)}};
    pump.Write();
    Gexon* const unit = Load("station.kq");
    EXPECT_FALSE(unit->IsBad()) << Lines();
    AutoRelease<OMUDClass> fast;
    ASSERT_EQ(AddOrGetClass(QualifiedName("Turbo.jqclass"), GetMyComputerJQContext(), fast.Slot(), kFindLoadedClass), kNoErr);
    Set(unit, 0, fast->DefaultDefault());
    RunToEnd(unit);
    // The additional member comes first in the parent's list. The child's method must still be
    // found as the one that replaces the parent's.
    EXPECT_EQ(Get<int32_t>(unit, 1), 2042);
    RemoveUnit(unit);
}

// Terminals of plant.kq. The second one keeps the program running until it is stopped.
enum PlantTerminal : int32_t { kPlantPump, kStays, kPlantFlow };

// A terminal that a call leaves out has the default value of the method that runs.
TEST_F(RunUnitTest, MethodsHaveTheirOwnDefaults)
{
    enum { kPump, kFlow };
    WritePumps(std::filesystem::path(RootFolder()) / "c");
    Gexon* const unit = Load("dryplant.kq");
    // The parent comes again after the child. The last pass would fail if the child's default had
    // stayed in the place of the value that the call leaves out.
    for (const auto& [name, flow] : {std::pair("/c/Pump.jqclass", 3 * 42), {"/c/Turbo.jqclass", 4042}, {"/c/Pump.jqclass", 3 * 42}}) {
        const PathRef path(name, PathRef::kStringUnix);
        UDClassInstPtr pump;
        std::atomic<MgErr> err = -1;
        // The class is loaded from another thread, and that needs the main loop, so the main
        // thread has to run it meanwhile. The error starts as -1, which stands for not finished.
        std::thread program([&] { err = JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, &pump); });
        RunUntil([&] { return err != -1; });
        // The value is used only after the join, which also makes what the thread wrote to it
        // visible here.
        program.join();
        ASSERT_EQ(err, kNoErr) << Lines();
        Set(unit, kPump, pump);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kFlow), flow) << name << Lines();
        pump.Deflate(true);
    }
    RemoveUnit(unit);
}

// Programs are extended while they run: they only know the parent of the class that is loaded later.
TEST_F(RunUnitTest, CallsTheMethodsOfClassesThatComeLater)
{
    WritePumps(std::filesystem::path(RootFolder()) / "c");
    // Two copies of one program: the first has to be running while the class is loaded, and the
    // second is then run with a value of that class.
    Gexon *const running = Load("plant.kq"), *const unit = Load("plant.kq", "plant2.kq");
    Set(running, kStays, true);
    ASSERT_EQ(ContextRunKQ(running, 0, false, 0), kNoErr) << Lines();
    UDClassInstPtr turbo;
    std::atomic<MgErr> err = -1;
    std::thread program([&] {
        const PathRef path("/c/Turbo.jqclass", PathRef::kStringUnix);
        err = JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, &turbo);
    });
    RunUntil([&] { return err != -1; });
    program.join();
    ASSERT_EQ(err, kNoErr) << Lines();
    Set(unit, kPlantPump, turbo);
    RunToEnd(unit);
    EXPECT_EQ(Get<int32_t>(unit, kPlantFlow), 2042) << Lines();
    // The first program was told to stay, so it has to be stopped. The value and both units are
    // given up after that.
    EXPECT_EQ(ContextDoResetKQ(running), kNoErr);
    RunUntil([=] { return !IsActive(running); });
    turbo.Deflate(true);
    RemoveUnit(unit);
    RemoveUnit(running);
}

class UnitsOfLibraries : public RunUnitTest {
protected:
    void SetUp() override
    {
        RunUnitTest::SetUp();
        // The class lists the method, so both files are needed before a unit of the library can be
        // opened.
        WritePump(42);
        Place("flow.kq");
    }
    static void WritePump(int32_t speed, bool hasFlow = true)
    {
        ClassFile pump("Pump.jqclass", ClassData("speed"), &speed);
        // Without the method the class simply doesn't list it. The method's own file stays where
        // it is.
        if (hasFlow)
            pump.members = {{"flow.kq", true, 1, FactsOfMethod("Pump.jqclass", true)}};
        pump.Write();
    }
    static bool IsClassThere()
    {
        return LinkObjFindByName(LinkIdentity(QualifiedName("Pump.jqclass"), GetMyComputerJQContext(), nullptr), UDClassLibrary::kType);
    }
    // The caller owns the reference and has to release it, even if that removes the unit.
    static uint32_t OpenAt(const char* file)
    {
        const PathRef path(file, PathRef::kStringUnix);
        uint32_t ref = 0;
        EXPECT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr) << file;
        return ref;
    }
};

// The full name of a unit in a library is longer than its path, because it begins with the library's name.
TEST_F(UnitsOfLibraries, AreFoundByTheirPath)
{
    const PathRef path("/c/flow.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    EXPECT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {.options = kKQRefTrusted}, &ref), kNoErr)
        << Lines();
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    // The removal happens in the loop. Waiting for it makes sure that the next opening loads the
    // unit from its file and doesn't find it in memory.
    RunUntil([] { return !Find("/c/flow.kq"); });
    Gexon* unit = nullptr;
    ASSERT_EQ(OpenInstrument(GetMyComputerJQContext(), &path, &unit, LoadStateFlags::kForceIdle), kNoErr) << Lines();
    EXPECT_EQ(unit->m_identity.GetDelimitedName(), "Pump.jqclass:flow.kq");
    RemoveUnit(unit);
}

// A program that replaces the class's files must get the new class afterwards.
TEST_F(UnitsOfLibraries, TakeTheirClassAlongWhenTheirLastReferenceGoes)
{
    Place("meter.kq");
    // The first unit uses the class and the second belongs to it. Either one must bring the class,
    // and take it along again.
    for (const char* const file : {"/c/meter.kq", "/c/flow.kq"}) {
        const uint32_t ref = OpenAt(file);
        EXPECT_TRUE(IsClassThere()) << file << Lines();
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([] { return !IsClassThere(); });
    }
}

// The class's file changes while units that use the class are opened and closed in random order. All must have the class that the first of
// them loaded. Memory may run out while they are opened.
TEST_F(UnitsOfLibraries, ShareTheClassThatTheFirstBrought)
{
    // What the test expects of the class. One copy follows the file, and the other stands for what
    // the first open unit has loaded.
    struct Class {
        int32_t speed = 42;
        bool hasFlow = true;
    };
    // The order matters below: the first two are bad without the method, and only the first one is
    // run.
    static const char* const kFiles[] = {"/c/plant.kq", "/c/flow.kq", "/c/meter.kq"};  // the last one needs no method
    Place("meter.kq"), Place("plant.kq");
    Class onDisk, inMemory;
    std::vector<std::pair<uint32_t, size_t>> refs;  // references, each with the number of its file
    const auto open = [&](Sequence& sequence) {
        const size_t file = sequence.Below(std::size(kFiles));
        // In one of three openings an allocation fails, counted from 0 to 2999. If the opening
        // needs fewer than that, it succeeds as usual.
        const int32_t failing = sequence.OneIn(3) ? int32_t(sequence.Below(3000)) : -1;
        const PathRef path(kFiles[file], PathRef::kStringUnix);
        uint32_t ref = 0;
        MgErr err = kNoErr;
        if (failing >= 0) {
            // The failure is limited to this block, so that the note and the checks that follow
            // have memory.
            const FailingAllocation noMemory(failing);
            err = KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref);
        } else {
            ref = OpenAt(kFiles[file]);
        }
        sequence.Note("open " + std::string(kFiles[file]) + (failing < 0 ? "" : ", allocation " + std::to_string(failing) + " fails: " + std::to_string(err)));
        // A failed opening may have brought the class already. It has to go before the next
        // opening, which would otherwise get an old class while the test expects the one on disk.
        if (err && refs.empty())
            RunUntil([] { return !IsClassThere(); });
        if (err)
            return;
        // Only the first open unit takes the class from the disk. As long as one is open, the
        // later ones share what is in memory, whatever the file says by then.
        inMemory = refs.empty() ? onDisk : inMemory;
        refs.emplace_back(ref, file);
    };
    const auto step = [&](Sequence& sequence) {
        const uint32_t what = sequence.Below(4);
        if (what == 0) {
            // The speed is new and the method is missing in one of four cases. Units that are open
            // must not notice this.
            onDisk = {int32_t(sequence.Below(1000)), sequence.Below(4) > 0};
            sequence.Note("the class becomes " + std::to_string(onDisk.speed) + (onDisk.hasFlow ? "" : ", without its method"));
            WritePump(onDisk.speed, onDisk.hasFlow);
        } else if (what == 1 || refs.empty()) {
            open(sequence);
        } else if (what == 2) {
            // Moves the chosen reference to the end, where it can be taken off without shifting
            // the others.
            std::swap(refs[sequence.Below(uint32_t(refs.size()))], refs.back());
            sequence.Note("close " + std::string(kFiles[refs.back().second]));
            EXPECT_EQ(KQRefRelease(refs.back().first), kNoErr);
            refs.pop_back();
            if (refs.empty())
                RunUntil([] { return !IsClassThere(); });
        } else if (const auto& [ref, file] = refs[sequence.Below(uint32_t(refs.size()))]; file == 0 && inMemory.hasFlow) {
            RunToEnd(TargetKQ(ref));
            // The method doubles the speed of the class in memory: 42 gives 84, even if the file
            // already has another speed.
            EXPECT_EQ(Get(TargetKQ(ref), kPlantFlow), 2 * inMemory.speed) << Lines();
        }
        // After each step, a unit is bad exactly if the class in memory lacks the method and its
        // file is one of the first two.
        for (const auto& [ref, file] : refs)
            EXPECT_EQ(TargetKQ(ref)->IsBad(), !inMemory.hasFlow && file < 2) << kFiles[file] << Lines();
    };
    RunSequences(1, [&](Sequence& sequence) {
        for (int32_t i = 0; i < 60 && !HasFailure(); i++)
            step(sequence);
        // The exchange empties the list at once, so the next sequence starts without references.
        for (const auto& [ref, file] : std::exchange(refs, {}))
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([] { return !IsClassThere(); });
    });
}

TEST_F(UnitsOfLibraries, AreNotTakenForThoseOfOtherLibraries)
{
    const PathRef path("/c/flow.kq", PathRef::kStringUnix);
    QualifiedName name;
    // The path is right, but the name claims another library. The file must not be loaded under
    // that name.
    ASSERT_EQ(name.FromString("Tank.jqclass:flow.kq"), kNoErr);
    const LinkIdentity identity(name, GetMyComputerJQContext(), &path);
    Gexon* unit = nullptr;
    MgErr err = kNoErr;
    EXPECT_FALSE(GetInstHandle(identity, &unit, LoadStateFlags::kNoDialog | LoadStateFlags::kNoSearch, nullptr, &err)) << Lines();
    EXPECT_NE(err, kNoErr);
}

// The control of the private data is a part of the class.
TEST_F(UnitsOfLibraries, CannotTakeTheDataOfTheirClassAway)
{
    const LinkIdentity identity(QualifiedName("Pump.jqclass"), GetMyComputerJQContext(), nullptr);
    // Looks the control up through the library each time, so a class that was dropped and loaded
    // anew would show as another pointer.
    const auto controlOfClass = [&] {
        auto* const library = static_cast<UDClassLibrary*>(LinkObjFindByName(identity, UDClassLibrary::kType));
        return library ? library->GetPrivDataCtlUnit() : nullptr;
    };
    const PathRef path("/c/flow.kq", PathRef::kStringUnix);
    Gexon* const user = Load("meter.kq");
    uint32_t method = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &method), kNoErr) << Lines();
    for (const int32_t neighbour : {1150, 1151}) {
        uint32_t ref = 0;
        JQObjParamRec result;
        result.data = &ref;
        EXPECT_EQ(KQRefDoMethod(method, {.method = neighbour, .count = 1, .parameters = &result, .caller = kLocalCaller}), kNoErr);
        EXPECT_EQ(TargetKQ(ref), TargetKQ(method));
        // Both refer to the same unit, but each must be released on its own without ending the
        // other.
        ASSERT_NE(ref, method) << "both units have the same reference, so closing one would close the other";
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    }
    Gexon* const control = controlOfClass();
    ASSERT_TRUE(control);
    uint32_t ref = 0;
    uint8_t isInLibrary = 0;
    ASSERT_EQ(KQRefGetByPtr(control, &ref, kKQRefTrusted, nullptr, nullptr), kNoErr);
    // The program asks to take the control out of its library, which must be refused. Its
    // reference is released next, and that mustn't remove the control either.
    EXPECT_EQ(KQSetAttribute(ResolveKQRef(ref), FindKQProperty(561), &isInLibrary), kNotInThisSystemErr);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    // A removal that had been posted would be carried out in these steps, so the comparison below
    // comes after them.
    for (int32_t i = 0; i < 10; i++)
        RunIdleStep(true);
    EXPECT_EQ(controlOfClass(), control);
    RunToEnd(user);
    EXPECT_EQ(Get<int32_t>(user, 0), 7) << Lines();
    EXPECT_EQ(KQRefRelease(method), kNoErr);
    RemoveUnit(user);
}

// The library lists its units, and no program can change that list here. A unit that left its library would be useless.
TEST_F(UnitsOfLibraries, StayInThem)
{
    const PathRef path("/c/flow.kq", PathRef::kStringUnix);
    Gexon* unit = nullptr;
    uint32_t ref = 0;
    ASSERT_EQ(OpenInstrument(GetMyComputerJQContext(), &path, &unit, LoadStateFlags::kForceIdle), kNoErr) << Lines();
    ASSERT_EQ(KQRefGetByPtr(unit, &ref, kKQRefPlain, nullptr, nullptr), kNoErr);
    // Leaving the library is refused. Saying that the unit is in it is accepted, because it
    // changes nothing.
    for (const auto& [isInLibrary, err] : {std::pair(uint8_t(0), kNotInThisSystemErr), {uint8_t(1), kNoErr}}) {
        constexpr uint32_t kInLibrary = 561;
        // The function takes a pointer to a value that it could write to, so it gets a copy.
        uint8_t value = isInLibrary;
        EXPECT_EQ(KQSetAttribute(ResolveKQRef(ref), FindKQProperty(kInLibrary), &value), err);
        EXPECT_EQ(unit->m_identity.GetDelimitedName(), "Pump.jqclass:flow.kq");
        EXPECT_FALSE(unit->IsBad());
    }
    EXPECT_EQ(KQRefRelease(ref), kNoErr);  // this also removes the unit
}

TEST_F(UnitsOfLibraries, SayWhetherTheirLibraryListsThem)
{
    constexpr uint32_t kEntryInLibrary = 659;
    Place("sum.kq");
    using Entry = std::array<uint16_t, 3>;
    for (const auto& [file, expected] : {std::pair("/c/flow.kq", Entry{1, 0, 0}), {"/c/sum.kq", Entry{0, 0, 0}}}) {
        const uint32_t ref = OpenAt(file);
        // Filled with a value that isn't expected anywhere, so all three numbers must have been
        // written for the comparison to hold.
        Entry entry{9, 9, 9};
        EXPECT_EQ(KQRefGetAttribute(ref, kEntryInLibrary, &entry, kLocalCaller), kNoErr);
        EXPECT_EQ(entry, expected) << file;
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    }
}

enum SharedTerminal : int32_t { kSharedRounds, kSharedTotal, kSharedError };

TEST_F(RunUnitTest, ClumpsWorkOnASharedValueOneAfterTheOther)
{
    Gexon* const unit = Load("shared.kq");
    for (const int32_t rounds : {1, 20}) {
        Set(unit, kSharedRounds, rounds);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kSharedError), kNoErr) << Lines();
        // One round gives 2, and twenty give 40. If one clump overwrote a change of the other, the
        // total would be smaller.
        EXPECT_EQ(Get(unit, kSharedTotal), 2 * rounds);
    }
    RemoveUnit(unit);
}

enum OutsideTerminal : int32_t { kLibrary, kFunction, kRoutineNumber, kResult, kOutsideError };

TEST_F(RunUnitTest, CallsOutsideLibraries)
{
    std::filesystem::copy_file(TEST_MODULES "/numbers.out", std::filesystem::path(RootFolder()) / "c/numbers.out");
    Gexon* const unit = Load("outside.kq");
    LStrHandle library = nullptr, function = nullptr;
    // The path is 14 characters long. The length is passed separately, as these strings carry
    // their own.
    ASSERT_EQ(LStrFromPtr(&library, 14, "/c/numbers.out"), kNoErr);
    // The first function exists and makes 42 of 14. The second doesn't, and the result must then
    // be 0 and not the 42 of the run before.
    const struct { std::string name; int32_t result, error; } cases[] = {{"Triple", 42, 0}, {"Treble", 0, kResourceNotFoundErr}};
    for (const auto& c : cases) {
        // The handle is used again for the second name, so the two handles are disposed of once,
        // after the loop.
        ASSERT_EQ(LStrFromPtr(&function, int32_t(c.name.size()), c.name.data()), kNoErr);
        Set(unit, kLibrary, library);
        Set(unit, kFunction, function);
        Set(unit, kRoutineNumber, 14);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kResult), c.result) << c.name;
        EXPECT_EQ(Get(unit, kOutsideError), c.error) << c.name;
    }
    DSDisposeHandle(library), DSDisposeHandle(function);
    RemoveUnit(unit);
}

// The thread of a time-critical unit waits by itself, because the engine's timers would be late.
TEST_F(RunUnitTest, TimeCriticalUnitsGoOnAtTheMomentTheyWaitFor)
{
    for (const int32_t systemClass : {-1, 2}) {  // the callee runs in the execution system of its caller, or in one of its own
        for (const char* const callee : {"metronome.kq", "pendulum.kq"}) {
            Gexon* const unit = Load(callee);
            // Set before the caller is loaded, so the callees already have their execution system
            // when the caller is linked to them.
            unit->m_prefExecSystem = systemClass;
            MarkExecSystem(unit);
        }
        Gexon* const unit = Load("conducts.kq");
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, 0), 10) << "wrong count with one instance for each call, system " << systemClass;
        EXPECT_EQ(Get(unit, 1), 10) << "wrong count with a pool of instances, system " << systemClass;
        // The callees go with their only caller, so the next pass loads them afresh and can give
        // them the other setting.
        RemoveUnit(unit);
    }
}

// A callee gets the highest priority of all its callers, whichever came first, and also if a clone from a pool calls it.
TEST_F(RunUnitTest, WhatAnUrgentUnitCallsIsAsUrgent)
{
    constexpr int32_t kHigh = 2;
    // The urgent caller alone, then as the second and then as the first of two. The priority of
    // the callee mustn't depend on this order.
    for (const std::vector<const char*>& callers : {std::vector{"presses.kq"}, {"ambles.kq", "presses.kq"}, {"presses.kq", "ambles.kq"}}) {
        // Only placed as files, so the first caller that needs them brings them into memory.
        for (const char* const callee : {"rank.kq", "relays.kq"})
            Place(callee);
        std::vector<Gexon*> units;
        for (const char* const name : callers)
            units.push_back(Load(name));
        for (Gexon* const unit : units) {
            RunToEnd(unit);
            // The unhurried caller must see the high priority as well, since both share the
            // callee.
            EXPECT_EQ(Get(unit, 0), kHigh) << callers.size() << " callers, the first is " << callers[0];
        }
        // Everything goes before the next order is tried, or the callees would keep the priority
        // that they have reached here.
        for (Gexon* const unit : units)
            RemoveUnit(unit);
    }
}
