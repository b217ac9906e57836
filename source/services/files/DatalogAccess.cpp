// The operations on datalogs that programs call.
#include "core/ByteOrder.h"
#include "core/memory/AutoDeletor.h"
#include "data/space/FlatString.h"
#include "data/space/TempDatum.h"
#include "files/manager/FilePlaces.h"
#include "files/manager/ReplaceFile.h"
#include "services/files/DatalogIndex.h"
#include "services/files/FileData.h"
#include "services/files/FileOpening.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/ArrayData.h"
#include <array>

// CmpTD returns the differences as bits, and a bit outside kSameLayout makes the types unlike.
// Writing adds kCmpAnySizes; reading compares without it.
static bool IsRecord(const TDR& type, const TDR& record, uint32_t flags = 0)
{
    constexpr uint32_t kSameLayout = kDiffSlight | kDiffSmaller;
    return type && !(type.CmpTD(record, int32_t(kCmpAnyTypedef | kCmpSkipTags | flags)) & ~kSameLayout);
}

// -- Writing

// Number of records in a datum, and where they begin in its flattened form.
struct RecordsInDatum {
    uint32_t count, start;
};

static MgErr FindRecords(const TDR& type, const TDR& record, OrNull<LStrHandle> flat, RecordsInDatum* found)
{
    *found = {1, 0};
    // Tried before the array, so that an array which is itself the record type counts as one
    // record.
    if (IsRecord(type, record, kCmpAnySizes))  // views count, too: they are flattened as the data they show
        return kNoErr;
    const TDRArrayBase array(type);
    if (!array || !IsRecord(array.GetEltTD(), record, kCmpAnySizes))
        return kArgErr;
    const uint32_t dimensions = array.GetNumDims();
    std::array<int32_t, kMaxDimensions> sizes;
    // The flattened sizes are big-endian, 4 bytes each. For 2 by 3 records they are 2 and 3, which
    // gives a count of 6 and a start of 8.
    for (uint32_t i = 0; i < dimensions; i++)
        sizes[i] = int32_t(ReadBE32(LHStrBuf(flat) + 4 * i));
    *found = {uint32_t(NArrayElts(int32_t(dimensions), sizes.data(), nullptr)), 4 * dimensions};
    return kNoErr;
}

static MgErr AppendDatum(const UsedFile& file, const TDR& type, OrNull<const void*> data)
{
    const RecordFormat& records = file->records;
    FlattenBuffer buffer;
    auto* const flat = reinterpret_cast<LStrHandle*>(buffer.Slot());
    // Flattening and matching come before the header is read, so unsuitable data change neither
    // the file nor the header kept by DatalogHolder.
    if (const MgErr err = FlattenInLStrCore(flat, type, data, records.newVersion, 0, GetNonSwappingEndianizer()))
        return err;
    RecordsInDatum found;
    if (const MgErr err = FindRecords(type, records.type, *flat, &found))
        return err;
    const DatalogHolder turn(file);
    DatalogHeader header;
    if (const MgErr err = turn.ReadHeader(&header))
        return err;
    // The kept header is dropped before the write and stored again only on success. After a
    // failure the next ReadHeader thus goes to the file instead of using outdated numbers.
    turn.Forget();
    // `before` shows below whether a block was begun: going from 128 to 129 records, (128 - 1) /
    // 128 is 0 and (129 - 1) / 128 is 1, so the file is flushed. An array's own sizes aren't
    // stored, hence `size` leaves them out.
    const uint32_t before = header.count, size = uint32_t(LHStrLen(*flat)) - found.start;
    MgErr err = AppendDatalogRecords(file->file, records, LHStrBuf(*flat) + found.start, size, found.count, &header);
    // Writing leaves the current record at the end, so a read that follows without a seek returns
    // kEndOfFileErr.
    file->currentRecord = header.count;
    if (!err)
        turn.Keep(header);
    // Flushes the file whenever a new block of the index begins. So a crash costs at most the records of the last block.
    if (!err && found.count && (!before || (before - 1) / kPlacesInBlock != (header.count - 1) / kPlacesInBlock))
        err = FFlush(file->file);
    return err;
}

