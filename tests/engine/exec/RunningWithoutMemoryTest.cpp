// Programs run while one of their allocations fails, each allocation in turn. Each run must end and leave nothing behind, and the next run
// must be as good as the first.
#include "core/memory/LettingGo.h"
#include "core/signals/OccurrenceState.h"
#include "engine/support/Pumps.h"
#include "engine/support/RunningEngine.h"
#include "external/Installed.h"
#include "files/manager/SystemDirs.h"
#include "linker/TestGraph.h"
#include "server/refs/KQRef.h"
#include "services/events/UserEvents.h"
#include "services/scripts/ScriptServer.h"
#include "support/Each.h"
#include "support/FailingPrograms.h"
#include "support/LeakCheck.h"
#include "support/TimeLimit.h"
#include "text/strings/LString.h"
#include "units/KQFactory.h"
#include <bit>
#include <cstdlib>
#include <vector>

namespace {

using Numbers = std::vector<int32_t>;

// Members that a row leaves out keep defaults that mean "nothing to do", so a `number` of 0 isn't
// set at all. `text`, `number` and `hasScript` all go to terminal 0, so a row uses one of them at
// most, and then its `inputs` must spare that terminal.
struct ProgramCase {
    const char* file;
    std::vector<const char*> others = {};                    // files that it needs
    const char* text = nullptr;                              // value of the first terminal, like `number`
    double number = 0;
    std::vector<std::pair<int32_t, int32_t>> inputs = {};    // values of other terminals
    std::vector<std::pair<int32_t, int32_t>> results = {};
    const char* made = nullptr;                              // what it creates on the disk; deleted before each run
    bool hasScript = false;                                  // the first terminal takes the server for the script's language

