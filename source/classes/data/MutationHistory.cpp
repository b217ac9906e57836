/*
 * Keeps the records of a class in order of name and version, searches them, and converts the whole
 * history to and from its stored and flattened forms. Lookups by name index and version end in
 * FindRecord, a binary search that relies on the order made by Sort. New contents from a file
 * therefore pass through SetRecords, which sorts them. The getters built on these lookups return a
 * neutral value if there is no such record.
 */
#include "classes/data/ClassMutation.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include <algorithm>

// Sets only the two fields that the comparison uses, so the key can serve in a search.
static MutationRecord KeyOf(uint8_t nameIndex, const LibVersion& version)
{
    MutationRecord key;
    key.oldNameIndex = nameIndex;
    key.version = version;
    return key;
}

static bool ComesBefore(const MutationRecord& a, const MutationRecord& b) { return MutationRecord::UDClassVersionCompare(&a, &b, nullptr) < 0; }

// Stable, so records with equal keys keep their stored order and FindRecord finds the first of
// them.
void MutationHistory::Sort() { std::stable_sort(m_records.begin(), m_records.end(), ComesBefore); }

void MutationHistory::SetRecords(std::vector<MutationRecord> records, std::vector<std::string> oldNames)
{
    m_records = std::move(records);
    m_oldNames = std::move(oldNames);
    Sort();
}

// -- Searching

int32_t MutationHistory::FindRecord(uint8_t nameIndex, const LibVersion& version) const
{
    const MutationRecord key = KeyOf(nameIndex, version);
    const auto found = std::lower_bound(m_records.begin(), m_records.end(), key, ComesBefore);
    return found == m_records.end() || ComesBefore(key, *found) ? -1 : int32_t(found - m_records.begin());
}

// The pointer leads into m_records and is valid only until the records change.
const MutationRecord* MutationHistory::GetRecord(uint8_t nameIndex, const LibVersion& version) const
{
    const int32_t index = FindRecord(nameIndex, version);
    return index < 0 ? nullptr : &m_records[index];
}

// The next record may belong to another name: after the last version of one old name comes the
// first version of the next, and finally those of the current name. Null means either that the
// record is the last or that it is unknown.
const MutationRecord* MutationHistory::GetNextRecord(uint8_t nameIndex, const LibVersion& version) const
{
    const int32_t index = FindRecord(nameIndex, version);
    return index < 0 || index + 1 == int32_t(m_records.size()) ? nullptr : &m_records[index + 1];
}

TDRCluster MutationHistory::GetDataType(uint8_t nameIndex, const LibVersion& version) const
{
    const MutationRecord* const record = GetRecord(nameIndex, version);
    return record ? record->type : TDRCluster();
}

LinkIdentity MutationHistory::GetParentIdentity(uint8_t nameIndex, const LibVersion& version) const
{
    const MutationRecord* const record = GetRecord(nameIndex, version);
    return record ? record->parent : LinkIdentity::GetEmptyLinkIdentity();
}

// The result 0 is ambiguous: the parent had its current name, or there is no such record. Callers
// that must know use GetRecord.
uint8_t MutationHistory::GetParentOldNameIndex(uint8_t nameIndex, const LibVersion& version) const
{
    const MutationRecord* const record = GetRecord(nameIndex, version);
    return record ? record->parentOldNameIndex : 0;
}

uint16_t MutationHistory::GetParentLevelsAdded(uint8_t nameIndex, const LibVersion& version) const
{
    const MutationRecord* const record = GetRecord(nameIndex, version);
    return record ? record->parentLevelsAdded : 0;
}

uint16_t MutationHistory::GetParentLevelsRemoved(uint8_t nameIndex, const LibVersion& version) const
{
    const MutationRecord* const record = GetRecord(nameIndex, version);
    return record ? record->parentLevelsRemoved : 0;
}

// Returns the given version if nothing follows, so a walk through the history must stop when
// neither version nor name index changes. The next version can be lower than the given one where
// the name changes.
LibVersion MutationHistory::GetNextVersion(uint8_t nameIndex, const LibVersion& version) const
{
    const MutationRecord* const next = GetNextRecord(nameIndex, version);
    return next ? next->version : version;
}

// Belongs with GetNextVersion: called with the same arguments, the two give the key of the next
// record.
uint8_t MutationHistory::GetNextNameIndex(uint8_t nameIndex, const LibVersion& version) const
{
    const MutationRecord* const next = GetNextRecord(nameIndex, version);
    return next ? next->oldNameIndex : nameIndex;
}

