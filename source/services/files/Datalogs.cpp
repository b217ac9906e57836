#include "services/files/Datalogs.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "data/space/FlatString.h"
#include "files/manager/FileBufs.h"
#include "services/files/DatalogIndex.h"
#include "files/manager/FilePlaces.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/DataContent.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include <algorithm>
#include <array>
#include <numeric>

constexpr QuadChar kDatalogMagic = MakeQuadChar("DTLG");
constexpr int32_t kSameRecordType = int32_t(kCmpAnyTypedef | kCmpCallable | kCmpNoElementSizes | kCmpNoThralls | kCmpSkipTags);

// -- The head of a file

MgErr ReadDatalogHeader(File file, DatalogHeader* header)
{
    uint8_t bytes[kDatalogHeaderSize];
    if (const MgErr err = ReadPlace(file, 0, sizeof bytes, bytes))
        return err == kCorruptErr ? kEndOfFileErr : err;  // too short for a header: not a datalog yet
    *header = {ReadBE32(bytes), ReadBE32(bytes + 4), ReadBE32(bytes + 8), ReadBE32(bytes + 12)};
    return header->magic != kDatalogMagic ? kNoDatalogErr : header->version < 2 ? kOlderVersionErr
         : header->version > kCurDtlgFileVers ? kNewerVersionErr : kNoErr;
}

MgErr WriteDatalogHeader(File file, const DatalogHeader& header)
{
    uint8_t bytes[kDatalogHeaderSize], *to = bytes;
    for (const uint32_t field : {header.magic, header.version, header.count, header.root}) {
        GetNonSwappingEndianizer()->Write(field, to);
        to += sizeof field;
    }
    return WritePlace(file, 0, sizeof bytes, bytes);
}

// Very old files count their versions from 2; later ones have the engine's own version numbers.
static uint32_t DataVersionOf(uint32_t fileVersion) { return fileVersion < 3 ? 0x04008000 : fileVersion == 3 ? 0x05008000 : fileVersion; }

static uint32_t TypeVersionOf(uint32_t fileVersion)
{
    return fileVersion > kLastOldTDVersion && fileVersion <= kLastOldDatalogVersion ? kLastOldTDVersion : DataVersionOf(fileVersion);
}

MgErr ReadDatalogFormat(File file, OrNull<const JQContext*> context, DatalogHeader* header, RecordFormat* records)
{
    MgErr err = ReadDatalogHeader(file, header);
    if (!err)
        err = SeekPlace(file, kDatalogHeaderSize);
    if (err)
        return err;
    FileInputBuf buffer(file);
    JQDataReader reader(&buffer, TypeVersionOf(header->version), context, GetNonSwappingEndianizer(), 0);
    records->type = reader.ReadTD();
    records->version = DataVersionOf(header->version);
    records->dataStart = kDatalogHeaderSize + buffer.GetBytesRead();
    return reader.GetError() ? reader.GetError() : records->type ? kNoErr : kNoDatalogErr;
}

// New records have the version of their type, except for variants: these may hold newer types, and store their own version. Objects and all
// other types don't.
static uint32_t VersionOfNewRecords(const RecordFormat& records)
{
    const TDImp& type = *records.type.GetTDImpPtr();
    return HoldsVariants(type) && !HoldsClasses(type) ? kFlatDataVersion : records.version;
}

MgErr CheckDatalogFile(File file, OrNull<const JQContext*> context, RecordFormat* recordsInOut, bool* isOld)
{
    int64_t position;
    if (const MgErr err = FMTell64(file, &position))
        return err;
    DatalogHeader header{};
    RecordFormat found;
    MgErr err = ReadDatalogFormat(file, context, &header, &found);
    const MgErr seekErr = SeekPlace(file, position);
    if (!err && found.type.CmpTD(recordsInOut->type, kSameRecordType))
        err = kNoDatalogErr;
    if (err || seekErr)
        return err ? err : seekErr;
    found.type = recordsInOut->type;  // the caller's data have the layout of this type
    found.newVersion = VersionOfNewRecords(found);
    *recordsInOut = found;
    *isOld = header.version <= kLastOldDatalogVersion;
    return kNoErr;
}

