/*
 * Lays out the fields of a cluster in memory and copies, converts, flattens, compares and releases
 * its data. MemberCheckIn works out once what depends on the layout: the alignment, then the
 * offsets, the fields with data, and the runs of plain bytes, each from the results before it. The
 * data methods of a checked-in cluster walk these lists; any other cluster places its fields anew
 * for each call. Reading and writing go run by run where HasRunsFor permits it, and otherwise fall
 * back on the base class. Yes-or-no questions about the fields are answered by FindTrait and
 * remembered by LookForTrait.
 */
#include "types/kinds/containers/TDCluster.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/variants/DataContent.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/numbers/TDBoolean.h"
#include <algorithm>
#include <cstring>

// Returns the address of a field; null if there is no datum.
static void* FieldAt(OrNull<void*> datum, int32_t offset) { return datum ? static_cast<uint8_t*>(datum) + offset : nullptr; }
// Casts const away only to share the null test above; the result is const again.
static const void* FieldAt(const void* datum, int32_t offset) { return FieldAt(const_cast<void*>(datum), offset); }

// Layout

// Places each field at its own alignment. A cluster too large for memory gets a size of 0 and no offsets for its fields.
TDClusterImp::Offsets TDClusterImp::PlaceFields(OrNull<ITargetPlatformAlignment*> target) const
{
    // This is 65,535 below INT32_MAX, so rounding an end up to a 16-bit alignment can't overflow.
    constexpr int32_t kLargest = 0x7FFF0000;  // leaves room for any alignment
    Offsets offsets;
    // One entry more than there are fields: the last one is the size of the whole cluster.
    offsets.reserve(GetNumElts() + 1);
    int32_t end = 0;
    for (const TDImpPtr& field : GetElts()) {
        // With 4-byte alignment for a 4-byte number, a byte followed by that number gives offsets
        // 0 and 4, and a size of 8.
        offsets.push_back(field->AlignDatumCore(end, target));
        const int32_t size = field->DataSizeCore(target);
        // Subtracts instead of adding, since offset plus size could overflow. If rounding has
        // already carried the offset past kLargest, the difference is negative and even a field of
        // size 0 is refused. The caller then gets a single entry and recognises the failure by
        // having no more entries than fields. An empty cluster also has a single entry, but that
        // is more than its 0 fields.
        if (size < 0 || size > kLargest - offsets.back())
            return {0};
        end = offsets.back() + size;
    }
    // Rounds the end up to the alignment of the cluster, so that in an array the next element is
    // aligned, too: a 4-byte number and a byte end at 5, but the size becomes 8.
    offsets.push_back(AlignDatumCore(end, target));
    return offsets;
}

MgErr TDClusterImp::ConstructTD(TDDataReader* reader)
{
    const MgErr err = TDMultiContainerImp::ConstructTD(reader);
    // Reads as (err || fits) ? err : kFlattenedDataErr. An earlier error is returned without
    // placing the fields of a half-read cluster; if the fields fit, err is kNoErr.
    return err || PlaceFields(nullptr).size() > GetNumElts() ? err : kFlattenedDataErr;
}

static int32_t LargestAlignment(const std::vector<TDImpPtr>& fields, OrNull<ITargetPlatformAlignment*> target, int32_t limit)
{
    // Starting at 1 gives a valid result for a cluster without fields. Alignments of 1, 8 and 2
    // with a limit of 4 give 4.
    int32_t largest = 1;
    for (const TDImpPtr& field : fields)
        largest = std::max(largest, field->GetAlignment(target));
    return std::min(largest, limit);
}

int32_t TDClusterImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const
{
    // No target means the layout of this process, the only one that check-in stores.
    if (!target)
        return IsCheckedIn() ? m_alignment : LargestAlignment(GetElts(), nullptr, gDSAlignment);
    const int32_t limit = target->GetAlignment();
    // Under special rule 1 the target's limit applies to every cluster, even one that holds only
    // bytes.
    return target->GetCurrentSpecialClusterRules() == 1 ? limit : LargestAlignment(GetElts(), target, limit);
}

int32_t TDClusterImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const
{
    // The last offset is the size. For a cluster that is too large, PlaceFields returns only a 0,
    // which becomes the size.
    return !target && IsCheckedIn() ? m_offsets.back() : PlaceFields(target).back();
}

int32_t TDClusterImp::GetEltOffset(uint32_t index, OrNull<ITargetPlatformAlignment*> target) const
{
    // An empty list here means that the stored offsets apply; PlaceFields itself never returns an
    // empty one.
    const Offsets offsets = !target && IsCheckedIn() ? Offsets() : PlaceFields(target);
    const Offsets& places = offsets.empty() ? m_offsets : offsets;
    // The last entry is the size, not a field, and is left out. An index that is too high gives 0,
    // as does every index into a cluster that is too large.
    return index < places.size() - 1 ? places[index] : 0;
}