    // Drops the three characters of ".kq", so "relay.kq" gives "relay". A dot isn't allowed in the
    // name of a parameterized test. The name of a file must have three characters or more, or the
    // subtraction wraps around.
    std::string Name() const { return std::string(file, std::strlen(file) - 3); }
};

// Each row becomes two parameterized tests and also joins the random mix below. Without `results`,
// only the end of the runs and the counts of what is in use are checked. The designators must
// follow the order of the members.
const ProgramCase kPrograms[] = {
    {.file = "relay.kq", .inputs = {{0, 20}}, .results = {{1, 20}}},
    {.file = "factorial.kq", .inputs = {{0, 6}}, .results = {{1, 720}}},
    {.file = "sumthrice.kq", .others = {"sumtwice.kq", "sum.kq"}, .inputs = {{0, 1}}, .results = {{1, 13}}},
    {.file = "pair.kq", .others = {"meets.kq"}, .results = {{0, 2}}},
    {.file = "exchange.kq", .inputs = {{0, 12}}, .results = {{3, 12}, {4, 1}, {5, 1}}},
    {.file = "announce.kq", .inputs = {{0, 4}}, .results = {{1, 4}, {2, 1}}},
    {.file = "shared.kq", .inputs = {{0, 3}}, .results = {{1, 6}, {2, 0}}},
    {.file = "files.kq", .results = {{3, 0}}, .made = "c/made"},
    {.file = "jots.kq", .text = "a row", .inputs = {{1, 0}}, .results = {{2, 0}}, .made = "c/jots.txt"},
    {.file = "byref.kq", .others = {"tally.kq"}, .text = "/c/tally.kq", .inputs = {{1, 3}}, .results = {{2, 3}, {3, 0}}},
    {.file = "runbyref.kq", .others = {"sum.kq"}, .text = "/c/sum.kq", .results = {{1, 0}, {2, 1}}},
    {.file = "loops.kq", .number = 1.5, .results = {{4, 0}, {5, 0}, {6, 0}, {8, 0}}},
    {.file = "careless.kq", .inputs = {{0, 5}, {1, 3}}, .results = {{3, 3}}},
    {.file = "pumps.kq", .results = {{0, 0}}},
    {.file = "calls.kq", .inputs = {{1, 5}}, .results = {{3, 0}}},
    {.file = "level.kq", .inputs = {{0, 1}, {1, 5}}, .results = {{3, 0}}},
    {.file = "gathers.kq", .inputs = {{0, 5}}, .results = {{1, 5}}},
    {.file = "computes.kq", .inputs = {{1, 3}}, .results = {{2, 1}, {3, 0}}, .hasScript = true},
    {.file = "paces.kq", .inputs = {{0, 3}}, .results = {{1, 3}, {2, 0}}},
    {.file = "draws.kq", .others = {"doubles.kq"}, .inputs = {{0, 5}}},
    {.file = "echoes.kq", .inputs = {{0, 16}}},
    {.file = "frugal.kq", .results = {{0, 0}}, .made = "c/sparing"},
};

// Counts what programs have to release.
struct InUse {
    // The initializers count at the moment of construction: a stored object is a snapshot, and a
    // fresh `InUse()` is the present state.
    uint32_t handles = HandlesInUse();
    int32_t occurrences = gOccurJar.Size(), waiters = gOccHandlerJar.Size(), refs = gKQRefJar.Size();
    // Between two runs, gathers.kq sometimes has two waiters more. A leak grows with each run.
    bool operator==(const InUse& other) const
    {
        // The snapshot compared with stays the same through all rounds, so small leaks add up: one
        // waiter lost per round passes twice and fails in the third, when the difference is 3.
        return handles == other.handles && occurrences == other.occurrences && std::abs(waiters - other.waiters) <= 2 && refs == other.refs;
    }
    friend std::ostream& operator<<(std::ostream& out, const InUse& used)
    {
        return out << used.handles << " handles, " << used.occurrences << " occurrences, " << used.waiters << " waiters, " << used.refs << " references";
    }
};

// The helpers take the program as an argument instead of calling GetParam(), because the class
// derived below has plain TEST_F tests, and those have no parameter.
class RunningWithoutMemory : public RunningEngine, public testing::WithParamInterface<ProgramCase> {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        for (const char* const file : {"rtvarsup.out", "fqtagjq.out"})
            InstallModule(file);
        InstallFifos();
        InstallModule("halves.out", "/c/fq-rt/system/script");
        InstallAlarms();
        SetMeaningsOfClassFiles();
        WritePumps(std::filesystem::path(RootFolder()) / "c");
    }
    void InstallAlarms()
    {
        Path folder = nullptr;
        ASSERT_EQ(FResDir(&folder), kNoErr);
        const std::string place = PathRef(folder).ToString(PathRef::kStringUnix);
        // The text is taken before the path is destroyed, and it serves below both as the place to
        // install to and, behind the root folder, as the place on the real disk.
        FDestroyPath(&folder);
        InstallModule("alarms.out", place);
        std::filesystem::rename(RootFolder() + place + "/alarms.out", RootFolder() + place + "/jqalarms.dll");
    }
    // Gives the server as the 32-bit number that a terminal can hold. The library has to be loaded
    // first, or there is no link object to find by name. A failure is only noted with EXPECT,
    // since ASSERT can't be used in a function that returns a value.
    uint32_t ScriptServer()
    {
        const LinkIdentity server = Ident("halves.out");
        EXPECT_EQ(GetScriptServers()->LoadScriptDLLObj(server, nullptr), kNoErr) << Lines();
        return uint32_t(uintptr_t(LinkObjFindByName(server, ScriptDLLObj::kType)));
    }
    // What is set here is set only once, for all runs of the unit; `inputs` are set again by
    // Start. The files that the program needs are put in place before it is loaded.
    Gexon* LoadProgram(const ProgramCase& program)
    {
        for (const char* const other : program.others)
            Place(other);
        Gexon* const unit = Load(program.file);
        LStrHandle text = nullptr;
        if (program.text) {
            EXPECT_EQ(SetLStrHandleText(&text, program.text, int32_t(std::strlen(program.text))), kNoErr);
            Set(unit, 0, text);
        }
        if (program.number)
            Set(unit, 0, program.number);
        if (program.hasScript)
            Set(unit, 0, ScriptServer());
        DSDisposeHandle(text);
        return unit;
    }
    // Each run gets the same inputs and finds nothing on the disk of what it is to create. The
    // unit must not be active when this is called.
    static void Start(const ProgramCase& program, Gexon* unit)
    {
        if (program.made)
            std::filesystem::remove_all(std::filesystem::path(RootFolder()) / program.made);
        for (const auto& [terminal, value] : program.inputs)
            Set(unit, terminal, value);
        // This must succeed even while a FailingPrograms object lives: the failures are meant for
        // the program that runs, not for its start. If it fails, only Start is left, and Run then
        // finds the unit inactive and returns.
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    }
    static void Run(const ProgramCase& program, Gexon* unit)
    {
        Start(program, unit);
        RunUntil([=] { return !IsActive(unit); });
    }
    void TryEachAllocation(bool onMainThread);
    void Check(const ProgramCase& program, Gexon* unit, const std::string& when)
    {
        for (const auto& [terminal, value] : program.results)
            EXPECT_EQ(Get(unit, terminal), value) << program.file << ", terminal " << terminal << when << ": " << Lines();
    }
};

