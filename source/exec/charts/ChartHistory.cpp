/*
 * Keeps the past points of charts in rings, each with counters for the next place, the entries
 * held and the number ever written. Plain points are copied as bytes, waveforms through their
 * type, and two-dimensional data as whole lines. Writers first check the record against its
 * buffer, restart the history if the total would overflow or waveforms step back in time, and then
 * store entries through a copy of the counters that is written back afterwards. UpdateChartHistory
 * moves a chart's second ring into its history the same way while it holds the chart's lock; the
 * other writers take no lock themselves.
 */
#include "exec/charts/ChartHistory.h"
#include "components/IEditor.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
#include "context/IKQExecutionState.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/times/Clock.h"
#include "exec/charts/ChartTransfer.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/mirror/RemoteKQObj.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>
#include <cstring>

// Restarts the counters but leaves the buffer's size and contents alone. A RingCursor made earlier
// still has the old counters, so callers need a new one after this.
void ResetChartHistory(ChartHistory* history, const ChartPlace& place)
{
    history->total = history->filled = history->next = 0;
    if (place.shown)
        place.shown->total = place.shown->filled = place.shown->next = 0;
    DSHeader* const header = place.unit ? ExecUnits().GetDSHeader(place.unit) : nullptr;
    Component<IRemotePanel>::Get().FPServerClearChartHistoryXValues(place.unit, place.element, place.chart);
    Component<IRTProtocol>::Get().EJQClearChartHistoryXValue(header ? header->owner : nullptr, place.element, place.chart);
    IKQExecutionState* const state = place.unit ? ExecUnits().GetKQExecutionInterface(place.unit) : nullptr;
    // The cast gives null for a null state too, so a place without a unit needs no check of its
    // own here.
    if (auto* const mirrored = dynamic_cast<RemoteKQObj*>(state))
        mirrored->RestartChart(place.element, place.chart);
    (void)Component<IEditor>::Get().ResetXScale(place.heap, place.object);  // the points are kept whether the chart is shown or not
}

namespace {

// Finds the places for the next entries of a ring, which are points or lines of points.
class RingCursor {
public:
    // Works on a copy of the counters: nothing changes in the chart's record until the caller
    // assigns History() back. The capacity must be above zero, which CanTake makes sure of.
    RingCursor(const ChartHistory& history, int32_t capacity) : m_history(history), m_capacity(capacity) {}

    int32_t Next() const { return m_history.next; }
    // Adding the capacity keeps the remainder from being negative: with 10 places and next at 0,
    // the newest entry is in place 9.
    int32_t Newest() const { return (m_history.next + m_capacity - 1) % m_capacity; }
    void Advance(int32_t count)
    {
        // The sums are made in 64 bits because next plus count can exceed int32_t. The total below
        // isn't widened, so callers must rule out its overflow first.
        m_history.next = int32_t((int64_t(m_history.next) + count) % m_capacity);
        m_history.filled = int32_t(std::min<int64_t>(int64_t(m_history.filled) + count, m_capacity));
        m_history.total += count;
    }
    // Returns how many of the first entries to leave out, if there are more than the ring holds.
    int32_t Skip(int32_t count)
    {
        // With 100 places and 250 entries, 150 are left out. They still count in the total, and
        // next moves on as if they had been stored.
        const int32_t skipped = std::max(count - m_capacity, 0);
        Advance(skipped);
        return skipped;
    }
    // Stores the entries that fit, in one piece or two, by copy(first place, first entry, count).
    template <class Copy> void Store(int32_t count, Copy copy)
    {
        // Needs a count no larger than the capacity, hence the call of Skip before. With 10
        // places, next at 7 and 5 entries, 3 go to places 7 to 9 and 2 to places 0 and 1. Either
        // piece may be empty.
        const int32_t beforeEnd = std::min(count, m_capacity - m_history.next);
        copy(m_history.next, 0, beforeEnd);
        copy(0, beforeEnd, count - beforeEnd);
        Advance(count);
    }
    const ChartHistory& History() const { return m_history; }

private:
    ChartHistory m_history;
    int32_t m_capacity;
};

int32_t SizeOf(const ChartHistory& history, uint32_t dimension)
{
    // The sizes are at the beginning of the buffer, so it must be long enough to hold this one
    // before it is read.
    const bool hasSize = history.buffer && DSGetHandleSize(history.buffer) / sizeof(int32_t) > dimension;
    return hasSize ? GetDimensionSize(*history.buffer, dimension) : 0;
}

// Returns whether entries of that size fit the chart's record: a damaged record must not lead outside its ring.
// Entries are points, or whole lines of them.
bool CanTake(const ChartHistory& history, int32_t dataOffset, uint64_t entrySize)
{
    const int32_t capacity = SizeOf(history, 0);
    if (capacity <= 0 || history.next < 0 || history.next >= capacity || dataOffset < 0)
        return false;
    const uint32_t room = DSGetHandleSize(history.buffer);
    // Dividing the room, instead of multiplying the entry size, can't overflow. With 4008 bytes,
    // an offset of 8 and 100 places, entries may have up to 40 bytes.
    return uint32_t(dataOffset) <= room && entrySize <= (room - uint32_t(dataOffset)) / uint32_t(capacity);
}

bool Overflows(int32_t total, int32_t count) { return int64_t(total) + count > INT32_MAX; }

}  // namespace

