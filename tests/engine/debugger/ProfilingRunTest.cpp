// Profiles and traces of programs in the whole engine.
#include "components/IContextProfiler.h"
#include "core/memory/AutoDeletor.h"
#include "debugger/profiler/ProfileRecords.h"
#include "debugger/profiler/ProfileSnapshot.h"
#include "debugger/trace/TracedSpaces.h"
#include "debugger/trace/TraceTool.h"
#include "diagnostics/EventLogReader.h"
#include "engine/support/ClientEngine.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ESystemTable.h"
#include "exec/systems/ExecObserver.h"
#include "remotecall/TSServer.h"
#include "support/FailingMemory.h"
#include "types/kinds/TestDatum.h"
#include <algorithm>
#include <map>

namespace {

// The tests share two loaded units, of which steps.kq calls doubles.kq once in each run. Profiling
// and tracing are switched by settings that outlive a single test, so a test that turns one of
// them on also turns it off before it removes its units.
class ProfilingRunTest : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        m_doubles = Load("doubles.kq");
        m_steps = Load("steps.kq");
    }
    // The unit must have its data block already; nothing here checks for null.
    static DSHeader* HeaderOf(Gexon* unit) { return unit->m_execution.dataBlock->Header(); }
    // Switches the global mode and the context's profiler together, so that they don't disagree
    // about whether runs are measured. The tests take their snapshots before they call this with
    // false.
    static void Profile(bool on)
    {
        gKQProfile.mode = on;
        Component<IContextProfiler>::Get().SetProfilerState(on, GetMyComputerJQContext());
    }

    static ProfileSnapshot Snapshot() { return GatherSnapshot(GetMyComputerJQContext()); }
    // Returns a copy, so the row outlives a snapshot that is only a temporary. A name without a
    // row gives an empty ProfSnapshotRow instead of a dereferenced end().
    static ProfSnapshotRow RowOf(const ProfileSnapshot& snapshot, const char* name)
    {
        const auto found = std::ranges::find(snapshot.rows, name, &ProfSnapshotRow::name);
        return found == snapshot.rows.end() ? ProfSnapshotRow() : *found;
    }

    // Returns the events in the log, each with its words.
    static std::multimap<uint32_t, std::vector<int32_t>> AllEvents()
    {
        // The same event can be logged many times, so one key holds several lists of words.
        std::multimap<uint32_t, std::vector<int32_t>> events;
        const AutoDSHandle<Int32ArrayHandle> data(NewHandleOf<Int32Array>());
        uint32_t id, words;
        // The first call passes restart = 1 to begin at the oldest entry to be enumerated, later
        // calls pass 0 to go on. The array is reused for each entry, so its words are copied
        // before the next call. Only the low 16 bits of the id become the key: 0x30100 would be
        // filed under 256.
        for (int32_t restart = 1; EventLoggingEnumLogEntry(restart, &id, nullptr, nullptr, nullptr, &words, data); restart = 0)
            events.insert({id & 0xFFFF, {(*data)->elements, (*data)->elements + words}});
        return events;
    }

    Gexon *m_doubles = nullptr, *m_steps = nullptr;
};

}  // namespace