// Lists the fields that have data. Functions and similar kinds have none, but must be visited
// because they report an error; for that one of them is enough.
void TDClusterImp::ListFieldsWithData()
{
    // Set once a field without data has been listed for its error, so that later ones are skipped:
    // of three functions without data, only the first is listed.
    bool refuses = false;
    for (uint32_t i = 0; i < GetNumElts(); i++) {
        const TDImp& field = *GetElts()[i];
        const bool hasData = field.DataSizeCore(nullptr);
        // An inner cluster without data must be visited only if its own list isn't empty, which
        // means that a refusing field lies somewhere inside it.
        const bool isAsked = field.IsClust() ? !static_cast<const TDClusterImp&>(field).m_fieldsWithData.empty()
                                             : field.IsFunction() || field.IsPolyKQ() || field.IsExtData();
        // The exchange runs only for fields without data, so a function that has data doesn't use
        // up the one place. The list keeps plain pointers; they stay valid because the cluster's
        // elements hold the fields.
        if (hasData || (isAsked && !std::exchange(refuses, true)))
            m_fieldsWithData.push_back({&field, m_offsets[i]});
    }
}

// Adds a field to the runs that are read and written as blocks. An inner cluster adds its own runs, unless it has many: repeated
// at each level, they could fill the memory.
void TDClusterImp::AddRuns(const TDImp& field, int32_t offset)
{
    // An inner cluster with 17 runs or more becomes a single run of its own kind and is handled by
    // its own methods.
    constexpr size_t kMany = 16;
    const auto* const inner = field.IsClust() ? static_cast<const TDClusterImp*>(&field) : nullptr;
    if (inner && inner->m_runs.size() <= kMany) {
        // The inner runs count offsets and words from the start of the inner cluster. If 5 words
        // are already stored here, a run that starts at inner word 2 starts at word 7.
        for (const Run& run : inner->m_runs)
            m_runs.push_back({run.kind, run.offset + offset, run.size, run.firstWords + m_words.GetCount()});
        // Must follow the loop, which needs the number of words before the inner ones are added.
        m_words.Add(inner->m_words);
        return;
    }
    // A size of 0 marks data that can't be moved as plain bytes, and also an inner cluster with
    // too many runs. Both get a run with a kind.
    const int32_t size = inner ? 0 : field.PlainSize();
    // The field joins the last run only if that run is plain and ends exactly where the field
    // starts. Two 4-byte numbers at 0 and 4 form one run of 8 bytes; a byte at 0 and a number at 4
    // stay two runs, so the gap is never written to flattened data.
    const bool extendsLast = size && !m_runs.empty() && !m_runs.back().kind && m_runs.back().offset + m_runs.back().size == offset;
    if (extendsLast)
        m_runs.back().size += size;
    else
        m_runs.push_back({size ? nullptr : &field, offset, size, m_words.GetCount()});
    // Must come after the new run is stored, because firstWords is the count before this field's
    // words.
    if (size)
        m_words.Add(field, extendsLast);
}

void TDClusterImp::MemberCheckIn(TDImpPtr& instance) const
{
    // Can leave `instance` null, so it is tested before use. From here on the results are stored
    // in `instance`, not in this object.
    TDMultiContainerImp::MemberCheckIn(instance);
    if (!instance)
        return;
    auto& cluster = static_cast<TDClusterImp&>(*instance);
    // Comes before PlaceFields, which rounds the size up to the cluster's alignment; GetAlignment
    // returns this member once the cluster is checked in.
    cluster.m_alignment = LargestAlignment(cluster.GetElts(), nullptr, gDSAlignment);
    cluster.m_offsets = cluster.PlaceFields(nullptr);
    if (cluster.m_offsets.size() <= GetNumElts()) {
        instance = nullptr;  // the cluster is too large
        return;
    }
    // Needs the offsets, and the loop below needs this list.
    cluster.ListFieldsWithData();
    for (const Field& field : cluster.m_fieldsWithData) {
        // Fields arrive in the order of their offsets, which is what lets neighbours merge into
        // one run.
        cluster.AddRuns(*field.td, field.offset);
        cluster.m_roomHeld += RoomHeldByDefault(*field.td);
    }
    // One run with a kind is enough to leave m_plainSize unset, and the data methods then go run
    // by run. For a byte and a 4-byte number the sum is 1 + 4 = 5, although a datum takes 8 bytes
    // in memory.
    if (std::ranges::all_of(cluster.m_runs, [](const Run& run) { return !run.kind; }))
        for (const Run& run : cluster.m_runs)
            cluster.m_plainSize += run.size;
}