// Each round has a run with a failing allocation, whose results don't matter as long as it ends,
// and then a run with enough memory, whose results and counts must be right.
void RunningWithoutMemory::TryEachAllocation(bool onMainThread)
{
    const TimeLimit limit(600);
    Gexon* const unit = LoadProgram(GetParam());
    if (onMainThread)
        unit->m_prefExecSystem = kUISystem;
    // What the first runs create and keep for later is thus already in the snapshot, and doesn't
    // look like a leak.
    for (int32_t i = 0; i < 3; i++)
        Run(GetParam(), unit);
    Check(GetParam(), unit, "");
    const InUse before;
    bool wasHit = true;
    // Ends with the first run that got by without meeting the failure. If a program allocates 5
    // times and `kEach` is 1, the rounds 0 to 4 are hit, and round 5 is the last.
    for (int32_t after = 0; wasHit && !HasFailure(); after += kEach) {
        m_lines.Take();
        {
            const FailingPrograms noMemory(after);
            Run(GetParam(), unit);
            // Asked while the object still lives, and after the program has ended, so that a late
            // failure counts too.
            wasHit = FailingPrograms::HaveFailed();
        }
        Run(GetParam(), unit);
        const std::string when = " after " + std::to_string(after) + " allocations";
        Check(GetParam(), unit, when);
        // Counted after the good run and not after the failing one, so only what stays behind for
        // good makes a difference.
        EXPECT_EQ(InUse(), before) << when << ": " << Lines();
    }
    RemoveUnit(unit);
}

TEST_P(RunningWithoutMemory, LeavesTheNextRunAsItWas) { TryEachAllocation(false); }
TEST_P(RunningWithoutMemory, LeavesTheNextRunOnTheMainThreadAsItWas) { TryEachAllocation(true); }

// The generator puts the name of the program at the end of the test's name, so one program can be
// chosen with a filter. Two rows with the same file would clash.
INSTANTIATE_TEST_SUITE_P(Of, RunningWithoutMemory, testing::ValuesIn(kPrograms), [](const auto& info) { return info.param.Name(); });

// All these programs run at once, in random order; some are stopped.
class ProgramsWithoutMemory : public RunningWithoutMemory {};

TEST_F(ProgramsWithoutMemory, LeaveTheNextRunsAsTheyWere)
{
    // Parallel to `kPrograms`: the same index gives the case and its unit. The units stay loaded
    // through both sequences, so damage done in one step can show in a later one.
    std::vector<Gexon*> units;
    for (const ProgramCase& program : kPrograms)
        units.push_back(LoadProgram(program));
    const auto areDone = [&] { return std::ranges::none_of(units, IsActive); };
    RunSequences(2, [&](Sequence& sequence) {
        for (int32_t step = 0; step < 10 && !HasFailure(); step++) {
            m_lines.Take();
            {
                const FailingPrograms noMemory(sequence);
                for (size_t i = 0; i < units.size(); i++)
                    if (sequence.OneIn(2)) {
                        sequence.Note(std::string("run ") + kPrograms[i].file);
                        Start(kPrograms[i], units[i]);
                    }
                // Both random numbers are drawn before IsActive is asked. The other way round, the
                // timing of the programs would decide how many numbers are drawn, and the sequence
                // couldn't be repeated.
                if (Gexon* const stopped = units[sequence.Below(uint32_t(units.size()))]; sequence.OneIn(3) && IsActive(stopped)) {
                    sequence.Note("stop a program");
                    (void)ContextDoResetKQ(stopped);  // it may have ended
                }
                // All units must be idle before the next step sets their inputs again, and they
                // must come to their end while memory still fails.
                RunUntil(areDone);
            }
            const uint32_t checked = sequence.Below(uint32_t(units.size()));
            sequence.Note(std::string("run and check ") + kPrograms[checked].file);
            Run(kPrograms[checked], units[checked]);
            Check(kPrograms[checked], units[checked], "");
        }
    });
    std::ranges::for_each(units, RemoveUnit);
}

