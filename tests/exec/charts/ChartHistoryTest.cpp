/*
 * Checks the ring buffers in which charts keep their newest points, lines and waveforms. The
 * append functions write into a ring and keep its counts; UpdateChartHistory then moves what the
 * update ring of a StripChart has gathered into its history ring and empties the former. The tests
 * build rings with Ring and compare slots and counts with worked-out values. Shown takes the place
 * of panel and editor and counts how often they hear that a chart begins anew: on a total that
 * would overflow, another line width or a step back in time.
 */
#include "exec/charts/ChartHistory.h"
#include "components/IEditor.h"
#include "components/IRemotePanel.h"
#include "core/memory/MemoryManager.h"
#include "core/times/Clock.h"
#include "exec/charts/ChartWriters.h"
#include "support/ChartedKQ.h"
#include "support/DebugLines.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <gtest/gtest.h>
#include <numeric>

namespace {

// Has to exist before an append that may begin a chart anew. The destructor puts null back, so
// that no later test reaches a dead object.
struct Shown : IRemotePanel, IEditor {
    Shown()
    {
        Component<IRemotePanel>::Provide(this);
        Component<IEditor>::Provide(this);
    }
    ~Shown()
    {
        Component<IRemotePanel>::Provide(nullptr);
        Component<IEditor>::Provide(nullptr);
    }
    void FPServerClearChartHistoryXValues(Gexon*, int32_t, int32_t) override { resets++; }
    MgErr ResetXScale(void*, int32_t) override { return scales++, kNoErr; }
    int32_t resets = 0, scales = 0;
};

// Word 0 of the buffer holds the capacity, word 1 the number of plots if there are lines, and the
// slots start at offset: Ring(4, 4, 8, 2) takes 8 + 4 * 2 * 4 = 40 bytes. Assigning a Ring to a
// ChartHistory copies handle and counts. The copy shares the slots but counts for itself, and the
// Ring must outlive it.
struct Ring : ChartHistory {
    Ring(int32_t capacity, int32_t eltSize, int32_t offset = 4, int32_t plots = 0) : ChartHistory{}
    {
        buffer = DSNewHClr(offset + capacity * std::max(plots, 1) * eltSize);
        Words()[0] = capacity;
        if (plots)
            Words()[1] = plots;
    }
    ~Ring() { DSDisposeHandle(buffer); }
    int32_t* Words() const { return reinterpret_cast<int32_t*>(*buffer); }
    std::vector<int32_t> Points(int32_t offset = 1) const
    {
        // The end comes from the size of the handle, not from word 0, so a buffer that an append
        // has resized is seen whole.
        return std::vector(Words() + offset, reinterpret_cast<int32_t*>(*buffer + DSGetHandleSize(buffer)));
    }
    std::vector<int32_t> Counts() const { return {total, filled, next}; }
};

using Numbers = std::vector<int32_t>;

Numbers Count(int32_t count)
{
    Numbers points(count);
    std::iota(points.begin(), points.end(), 1);
    return points;
}

}  // namespace

// Points land where they would if they were written one by one. With next at 1 and ten points, 7
// goes to slot (1 + 6) % 4 = 3 and 8 to 10 go to slots 0 to 2, so next is 3. The total counts the
// skipped ones too, 5 + 10 = 15, while filled stops at 4.
TEST(ChartHistory, KeepsTheNewestPoints)
{
    const struct {
        int32_t total, next, written;
        Numbers points, counts;
    } cases[] = {
        {5, 1, 10, {8, 9, 10, 7}, {15, 4, 3}},
        {5, 3, 3, {2, 3, 0, 1}, {8, 4, 2}},
        {0, 0, 1, {1, 0, 0, 0}, {1, 1, 1}},
        {4, 3, 1, {0, 0, 0, 1}, {5, 4, 0}},
        {4, 3, 0, {0, 0, 0, 0}, {4, 4, 3}},
    };
    for (const auto& c : cases) {
        Ring ring(4, 4);
        ring.total = c.total;
        ring.filled = std::min(c.total, 4);
        ring.next = c.next;
        EXPECT_EQ(WriteChartHistory(4, 4, Count(c.written).data(), c.written, &ring, {}), kNoErr);
        EXPECT_EQ(ring.Points(), c.points);
        EXPECT_EQ(ring.Counts(), c.counts);
    }
}