// Check-in has already summed the fields with data; before that, the loop asks all fields. A
// double can't wrap around, however large the sum gets.
double TDClusterImp::RoomHeldByFields() const
{
    double room = m_roomHeld;
    if (!IsCheckedIn())
        for (const TDImpPtr& field : GetElts())
            room += RoomHeldByDefault(*field);
    return room;
}

// Calls visitField(field, offset) for each field until one call returns an error, and returns that error.
template <class Visit> MgErr TDClusterImp::ForEachField(Visit visitField) const
{
    // Holds the offsets if they have to be worked out for this call, so it must live as long as
    // the reference to them.
    Offsets own;
    const Offsets& offsets = NativeOffsets(own);
    MgErr err = kNoErr;
    // Stops before the last entry, which is the size. A cluster that is too large has only that
    // entry, so no field is visited and the result is kNoErr.
    for (uint32_t i = 0; i + 1 < offsets.size() && !err; i++)
        err = visitField(*GetElts()[i], offsets[i]);
    return err;
}

// Calls visitField(field, offset) for each field that has data until one call returns an error.
// Only a checked-in cluster knows these fields; any other visits all.
template <class Visit> MgErr TDClusterImp::ForEachDatum(Visit visitField) const
{
    if (!IsCheckedIn())
        return ForEachField(visitField);
    MgErr err = kNoErr;
    for (auto field = m_fieldsWithData.begin(); field != m_fieldsWithData.end() && !err; ++field)
        err = visitField(*field->td, field->offset);
    return err;
}

// Default data and clean-up

MgErr TDClusterImp::InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const
{
    // Clears the datum as a whole before the fields fill it; afterwards their default data would
    // be lost.
    if (!keep)
        ClearDatumIfRequested(datum, this, clear);
    return ForEachDatum([&](const TDImp& field, int32_t offset) { return field.InflateDefData(FieldAt(datum, offset), keep, clear); });
}

MgErr TDClusterImp::ResetToDefaultData(void* datum) const
{
    return ForEachDatum([&](const TDImp& field, int32_t offset) { return field.ResetToDefaultData(FieldAt(datum, offset)); });
}

// Returns the sum of what dropField(field, start, end) returns for the fields.
template <class Drop> int32_t TDClusterImp::ReleaseFields(OrNull<void*> start, void* end, Drop dropField) const
{
    int32_t released = 0;
    // Always returns kNoErr, so that the walk goes on to the last field whatever the fields
    // return.
    ForEachDatum([&](const TDImp& field, int32_t offset) {
        void* const from = FieldAt(start, offset);
        // The datum may end early. If it ends at 10, a field of 4 bytes at offset 8 gets 10 as its
        // end instead of 12. A field beyond the end gets a start that isn't below its end, which
        // DeflateData of an inner cluster takes as nothing to do.
        released += dropField(field, from, std::min(end, FieldAt(from, field.DataSizeCore(nullptr))));
        return kNoErr;
    });
    return released;
}

int32_t TDClusterImp::DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const
{
    if (!datum || datum >= datumEnd)
        return 0;
    return ReleaseFields(datum, datumEnd, [&](const TDImp& field, void* from, void* to) { return field.DeflateData(from, to, dispose); });
}

int32_t TDClusterImp::ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const
{
    return ReleaseFields(datum, datumEnd, [&](const TDImp& field, void* from, void* to) { return field.ShrinkData(from, to, keepElements); });
}

int32_t TDClusterImp::VerifyData(const void* datum, OrNull<const JQContext*> context) const
{
    // Without handles there is nothing to check, and the walk is saved.
    if (!DataShape(kShapeHoldsHandles))
        return 0;
    return ForEachDatum([&](const TDImp& field, int32_t offset) {
        const ArrayProblems problem = ArrayProblems(field.VerifyData(FieldAt(datum, offset), context));
        // The first result other than 0 ends the walk and is returned.
        return problem ? ReportProblem(problem, datum, offset) : 0;
    });
}

// Flattened data: that of the fields, without gaps.

