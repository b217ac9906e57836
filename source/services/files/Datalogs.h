// Datalogs are files of records of one type. Records of a fixed size are stored one after the other; others are found by an
// index (DatalogIndex.h).
//
// kNoDatalogErr means that the file is no datalog, or has records of another type; kNewerVersionErr and kOlderVersionErr
// that its version isn't supported; kCorruptErr that it refers to a position outside the file.
#pragma once
#include "core/threads/Lock.h"
#include "data/space/FlatSizes.h"
#include "exec/dataspace/DSHeader.h"
#include "files/manager/FileStream.h"
#include "services/files/FileRefnums.h"
#include "types/core/DSTM.h"

constexpr uint32_t kCurDtlgFileVers = 0x10008000;        // the newest supported version
constexpr uint32_t kLastOldDatalogVersion = 0x0800607F;  // files up to this version are read-only

struct DatalogHeader {
    QuadChar magic;
    uint32_t version;
    uint32_t count;  // number of records
    uint32_t root;   // position of the index; 0 if there is none
    // The rest isn't in the file. Appending fills it in; 0 means not known.
    uint32_t leaf = 0;  // position of the last block at the index's lowest level
    int64_t end = 0;    // of the file
};
constexpr int64_t kDatalogHeaderSize = 16;

[[nodiscard]] MgErr ReadDatalogHeader(File file, DatalogHeader* header);
[[nodiscard]] MgErr WriteDatalogHeader(File file, const DatalogHeader& header);
// Reads the header, the record type with its end, and the version of the records.
[[nodiscard]] MgErr ReadDatalogFormat(File file, OrNull<const JQContext*> context, DatalogHeader* header, RecordFormat* records);
// Checks that the file is a datalog of records of the given type, and fills in the rest of their format. Keeps the file's
// position.
[[nodiscard]] MgErr CheckDatalogFile(File file, OrNull<const JQContext*> context, RecordFormat* recordsInOut, bool* isOld);
// Writes the beginning of a new datalog for records of the given type.
[[nodiscard]] MgErr StartDatalog(File file, RecordFormat* recordsInOut);
// Returns the oldest version that can describe the type, so that as many engines as possible can read the file. For objects
// it is the newest version.
uint32_t FindDatalogSaveVersion(const TDR& type);

uint32_t FlatRecordSize(const RecordFormat& records);  // only for records of a fixed size

// Locks the file for the caller, whichever refnum it is opened by, so that records from parallel loops are written one after
// the other.
class DatalogHolder {
public:
    explicit DatalogHolder(const UsedFile& file) : DatalogHolder(file, &LastWrittenOf(file->id)) {}

    // Uses the header last written here if the file has only grown by records appended through this class; else reads it
    // from the file.
    [[nodiscard]] MgErr ReadHeader(DatalogHeader* header) const;
    void Keep(const DatalogHeader& header) const;
    void Forget() const { m_last->id = {}; }

private:
    struct LastWritten {
        Lock<"datalog"> lock;
        FileId id;
        DatalogHeader header;
    };
    static LastWritten& LastWrittenOf(const FileId& id);
    DatalogHolder(const UsedFile& file, LastWritten* last) : m_used(file), m_last(last), m_file(last->lock), m_stream(file->file->Lock()) {}

    const UsedFile& m_used;
    LastWritten* const m_last;
    std::lock_guard<Lock<"datalog">> m_file;
    FileHolder m_stream;
};

// Moves to the record at `distance` from the start, the end or the current record. Returns kEndOfFileErr if it would lie
// outside; the nearest end is then current.
[[nodiscard]] MgErr SeekDatalogRecord(const UsedFile& file, int64_t distance, FileSeekMode mode);

// How many records are complete, and where they end. After a power cut the header on the disk may count records that are
// missing. For a file that is damaged in another way, `count` is the header's.
struct WholeRecords {
    uint32_t count;
    int64_t end;
};
[[nodiscard]] MgErr FindWholeRecords(const UsedFile& file, const DatalogHeader& header, WholeRecords* found);
// Like FindWholeRecords, but also counts complete records after the last one in the header's count, and reports any
// difference.
[[nodiscard]] MgErr FindRecordsToKeep(const UsedFile& file, const DatalogHeader& header, WholeRecords* found);
// Repairs the end of the file. Call before writing: otherwise the next record could follow half a record, or overwrite one
// that the header doesn't count yet.
[[nodiscard]] MgErr MendDatalog(const UsedFile& file);

// Appends `count` flattened records.
[[nodiscard]] MgErr AppendDatalogRecords(File file, const RecordFormat& records, const uint8_t* data, uint32_t size, uint32_t count,
                                         DatalogHeader* headerInOut);
// Converts an old datalog: a new file of the current version replaces it, and takes over its refnum.
[[nodiscard]] MgErr UpgradeDatalogFile(uint32_t refnum, FileDenyMode deny, OrNull<const JQContext*> context);

// Called by programs. Types are indexes in `map`; refnumTypeIndex is the type of the refnum. `data` is one record or an
// array.
MgErr FPWriteDatalog(uint32_t refnum, const DSTM* map, int32_t refnumTypeIndex, int32_t dataTypeIndex, const void* data);
// A null countsInOut reads one record; a count of -1 reads all.
MgErr FPReadDatalog(uint32_t refnum, OrNull<int32_t*> countsInOut, void* data, const DSTM* map, int32_t outTypeIndex,
                    int32_t countTypeIndex, int32_t refnumTypeIndex, int32_t unused, OrNull<const DSHeader*> dataSpace);
// Returns kArgErr if there are fewer records than keptCount.
MgErr FPSetNumRecords(uint32_t refnum, const DSTM* map, int32_t refnumTypeIndex, uint32_t keptCount);