// The test sends the events, and its own allocations don't fail.
TEST_F(ProgramsWithoutMemory, HearTheEventsThatTheyWaitFor)
{
    // The terminals of listens.kq, in their order.
    enum { kWanted, kError, kFirst, kSecond, kTotal, kTimeouts, kLast };
    const TimeLimit limit(600);
    Gexon* const unit = Load("listens.kq");
    Set(unit, kWanted, 3);
    const auto run = [=] {
        const int32_t value = 7;
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        // The condition does the sending: each time it is asked, it posts both events, until the
        // program has ended. More events than wanted may be sent, but the program adds up only
        // three of them, 3 * 7 = 21.
        RunUntil([&] {
            for (const int32_t event : {kFirst, kSecond})
                (void)PostJQUserEvent(Get<uint32_t>(unit, event), &value);  // the event may not exist yet
            return !IsActive(unit);
        });
    };
    run();
    const InUse before;
    bool wasHit = true;
    for (int32_t after = 0; wasHit && !HasFailure(); after++) {
        {
            const FailingPrograms noMemory(after);
            run();
            wasHit = FailingPrograms::HaveFailed();
        }
        // Otherwise a total of 21 left by an earlier run could pass for the result of this one.
        Set(unit, kTotal, 0);
        run();
        EXPECT_EQ(Get(unit, kError), 0) << after;
        EXPECT_EQ(Get(unit, kTotal), 3 * 7) << after;
        EXPECT_EQ(Get(unit, kLast), 7) << after;
        EXPECT_EQ(InUse(), before) << after << ": " << Lines();
    }
    RemoveUnit(unit);
}

// Without the memory that is kept for clean-up, the engine could not release a run that it has only half reserved.
TEST_F(ProgramsWithoutMemory, DoNotBeginWithoutWhatIsKeptForThoseWhoLetGo)
{
    // The hook below captures nothing, so it needs a static variable. It is false on threads that
    // have not set it, so they are refused too while the hook is in place.
    static thread_local bool hasMemory;
    Gexon* const unit = Load("relay.kq");
    Set(unit, 0, 3);
    {
        // In this scope the thread counts as one that lets go, so even the memory kept for
        // clean-up is open to the allocation below. That one must fail nevertheless, and the start
        // after it must report the lack of memory instead of beginning.
        const LettingGo scope;
        hasMemory = false;
        gAllocRefuseProc = [](size_t) { return !hasMemory; };
        EXPECT_EQ(DSNewPtr(8), nullptr) << "an allocation succeeded although no memory is left";
        EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kMemErr);
        hasMemory = true;
        gAllocRefuseProc = nullptr;
    }
    // The refusal may leave messages, but none as severe as an abort.
    for (const DebugLine& line : m_lines.Take())
        EXPECT_LT(line.severity, kDAbort) << line.text;
    // The same unit must still be able to run: the refused start has left nothing reserved.
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, 1), 3);
    RemoveUnit(unit);
}

// Lets the heap be empty after a number of allocations of this thread. Memory that is freed later can't be used again, except for the blocks
// that the engine keeps for clean-up.
class LastMemory {
public:
    explicit LastMemory(int32_t after)
    {
        s_after = after;
        // One bit for each block that is still kept: 31 << 10 is the sum of the five sizes.
        s_kept = kSizes;
        s_free = 0;
        // With `after` = 2, two allocations pass and count down to 0; from the third on, Refuses
        // decides. Below 0 nothing is refused.
        gAllocRefuseProc = [](size_t size) { return s_after > 0 ? s_after--, false : s_after == 0 && Refuses(size); };
    }
    ~LastMemory()
    {
        gAllocRefuseProc = nullptr;
        s_after = -1;
    }
    LastMemory(const LastMemory&) = delete;
    // True once the allowance is used up, even if nothing was refused after that. It must be asked
    // before the destructor, which sets the count to -1.
    static bool WasNeeded() { return s_after == 0; }

private:
    static constexpr size_t kSizes = 31 << 10;  // 1, 2, 4, 8 and 16 KB