// -- New files

static bool SurvivesIn(uint32_t version, const TDR& type)
{
    AutoDSHandle<UHandle> flat;
    JQDataOptions options(version);
    TDR read;
    return !FlattenSingleTD(&options, type, flat.Slot(), nullptr) && !UnFlattenOneType(JQDataOptions(version), flat, &read, nullptr) &&
           !read.CmpTD(type, kSameRecordType);
}

uint32_t FindDatalogSaveVersion(const TDR& type)
{
    if (HoldsClasses(*type.GetTDImpPtr()))
        return kCurDtlgFileVers;
    static constexpr uint32_t kSaveVersions[] = {kCurDtlgFileVers, 0x09008000, 0x08608001, 0x08508002, 0x08208002, 0x08008005};
    const auto* const old = std::partition_point(std::begin(kSaveVersions), std::end(kSaveVersions), [&](uint32_t version) { return SurvivesIn(version, type); });
    return old == std::begin(kSaveVersions) ? kCurDtlgFileVers : old[-1];
}

MgErr StartDatalog(File file, RecordFormat* recordsInOut)
{
    recordsInOut->version = FindDatalogSaveVersion(recordsInOut->type);
    recordsInOut->newVersion = VersionOfNewRecords(*recordsInOut);
    MgErr err = WriteDatalogHeader(file, {kDatalogMagic, recordsInOut->version, 0, 0});
    if (!err)
        err = SeekPlace(file, kDatalogHeaderSize);
    if (err)
        return err;
    FileOutputBuf buffer(file);
    JQDataWriter writer(&buffer, recordsInOut->version, GetNonSwappingEndianizer());
    writer.WriteTD(recordsInOut->type);
    recordsInOut->dataStart = kDatalogHeaderSize + buffer.GetBytesWritten();
    err = writer.GetError();
    if (!err)
        err = buffer.Close();
    return err ? err : file->WriteOut();  // written at once: others may open the file, too
}

// -- Records

// Several files may share one record, so that not every file needs its own.
DatalogHolder::LastWritten& DatalogHolder::LastWrittenOf(const FileId& id)
{
    static constinit LastWritten all[32]{};
    return all[(id.file ^ id.disk) % std::size(all)];
}

MgErr DatalogHolder::ReadHeader(DatalogHeader* header) const
{
    if (m_last->id == m_used->id && m_used->file->EndsAt(m_last->header.end)) {
        *header = m_last->header;
        return kNoErr;
    }
    return ReadDatalogHeader(m_used->file, header);
}

void DatalogHolder::Keep(const DatalogHeader& header) const
{
    m_last->id = m_used->id;
    m_last->header = header;
}

uint32_t FlatRecordSize(const RecordFormat& records)
{
    JQDataWriter writer(nullptr, records.version, GetNonSwappingEndianizer());
    return uint32_t(std::max(records.type.FlatDataSize(&writer, nullptr), 0));
}

static MgErr PlaceOfRecord(const UsedFile& file, uint32_t record, DatalogHeader* header, int64_t* place)
{
    const RecordFormat& records = file->records;
    *place = records.dataStart + int64_t(record) * FlatRecordSize(records);
    if (HasFixedSize(records.type))
        return kNoErr;
    uint32_t found = 0;
    const MgErr err = DatalogIndex(file->file, records.dataStart, header).FindRecord(record, &found);
    *place = found;
    return err;
}

