// Code and panel can pass each other the values of terminals in many ways: by views, through routines of the code, and from different
// places in the unit's data.
#include "engine/support/RunningEngine.h"
#include "exec/charts/StripChart.h"
#include "exec/mirror/ISetKQRunState.h"
#include "support/LeakCheck.h"
#include "text/strings/StringUtils.h"

class PanelWays : public RunningEngine {
protected:
    enum Terminal : int32_t { kGo, kSpeeds, kGrid, kGain, kWord, kPoint, kFar, kLate, kLast, kWhole, kNone, kSum, kCells, kGiven, kMoved, kOthers };
    using Point = std::array<int32_t, 2>;

    template <class Item> static void SetArray(Gexon* unit, Terminal terminal, std::initializer_list<int32_t> sizes, const std::vector<Item>& items)
    {
        const size_t head = (sizes.size() * sizeof(int32_t) + alignof(Item) - 1) / alignof(Item) * alignof(Item);
        const UHandle array = DSNewHClr(head + items.size() * sizeof(Item));
        std::ranges::copy(sizes, reinterpret_cast<int32_t*>(*array));
        std::ranges::copy(items, reinterpret_cast<Item*>(*array + head));
        Set(unit, terminal, array);
        DSDisposeHandle(array);
    }
    static void SetText(Gexon* unit, Terminal terminal, const char* text)
    {
        AutoDSHandle<LStrHandle> handle;
        EXPECT_EQ(CToLHStr(text, handle.Slot()), kNoErr);
        Set(unit, terminal, handle.Get());
    }
    static std::string GetText(Gexon* unit, int32_t terminal)
    {
        const AutoDSHandle<LStrHandle> text(Get<LStrHandle>(unit, terminal));
        return StdStringFromLStr(text);
    }
};

TEST_F(PanelWays, BeginWithTheDefaultsOfTheFile)
{
    Gexon* const unit = Load("ways.kq");
    for (int32_t run = 0; run < 2; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kOthers), 30060) << Lines();
        EXPECT_EQ(GetText(unit, kGiven), "ab");
        EXPECT_EQ(Get<double>(unit, kSum), 0);
    }
}

TEST_F(PanelWays, BringWhatIsSetBeforeTheRunAndDuringIt)
{
    Gexon* const unit = Load("ways.kq");
    SetArray<double>(unit, kSpeeds, {2}, {1, 2.5});
    SetArray<int32_t>(unit, kGrid, {2, 3}, {1, 2, 3, 4, 5, 6});
    Set(unit, kPoint, Point{7, 8});
    Set(unit, kFar, 9);
    RunToEnd(unit);
    EXPECT_EQ(Get<double>(unit, kSum), 7);
    EXPECT_EQ(Get(unit, kCells), 20) << "the panel must show the value in tens";
    EXPECT_EQ(Get<Point>(unit, kMoved), (Point{8, 7}));
    EXPECT_EQ(Get(unit, kOthers), 90060);

    Set(unit, kGo, uint8_t(0));
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    RunUntil([=] { return unit->m_execution.dataBlock->Header()->running != 0; });
    SetArray<double>(unit, kSpeeds, {3}, {1, 2, 3});
    SetArray<int32_t>(unit, kGrid, {1, 2}, {30, 9});
    Set(unit, kGain, 50.0);
    SetText(unit, kWord, "xyz");
    Set(unit, kPoint, Point{1, 2});
    Set(unit, kWhole, 1);
    Set(unit, kGo, uint8_t(1));
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get<double>(unit, kSum), 60) << "the gain must be limited to 10" << Lines();
    EXPECT_EQ(Get(unit, kCells), 30);
    EXPECT_EQ(GetText(unit, kGiven), "Xyz");
    EXPECT_EQ(Get<Point>(unit, kMoved), (Point{2, 1}));
    EXPECT_EQ(Get(unit, kOthers), 90010);
}

// Each clump gets a number as the unit's hook has changed it, once, also while the hook runs for another.
TEST_F(PanelWays, ChangeANumberOnceForEachClump)
{
    enum { kSpeed, kState, kFirst, kSecond };
    Gexon* const unit = Load("trots.kq");
    for (const int32_t speed : {5, 7}) {
        Set(unit, kSpeed, 0);
        Set(unit, kState, 0);
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return Get(unit, kState) == 1; });
        Set(unit, kSpeed, speed);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_EQ(Get(unit, kFirst), 2 * speed) << Lines();
        EXPECT_EQ(Get(unit, kSecond), 2 * speed);
    }
}

