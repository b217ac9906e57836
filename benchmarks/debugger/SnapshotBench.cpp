// The costs of 1,000 units as a development host gets them, beside a program that knows its records and writes the same bytes.
#include "debugger/profiler/ProfileSnapshot.h"
#include "text/streams/BinDataWriter.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstring>
#include <iterator>

// Times writing a profile of 1,000 units as bytes, with FlattenSnapshot on one side and the
// hand-written WritePlainly on the other. Costs makes the same snapshot for both, and both write
// into a buffer of kRoom bytes. Before it measures, Peer compares the two results and gives up
// with an error if they differ, so a change to the format has to be made in WritePlainly too.
static constexpr int kUnits = 1000;

static ProfileSnapshot Costs()
{
    ProfileSnapshot snapshot;
    snapshot.rows.resize(kUnits);
    for (ProfSnapshotRow& row : snapshot.rows) {
        row.name = row.displayName = "Pump.kq";
        row.parts.resize(1);
        // The unit calls another one, and that one calls nobody.
        for (ProfRec* figures : {&row.figures, &row.parts[0].figures}) {
            figures->runs = 3;
            for (const int time : {ProfRec::kElements, ProfRec::kOwn, ProfRec::kTotal})
                figures->times[time] = {1, 500};
            figures->times[ProfRec::kShortest] = {0, 400};
            figures->times[ProfRec::kLongest] = {1, 50};
        }
        row.figures.times[ProfRec::kCallees] = {1, 500};
        // Has to follow the loop, which set the total to the unit's own time. With the callee's it
        // is 1 s 500 ns twice, so 2 s 1000 ns.
        row.figures.times[ProfRec::kTotal] = {2, 1000};
    }
    return snapshot;
}

// Two records for each unit, its own and that of its one part, and the same again for names, kinds
// and counts. More parts in Costs would need more room here.
static constexpr uint32_t kRoom = kUnits * 2 * sizeof(ProfRec) * 2;

static void Write(benchmark::State& state)
{
    const ProfileSnapshot snapshot = Costs();
    std::vector<uint8_t> bytes(kRoom);
    for (auto _ : state) {
        // A new buffer object in each pass starts again at the first byte, so the passes write
        // over each other.
        StaticOutputBuf output(bytes.data(), uint32_t(bytes.size()));
        BinDataWriter writer(&output, GetNonSwappingEndianizer());
        FlattenSnapshot(snapshot, writer);
        benchmark::DoNotOptimize(output.GetBytesWritten());
    }
}
BENCHMARK(Write)->Name("write a profile of 1,000 units/ours");

namespace {

// Numbers are big-endian on this processor as they are.
class PlainBytes {
public:
    // The caller has to provide room for everything, since m_end simply moves on with each write.
    explicit PlainBytes(uint8_t* to) : m_start(to), m_end(to) {}
    // The type decides how many bytes are written, which is why callers cast their counts and
    // flags.
    template <class T> void Number(T value) { Bytes(&value, sizeof value); }
    // The first length takes 4 bytes and the second just 1, so a display name can have up to 255
    // characters. For "Pump.kq" twice, that makes 4 + 7 + 1 + 7 = 19 bytes.
    void Names(const std::string& name, const std::string& displayName)
    {
        Number(uint32_t(name.size()));
        Bytes(name.data(), name.size());
        Number(uint8_t(displayName.size()));
        Bytes(displayName.data(), displayName.size());
    }
    void Figures(const ProfRec& figures)
    {
        double seconds[std::size(figures.times)];
        std::transform(std::begin(figures.times), std::end(figures.times), seconds, SecondsOf);
        Bytes(seconds, sizeof seconds);
        Number(figures.runs);
        // The average for one run, from the seconds already converted: 1.0000005 / 3 is about
        // 0.3333335.
        Number(seconds[ProfRec::kOwn] / figures.runs);
    }
    uint32_t Size() const { return uint32_t(m_end - m_start); }

private:
    // Most times are 0.
    static double SecondsOf(const _HRTime& time) { return time.seconds || time.nanoseconds ? time.seconds + time.nanoseconds / 1e9 : 0; }
    void Bytes(const void* from, size_t size)
    {
        std::memcpy(m_end, from, size);
        m_end += size;
    }
    uint8_t *m_start, *m_end;
};

}  // namespace

static uint32_t WritePlainly(const ProfileSnapshot& snapshot, uint8_t* to)
{
    PlainBytes out(to);
    out.Number(uint32_t(0));
    out.Number(snapshot.time);
    out.Number(uint8_t(snapshot.withMemory));
    out.Number(uint32_t(snapshot.rows.size()));
    for (const ProfSnapshotRow& row : snapshot.rows) {
        out.Number(row.kind);
        out.Names(row.name, row.displayName);
        out.Figures(row.figures);
        out.Number(uint32_t(row.parts.size()));
        // A part has its figures before its names, the other way round from a row, and the order
        // is part of the format.
        for (const ProfSnapshotSubRow& part : row.parts) {
            out.Number(part.kind);
            out.Figures(part.figures);
            out.Names(part.name, part.displayName);
            out.Number(part.id);
        }
    }
    return out.Size();
}

static void Peer(benchmark::State& state)
{
    const ProfileSnapshot snapshot = Costs();
    // Both buffers start as zeros and have the same size, so they can be compared whole, including
    // what lies behind the last byte written.
    std::vector<uint8_t> bytes(kRoom), ours(kRoom);
    StaticOutputBuf output(ours.data(), uint32_t(ours.size()));
    BinDataWriter writer(&output, GetNonSwappingEndianizer());
    FlattenSnapshot(snapshot, writer);
    if (WritePlainly(snapshot, bytes.data()) != output.GetBytesWritten() || bytes != ours)
        return state.SkipWithError("the peer writes something else");
    for (auto _ : state)
        benchmark::DoNotOptimize(WritePlainly(snapshot, bytes.data()));
}
BENCHMARK(Peer)->Name("write a profile of 1,000 units/peer");