TEST_F(ProfilingRunTest, CountsRunsAndCalls)
{
    for (Gexon* unit : {m_doubles, m_steps})
        unit->m_persistFlags2 |= kKQVisible;
    // This must be set before profiling begins, and cleared afterwards because it is global and
    // the next test would inherit it.
    gKQProfile.withMemory = 1;
    Profile(true);
    for (int i = 0; i < 3; i++)
        RunToEnd(m_steps);
    const ProfileSnapshot snapshot = Snapshot();
    gKQProfile.withMemory = 0;
    const ProfSnapshotRow steps = RowOf(snapshot, "steps.kq"), doubles = RowOf(snapshot, "doubles.kq");
    EXPECT_EQ(steps.figures.runs, 3u);
    EXPECT_EQ(doubles.figures.runs, 3u);
    EXPECT_GT(steps.figures.bytes.average, 0u);
    // The two limits are loose. They catch a time that was not taken, or an end without its start,
    // but not slow code.
    EXPECT_GT(HRTimeToSeconds(&steps.figures.times[ProfRec::kOwn]), 0);
    EXPECT_LT(HRTimeToSeconds(&steps.figures.times[ProfRec::kTotal]), 1000);
    ASSERT_EQ(steps.parts.size(), 1u);
    EXPECT_EQ(steps.parts[0].name, "doubles.kq");
    EXPECT_EQ(steps.parts[0].figures.runs, 3u);
    // Nothing but steps.kq calls doubles.kq here, so both totals must be exactly equal: one
    // measured time is added to both records.
    EXPECT_EQ(HRTimeCompare(&steps.parts[0].figures.times[ProfRec::kTotal], &doubles.figures.times[ProfRec::kTotal]), 0);

    Profile(false);
    // A thread that is still measuring keeps the records alive, so they may go only some time
    // after the profile has been switched off.
    RunUntil([&] { return !HeaderOf(m_steps)->profile && !HeaderOf(m_doubles)->profile; });
    EXPECT_FALSE(ExecObserverDispatcher::HasObservers());
    // Code that has just lost its records must still run.
    RunToEnd(m_steps);
    RemoveUnit(m_steps);
}

// The first run makes an array that remains, and the second run only changes it.
TEST_F(ProfilingRunTest, CountsTheMemoryThatARunAdds)
{
    enum ValuesTerminal : int32_t { kNumbers, kWords };
    // 100000 doubles of 8 bytes are 800000 bytes, far more than the second run should add.
    constexpr int32_t kCount = 100000, kBytes = kCount * sizeof(double);
    Gexon* const values = Load("values.kq");
    // The count takes only 4 bytes, but a whole double is reserved for it so that the numbers
    // begin at a multiple of 8: 800008 bytes in all.
    const AutoDSHandle<UHandle> numbers(DSNewHClr(sizeof(double) + kBytes)), words(DSNewHClr(3 * sizeof(int32_t)));
    *reinterpret_cast<int32_t*>(*numbers.Get()) = kCount;
    std::fill_n(reinterpret_cast<int32_t*>(*words.Get()), 2, 1);
    Set(values, kNumbers, numbers.Get());
    Set(values, kWords, words.Get());
    gKQProfile.withMemory = 1;
    Profile(true);
    for (int i = 0; i < 2; i++)
        RunToEnd(values);
    const ProfRec figures = RowOf(Snapshot(), "values.kq").figures;
    gKQProfile.withMemory = 0;
    Profile(false);
    EXPECT_EQ(figures.runs, 2u);
    // The first run adds at least the 800000 bytes of its array and gives the maximum. The second
    // reuses that array and gives the minimum, which must be lower.
    EXPECT_GE(figures.bytes.maximum, uint32_t(kBytes));
    EXPECT_LT(figures.bytes.minimum, uint32_t(kBytes));
    RemoveUnit(values);
    RemoveUnit(m_steps);
}

TEST_F(ProfilingRunTest, DoesntChargeUnitsForTheirWaits)
{
    Gexon* const counts = Load("counts.kq");
    counts->m_persistFlags2 |= kKQVisible;
    Profile(true);
    _HRTime start, end;
    (void)HRTimeGetNow(&start);
    // This only starts the unit. The test goes on at once and lets the engine work in RunUntil.
    ASSERT_EQ(ContextRunKQ(counts, 0, false, 0), kNoErr);
    constexpr int32_t kCount = 1, kWaits = 100;
    RunUntil([&] { return Get(counts, kCount) >= kWaits; });
    EXPECT_EQ(ContextResetKQ(counts->m_execution.DataBlock(), 0), kNoErr);
    // The run must be over before the end is taken and the snapshot made, so that the measured
    // span encloses the whole run.
    RunUntil([&] { return !IsActive(counts); });
    (void)HRTimeGetNow(&end);
    const ProfRec figures = RowOf(Snapshot(), "counts.kq").figures;
    Profile(false);
    const _HRTime took = HRTimeElapsed(&start, &end);
    EXPECT_EQ(figures.runs, 1u);
    EXPECT_GT(HRTimeToSeconds(&figures.times[ProfRec::kOwn]), 0);
    // If the run took 2 seconds from start to stop, less than 1 second may be charged to the unit
    // itself.
    EXPECT_LT(HRTimeToSeconds(&figures.times[ProfRec::kOwn]), HRTimeToSeconds(&took) / 2);
    RemoveUnit(counts);
    RemoveUnit(m_steps);
}