    // A refusal while letting go gives up the smallest kept block, and its size is there for the
    // next attempt. For 1500 bytes, the first two attempts are refused and free 1024 and 2048; the
    // third passes and leaves 3072 - 1500 = 1572.
    static bool Refuses(size_t size)
    {
        if (size <= s_free) {
            s_free -= size;
            // An allocation of exactly one of the five sizes counts as a kept block that is being
            // replaced. Other powers of two are masked out.
            if (std::has_single_bit(size))
                s_kept |= size & kSizes;
            return false;
        }
        if (LettingGo::IsHere()) {
            // The lowest bit that is set. If no block is left, this is 0 and nothing changes.
            const size_t smallest = s_kept & -s_kept;
            s_kept -= smallest;
            s_free += smallest;
        }
        return true;
    }

    static inline thread_local int32_t s_after = -1;  // below 0 on other threads
    static inline thread_local size_t s_free = 0, s_kept = 0;
};

// Only the first run that begins is a real test: later ones already have the memory that it needed.
TEST_F(ProgramsWithoutMemory, BeginWholeOrNotAtAllHoweverManyTheyCall)
{
    constexpr int32_t kCallees = 2000;
    Gexon* const unit = Load("relay.kq");
    Set(unit, 0, 3);
    // The test owns the callees, so they must be taken from the unit before this vector goes.
    std::vector<std::unique_ptr<Gexon>> callees;
    for (int32_t i = 0; i < kCallees; i++) {
        Gexon* const callee = callees.emplace_back(CreateKQOfKind(kStandardKQ, Ident(("callee" + std::to_string(i)).c_str()), nullptr)).get();
        // Caller and callee must know each other; the `|` makes both calls and lets an error of
        // either show.
        ASSERT_EQ(unit->InsertCallee(callee, kListEnd) | callee->InsertCaller(unit, kListEnd), kNoErr);
        callee->SetExecState(kKQIdle, false);
    }
    bool wasShort = true;
    // The steps grow, 0, 1, 2, 4, 7, 11, 17, 26, because a run with so many callees may need too
    // many allocations to try each.
    for (int32_t after = 0; wasShort && !HasFailure(); after += 1 + after / 2) {
        m_lines.Take();
        MgErr err;
        {
            const LastMemory memory(after);
            err = ContextRunKQ(unit, 0, false, 0);
            wasShort = memory.WasNeeded();
        }
        // The memory is back by now, so a run that has begun can end; one that was refused is
        // inactive already.
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_TRUE(!err || err == kMemErr) << err;
        for (const DebugLine& line : m_lines.Take())
            EXPECT_LT(line.severity, kDAbort) << line.text << " with no memory after " << after << " allocations";
        // Holds in both cases: a refused start must give back the callees that it had reserved,
        // and a finished run all of them.
        for (const auto& callee : callees)
            ASSERT_EQ(callee->m_execution.reservedCount, 0) << after;
    }
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, 1), 3);
    for (const auto& callee : callees)
        EXPECT_TRUE(unit->RemoveCallee(callee.get()));
    RemoveUnit(unit);
}

// The main loop must be told of the error, although the queue for that needs memory once in a few events.
TEST_F(ProgramsWithoutMemory, EndWhenTheyStopAtAnError)
{
    const TimeLimit limit(600);
    Gexon* const unit = Load("fails.kq");
    // fails.kq counts its runs in terminal 0, so the count must grow by one each time although the
    // first allocation fails. The number of extra events goes 1, 2, 0 and so on.
    for (int32_t run = 1; run <= 60; run++) {
        for (int32_t others = run % 3; others > 0; others--)  // so that each time another event needs the memory
            EXPECT_EQ(WPostProcEvent([](void*, void*, void*, void*) {}, false, 0, -1), kNoErr);
        const FailingPrograms noMemory(0);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, 0), run);
    }
    RemoveUnit(unit);
}

}  // namespace