// Appends plain points. If the record can't take them, they are dropped without an error.
MgErr WriteChartHistory(int32_t eltSize, int32_t dataOffset, const void* points, int32_t count, ChartHistory* history, const ChartPlace& place)
{
    if (count <= 0 || eltSize < 0 || !CanTake(*history, dataOffset, eltSize))
        return kNoErr;
    // Must come before the cursor copies the counters. After the reset any count fits, since the
    // total is zero.
    if (Overflows(history->total, count))
        ResetChartHistory(history, place);
    RingCursor ring(*history, SizeOf(*history, 0));
    const int32_t skipped = ring.Skip(count);
    // Only the newest points are worth copying if there are more than the ring holds.
    const uint8_t* const source = static_cast<const uint8_t*>(points) + size_t(skipped) * eltSize;
    uint8_t* const slots = *history->buffer + dataOffset;
    ring.Store(count - skipped, [&](int32_t slot, int32_t first, int32_t number) {
        std::memcpy(slots + size_t(slot) * eltSize, source + size_t(first) * eltSize, size_t(number) * eltSize);
    });
    *history = ring.History();
    return kNoErr;
}

// -- Waveforms

namespace {

// The beginning of every kind of waveform.
struct Waveform {
    ATime128 start;
    double step;
    UHandle values;

    bool IsEmpty() const { return !values || Count() <= 0; }
    int32_t Count() const { return GetDimensionSize(*values, 0); }
    // The time of the last value, not one step after it: 5 values with a step of 0.5 end 2 seconds
    // after the start. Not meant for empty waveforms, whose handle may be null.
    ATime128 End() const { return start + ATime128((Count() - 1) * step); }
    // A waveform that starts exactly at the other's last value still counts as its continuation.
    bool StartsBeforeEndOf(const Waveform& other) const { return !other.IsEmpty() && start < other.End(); }
};
constexpr int32_t kWaveformSize = 28;  // the least size; the rest depends on the type

}  // namespace

static const Waveform& WaveformAt(const uint8_t* points, int32_t eltSize, int32_t index)
{
    return *reinterpret_cast<const Waveform*>(points + size_t(index) * eltSize);
}