// Threads that still measure keep the records of the former profile, but the next profile must begin at 0.
TEST_F(ProfilingRunTest, BeginsEachProfileAnew)
{
    m_steps->m_persistFlags2 |= kKQVisible;
    // Sets the mark by hand on each EContext, which imitates threads that haven't stopped
    // measuring.
    const auto setAllObserved = [](uint32_t observed) { ForEachEContext([=](EContext* runner) { runner->profiling = observed; }); };
    Profile(true);
    RunToEnd(m_steps);
    EXPECT_EQ(RowOf(Snapshot(), "steps.kq").figures.runs, 1u);
    setAllObserved(1);
    Profile(false);
    // Without a record that has survived, the rest of the test would prove nothing.
    ASSERT_TRUE(HeaderOf(m_steps)->profile);
    Profile(true);
    const ProfSnapshotRow steps = RowOf(Snapshot(), "steps.kq");
    // The surviving record is used again with its counts at 0, while its list of calls keeps its
    // one entry.
    EXPECT_EQ(steps.figures.runs, 0u);
    ASSERT_EQ(steps.parts.size(), 1u);
    EXPECT_EQ(steps.parts[0].figures.runs, 0u);
    setAllObserved(0);
    Profile(false);
    EXPECT_FALSE(HeaderOf(m_steps)->profile);
    RemoveUnit(m_steps);
}

TEST_F(ProfilingRunTest, MeasuresUnitsThatComeMeanwhile)
{
    Profile(true);
    Gexon *const triples = Load("triples.kq"), *const watched = Load("watched.kq");
    for (Gexon* unit : {triples, watched})
        unit->m_persistFlags2 |= kKQVisible;
    for (int i = 0; i < 2; i++)
        RunToEnd(watched);
    const ProfileSnapshot snapshot = Snapshot();
    EXPECT_EQ(RowOf(snapshot, "triples.kq").figures.runs, 2u);  // by the clone that is called
    const ProfSnapshotRow row = RowOf(snapshot, "watched.kq");
    EXPECT_EQ(row.figures.runs, 2u);
    // watched.kq calls two units, each once per run, so two runs give 2 for both.
    ASSERT_EQ(row.parts.size(), 2u);
    for (const ProfSnapshotSubRow& callee : row.parts)
        EXPECT_EQ(callee.figures.runs, 2u) << callee.name;
    Profile(false);
    RemoveUnit(watched);
    RemoveUnit(m_steps);
}

// Instances of one unit can reach its calls in different orders.
TEST_F(ProfilingRunTest, AddsUpEachCallByReference)
{
    // The call in watched.kq gives triples.kq the clone whose record is filled below.
    Gexon *const triples = Load("triples.kq"), *const watched = Load("watched.kq");
    triples->m_persistFlags2 |= kKQVisible;
    Profile(true);
    const auto site = [](int32_t key, uint32_t runs) {
        ProfStats::Site made{key, {}};
        made.calls.runs = runs;
        return made;
    };
    // The keys stand in a different order in the two records. Key 3 gets 1 + 4 = 5 runs, key 5
    // gets 2, and key 0 has no runs and is left out. Adding by position would give 1 + 2 instead.
    HeaderOf(triples)->profile->sites = {site(3, 1), site(0, 0)};
    HeaderOf(triples)->nextClone->Header()->profile->sites = {site(5, 2), site(3, 4)};
    std::map<int32_t, uint32_t> runs;
    for (const ProfSnapshotSubRow& part : RowOf(Snapshot(), "triples.kq").parts)
        runs[part.id] = part.figures.runs;
    EXPECT_EQ(runs, (std::map<int32_t, uint32_t>{{3, 5}, {5, 2}}));
    Profile(false);
    RemoveUnit(watched);
    RemoveUnit(m_steps);
}