TEST(ChartHistory, BeginsAnewBeforeTheTotalOverflows)
{
    const Shown shown;
    Ring ring(4, 4);
    // Two more points would pass the maximum by one, so the counts start over with just these two.
    ring.total = INT32_MAX - 1;
    ring.next = 2;
    EXPECT_EQ(WriteChartHistory(4, 4, Count(2).data(), 2, &ring, {}), kNoErr);
    EXPECT_EQ(ring.Counts(), Numbers({2, 2, 2}));
    EXPECT_EQ(shown.resets, 1);
    EXPECT_EQ(shown.scales, 1);
    Ring none(0, 4);
    EXPECT_EQ(WriteChartHistory(4, 4, Count(2).data(), 2, &none, {}), kNoErr);
    EXPECT_EQ(none.Counts(), Numbers({0, 0, 0}));
}

TEST(ChartHistory, TakesWholeLines)
{
    const Shown shown;
    Ring ring(4, 4, 8, 2), source(10, 4, 8, 2), wider(1, 4, 8, 3);
    const Numbers points = Count(20);
    std::copy(points.begin(), points.end(), source.Words() + 2);
    EXPECT_EQ(SpectroAccum(4, 8, {&source.buffer}, &ring, {}), kNoErr);
    EXPECT_EQ(ring.Points(2), Numbers({17, 18, 19, 20, 13, 14, 15, 16}));
    EXPECT_EQ(ring.Counts(), Numbers({10, 4, 2}));
    // Lines of three plots can't stand among lines of two. The ring drops what it has, takes over
    // the new width and needs 8 + 4 * 3 * 4 = 56 bytes instead of 40.
    EXPECT_EQ(SpectroAccum(4, 8, {&wider.buffer}, &ring, {}), kNoErr);
    EXPECT_EQ(ring.Counts(), Numbers({1, 1, 1}));
    EXPECT_EQ(ring.Words()[1], 3);
    EXPECT_EQ(shown.scales, 1);
    EXPECT_EQ(shown.resets, 1) << "the chart's viewers weren't told to start anew, and would miss new lines";

    wider.Words()[1] = 0x30000000;  // the size of four such lines would wrap
    // 4 * 0x30000000 * 4 bytes are 0x300000000, of which 32 bits would keep 0. The error must come
    // before the counts change.
    EXPECT_EQ(SpectroAccum(4, 8, {&wider.buffer}, &ring, {}), kMemErr);
    EXPECT_EQ(ring.Counts(), Numbers({1, 1, 1}));
}

TEST(ChartHistory, StaysInsideARingThatClaimsMoreThanItHas)
{
    const Shown shown;
    Ring ring(4, 4), lines(4, 4, 8, 2), source(1, 4, 8, 2);
    // The buffers have 20 and 40 bytes, but a slot at this next would lie 2 MB or more behind
    // their start. The appends can't rely on word 0, and they count nothing here although they
    // return no error.
    for (Ring* each : {&ring, &lines}) {
        each->Words()[0] = 1 << 20;
        each->next = 1 << 19;
    }
    EXPECT_EQ(WriteChartHistory(4, 4, Count(2).data(), 2, &ring, {}), kNoErr);
    EXPECT_EQ(SpectroAccum(4, 8, {&source.buffer}, &lines, {}), kNoErr);
    EXPECT_EQ(ring.Counts(), Numbers({0, 0, 1 << 19}));
    EXPECT_EQ(lines.Counts(), Numbers({0, 0, 1 << 19}));
}

// -- Waveforms

namespace {

// Laid out like an element of WaveformType, because arrays of it go straight to the append
// functions. A count of 0 leaves values null, which makes an empty waveform. Copies are forbidden,
// since each would dispose the same handle.
struct Waveform {
    ATime128 start;
    double step = 1;
    UHandle values = nullptr;