MgErr SeekDatalogRecord(const UsedFile& file, int64_t distance, FileSeekMode mode)
{
    DatalogHeader header;
    if (const MgErr err = file->records.type ? ReadDatalogHeader(file->file, &header) : kNoDatalogErr)
        return err;
    const int64_t base = mode == kFMFromStart ? 0 : mode == kFMFromEnd ? header.count : file->currentRecord;
    int64_t wanted;
    if (__builtin_add_overflow(base, distance, &wanted))
        wanted = distance < 0 ? -1 : INT64_MAX;
    const auto record = uint32_t(std::clamp<int64_t>(wanted, 0, header.count));
    int64_t place = 0;
    MgErr err = record < header.count ? PlaceOfRecord(file, record, &header, &place) : FGetEOF64(file->file, &place);
    if (!err)
        err = CheckPlace(file->file, place);
    if (!err)
        err = SeekPlace(file->file, place);
    if (err)
        return err;
    file->currentRecord = record;
    return wanted == record ? kNoErr : kEndOfFileErr;
}

// -- After a power cut

// Returns kEndOfFileErr if the file ends before the record does, and kFlattenedDataErr if the record is complete but can't be decoded.
static MgErr FindEndOfRecord(const UsedFile& file, const DatalogIndex& index, uint32_t record, int64_t* end)
{
    uint32_t place;
    MgErr err = index.FindRecord(record, &place);
    if (!err)
        err = SeekPlace(file->file, place);
    if (err)
        return err;
    FileInputBuf buffer(file->file);
    JQDataReader reader(&buffer, file->records.version, nullptr, GetNonSwappingEndianizer(), 0);
    reader.ReadData(file->records.type, nullptr, 1);
    *end = place + buffer.GetBytesRead();
    (void)buffer.GetDataPointer(0, err);  // called only for the buffer's own error
    return err ? err : reader.GetError() ? kFlattenedDataErr : kNoErr;
}

static bool IsLost(MgErr err) { return err == kCorruptErr || err == kEndOfFileErr; }

// Returns true if nothing lies between `end` and the record except the blocks of the index that begin with it.
static bool LiesBehind(const DatalogIndex& index, uint32_t record, int64_t end)
{
    uint32_t place;
    return !index.FindRecord(record, &place) && place == end + DatalogIndex::SizeOfBlocksBefore(record);
}

// Returns true if the whole records are the first ones of the file, followed only by a part of the next record. If the record after the
// next one lies in the file as well, nothing is cut off: the next record only has a wrong size.
static bool EndsWithNext(const UsedFile& file, const DatalogIndex& index, uint32_t count, const WholeRecords& whole, int64_t size)
{
    uint32_t afterNext;
    if (whole.count + 1 < count && !index.FindRecord(whole.count + 1, &afterNext) && afterNext > whole.end && afterNext < size)
        return false;
    const bool isNothingBehind = size <= whole.end + DatalogIndex::SizeOfBlocksBefore(whole.count);
    return (!whole.count || LiesBehind(index, 0, file->records.dataStart)) && (isNothingBehind || LiesBehind(index, whole.count, whole.end));
}

// Returns true if the first record of the index's last block can be read. That block is written to disk together with its first record; the
// places of its other records may be missing.
static bool HasFirstOfLastBlock(const UsedFile& file, const DatalogIndex& index, const DatalogHeader& header, const WholeRecords& whole)
{
    const uint32_t first = (header.count - 1) / kPlacesInBlock * kPlacesInBlock;
    int64_t end;
    return first < whole.count && !FindEndOfRecord(file, index, first, &end);
}

static MgErr FindWholeIndexed(const UsedFile& file, const DatalogHeader& header, int64_t size, WholeRecords* found)
{
    DatalogHeader copy = header;
    const DatalogIndex index(file->file, file->records.dataStart, &copy);
    // A power cut rarely costs more, as each block of the index is flushed with its first record.
    constexpr uint32_t kMostLost = 2 * kPlacesInBlock;
    const WholeRecords all = *found;
    *found = {0, file->records.dataStart};
    for (uint32_t lost = header.count; found->count < lost;) {
        const bool isOneByOne = header.count - lost < kMostLost;  // if more are lost, an array was written at once: search by halves
        const uint32_t record = isOneByOne ? lost - 1 : found->count + (lost - found->count) / 2;
        int64_t end;
        const MgErr err = FindEndOfRecord(file, index, record, &end);
        if (!err) {
            *found = {record + 1, end};
        } else if (IsLost(err)) {
            lost = record;
        } else {  // unreadable at the moment, or complete but not decodable: neither is lost
            *found = all;
            return err == kFlattenedDataErr ? kNoErr : err;
        }
    }
    if (found->count == header.count || EndsWithNext(file, index, header.count, *found, size))
        return kNoErr;
    if (HasFirstOfLastBlock(file, index, header, *found)) {
        found->end = size;  // the rest of the file can't be told apart
    } else {
        DBG_REPORT(kDPrintf, file->path << " is damaged: it has more records than can be found");
        *found = all;
    }
    return kNoErr;
}