// Appends the waveforms of one write, which may hold several plots. A waveform that begins at the same time as the
// previous one is no step back in time. `previous` is null for the first of a write.
static MgErr AppendWaveforms(int32_t eltSize, int32_t dataOffset, const void* waveforms, int32_t count, ChartHistory* history, const TDR& type,
                             const ChartPlace& place, OrNull<const Waveform*> previous)
{
    const int32_t capacity = SizeOf(*history, 0);
    if (eltSize < kWaveformSize || !CanTake(*history, dataOffset, eltSize))
        return kNoErr;
    const JQContext* const context = place.unit ? ExecUnits().GetKQContext(place.unit) : nullptr;
    uint8_t* const slots = *history->buffer + dataOffset;
    const uint8_t* const source = static_cast<const uint8_t*>(waveforms);
    bool hasOlder = history->total;  // waveforms of the same write may lie beside each other
    for (int32_t i = 0; i < count; i++) {
        const Waveform& waveform = WaveformAt(source, eltSize, i);
        // Empty waveforms take no place in the ring and don't become the previous one, so plots on
        // both sides of them can still be recognized as lying beside each other.
        if (waveform.IsEmpty())
            continue;
        const bool isBeside = previous && previous->start == waveform.start;
        previous = &waveform;
        // Made anew for each waveform, because the counters are written back after each one. If a
        // later copy fails, the earlier waveforms therefore stay counted.
        RingCursor ring(*history, capacity);
        if ((hasOlder && !isBeside && waveform.StartsBeforeEndOf(WaveformAt(slots, eltSize, ring.Newest()))) || Overflows(history->total, 1)) {
            ResetChartHistory(history, place);
            hasOlder = false;
            ring = RingCursor(*history, capacity);
        }
        // A waveform contains a handle. Copying its bytes alone would leave source and ring with
        // the same handle.
        if (const MgErr err = type.CopyData(&waveform, slots + size_t(ring.Next()) * eltSize, context, 0))
            return err;
        ring.Advance(1);
        *history = ring.History();
    }
    return kNoErr;
}

MgErr NonFlatChartHistoryAppend(int32_t eltSize, int32_t dataOffset, const void* waveforms, int32_t count, ChartHistory* history,
                                const TDR& type, const ChartPlace& place)
{
    return AppendWaveforms(eltSize, dataOffset, waveforms, count, history, type, place, nullptr);
}

// -- Lines

namespace {

class LineWriter {
public:
    // One line has a single size, its number of points; otherwise the source has two, lines and
    // points, and its data begin at the same offset as in the ring. For one line the type must not
    // be null, as it gives the alignment after the size.
    LineWriter(int32_t eltSize, int32_t dataOffset, const ChartLines& lines, ChartHistory* history, const ChartPlace& place)
        : m_eltSize(eltSize), m_dataOffset(dataOffset), m_type(lines.type), m_history(history), m_place(place)
    {
        const uint8_t* const block = **lines.source;
        m_count = lines.isOneLine ? 1 : GetDimensionSize(block, 0);
        m_points = GetDimensionSize(block, lines.isOneLine ? 0 : 1);
        m_source = block + (lines.isOneLine ? lines.type->AlignDatum(sizeof(int32_t)) : dataOffset);
    }
    // Takes lines from another ring of the same chart.
    LineWriter(StripChart* chart, const TDR* type, const uint8_t* lines, int32_t count, const ChartPlace& place)
        : m_eltSize(chart->eltSize), m_dataOffset(chart->dataOffset), m_type(type), m_history(&chart->history), m_place(place), m_count(count),
          m_points(SizeOf(chart->update, 1)), m_source(lines)
    {
    }

    bool HasPoints() const { return m_count > 0 && m_points > 0; }
    // Looks at the first line only, which is enough for a source of one line.
    bool IsAllEmpty() const
    {
        for (int32_t i = 0; i < m_points; i++)
            if (!WaveformAt(m_source, m_eltSize, i).IsEmpty())
                return false;
        return true;
    }

    void Append();

private:
    size_t LineSize() const { return size_t(m_points) * m_eltSize; }
    uint8_t* Line(int32_t index) const { return *m_history->buffer + m_dataOffset + index * LineSize(); }
    void Reshape(int32_t capacity);
    bool GoesBackInTime(const RingCursor& ring) const;
    void CopyLines(int32_t slot, int32_t first, int32_t count) const;