MgErr FPWriteDatalog(uint32_t refnum, const DSTM* map, int32_t, int32_t dataTypeIndex, const void* data)
{
    const UsedFile file(refnum);
    const TDR& type = TypeAt(map, dataTypeIndex);
    if (!file || !type || !data)
        return kArgErr;
    return file->records.type ? AppendDatum(file, type, data) : kNoDatalogErr;
}

// -- Reading

static MgErr ReadRecord(const UsedFile& file, const TDR& type, OrNull<void*> data, const DataFormat& format)
{
    DatalogHeader header;
    MgErr err = ReadDatalogHeader(file->file, &header);
    if (!err && file->currentRecord >= header.count)
        err = kEndOfFileErr;
    // A distance of 0 moves the file to the start of currentRecord, which is looked up in the
    // index if records differ in size.
    if (!err)
        err = SeekDatalogRecord(file, 0, kFMFromCurrent);
    if (err) {
        EmptyDatum(type, data);
        return err;
    }
    err = ReadFileDatum(file->file, type, data, format);
    // Moves on only after success, so a record that couldn't be read stays the current one.
    file->currentRecord += !err;
    return err == kEndOfFileErr ? kCorruptErr : err;  // the header promised this record
}

static MgErr ReadRecords(const UsedFile& file, int32_t* count, const TDR& type, void* data, const TDR& countType, const DataFormat& format)
{
    const TDRMultiContainer cluster(countType);
    const ArrayToRead to{file, type, count, cluster ? cluster.GetNumElts() : 1, static_cast<UHandle*>(data), true};
    // Taken before ReadBinaryArray gets the pointer to the count. With -1 the end of the file is
    // where reading is meant to stop, so it isn't reported as an error.
    const bool wantsAll = *count == -1;
    const MgErr err = ReadBinaryArray(to, format);
    if (err && err != kEndOfFileErr)
        EmptyDatum(type, data);
    return err == kEndOfFileErr && wantsAll ? kNoErr : err;
}

MgErr FPReadDatalog(uint32_t refnum, OrNull<int32_t*> countsInOut, void* data, const DSTM* map, int32_t outTypeIndex,
                    int32_t countTypeIndex, int32_t, int32_t, OrNull<const DSHeader*> dataSpace)
{
    const UsedFile file(refnum);
    const TDR& type = TypeAt(map, outTypeIndex);
    if (!file || !type || !data || (countsInOut && *countsInOut < -1))
        return kArgErr;
    const TDR& record = file->records.type;
    // With counts the output is an array whose elements must be the records; without them the
    // output itself is one record.
    if (!record || !IsRecord(countsInOut ? TDR(TDRArrayBase(type).GetEltTD()) : type, record))
        return kNoDatalogErr;
    const DataFormat format{file->records.version, ContextOf(dataSpace), GetNonSwappingEndianizer()};
    // Held until the function returns, so that header, index and records are read in one turn.
    const FileHolder turn(file->file->Lock());
    ReadingPlace place(file);
    const MgErr err = place.Leave(countsInOut ? ReadRecords(file, countsInOut, type, data, TypeAt(map, countTypeIndex), format) : ReadRecord(file, type, data, format));
    return CheckUnbufferedIOSize(err, refnum, 0, true);
}

// -- Cutting