    explicit Waveform(int32_t time, int32_t count = 0) : start(time)
    {
        if (count) {
            values = DSNewHClr(4 + 4 * count);
            reinterpret_cast<int32_t*>(*values)[0] = count;
        }
    }
    Waveform(const Waveform&) = delete;
    ~Waveform() { DSDisposeHandle(values); }
};

TDR WaveformType()
{
    SetDSAlignment(8);
    // The last block matches the padding at the end of Waveform: with 4-byte handles, 24 + 4 + 4 =
    // 32 bytes.
    return TDRCluster(TDWCluster("waveform") << TDRAlignedBlock(24, 8) << TDRArray(1, GetiL()) << TDRAlignedBlock(4, 4));
}

}  // namespace

TEST(ChartHistory, LeavesOutEmptyWaveformsAndFollowsTime)
{
    const TDR type = WaveformType();
    const int32_t size = type.DataSize();
    ASSERT_EQ(size, int32_t(sizeof(Waveform)));
    const Shown shown;
    Ring ring(4, size, 8);
    const Waveform first[] = {Waveform(10, 3), Waveform(0), Waveform(12, 2), Waveform(20, 1)};
    EXPECT_EQ(NonFlatChartHistoryAppend(size, 8, first, 4, &ring, type, {}), kNoErr);
    EXPECT_EQ(ring.Counts(), Numbers({3, 3, 3}));
    // The last waveform has its one value at 20, and a start at that same time still follows on.
    // Of 3 + 3 waveforms four stay, and next is 6 % 4 = 2.
    const Waveform later[] = {Waveform(20, 5), Waveform(24, 1), Waveform(30, 1)};
    EXPECT_EQ(NonFlatChartHistoryAppend(size, 8, later, 3, &ring, type, {}), kNoErr);
    EXPECT_EQ(ring.Counts(), Numbers({6, 4, 2}));
    EXPECT_EQ(shown.resets, 0);
    // 29 lies before the last value at 30, so only this waveform remains.
    const Waveform earlier(29, 1);
    EXPECT_EQ(NonFlatChartHistoryAppend(size, 8, &earlier, 1, &ring, type, {}), kNoErr);
    EXPECT_EQ(ring.Counts(), Numbers({1, 1, 1}));
    EXPECT_EQ(shown.resets, 1);
    // The step back from 29 to 5 resets the chart once. The three aren't held against each other,
    // or there would be more resets.
    const Waveform together[] = {Waveform(5, 3), Waveform(5, 3), Waveform(5, 3)};
    EXPECT_EQ(NonFlatChartHistoryAppend(size, 8, together, 3, &ring, type, {}), kNoErr);
    EXPECT_EQ(ring.Counts(), Numbers({3, 3, 3})) << "overlapping waveforms of one call must all be kept";
    EXPECT_EQ(shown.resets, 2);
    // The slots have their own copies of the values, and Ring disposes only the buffer, so the
    // copies are released first.
    for (int32_t i = 0; i < 4; i++)
        type.DeflateDatum(*ring.buffer + 8 + i * size, 0);
}

// Each write appends one waveform for each plot. The ring that the code writes to wraps in the middle of the last write.
TEST(ChartUpdates, KeepAllWaveformsOfEachWrite)
{
    const TDR type = WaveformType();
    const int32_t size = type.DataSize();
    const Shown shown;
    const Ring history(16, size, 8), update(5, size, 8);
    StripChart chart{};
    chart.history = history;
    chart.update = update;
    chart.eltSize = size;
    chart.dims = 1;
    chart.dataOffset = 8;
    for (int32_t time = 10; time <= 40; time += 10) {
        const Waveform together[] = {Waveform(time, 3), Waveform(time, 3), Waveform(time, 3)};
        EXPECT_EQ(NonFlatChartHistoryAppend(size, 8, together, 3, &chart.update, type, {}), kNoErr);
        if (time != 20) {  // now the ring contains two writes
            EXPECT_EQ(UpdateChartHistory(&chart, type, {}), kNoErr);
        }
    }
    EXPECT_EQ(shown.resets, 0);
    // Four writes of three. A chart that had begun anew on the way would have a lower total.
    EXPECT_EQ(chart.history.total, 12);
    for (const Ring* const ring : {&history, &update})
        for (int32_t i = 0; i < ring->Words()[0]; i++)
            type.DeflateDatum(*ring->buffer + 8 + i * size, 0);
}