MgErr FindWholeRecords(const UsedFile& file, const DatalogHeader& header, WholeRecords* found)
{
    const RecordFormat& records = file->records;
    *found = {header.count, 0};
    int64_t size;
    if (const MgErr err = FGetEOF64(file->file, &size))
        return err;
    if (!HasFixedSize(records.type))
        return FindWholeIndexed(file, header, size, found);
    const uint32_t each = FlatRecordSize(records);
    if (each)
        found->count = uint32_t(std::clamp<int64_t>((size - records.dataStart) / each, 0, header.count));
    found->end = records.dataStart + int64_t(found->count) * each;
    return kNoErr;
}

// -- After a power cut, too: finding the last records if the header doesn't count them

// Finds the last byte that isn't zero. Where data didn't reach the disk before a power cut, the file has zeros.
static MgErr FindLastWritten(File file, int64_t start, int64_t* end)
{
    std::array<uint8_t, 4096> bytes;
    while (*end > start) {
        const auto count = int32_t(std::min<int64_t>(*end - start, bytes.size()));
        if (const MgErr err = ReadPlace(file, *end - count, count, bytes.data()))
            return err;
        int32_t left = count;
        while (left && !bytes[size_t(left) - 1])
            left--;
        *end -= count - left;
        if (left)
            break;
    }
    return kNoErr;
}

// Counts records that lie behind those in the header. Without this the next record would overwrite the first of them, and all would be
// lost.
static MgErr CountRecordsBehind(const UsedFile& file, const DatalogHeader& header, int64_t end, uint32_t* count)
{
    const RecordFormat& records = file->records;
    int64_t size;
    if (const MgErr err = FGetEOF64(file->file, &size); err || !end || size <= end)
        return err;
    int64_t written = size;
    if (const MgErr err = FindLastWritten(file->file, end, &written))
        return err;
    if (HasFixedSize(records.type)) {
        if (const int64_t each = FlatRecordSize(records))
            *count += uint32_t(std::min<int64_t>({(size - end) / each, (written - end + each - 1) / each, UINT32_MAX - *count}));
        return kNoErr;
    }
    DatalogHeader longer = header;
    const DatalogIndex index(file->file, records.dataStart, &longer);
    const auto isNext = [&] {
        longer.count = *count + 1;
        const bool isWritten = end + DatalogIndex::SizeOfBlocksBefore(*count) < written;
        return isWritten && LiesBehind(index, *count, end) && !FindEndOfRecord(file, index, *count, &end);
    };
    while (isNext())
        ++*count;
    return kNoErr;
}

MgErr FindRecordsToKeep(const UsedFile& file, const DatalogHeader& header, WholeRecords* found)
{
    MgErr err = FindWholeRecords(file, header, found);
    if (!err && found->count == header.count)
        err = CountRecordsBehind(file, header, found->end, &found->count);
    if (!err && found->count < header.count)
        DBG_REPORT(kDPrintf, file->path << " has lost " << header.count - found->count << " of its records");
    if (!err && found->count > header.count)
        DBG_REPORT(kDPrintf, file->path << " has " << found->count - header.count << " more records than its header says");
    return err;
}