int32_t TDClusterImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    // The same for every datum, so neither the data nor the fields are looked at. Older versions
    // store booleans in another size, so the sum doesn't hold for them.
    if (m_plainSize && writer->GetVersion() > kLastBooleanU16Version)
        return m_plainSize;
    // Sixty-four bits, because the fields together can exceed an int32_t even if each of them
    // fits.
    int64_t size = 0;
    if (datum && HasRunsFor(writer->GetVersion(), GetNonSwappingEndianizer()))  // the size doesn't depend on the byte order
        for (const Run& run : m_runs)
            size += run.kind ? run.kind->FlatDataSize(writer, FieldAt(datum, run.offset)) : run.size;
    else
        ForEachDatum([&](const TDImp& field, int32_t offset) {
            size += field.FlatDataSize(writer, FieldAt(datum, offset));
            return kNoErr;
        });
    return int32_t(std::min<int64_t>(size, INT32_MAX));  // a type can describe more data than can exist
}

bool TDClusterImp::IsFlatDataFixedSize() const { return HasTrait(kFixedFlatSize); }

void TDClusterImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    // Returning the writer's error ends the walk at the first field that fails.
    ForEachDatum([&](const TDImp& field, int32_t offset) {
        field.WriteRun(writer, FieldAt(datum, offset), 1);
        return writer->GetError();
    });
}

void TDClusterImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    // A named object, so that it lasts until the last field has been read; a temporary would end
    // on this line.
    const JQDataReaderNesting nesting(reader, HasTrait(kHoldsVariants));
    ForEachDatum([&](const TDImp& field, int32_t offset) {
        field.ReadRun(reader, FieldAt(datum, offset), 1);
        return reader->GetError();
    });
}

bool TDClusterImp::HasRunsFor(uint32_t version, const Endianizer* order) const
{
    // Runs exist only after check-in and have booleans in their present size. Swapping the byte
    // order also requires the size of each number in a run; moving bytes unchanged doesn't.
    return IsCheckedIn() && version > kLastBooleanU16Version && (!order->IsSwapping() || m_words.AreKnown());
}

// With the size known at compile time, memcpy can become a few moves instead of a call.
template <int32_t kSize> static void CopyPieces(const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep, int32_t count)
{
#pragma GCC unroll 4
    for (; count > 0; --count, from += fromStep, to += toStep)
        memcpy(to, from, kSize);
}

// Copies a piece of `size` bytes for each of `count` data. Most pieces are a few words long, and memcpy would take longer to call
// than to copy. On an emulator a loop that crosses a page of code is slow, too; the alignment keeps this function within one page.
[[gnu::aligned(2048)]] static void CopyPieces(const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep, int32_t count, int32_t size)
{
    while (size > 0) {
        // Takes the largest part that fits: 23 bytes are copied as 16, 4, 1, 1 and 1. Each part is
        // copied for all data before the next part starts, so the switch runs once per part and
        // not once per datum.
        const int32_t part = size >= 16 ? 16 : size >= 12 ? 12 : size >= 8 ? 8 : size >= 4 ? 4 : 1;
        switch (part) {
        case 16: CopyPieces<16>(from, fromStep, to, toStep, count); break;
        case 12: CopyPieces<12>(from, fromStep, to, toStep, count); break;
        case 8: CopyPieces<8>(from, fromStep, to, toStep, count); break;
        case 4: CopyPieces<4>(from, fromStep, to, toStep, count); break;
        default: CopyPieces<1>(from, fromStep, to, toStep, count);
        }
        size -= part;
        // Only the start moves on; the steps still lead from one datum to the same place in the
        // next.
        from += part;
        to += part;
    }
}

// Copies one run of `count` data from or to flattened data, and converts the byte order if necessary.
void TDClusterImp::MovePiece(const Endianizer* order, const Run& run, const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep,
                             int32_t count) const
{
    // Turn swaps and copies in one pass. It finds the sizes of the numbers through firstWords,
    // which is why the order of the words must match that of the runs.
    if (order->IsSwapping())
        m_words.Turn(run.firstWords, run.size, from, fromStep, to, toStep, count);
    else if (count == 1)
        MoveBlock(from, to, run.size);
    else
        CopyPieces(from, fromStep, to, toStep, count, run.size);
}

void TDClusterImp::FlattenPlain(const Endianizer* order, const uint8_t* data, uint8_t* flat, int32_t count) const
{
    const int32_t size = m_offsets.back();
    // Equal sizes mean that the cluster has no gaps, so all data are one block. A swap of the byte
    // order still needs the runs.
    if (m_plainSize == size && !order->IsSwapping())
        return MoveBlock(data, flat, count * size);
    // Handles one run for all data, then the next. With a byte at 0 and a 4-byte number at 4, the
    // bytes go from 0, 8, 16 to 0, 5, 10 and the numbers from 4, 12, 20 to 1, 6, 11.
    for (const Run& run : m_runs) {
        MovePiece(order, run, data + run.offset, size, flat, m_plainSize, count);
        flat += run.size;
    }
}

