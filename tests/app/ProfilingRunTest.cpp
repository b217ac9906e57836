// What programs cost and who ran when, measured in the whole engine.
#include "app/RunningEngine.h"
#include "core/memory/AutoDeletor.h"
#include "debugger/profiler/ProfileSnapshot.h"
#include "debugger/trace/TraceTool.h"
#include "diagnostics/EventLogReader.h"
#include "exec/systems/ExecObserver.h"
#include "headless/interfaces/IContextProfiler.h"
#include <algorithm>
#include <map>

namespace {

class ProfilingRunTest : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        m_doubles = Load("doubles.kq");
        m_steps = Load("steps.kq");
    }
    static DSHeader* HeaderOf(Gexon* unit) { return unit->m_execution.dataBlock->Header(); }
    static void Profile(bool on)
    {
        gKQProfile.mode = on;
        Component<IContextProfiler>::Get().SetProfilerState(on, GetMyComputerJQContext());
    }

    // The events of units in the log, each with its words.
    static std::multimap<uint32_t, std::vector<int32_t>> UnitEvents()
    {
        std::multimap<uint32_t, std::vector<int32_t>> events;
        const AutoDSHandle<Int32ArrayHandle> data(NewHandleOf<Int32Array>());
        uint32_t id, words;
        for (int32_t restart = 1; EventLoggingEnumLogEntry(restart, &id, nullptr, nullptr, nullptr, &words, data); restart = 0)
            if (const uint32_t event = id & 0xFFFF; event >= 256 && event <= 264)
                events.insert({event, {(*data)->elements, (*data)->elements + words}});
        return events;
    }

    Gexon *m_doubles = nullptr, *m_steps = nullptr;
};

}  // namespace

TEST_F(ProfilingRunTest, CountsRunsAndCalls)
{
    for (Gexon* unit : {m_doubles, m_steps})
        unit->m_persistFlags2 |= kKQVisible;
    gKQProfile.withMemory = 1;
    Profile(true);
    for (int i = 0; i < 3; i++)
        RunToEnd(m_steps);
    const ProfileSnapshot snapshot = GatherSnapshot(GetMyComputerJQContext());
    gKQProfile.withMemory = 0;
    const auto rowOf = [&](const char* name) {
        const auto found = std::ranges::find(snapshot.rows, name, &ProfSnapshotRow::name);
        return found == snapshot.rows.end() ? ProfSnapshotRow() : *found;
    };
    const ProfSnapshotRow steps = rowOf("steps.kq"), doubles = rowOf("doubles.kq");
    EXPECT_EQ(steps.figures.runs, 3u);
    EXPECT_EQ(doubles.figures.runs, 3u);
    EXPECT_GT(steps.figures.bytes.average, 0u);
    EXPECT_GT(HRTimeToSeconds(&steps.figures.times[ProfRec::kOwn]), 0);
    EXPECT_LT(HRTimeToSeconds(&steps.figures.times[ProfRec::kTotal]), 1000);
    ASSERT_EQ(steps.parts.size(), 1u);
    EXPECT_EQ(steps.parts[0].name, "doubles.kq");
    EXPECT_EQ(steps.parts[0].figures.runs, 3u);
    EXPECT_EQ(HRTimeCompare(&steps.parts[0].figures.times[ProfRec::kTotal], &doubles.figures.times[ProfRec::kTotal]), 0);

    Profile(false);
    RunUntil([&] { return !HeaderOf(m_steps)->profile && !HeaderOf(m_doubles)->profile; });
    EXPECT_FALSE(ExecObserverDispatcher::HasObservers());
    RunToEnd(m_steps);
    RemoveUnit(m_steps);
}

TEST_F(ProfilingRunTest, RecordsWhoRan)
{
    TraceToolConfigure(1, 0, nullptr);
    TraceToolEnableLogging(1);
    const int32_t steps = int32_t(HeaderOf(m_steps)->reservedF[0]), doubles = int32_t(HeaderOf(m_doubles)->reservedF[0]);
    EXPECT_TRUE(steps >= 2 && doubles >= 2 && steps != doubles);
    RunToEnd(m_steps);
    TraceToolEnableLogging(0);
    const auto events = UnitEvents();
    TraceToolConfigure(0, 0, nullptr);
    EXPECT_EQ(HeaderOf(m_steps)->reservedF[0], 1u);

    const auto has = [&](uint32_t event, int32_t unit) {
        const auto [first, last] = events.equal_range(event);
        return std::any_of(first, last, [=](const auto& each) { return !each.second.empty() && each.second[0] == unit; });
    };
    constexpr uint32_t kExits = 256, kResumed = 260, kSpaces = 264;
    for (const int32_t unit : {steps, doubles})
        EXPECT_TRUE(has(kExits, unit) && has(kResumed, unit)) << unit;
    const auto described = events.find(kSpaces);
    ASSERT_NE(described, events.end());
    const std::vector<int32_t> name = {2, 0x70657473 /* "pets" */, 0x716B2E73 /* "qk.s" */, 1, doubles};  // its words backwards, then who it calls
    EXPECT_NE(std::ranges::search(described->second, name).begin(), described->second.end()) << testing::PrintToString(described->second);
    RemoveUnit(m_steps);
}