TEST(ChartHistory, TakesALineOfWaveforms)
{
    const TDR type = WaveformType();
    const int32_t size = type.DataSize(), offset = type.AlignDatum(4);
    const Shown shown;
    Ring ring(2, size, 8, 2), line(2, size, offset);
    auto* const waveforms = reinterpret_cast<Waveform*>(*line.buffer + offset);
    const ChartLines source = {&line.buffer, true, &type};
    EXPECT_EQ(SpectroAccum(size, 8, {&line.buffer, true}, &ring, {}), kArgErr);
    EXPECT_EQ(SpectroAccum(size, 8, source, &ring, {}), kNoErr);
    EXPECT_EQ(ring.Counts(), Numbers({0, 0, 0})) << "empty waveforms must not be added";
    const Waveform values(0, 3);
    // Only borrowed: the waveform named values disposes the handle. The first plot stays empty,
    // and one waveform with values is enough for the line to be added.
    waveforms[1].values = values.values;
    waveforms[1].step = 1;
    // Three values from 10 end at 12, so the line at 12 follows on. That one ends at 14, so 13 is
    // a step back and the ring begins anew.
    for (int32_t time : {10, 12, 13}) {
        waveforms[1].start = ATime128(time);
        EXPECT_EQ(SpectroAccum(size, 8, source, &ring, {}), kNoErr);
    }
    EXPECT_EQ(ring.Counts(), Numbers({1, 1, 1})) << "a waveform that overlaps the one before must replace it";
    EXPECT_EQ(shown.resets, 1);
    for (int32_t i = 0; i < 4; i++)
        type.DeflateDatum(*ring.buffer + 8 + i * size, 0);
}

// -- From the ring that the code writes to into the one that panels read

static StripChart ChartOf(const Ring& history, const Ring& update, int32_t eltSize, int16_t offset, int16_t dims = 1)
{
    StripChart chart{};
    chart.history = history;
    chart.update = update;
    chart.eltSize = eltSize;
    chart.dims = dims;
    chart.dataOffset = offset;
    return chart;
}

static Numbers CountsOf(const ChartHistory& ring) { return {ring.total, ring.filled, ring.next}; }

// With next at 5, four points fill slots 5 to 7 and then slot 0. Ten points in an update ring of
// four lose six: the total still grows by ten to 19, but filled and next restart, so 7 lands in
// slot 0 and what is left in slots 4 to 7 no longer counts.
TEST(ChartUpdates, GoOnInTheirOrderAndCountWhatWasLost)
{
    const Ring history(8, 4), update(4, 4);
    StripChart chart = ChartOf(history, update, 4, 4);
    const struct {
        int32_t written;
        Numbers points, counts;
    } cases[] = {
        {3, {1, 2, 3, 0, 0, 0, 0, 0}, {3, 3, 3}},
        {2, {1, 2, 3, 1, 2, 0, 0, 0}, {5, 5, 5}},
        {0, {1, 2, 3, 1, 2, 0, 0, 0}, {5, 5, 5}},
        {4, {4, 2, 3, 1, 2, 1, 2, 3}, {9, 8, 1}},
        {10, {7, 8, 9, 10, 2, 1, 2, 3}, {19, 4, 4}},  // six points were lost, so the older ones don't precede these and are dropped
    };
    for (const auto& c : cases) {
        EXPECT_EQ(WriteChartHistory(4, 4, Count(c.written).data(), c.written, &chart.update, {}), kNoErr);
        EXPECT_EQ(UpdateChartHistory(&chart, GetiL(), {}), kNoErr);
        EXPECT_EQ(history.Points(), c.points);
        EXPECT_EQ(CountsOf(chart.history), c.counts);
        EXPECT_EQ(CountsOf(chart.update), Numbers({0, 0, 0}));
    }
}

