// Writes a snapshot in the form that the development host reads.
#include "debugger/profiler/ProfileSnapshot.h"
#include "text/streams/BinDataWriter.h"
#include "units/Gexon.h"

// Converts most times without a sum or a division, which would take longer than the rest of the work here: most are 0, and most others are
// below a second.
static double SecondsOf(const _HRTime& time)
{
    if (time.seconds)
        return HRTimeToSeconds(&time);
    return time.nanoseconds ? time.nanoseconds / 1e9 : 0.0;
}

// Writes the figures, with the average time of a run as the last one.
static void WriteFigures(BinDataWriter& writer, const ProfRec& figures, bool withMemory)
{
    const _HRTime& own = figures.times[ProfRec::kOwn];
    const double ownSeconds = SecondsOf(own);
    for (const _HRTime& time : figures.times)
        // In most units all times equal their own time, which is converted already.
        writer.WriteF64(HRTimeCompare(&time, &own) ? SecondsOf(time) : ownSeconds);
    if (withMemory)
        for (const ProfRec::Figures& memory : {figures.bytes, figures.blocks})
            for (const uint32_t word : {memory.average, memory.minimum, memory.maximum})
                writer.WriteU32(word);
    writer.WriteI32(int32_t(figures.runs));
    writer.WriteF64(figures.runs ? ownSeconds / figures.runs : 0.0);
}

static void WritePart(BinDataWriter& writer, const ProfSnapshotSubRow& part, const ProfSnapshotRow& row, bool withMemory)
{
    writer.WriteI16(part.kind);
    WriteFigures(writer, part.figures, withMemory);
    if (part.kind != kRowOfGlobal) {
        writer.WriteLStrFromNarrow(part.name);
        writer.WritePStrFromNarrow(part.displayName, 1);
    }
    writer.WriteI32(part.id);
    if (part.kind == kRowOfGlobal && row.kind != kGlobalKQ)
        writer.WriteLStrFromNarrow(part.globalUnit);
}

void FlattenSnapshot(const ProfileSnapshot& snapshot, BinDataWriter& writer)
{
    writer.WriteU32(gKQProfile.reserved);
    writer.WriteU32(snapshot.time);
    writer.WriteU8(snapshot.withMemory);
    writer.WriteI32(int32_t(snapshot.rows.size()));
    for (const ProfSnapshotRow& row : snapshot.rows) {
        writer.WriteI16(row.kind);
        writer.WriteLStrFromNarrow(row.name);
        writer.WritePStrFromNarrow(row.displayName, 1);
        WriteFigures(writer, row.figures, snapshot.withMemory);
        writer.WriteI32(int32_t(row.parts.size()));
        for (const ProfSnapshotSubRow& part : row.parts)
            WritePart(writer, part, row, snapshot.withMemory);
    }
}