MgErr FPSetNumRecords(uint32_t refnum, const DSTM* map, int32_t refnumTypeIndex, uint32_t keptCount)
{
    const UsedFile file(refnum);
    if (!file || !TypeAt(map, refnumTypeIndex).IsDataLogFileRefType())
        return kArgErr;
    const DatalogHolder turn(file);
    // Done before the cut, as a kept header would still have the old count and end.
    turn.Forget();
    DatalogHeader header;
    if (const MgErr err = file->records.type ? ReadDatalogHeader(file->file, &header) : kNoDatalogErr)
        return err;
    if (keptCount >= header.count)
        return keptCount > header.count ? kArgErr : kNoErr;
    const DatalogHeader former = header;
    const RecordFormat& records = file->records;
    // With data from 100 and records of 8 bytes, keeping 3 ends the file at 124. If records differ
    // in size, the index gives the end instead.
    int64_t end = records.dataStart + int64_t(keptCount) * FlatRecordSize(records);
    if (!HasFixedSize(records.type)) {
        DatalogIndex index(file->file, records.dataStart, &header);
        uint32_t place = records.dataStart;
        // The first record to go marks the new end. It must be found before LowerTo changes the
        // root, and header.count must keep its old value for both, because they derive the height
        // of the tree from it.
        MgErr err = keptCount ? index.FindRecord(keptCount, &place) : kNoErr;
        if (!err)
            err = index.LowerTo(keptCount);
        if (err)
            return err;
        end = place;
    }
    if (const MgErr err = CheckPlace(file->file, end))
        return err;
    header.count = keptCount;
    // The header is lowered before the cut, so that an interruption leaves uncounted records
    // rather than a count of missing ones.
    MgErr err = WriteDatalogHeader(file->file, header);
    if (!err && (err = FSetEOF64(file->file, end)))
        (void)WriteDatalogHeader(file->file, former);  // otherwise the header would count records that were cut off
    return err;
}

// -- Converting old files

static MgErr CopyRecords(const UsedFile& from, uint32_t count, OrNull<const JQContext*> context, File to, const RecordFormat& records)
{
    TempDatum record;
    record.Init(records.type);
    if (!record.GetData())
        return kMemErr;
    DatalogHeader copied;
    if (const MgErr err = ReadDatalogHeader(to, &copied))
        return err;
    AutoDSHandle<LStrHandle> flat;
    // Records are read in the version of the old file, then flattened again in the newVersion of
    // the new one.
    const DataFormat format{from->records.version, context, GetNonSwappingEndianizer()};
    // One seek is enough, as ReadRecord moves on by itself.
    MgErr err = SeekDatalogRecord(from, 0, kFMFromStart);
    for (uint32_t i = 0; i < count && !err; i++) {
        err = ReadRecord(from, records.type, record.GetData(), format);
        if (!err)
            err = FlattenInLStrCore(flat.Slot(), records.type, record.GetData(), records.newVersion, 0, GetNonSwappingEndianizer());
        if (!err)
            err = AppendDatalogRecords(to, records, LHStrBuf(flat), uint32_t(LHStrLen(flat)), 1, &copied);
    }
    return err;
}

static MgErr MakeConverted(const UsedFile& from, OrNull<const JQContext*> context, RecordFormat* records)
{
    DatalogHeader header;
    if (const MgErr err = ReadDatalogHeader(from->file, &header))
        return err;
    if (header.version >= kCurDtlgFileVers)
        return kNewerVersionErr;
    WholeRecords whole;
    if (const MgErr err = FindRecordsToKeep(from, header, &whole))
        return err;
    if (whole.count > header.count) {  // otherwise some of the old records can't be read
        header.count = whole.count;
        if (const MgErr err = WriteDatalogHeader(from->file, header))
            return err;
    }
    FileReplacement converted(&from->path);
    MgErr err = converted.Error();
    // StartDatalog fills in the versions and dataStart of `records`, which CopyRecords needs for
    // appending.
    if (!err)
        err = StartDatalog(converted.Stream(), records);
    if (!err)
        err = CopyRecords(from, whole.count, context, converted.Stream(), *records);
    return err ? err : converted.Finish();
}

MgErr UpgradeDatalogFile(uint32_t refnum, FileDenyMode deny, OrNull<const JQContext*> context)
{
    const UsedFile from(refnum);
    if (!from || !from->records.type)
        return from ? kNoDatalogErr : kArgErr;
    const DatalogHolder turn(from);
    // Only the type is set here; MakeConverted completes the rest, and ExchangeFile gets it
    // together with the new file.
    RecordFormat records{from->records.type};
    if (const MgErr err = MakeConverted(from, context, &records))
        return err;
    File file = nullptr;
    MgErr err = FMOpen(&file, &from->path, from->access, deny);
    if (!err)
        err = ExchangeFile(refnum, file, records, 0);
    // The exchange failed, so the file opened above has to be closed here.
    if (err && file)
        FMClose(file);
    return err;
}