// True also at the end of the history, where no conversion follows.
bool MutationHistory::IsNextLayoutUnchanged(uint8_t nameIndex, const LibVersion& version) const
{
    const MutationRecord* const next = GetNextRecord(nameIndex, version);
    return !next || next->IsLayoutUnchanged();
}

const LibVersion& MutationHistory::MaximumVersion(uint8_t nameIndex) const
{
    // The versions of one name are sorted in ascending order, so its first record from the back
    // has the highest.
    const auto last = std::find_if(m_records.rbegin(), m_records.rend(), [=](const auto& record) { return record.oldNameIndex == nameIndex; });
    return last == m_records.rend() ? kZeroVersion : last->version;
}

const LibVersion& MutationHistory::MinimumVersion(uint8_t nameIndex) const
{
    const auto first = std::find_if(m_records.begin(), m_records.end(), [=](const auto& record) { return record.oldNameIndex == nameIndex; });
    return first == m_records.end() ? kZeroVersion : first->version;
}

const std::string& MutationHistory::GetOldName(uint8_t nameIndex) const
{
    static const std::string kEmptyString;
    // Index 0 is the current name and has no entry here, so old names count from 1. With two old
    // names, index 2 gives m_oldNames[1], and index 3 gives the empty string.
    return nameIndex && nameIndex <= m_oldNames.size() ? m_oldNames[nameIndex - 1] : kEmptyString;
}

// -- The stored form

MgErr MutationHistory::Write(JQDataWriter& writer) const
{
    constexpr size_t kMostNames = 255;  // an index has only one byte
    // Checked before anything is written, as WriteU8 below would cut off a larger count.
    if (m_oldNames.size() > kMostNames)
        return kArgErr;
    writer.Align(4);
    writer.WriteI32(m_records.size());
    for (const MutationRecord& record : m_records)
        if (const MgErr err = record.Write(writer))
            return err;
    writer.WriteU8(m_oldNames.size());
    for (const std::string& name : m_oldNames)
        writer.WriteLStrFromNarrow(name);
    return writer.GetError();
}

static std::vector<MutationRecord> ReadRecords(JQDataReader& reader)
{
    constexpr uint32_t kLeastSize = 24;  // size of the smallest record
    reader.Align(4);
    const uint32_t count = reader.ReadU32();
    // Reported as an error of its own, since a history has at least the record of the current
    // version.
    if (!reader.GetError() && !count) {
        DBG_REPORT(kDWarn, "Cannot have 0 length history; minimum 1 element for current value.");
        reader.SetError(kFailureErr);
    }
    // Limits the memory that a damaged count can claim. With 100 bytes left, at most 4 records
    // fit, so a count of 5 is corrupt.
    if (count > BytesLeft(&reader) / kLeastSize)
        reader.SetError(kCorruptErr);
    std::vector<MutationRecord> records;
    while (!reader.GetError() && records.size() < count) {
        MutationRecord record;
        // The error ends the loop. The incomplete record is still added, but Read discards the
        // list after an error.
        reader.SetError(record.Read(reader));
        records.push_back(std::move(record));
    }
    return records;
}

static std::vector<std::string> ReadOldNames(JQDataReader& reader)
{
    // Data of older versions have no names and not even a count, so no byte may be read for them.
    std::vector<std::string> names(reader.GetVersion() > MutationHistory::kLastVersionWithoutNames ? reader.ReadU8() : 0);
    for (std::string& name : names)
        reader.ReadLStrAsNarrow(&name);
    return names;
}

MgErr MutationHistory::Read(JQDataReader& reader)
{
    return CodeOf([&] {
        std::vector<MutationRecord> records = ReadRecords(reader);
        std::vector<std::string> names = ReadOldNames(reader);
        // The history changes only after everything has been read, so a failed read leaves the
        // former records and names in place.
        if (!reader.GetError())
            SetRecords(std::move(records), std::move(names));
        return reader.GetError();
    });
}

// -- For compiled code

MgErr MutationHistory::ToFlattened(UHandle* array) const
{
    if (!array) {
        DBG_REPORT(kDWarn, "Do not pass NULL.");
        return kFailureErr;
    }
    if (m_records.empty())
        DBG_REPORT(kDWarn, "should never have zero elements.");
    return CodeOf([&] {
        DataPtr records(array, GetUDClassMutationHistoryTD());
        // The array gets its size before Begin is called, because resizing can move the elements.
        OrThrow(records.SetNumElts(m_records.size()));
        DataEltPtr element = records.Begin();
        for (const MutationRecord& record : m_records) {
            // An error here ends the loop and leaves the array at its full size, with the
            // remaining elements not filled.
            OrThrow(record.ToFlattened(element.GetData()));
            ++element;
        }
    });
}