TEST_F(PanelWays, TakeWhatCallersGive)
{
    enum { kSumThere, kCellsThere, kGivenThere, kMovedThere, kOthersThere };
    Load("ways.kq");
    Gexon* const caller = Load("strays.kq");
    for (int32_t run = 0; run < 2; run++) {
        RunToEnd(caller);
        EXPECT_EQ(Get<double>(caller, kSumThere), 12) << Lines();
        EXPECT_EQ(Get(caller, kCellsThere), 21);
        EXPECT_EQ(GetText(caller, kGivenThere), "called");
        EXPECT_EQ(Get<Point>(caller, kMovedThere), (Point{8, 7}));
        EXPECT_EQ(Get(caller, kOthersThere), 12345);
    }
}

// A debugger may look at the call before it goes on, and set other values.
TEST_F(PanelWays, HoldInCallsThatAreSuspended)
{
    enum { kSumThere, kCellsThere, kGivenThere, kMovedThere, kOthersThere };
    Gexon *const unit = Load("ways.kq"), *const caller = Load("strays.kq");
    IKQExecutionState* const state = &unit->m_execution;
    static_cast<ISetKQRunState&>(unit->m_execution).SetSuspendOnCallPrivate(true);
    const struct {
        const char* what;
        void (IKQExecutionState::*goOn)();
        bool isSet;
        double sum;
        int32_t cells, others;
        const char* given;
    } cases[] = {{"goes on", &IKQExecutionState::Resume, false, 12, 21, 12345, "called"},
                 {"goes on with its caller's values", &IKQExecutionState::Resume, true, 12, 21, 12345, "called"},
                 {"is tried again", &IKQExecutionState::Retry, false, 12, 21, 12345, "Called"},
                 {"is tried again with the values set on the panel", &IKQExecutionState::Retry, true, 60, 39, 92345, "Xyz"}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        ASSERT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr);
        RunForAWhileUntil([=] { return state->GetKQExecState() == kKQSuspended; });
        ASSERT_EQ(state->GetKQExecState(), uint32_t(kKQSuspended)) << Lines();
        if (each.isSet) {
            SetArray<double>(unit, kSpeeds, {3}, {1, 2, 3});
            SetArray<int32_t>(unit, kGrid, {1, 2}, {30, 9});
            Set(unit, kGain, 50.0);
            SetText(unit, kWord, "xyz");
            Set(unit, kFar, 9);
        }
        (state->*each.goOn)();
        RunForAWhileUntil([=] { return !IsActive(caller); });
        ASSERT_FALSE(IsActive(caller));
        EXPECT_EQ(Get<double>(caller, kSumThere), each.sum) << Lines();
        EXPECT_EQ(Get(caller, kCellsThere), each.cells);
        EXPECT_EQ(GetText(caller, kGivenThere), each.given);
        EXPECT_EQ(Get(caller, kOthersThere), each.others);
    }
}

// The instances are made from a unit that has already run.
TEST_F(PanelWays, EachInstanceHasItsOwnEventsAndChart)
{
    enum { kEnds, kFirst, kSecond };
    enum { kNumber, kGongEnds, kSignal, kDrawn };
    const auto pointsOf = [](DataSpace* data) { return ChartAt(data->Header(), FindChartGroup(data->Header(), kDrawn)->Entries()[0].offset)->history.total + ChartAt(data->Header(), FindChartGroup(data->Header(), kDrawn)->Entries()[0].offset)->update.total; };
    Gexon* const gong = Load("gongs.kq");
    RunToEnd(gong);
    RunToEnd(gong);
    EXPECT_EQ(pointsOf(gong->m_execution.dataBlock), 2);
    Gexon* const towers = Load("towers.kq");
    RunToEnd(towers);
    const std::set<int32_t> signals{Get(gong, kSignal), Get(towers, kFirst), Get(towers, kSecond)};
    EXPECT_EQ(signals.size(), 3u) << "each must have its own signal, or events of one would wake another" << Lines();
    EXPECT_FALSE(signals.contains(0));
    for (Gexon* const unit : {gong, towers}) {
        Set(unit, unit == gong ? int32_t(kGongEnds) : int32_t(kEnds), uint8_t(1));
        RunToEnd(unit);
    }
}

// Some runs are stopped at any moment.
TEST_F(PanelWays, LeaveNothingBehindWhenTheirUnitsAreLoadedAgain)
{
    const auto loadAndRun = [this](int32_t round) {
        Gexon* const caller = Load(round % 2 ? "towers.kq" : "strays.kq");
        if (round % 2)
            Set(caller, 0, uint8_t(1));  // makes the event structures end
        ASSERT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr);
        if (round % 4 == 0)
            (void)ContextResetKQ(caller->m_execution.DataBlock(), 0);  // unless it has ended
        RunUntil([=] { return !IsActive(caller); });
        RemoveUnit(caller);
        (void)m_lines.Take();
    };
    Place("gongs.kq"), Place("ways.kq");
    for (int32_t round = 0; round < 20; round++)
        loadAndRun(round);
    const LeakCheck leaks;
    for (int32_t round = 0; round < 100; round++)
        loadAndRun(round);
}