void TDClusterImp::UnflattenPlain(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count) const
{
    const int32_t size = m_offsets.back();
    if (m_plainSize == size && !order->IsSwapping())
        return MoveBlock(flat, data, count * size);
    // The reverse of FlattenPlain. Only the runs are written, so gaps in the destination keep
    // their content.
    for (const Run& run : m_runs) {
        MovePiece(order, run, flat, m_plainSize, data + run.offset, size, count);
        flat += run.size;
    }
}

void TDClusterImp::WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const
{
    const auto* datum = static_cast<const uint8_t*>(data);
    // Without data there are no addresses for the runs, so the base class handles this case, too.
    if (!data || !HasRunsFor(writer))
        return TDMultiContainerImp::WriteRun(writer, data, count);
    const Endianizer* const order = writer->GetEndianizer();
    if (m_plainSize) {
        // Asks for the room of all data at once; if there is none, nothing is written.
        if (uint8_t* const flat = writer->Next(FlatRunSize(count, m_plainSize)))
            FlattenPlain(order, datum, flat, count);
        return;
    }
    // A single datum needs no step, which saves working out the size.
    const int32_t step = count > 1 ? DataSizeCore(nullptr) : 0;
    // Without the test for empty runs, a huge count of data without content would keep the loop
    // busy for nothing. Errors are tested between data, not between runs.
    for (; count > 0 && !m_runs.empty() && !writer->GetError(); --count, datum += step)
        for (const Run& run : m_runs)
            if (run.kind)
                run.kind->WriteRun(writer, datum + run.offset, 1);
            else if (uint8_t* const flat = writer->Next(run.size))
                MovePiece(order, run, datum + run.offset, 0, flat, 0, 1);
}

// Reads `count` data. Numbers that the input lacks become zero.
void TDClusterImp::ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const
{
    auto* datum = static_cast<uint8_t*>(data);
    if (!data || !HasRunsFor(reader))
        return TDMultiContainerImp::ReadRun(reader, data, count);
    const Endianizer* const order = reader->GetEndianizer();
    if (m_plainSize) {
        if (const uint8_t* const flat = reader->Next(FlatRunSize(count, m_plainSize)))
            UnflattenPlain(order, flat, datum, count);
        return;
    }
    // Covers all data of this call, as the one in ReadDatum covers all fields.
    const JQDataReaderNesting nesting(reader, HasTrait(kHoldsVariants));
    const int32_t step = count > 1 ? DataSizeCore(nullptr) : 0;
    // Plain runs are fetched one by one, so that data with handles in between can be read by their
    // own kind. A plain run that the input can't supply is cleared, so no old bytes remain in it.
    for (; count > 0 && !m_runs.empty() && !reader->GetError(); --count, datum += step)
        for (const Run& run : m_runs)
            if (run.kind)
                run.kind->ReadRun(reader, datum + run.offset, 1);
            else if (const uint8_t* const flat = reader->Next(run.size))
                MovePiece(order, run, flat, 0, datum + run.offset, 0, 1);
            else
                ClearMem(datum + run.offset, run.size);
}

// Copies

MgErr TDClusterImp::CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const
{
    // Must come first: the destination has a different layout, so moving the bytes as they are
    // would put fields in the wrong places.
    if (flags & kCopyToBooleanU16)
        return CopyWithOtherBooleans(source, destination, flags, context);
    // Bytes without handles can be copied as a whole, gaps included.
    if (!DataShape(kShapeHoldsHandles)) {
        MoveBlock(source, destination, DataSizeCore(nullptr));
        return kNoErr;
    }
    // Runs exist only after check-in, so the fields are copied one by one.
    if (!IsCheckedIn())
        return ForEachDatum([&](const TDImp& field, int32_t offset) {
            return field.CopyData(FieldAt(source, offset), FieldAt(destination, offset), flags, context);
        });
    // Neighbouring plain fields are moved in one step; data with a kind must be copied by that
    // kind, which handles what it refers to.
    MgErr err = kNoErr;
    for (auto run = m_runs.begin(); run != m_runs.end() && !err; ++run)
        if (run->kind)
            err = run->kind->CopyData(FieldAt(source, run->offset), FieldAt(destination, run->offset), flags, context);
        else
            MoveBlock(FieldAt(source, run->offset), FieldAt(destination, run->offset), run->size);
    return err;
}