    int32_t m_eltSize, m_dataOffset;
    const TDR* m_type;
    ChartHistory* m_history;
    const ChartPlace& m_place;
    int32_t m_count, m_points;
    const uint8_t* m_source;
};

// Changes the points per line while keeping the number of lines. The old lines no longer match the
// new length, so the history starts again.
void LineWriter::Reshape(int32_t capacity)
{
    // The 64-bit products let sizes that are too large be detected before anything is resized.
    const uint64_t points = uint64_t(uint32_t(capacity)) * uint32_t(m_points);
    const uint64_t size = points * uint32_t(m_eltSize) + uint32_t(m_dataOffset);
    if (points > INT32_MAX || size > INT32_MAX)
        OrThrow(kMemErr);
    OrThrow(m_type ? SetArraySizeFromTDR(*m_type, 2, &m_history->buffer, uint32_t(points), true)
                   : DSResizeHandleClr(&m_history->buffer, uint32_t(size)));
    int32_t* const sizes = reinterpret_cast<int32_t*>(*m_history->buffer);
    sizes[0] = capacity;
    sizes[1] = m_points;
    ResetChartHistory(m_history, m_place);  // otherwise a panel would miss as many of the new lines as it had read of the old ones
}

// Compares each waveform of the first new line with the one at the same position in the newest
// stored line. One that steps back is enough. Both lines must have the same length, so Reshape has
// to come first.
bool LineWriter::GoesBackInTime(const RingCursor& ring) const
{
    const uint8_t* const newest = Line(ring.Newest());
    for (int32_t i = 0; i < m_points; i++) {
        const Waveform& waveform = WaveformAt(m_source, m_eltSize, i);
        if (!waveform.IsEmpty() && waveform.StartsBeforeEndOf(WaveformAt(newest, m_eltSize, i)))
            return true;
    }
    return false;
}

void LineWriter::CopyLines(int32_t slot, int32_t first, int32_t count) const
{
    uint8_t* const to = Line(slot);
    const uint8_t* const from = m_source + first * LineSize();
    if (!m_type) {
        std::memcpy(to, from, count * LineSize());
        return;
    }
    const JQContext* const context = m_place.unit ? ExecUnits().GetKQContext(m_place.unit) : nullptr;
    // Goes element by element, since the type describes a single element and not a line.
    for (size_t at = 0; at < count * LineSize(); at += m_eltSize)
        OrThrow(m_type->CopyData(from + at, to + at, context, 0));
}

void LineWriter::Append()
{
    const int32_t capacity = SizeOf(*m_history, 0);
    // An entry size of zero checks only the counters and that both sizes lie within the buffer.
    // The line length can't be checked yet, because it may still change.
    if (!CanTake(*m_history, 2 * sizeof(int32_t), 0))
        return;
    if (SizeOf(*m_history, 1) != m_points)
        Reshape(capacity);
    // Checked again with whole lines, now that the buffer has its final shape.
    if (!CanTake(*m_history, m_dataOffset, uint64_t(uint32_t(m_points)) * uint32_t(m_eltSize)))
        return;
    const bool goesBack = m_type && m_history->total && GoesBackInTime(RingCursor(*m_history, capacity));
    if (goesBack || Overflows(m_history->total, m_count))
        ResetChartHistory(m_history, m_place);
    RingCursor ring(*m_history, capacity);
    const int32_t skipped = ring.Skip(m_count);
    // Store counts from the first line that is kept, so the skipped ones are added to find it in
    // the source.
    ring.Store(m_count - skipped, [&](int32_t slot, int32_t first, int32_t count) { CopyLines(slot, skipped + first, count); });
    *m_history = ring.History();
}

}  // namespace

MgErr SpectroAccum(int32_t eltSize, int32_t dataOffset, const ChartLines& lines, ChartHistory* history, const ChartPlace& place)
{
    if (!lines.source || !*lines.source)
        return kNoErr;
    // Without the type, the place of the first point after the line's single size can't be worked
    // out.
    if (lines.isOneLine && !lines.type) {
        DBG_REPORT(kDWarn, "SpectroAccum: need tdr");
        return kArgErr;
    }
    LineWriter writer(eltSize, dataOffset, lines, history, place);
    if (!writer.HasPoints() || (lines.isOneLine && writer.IsAllEmpty()))
        return kNoErr;
    return CodeOf([&] { writer.Append(); });
}

// -- From one ring to the other