static MgErr CutOffLostRecords(const UsedFile& file, const WholeRecords& whole, DatalogHeader* header)
{
    MgErr err = kNoErr;
    if (!HasFixedSize(file->records.type))
        err = DatalogIndex(file->file, file->records.dataStart, header).LowerTo(whole.count);
    header->count = whole.count;
    if (!err)
        err = WriteDatalogHeader(file->file, *header);
    return err ? err : FSetEOF64(file->file, whole.end);
}

MgErr MendDatalog(const UsedFile& file)
{
    DatalogHeader header;
    WholeRecords whole;
    MgErr err = ReadDatalogHeader(file->file, &header);
    if (!err)
        err = FindRecordsToKeep(file, header, &whole);
    if (err || whole.count == header.count)
        return err;
    if (whole.count < header.count)
        return CutOffLostRecords(file, whole, &header);
    header.count = whole.count;
    return WriteDatalogHeader(file->file, header);
}

// -- Writing

static MgErr AppendFixed(File file, const RecordFormat& records, const uint8_t* data, uint32_t size, uint32_t count, DatalogHeader* header)
{
    const uint32_t recordSize = FlatRecordSize(records);
    if (size != uint64_t(count) * recordSize)
        return kArgErr;  // otherwise all later records would be out of place
    const int64_t place = records.dataStart + int64_t(header->count) * recordSize;
    if (const MgErr err = place == header->end ? kNoErr : CheckPlace(file, place))
        return err;
    MgErr err = WritePlace(file, place, int32_t(size), data);
    if (!err) {
        header->count += count;
        header->end = place + size;
        err = WriteDatalogHeader(file, *header);
    }
    if (err)
        (void)FSetEOF64(file, place);  // otherwise a later search would count these records
    return err;
}

static MgErr ReadSizes(JQDataReader* reader, const TDR& type, std::span<uint32_t> sizes)
{
    for (uint32_t& size : sizes) {
        const uint32_t start = reader->GetBuffer()->GetBytesRead();
        reader->ReadData(type, nullptr, 1);
        size = reader->GetBuffer()->GetBytesRead() - start;
    }
    return reader->GetError();
}

static MgErr AppendChunk(File file, const RecordFormat& records, const uint8_t* data, std::span<const uint32_t> sizes, DatalogHeader* header)
{
    const uint32_t root = header->root;
    if (const MgErr err = DatalogIndex(file, records.dataStart, header).Append(data, sizes))
        return err;
    // Flushes a new root before the header names it: if a power cut took the root away, all records would be lost.
    MgErr err = header->root != root ? FFlush(file) : kNoErr;
    if (!err)
        err = WriteDatalogHeader(file, *header);
    if (err)  // otherwise a later search would count these records
        (void)FSetEOF64(file, header->end - std::accumulate(sizes.begin(), sizes.end(), int64_t(0)));
    return err;
}

static MgErr AppendIndexed(File file, const RecordFormat& records, const uint8_t* data, uint32_t size, uint32_t count, DatalogHeader* header)
{
    if (count == 1)
        return AppendChunk(file, records, data, {&size, 1}, header);
    MemInputBuf buffer(data, size);
    JQDataReader reader(&buffer, records.version, nullptr, GetNonSwappingEndianizer(), 0);
    PlaceBlock sizes;
    while (count) {
        const uint32_t room = kPlacesInBlock - header->count % kPlacesInBlock, start = buffer.GetBytesRead();
        const auto chunk = std::span(sizes).first(std::min(count, room));
        MgErr err = ReadSizes(&reader, records.type, chunk);
        if (!err)
            err = AppendChunk(file, records, data + start, chunk, header);
        if (err)
            return err;
        count -= uint32_t(chunk.size());
    }
    return kNoErr;
}

MgErr AppendDatalogRecords(File file, const RecordFormat& records, const uint8_t* data, uint32_t size, uint32_t count, DatalogHeader* headerInOut)
{
    if (!count)
        return kNoErr;
    if (count > UINT32_MAX - headerInOut->count || size > INT32_MAX)
        return kDiskFullErr;
    return (HasFixedSize(records.type) ? AppendFixed : AppendIndexed)(file, records, data, size, count, headerInOut);
}