// Copies to a destination with the other kind of booleans. They have another size, so the destination has its own layout.
MgErr TDClusterImp::CopyWithOtherBooleans(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const
{
    const TDImpPtr mutated = CloneWithOtherBooleans(*this);
    if (!mutated)
        return kMemErr;
    // Works out the layout of the changed type. Another size of booleans can shift every later
    // field and even make the cluster too large, which the next test catches.
    const Offsets offsets = static_cast<const TDClusterImp&>(*mutated).PlaceFields(nullptr);
    if (offsets.size() <= GetNumElts())
        return kMemErr;
    // Takes one destination offset for each field. This needs ForEachField: ForEachDatum would
    // skip fields without data, and the offsets would get out of step.
    return ForEachField([&, to = offsets.begin()](const TDImp& field, int32_t offset) mutable {
        return field.CopyData(FieldAt(source, offset), FieldAt(destination, *to++), flags, context);
    });
}

MgErr TDClusterImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const
{
    if (destinationTD->IsClust())
        return ConvertToCluster(*static_cast<const TDClusterImp*>(destinationTD), source, destination, flags);
    const auto* const arrayTD = destinationTD->IsArrayOnly() ? static_cast<const TDArrayImp*>(destinationTD) : nullptr;
    // Accepts only arrays with a single dimension of variable size, since ConvertToArray sets that
    // size to the number of fields.
    if (arrayTD && arrayTD->GetDims() == std::vector{kVariableSize})
        return ConvertToArray(*arrayTD, source, static_cast<UHandle*>(destination), flags);
    DBG_REPORT(kDWarn, "CopyDataConvert:  destination is not a cluster!");
    return kArgErr;
}

MgErr TDClusterImp::ConvertToArray(const TDArrayImp& arrayTD, const void* source, UHandle* array, ConvertFlags flags) const
{
    const int32_t count = GetNumElts();
    // Sizes the array before any element is written. The elements are then addressed through
    // `*array`, read anew for each field, as the handle may have been replaced here.
    if (const MgErr err = SetArraySizes(&arrayTD, 1, array, &count))
        return err;
    return ForEachField([&, elts = ArrayBlock(arrayTD), i = 0](const TDImp& field, int32_t offset) mutable {
        return field.CopyDataConvert(elts.td, FieldAt(source, offset), elts.At(*array, i++), flags);
    });
}

MgErr TDClusterImp::ConvertToCluster(const TDClusterImp& cluster, const void* source, void* destination, ConvertFlags flags) const
{
    // Fields are paired by position, so the counts must match; labels play no part.
    if (cluster.GetNumElts() != GetNumElts()) {
        DBG_REPORT(kDWarn, "CopyDataConvert elts=" << cluster.GetNumElts() << ", eltsSrc=" << GetNumElts());
        return kArgErr;
    }
    Offsets own;
    // These are the offsets of the destination. The source offsets come from ForEachField.
    const Offsets& offsets = cluster.NativeOffsets(own);
    if (offsets.size() <= GetNumElts())
        return kMemErr;
    // Skips the walk only if neither side has data; with data on one side the fields must still be
    // visited.
    if (!offsets.back() && !DataSizeCore(nullptr))
        return kNoErr;  // there may be very many fields without data
    return ForEachField([&, i = 0](const TDImp& field, int32_t offset) mutable -> MgErr {
        const TDImp* const to = cluster.GetElts()[i].Get();
        // Advances the index before the arrays are skipped, so the next field still meets its
        // partner.
        void* const toField = FieldAt(destination, offsets[i++]);
        if ((flags & kConvertNoArrays) && field.IsArray())
            return kNoErr;
        // Drops kConvertNoArrays for the levels below: arrays directly in this cluster are left
        // out, but those in an inner cluster are converted.
        return field.CopyDataConvert(to, FieldAt(source, offset), toField, flags & ~kConvertNoArrays);
    });
}

// Comparison and predicates

uint32_t TDClusterImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const
{
    if (!other->IsClust())
        return kDiffType;
    const auto& fields = static_cast<const TDClusterImp*>(other)->GetElts();
    if (fields.size() != GetNumElts())
        return kDiffFields;
    // After one of these differences the rest can't change the verdict. Smaller differences are
    // collected from all fields.
    constexpr uint32_t kDecided = kDiffFields | kDiffDims | kDiffType;
    uint32_t result = 0;
    // Fields with the same descriptor are equal and need no comparison.
    for (uint32_t i = 0; i < fields.size() && !(result & kDecided); i++)
        if (fields[i] != GetElts()[i])
            result |= CmpTDImp(GetElts()[i].Get(), fields[i].Get(), flags);
    return result;
}

// The result is stored only for clusters without classes: a class belongs to a context, and can be loaded or unloaded at any time.
int32_t TDClusterImp::DefinedType(Bool32 fallback) const
{
    // The stored answer was found with a fallback of 0, so `fallback` matters only on the path
    // below.
    if (IsCheckedIn() && !HasTrait(kHoldsContext))
        return HasTrait(kDefinedFields);
    // A cluster without fields isn't defined, although all_of alone would be true for it. The same
    // rule holds in FindTrait.
    return GetNumElts() && std::ranges::all_of(GetElts(), [&](const TDImpPtr& field) { return field->DefinedType(fallback); });
}

// Uses | and not ||, so that the elements are handled even if the cluster itself already gives a
// result.
int32_t TDClusterImp::UnephemeralizeTD(Bool32 onlyAsk) { return TDImp::UnephemeralizeTD(onlyAsk) | UnephemeralizeElts(onlyAsk); }

bool TDClusterImp::IsErrorCluster(Bool32 anyInteger) const
{
    // Goes by the kinds and the order of the fields, not by their labels.
    const auto& fields = GetElts();
    if (fields.size() != 3 || !fields[0]->IsBool() || !fields[1]->IsNumeric() || !fields[2]->IsStringBase())
        return false;
    const TDTypeCode code = fields[1]->GetTypeCode();
    // With a boolean, an unsigned 32-bit number and a string, the answer is true only if
    // `anyInteger` is set. The code is known to be a basic number before its class is asked for.
    return code == kTCInt32 || (anyInteger && IsBasicNumericCode(uint8_t(code)) && NumClass(code) <= kUnsignedInt);
}

// The cast is unchecked: call this only after IsClust.
static const std::vector<TDImpPtr>& FieldsOf(const TDImp& cluster) { return static_cast<const TDClusterImp&>(cluster).GetElts(); }

static bool HasUnlabelledCodes(const std::vector<TDImpPtr>& fields, uint32_t first, std::initializer_list<int32_t> codes)
{
    // The span must contain `first` plus the number of codes, or subspan is undefined. Both
    // callers therefore compare the number of fields first.
    return std::ranges::equal(std::span(fields).subspan(first, codes.size()), codes,
                              [](const TDImpPtr& field, int32_t code) { return field->GetTypeCode() == code && !field->HasName(); });
}

static bool IsChartBuffer(const TDImp& td)
{
    return td.IsClust() && FieldsOf(td).size() == 4 && HasUnlabelledCodes(FieldsOf(td), 0, {kTCInt32, kTCInt32, kTCInt32}) &&
           FieldsOf(td)[3]->IsArray();
}

static bool IsChartHistory(const std::vector<TDImpPtr>& fields)
{
    // Fields 0 and 5 are the buffers; the codes cover fields 1 to 4.
    return fields.size() == 6 && IsChartBuffer(*fields[0]) && IsChartBuffer(*fields[5]) &&
           HasUnlabelledCodes(fields, 1, {kTCInt32, kTCInt16, kTCInt16, kTCUInt32});
}

static bool IsOpDataHead(const TDImp& td)
{
    // Tests for a cluster first, because FieldsOf casts without a check.
    if (!td.IsClust() || TDLabelText(td) != "udf" || FieldsOf(td).size() != 3)
        return false;
    const auto& fields = FieldsOf(td);
    const TDTypeCode second = fields[1]->GetTypeCode();
    // All three fields need a label, but its text doesn't matter. The second may be a pointer or
    // an unsigned 32-bit number.
    return std::ranges::all_of(fields, &TDImp::HasName, [](const TDImpPtr& field) -> const TDImp& { return *field; }) &&
           fields[0]->GetTypeCode() == kTCUInt32 && (second == kTCPtr || second == kTCUInt32) && fields[2]->GetTypeCode() == kTCUInt32;
}

// Recognises the operation data of a control: its value in several states. The labels of the fields have changed over time.
static bool IsOperationData(const std::vector<TDImpPtr>& fields)
{
    // One row for each of fields 2 to 5, with the labels allowed there. Reading down the columns
    // gives the two sets: dfd, txd, old, ext and dfd, exd, txd, old.
    static constexpr std::string_view kLabels[][2] = {{"dfd", "dfd"}, {"txd", "exd"}, {"old", "txd"}, {"ext", "old"}};
    if (fields.size() != 6 || !IsOpDataHead(*fields[0]))
        return false;
    // Field 1 sets the type for the fields after it; its own label isn't tested.
    const TDTypeCode code = fields[1]->GetTypeCode();
    // Each field is compared with its own row, so a mixture of the two sets passes as well.
    return std::ranges::equal(std::span(fields).subspan(2), kLabels, [&](const TDImpPtr& field, const std::string_view (&labels)[2]) {
        return (field->GetTypeCode() == code || field->GetTypeCode() == PlainTypeCode(code)) &&
               std::ranges::find(labels, TDLabelText(*field)) != std::end(labels);
    });
}

bool TDClusterImp::FindTrait(Trait trait) const
{
    // The tests for all fields below are written as "none that doesn't", so a cluster without
    // fields passes them. Only kDefinedFields demands at least one field.
    const auto any = [this](auto has) { return std::ranges::any_of(GetElts(), [&](const TDImpPtr& field) { return has(*field); }); };
    switch (trait) {
    case kIsHandle: return any([](const TDImp& field) { return field.DataShape(kShapeIsHandle); });
    case kHoldsHandles: return any([](const TDImp& field) { return field.DataShape(kShapeHoldsHandles); });
    case kHoldsVariants: return any(HoldsVariants);
    case kHoldsClasses: return any(HoldsClasses);
    case kHoldsBoundedData: return any(HoldsBoundedData);
    case kHoldsContext: return any([](const TDImp& field) { return TDR(&field).HoldsContext(); });
    case kDefinedFields: return GetNumElts() && !any([](const TDImp& field) { return !field.DefinedType(0); });
    case kFixedFlatSize: return !any([](const TDImp& field) { return !field.IsFlatDataFixedSize(); });
    case kNumericFields: return !any([](const TDImp& field) { return !field.IsNumeric(); });
    case kSemiGenericFields: return any([](const TDImp& field) { return field.IsGeneric() || field.IsSemiGeneric(); });
    case kChartHistory: return IsChartHistory(GetElts());
    case kOperationData: return IsOperationData(GetElts());
    }
    return false;
}

bool TDClusterImp::LookForTrait(Trait trait) const
{
    const bool found = FindTrait(trait);
    // Stores two bits at once: one says that the question was asked, the other gives the answer.
    // As they are set in a single operation, no thread can see the first without the second, and
    // relaxed order is enough. Two threads that ask together only do the work twice.
    if (IsCheckedIn())
        m_traits.fetch_or(trait | (found ? uint32_t(trait) << kAnswerShift : 0), std::memory_order_relaxed);
    return found;
}

// Every shape other than kShapeIsHandle is answered as the question whether the cluster holds
// handles.
int32_t TDClusterImp::DataShape(ShapeType shape) const { return HasTrait(shape == kShapeIsHandle ? kIsHandle : kHoldsHandles); }
bool TDClusterImp::IsNumericClust() const { return HasTrait(kNumericFields); }
bool TDClusterImp::IsSemiGeneric() const { return HasTrait(kSemiGenericFields); }
bool TDClusterImp::IsChartHistTD() const { return HasTrait(kChartHistory); }
bool TDClusterImp::IsFPDCOOpData() const { return HasTrait(kOperationData); }

void TDClusterImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRCluster, TDWCluster>(this, visitor); }