namespace {

class ChartUpdate {
public:
    ChartUpdate(StripChart* chart, const TDR& pointType, const ChartPlace& place)
        : m_chart(*chart), m_pointType(pointType), m_place(place), m_capacity(SizeOf(chart->update, 0))
    {
    }

    MgErr Move()
    {
        const ChartHistory news = m_chart.update;
        // Cleared before the checks, so points that can't be moved are dropped and not tried again
        // at the next update. The copy above still tells where they are.
        m_chart.update.total = m_chart.update.filled = m_chart.update.next = 0;
        const uint64_t lineSize = uint64_t(m_chart.dims == 2 ? SizeOf(news, 1) : 1) * uint32_t(m_chart.eltSize);
        if (news.filled <= 0 || news.filled > m_capacity || m_chart.eltSize <= 0 || !CanTake(news, m_chart.dataOffset, lineSize))
            return kNoErr;
        // What was written to this ring but is no longer in it has been overwritten before it
        // could be moved.
        CountLost(news.total - news.filled);
        // The older piece runs to the end of the ring, the newer one ends just before next. With
        // 100 places, all filled, and next at 50, places 50 to 99 are moved first and then 0 to
        // 49. With 30 filled and next at 30, nothing is wrapped.
        const int32_t wrapped = std::max(news.filled - news.next, 0), rest = news.filled - wrapped;
        const MgErr err = wrapped ? Append(m_capacity - wrapped, wrapped, lineSize, false) : kNoErr;
        return err || !rest ? err : Append(news.next - rest, rest, lineSize, wrapped);
    }

private:
    // Counts points as lost: the older points no longer adjoin the new ones.
    void CountLost(int32_t lost)
    {
        if (lost <= 0)
            return;
        if (Overflows(m_chart.history.total, lost))
            ResetChartHistory(&m_chart.history, m_place);
        // The total includes the lost points although the ring starts again empty.
        m_chart.history.total += lost;
        m_chart.history.filled = m_chart.history.next = 0;
    }

    MgErr Append(int32_t first, int32_t count, uint64_t lineSize, bool isRest)
    {
        const uint8_t* const slots = *m_chart.update.buffer + m_chart.dataOffset;
        const uint8_t* const points = slots + first * lineSize;
        const bool isPlain = !m_pointType.DataShapeOne();
        if (m_chart.dims == 2)
            return CodeOf([&] { LineWriter(&m_chart, isPlain ? nullptr : &m_pointType, points, count, m_place).Append(); });
        if (isPlain)
            return WriteChartHistory(m_chart.eltSize, m_chart.dataOffset, points, count, &m_chart.history, m_place);
        // If the ring's end splits the plots of one write, the newer piece has to know the last
        // waveform of the older one. Otherwise a plot with the same start would look like a step
        // back in time and clear the history.
        const Waveform* const previous = isRest ? &WaveformAt(slots, m_chart.eltSize, m_capacity - 1) : nullptr;
        return AppendWaveforms(m_chart.eltSize, m_chart.dataOffset, points, count, &m_chart.history, m_pointType, m_place, previous);
    }

    StripChart& m_chart;
    const TDR& m_pointType;
    const ChartPlace& m_place;
    const int32_t m_capacity;
};

}  // namespace

MgErr UpdateChartHistory(StripChart* chart, const TDR& pointType, const ChartPlace& place)
{
    // Held for the whole move, because the points are read from the second ring after its counters
    // have been cleared.
    const ThMutexHolder lock(chart->lock);
    return chart->update.total ? ChartUpdate(chart, pointType, place).Move() : kNoErr;
}

// Sets the index to -1 whether or not a type is asked for. If the index is null, the type isn't
// set either.
void GetChartHistoryEltTD(int32_t* index, const DSTM* typeMap, int32_t historyTmi, OrNull<TDR*> type)
{
    if (!index) {
        DBG_REPORT(kDWarn, "Missing tm index.");
        return;
    }
    if (type)
        *type = ArrayTDRFromHistoryTMI(typeMap, historyTmi).GetEltTD();
    *index = -1;
}