// Code that calls by reference fills a copy of the record for each call, and deletes it before its own run is over.
TEST_F(ProfilingRunTest, KeepsNoRecordsOfCallsThatAreCopies)
{
    Profile(true);
    RunToEnd(m_steps);  // after a run, the unit's code has listed its calls
    KQParamTable* const own = HeaderOf(m_steps)->paramTable->next;
    ASSERT_TRUE(own);
    // Imitates the calling code: the copy has no record when the call ends, and the engine must
    // not attach one that would be lost with it.
    KQParamTable copy = *own;
    copy.profile = nullptr;
    QElement caller{};
    caller.dataSpace = HeaderOf(m_steps);
    caller.paramTable = &copy;
    EndProfiledRun(&caller, HeaderOf(m_doubles));
    EXPECT_EQ(copy.profile, nullptr);
    ASSERT_TRUE(own->profile);
    EXPECT_GT(own->profile->runs, 0u);
    Profile(false);
    RemoveUnit(m_steps);
}

// While detailed logging is on, the log shows threads that wait for the memory manager's lock.
TEST_F(ProfilingRunTest, RecordsWhoAsksForMemoryOnDemand)
{
    enum : uint32_t { kAsks = 514, kHas = 516 };
    // Logs the same 2000 allocations and disposals with or without details, and returns how often
    // each of the two events occurred.
    const auto countsOf = [](int32_t isDetailed) {
        TraceToolConfigure(1, 0, nullptr);
        TraceToolEnableLogging(1);
        TraceToolEnableDetailedLogging(isDetailed);
        std::vector<UHandle> handles(2000);  // more than a thread keeps in its own stock
        for (UHandle& each : handles)
            each = DSNewHandle(4);
        for (UHandle each : handles)
            DSDisposeHandle(each);
        TraceToolEnableLogging(0);
        const auto events = AllEvents();
        TraceToolConfigure(0, 0, nullptr);
        return std::pair(events.count(kAsks), events.count(kHas));
    };
    EXPECT_EQ(countsOf(0), std::pair(size_t(0), size_t(0)));
    const auto [asks, has] = countsOf(1);
    EXPECT_GT(asks, 0u);
    // Each request for the lock must be followed by its grant, so the two counts agree.
    EXPECT_EQ(asks, has);
    RemoveUnit(m_steps);
}

TEST_F(ProfilingRunTest, RecordsWhoRan)
{
    TraceToolConfigure(1, 0, nullptr);
    TraceToolEnableLogging(1);
    // A traced unit has a number of at least 2 here. It must be read now, because switching the
    // trace off sets it back to 1.
    const int32_t steps = int32_t(HeaderOf(m_steps)->reservedF[0]), doubles = int32_t(HeaderOf(m_doubles)->reservedF[0]);
    EXPECT_TRUE(steps >= 2 && doubles >= 2 && steps != doubles);
    RunToEnd(m_steps);
    TraceToolEnableLogging(0);
    const auto events = AllEvents();
    TraceToolConfigure(0, 0, nullptr);
    EXPECT_EQ(HeaderOf(m_steps)->reservedF[0], 1u);

    // The first word of these events is the number of the unit concerned.
    const auto has = [&](uint32_t event, int32_t unit) {
        const auto [first, last] = events.equal_range(event);
        return std::any_of(first, last, [=](const auto& each) { return !each.second.empty() && each.second[0] == unit; });
    };
    constexpr uint32_t kExits = 256, kResumed = 260, kSpaces = 264;
    for (const int32_t unit : {steps, doubles})
        EXPECT_TRUE(has(kExits, unit) && has(kResumed, unit)) << unit;
    const auto described = events.find(kSpaces);
    ASSERT_NE(described, events.end());
    // The 8 characters of steps.kq fill 2 words. In little-endian order the first character is the
    // lowest byte, so "step" becomes 0x70657473. The 1 is the number of callees.
    const std::vector<int32_t> name = {2, 0x70657473 /* "pets" */, 0x716B2E73 /* "qk.s" */, 1, doubles};  // reversed words of its name, then its callee
    EXPECT_NE(std::ranges::search(described->second, name).begin(), described->second.end()) << testing::PrintToString(described->second);
    RemoveUnit(m_steps);
}

