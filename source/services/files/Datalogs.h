// Datalogs: files of records of one type. Records of a fixed size lie one behind the other; others are found by an index
// (DatalogIndex.h).
//
// kNoDatalogErr: no datalog, or one of another type. kNewerVersionErr, kOlderVersionErr: its version is not known.
// kCorruptErr: a place that it names lies outside.
#pragma once
#include "core/threads/Lock.h"
#include "data/space/FlatSizes.h"
#include "exec/dataspace/DSHeader.h"
#include "files/manager/FileStream.h"
#include "services/files/FileRefnums.h"
#include "types/core/DSTM.h"

constexpr uint32_t kCurDtlgFileVers = 0x10008000;        // the newest that is known
constexpr uint32_t kLastOldDatalogVersion = 0x0800607F;  // files up to this one are only read

struct DatalogHeader {
    QuadChar magic;
    uint32_t version;
    uint32_t count;  // of the records
    uint32_t root;   // place of the index; 0: there is none
    // Not in the file. What whoever appends has learnt; 0: not known.
    uint32_t leaf = 0;  // the index's last lowest block
    int64_t end = 0;    // of the file
};
constexpr int64_t kDatalogHeaderSize = 16;

[[nodiscard]] MgErr ReadDatalogHeader(File file, DatalogHeader* header);
[[nodiscard]] MgErr WriteDatalogHeader(File file, const DatalogHeader& header);
// The type, its end and the version of the records.
[[nodiscard]] MgErr ReadDatalogFormat(File file, OrNull<const JQContext*> context, DatalogHeader* header, RecordFormat* records);
// Whether the file is a datalog of records of that type, and the rest of their format. Its position stays.
[[nodiscard]] MgErr CheckDatalogFile(File file, OrNull<const JQContext*> context, RecordFormat* recordsInOut, bool* isOld);
// A new file for records of that type.
[[nodiscard]] MgErr StartDatalog(File file, RecordFormat* recordsInOut);
// The oldest version that can say the type: as many engines as possible are to read the file. For objects the newest.
uint32_t FindDatalogSaveVersion(const TDR& type);

uint32_t FlatRecordSize(const RecordFormat& records);  // of those with a fixed size

// The file is the caller's alone meanwhile, whichever refnums lead to it: records of parallel loops come one after the other.
class DatalogHolder {
public:
    explicit DatalogHolder(const UsedFile& file) : DatalogHolder(file, &LastWrittenOf(file->id)) {}

    // Not from the file if that has only grown by what was appended here.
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

// The record at that distance from the start, the end or the current one becomes the current one. kEndOfFileErr: it would lie
// outside, and the nearest end was taken.
[[nodiscard]] MgErr SeekDatalogRecord(const UsedFile& file, int64_t distance, FileSeekMode mode);

// A power cut can leave the header on the disk without the last records. How many there are, and where they end; for a file that is
// damaged otherwise as many as the header says.
struct WholeRecords {
    uint32_t count;
    int64_t end;
};
[[nodiscard]] MgErr FindWholeRecords(const UsedFile& file, const DatalogHeader& header, WholeRecords* found);
[[nodiscard]] MgErr FindRecordsToKeep(const UsedFile& file, const DatalogHeader& header, WholeRecords* found);  // tells of the others, too
// For who is going to write: the next record would be half an old one, or take the place of one that the header doesn't count yet.
[[nodiscard]] MgErr MendDatalog(const UsedFile& file);

// Data are count flattened records.
[[nodiscard]] MgErr AppendDatalogRecords(File file, const RecordFormat& records, const uint8_t* data, uint32_t size, uint32_t count,
                                         DatalogHeader* headerInOut);
// A new file of the present version takes the old one's place, and its refnum.
[[nodiscard]] MgErr UpgradeDatalogFile(uint32_t refnum, FileDenyMode deny, OrNull<const JQContext*> context);

// For programs. Types are places in the map: the first is that of the refnum.
MgErr FPWriteDatalog(uint32_t refnum, const DSTM* map, int32_t refnumTypeIndex, int32_t dataTypeIndex, const void* data);  // one or an array
MgErr FPReadDatalog(uint32_t refnum, OrNull<int32_t*> countsInOut, void* data, const DSTM* map, int32_t outTypeIndex,
                    int32_t countTypeIndex, int32_t refnumTypeIndex, int32_t unused, OrNull<const DSHeader*> dataSpace);  // countsInOut: null: one record; -1: all
MgErr FPSetNumRecords(uint32_t refnum, const DSTM* map, int32_t refnumTypeIndex, uint32_t keptCount);  // kArgErr: more than there are