// References

static const TDClusterImp& Cluster(const TDR& td) { return static_cast<const TDClusterImp&>(*td.GetTDImpPtr()); }

int32_t TDRCluster::GetEltOffset(uint32_t index, OrNull<ITargetPlatformAlignment*> target) const
{
    return m_td ? Cluster(*this).GetEltOffset(index, target) : 0;
}

int32_t TDRCluster::GetEltOffsetByName(const char* name, OrNull<ITargetPlatformAlignment*> target) const
{
    if (!m_td)
        return 0;
    const int32_t index = FindEltByName(name);
    // A missing name is only reported. The negative index becomes a very large unsigned one, for
    // which GetEltOffset returns 0, the same as for a first field.
    if (index < 0)
        DBG_REPORT(kDWarn, "Could not find " << name << " to get the offset!");
    return GetEltOffset(index, target);
}

// Null if the reference or the datum is null. An index that is too high has offset 0 and so gives
// the start of the datum.
void* TDRCluster::GetEltDataPtr(uint32_t index, OrNull<void*> datum) const { return m_td ? FieldAt(datum, GetEltOffset(index)) : nullptr; }
// Shares the version above; the result is const again.
const void* TDRCluster::GetEltDataPtr(uint32_t index, OrNull<const void*> datum) const { return GetEltDataPtr(index, const_cast<void*>(datum)); }

uint32_t TDRCluster::GetNumEltsRecursive() const
{
    // Counts inner clusters as well as their fields: a number beside a cluster of two numbers
    // gives 2 + 2 = 4.
    uint32_t count = GetNumElts();
    for (uint32_t i = 0; i < GetNumElts(); i++)
        count += TDRCluster(GetEltTD(i)).GetNumEltsRecursive();
    return count;
}

const TDR& GetClust0TD()
{
    // Initialised at compile time, so this function can also be called while other globals are
    // being set up.
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRCluster(nullptr); });
}