// Four lines in three places lose the first, (1, 2). The history has one plot, so it begins anew
// with two and grows from 24 to 40 bytes. Its total is then 3, without the lost line.
TEST(ChartUpdates, TakeLinesOfAnyWidth)
{
    const Shown shown;
    const Ring history(4, 4, 8, 1), update(3, 4, 8, 2);
    StripChart chart = ChartOf(history, update, 4, 8, 2);
    Ring lines(4, 4, 8, 2);
    std::ranges::copy(Count(8), lines.Words() + 2);
    EXPECT_EQ(SpectroAccum(4, 8, {&lines.buffer}, &chart.update, {}), kNoErr);
    EXPECT_EQ(UpdateChartHistory(&chart, GetiL(), {}), kNoErr);
    EXPECT_EQ(CountsOf(chart.history), Numbers({3, 3, 3}));
    EXPECT_EQ(history.Points(2), Numbers({3, 4, 5, 6, 7, 8, 0, 0}));
}

// The number of plots changes twice between two updates. The chart begins anew, or the panel would still show lines from before the change.
TEST(ChartUpdates, BeginAnewWithTheLinesThatFollow)
{
    const Shown shown;
    Charted unit;
    StripChart& chart = unit.Chart();
    chart.dims = 2;
    chart.dataOffset = 8;
    const auto draw = [&](int32_t plots) {
        const Ring line(1, 4, 8, plots);
        EXPECT_EQ(Write2DStripChartHistoryData(unit.Header(), &line.buffer, 0, unit.ChartOffset(), nullptr, 0, 0, unit.Unit(), 0, 0), kNoErr);
    };
    draw(1);
    draw(1);
    EXPECT_EQ(UpdateChartHistory(&chart, GetiL(), {}), kNoErr);
    EXPECT_EQ(CountsOf(chart.history), Numbers({2, 2, 2}));
    // By the time of the update the lines are one plot wide again, like those in the history.
    // Comparing widths only then would miss the change.
    draw(2);
    draw(1);
    EXPECT_EQ(UpdateChartHistory(&chart, GetiL(), {}), kNoErr);
    EXPECT_EQ(CountsOf(chart.history), Numbers({1, 1, 1}));
}

// The starts 10, 20 and 30 follow on, so time / 10 is the total. 15 is a step back and leaves 1,
// although the update ring had already handed over the waveform at 30.
TEST(ChartUpdates, CopyWaveforms)
{
    const TDR type = WaveformType();
    const int32_t size = type.DataSize();
    const Shown shown;
    const Ring history(2, size, 8), update(2, size, 8);
    StripChart chart = ChartOf(history, update, size, 8);
    for (const int32_t time : {10, 20, 30, 15}) {
        const Waveform waveform(time, 2);
        EXPECT_EQ(NonFlatChartHistoryAppend(size, 8, &waveform, 1, &chart.update, type, {}), kNoErr);
        EXPECT_EQ(UpdateChartHistory(&chart, type, {}), kNoErr);
        EXPECT_EQ(chart.history.total, time == 15 ? 1 : time / 10);
    }
    for (const Ring* ring : {&history, &update})
        for (int32_t i = 0; i < 2; i++)
            type.DeflateDatum(*ring->buffer + 8 + i * size, 0);
}

TEST(NameOfChart, IsThatOfARecordWhichAnElementHas)
{
    Charted unit;
    DebugLines reports;
    const std::optional<ChartName> name = NameOfChart(unit.Header(), unit.ChartOffset());
    ASSERT_TRUE(name);
    EXPECT_EQ(std::pair(name->element, name->chart), std::pair(0, 0));
    // Four bytes past the record there is no name, and of the two lookups only one line is
    // reported.
    EXPECT_FALSE(NameOfChart(unit.Header(), unit.ChartOffset() + 4));
    EXPECT_EQ(reports.Take().size(), 1u);
}