// Units are loaded and removed while the trace is on, and the tool that switches it can't handle exceptions.
TEST_F(ProfilingRunTest, LeavesOutOfTheTraceWhatThereIsNoMemoryFor)
{
    DSHeader* const doubles = HeaderOf(m_doubles);
    ForEachFailingAllocation([&] {
        EXPECT_NO_THROW({
            TraceToolConfigure(1, 0, nullptr);
            TraceToolEnableLogging(1);
            RemoveTracedSpace(doubles);
            AddTracedSpace(doubles);
            TraceToolEnableLogging(0);
        });
        // Must be read before the trace is switched off, which resets the number. It tells the
        // helper whether this attempt got the unit traced in spite of the failing allocation.
        const bool isTraced = doubles->reservedF[0] >= 2;
        EXPECT_NO_THROW(TraceToolConfigure(0, 0, nullptr));
        return isTraced;
    });
    EXPECT_FALSE(ExecObserverDispatcher::HasObservers());
    RunToEnd(m_steps);
    RemoveUnit(m_steps);
}

// -- Nodes that a unit's own code measures

class MeasuredNodes : public ClientEngine {
protected:
    // Port 0 lets the system choose a free port, which PortForCallers() gives later. Only callers
    // from the same machine are admitted.
    MeasuredNodes() : ClientEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    // The engine's result is read through this layout, so the order and widths of the fields must
    // match its type descriptor.
    struct Node {
        uint64_t count, time;
        uint32_t id, parentId, uid, clumpId;
        LStrHandle name;
    };
    struct Nodes {
        int32_t count;
        Node items[];
    };
    // Reads the nodes as a client does, through the reference to the unit. A null handle means
    // that there are none. The nodes are copied because the datum ends with this method.
    std::vector<Node> NodesOf(uint32_t unit)
    {
        constexpr uint32_t kProfile = 679;
        TestDatum datum(GetGeneratedCodeProfileKQServerResultTD());
        EXPECT_EQ(Read(unit, kClassUnit, kProfile, datum.Data()), kNoErr) << Lines();
        const Nodes* const* const nodes = *static_cast<Nodes***>(datum.Data());
        return nodes ? std::vector<Node>((*nodes)->items, (*nodes)->items + (*nodes)->count) : std::vector<Node>();
    }
};

// The names of such nodes aren't in the unit's file.
TEST_F(MeasuredNodes, AreCountedForClients)
{
    Place("prepares.kq");
    TSAllowIncomingConnections();
    const uint32_t engine = Open(PortForCallers()), there = OpenUnit(engine, "/c/prepares.kq", TDR());
    Gexon* const unit = Find("/c/prepares.kq");
    ASSERT_TRUE(unit) << Lines();
    // The counts add up over the runs: after the third, the first node has 3 and the second still
    // has 1.
    for (uint64_t run = 1; run <= 3; run++) {
        RunToEnd(unit);
        const std::vector<Node> nodes = NodesOf(there);
        ASSERT_EQ(nodes.size(), 2u);
        EXPECT_EQ(nodes[0].count, run);
        EXPECT_EQ(nodes[1].count, 1u) << "this node must have run only once";
        EXPECT_GT(nodes[0].time, nodes[1].time);
    }
    EXPECT_EQ(KQRefRelease(there), kNoErr);
    EXPECT_EQ(JQAppRefRelease(engine), kNoErr);
}
