// Refnums of open files, which are byte streams or datalogs. Any thread may call. If a file is closed while another thread
// reads it, the refnum becomes invalid at once, but the file stays open until the read has finished.
#pragma once
#include "files/manager/FileManager.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"
#include <atomic>
#include <utility>

// The format of a datalog's records.
struct RecordFormat {
    TDR type;  // null if the file is a byte stream
    uint32_t version = 0;
    uint32_t dataStart = 0;  // position after the header and the type
    uint32_t newVersion = 0;  // the version of new records; can be newer than `version`, as variants store their own
};

struct FileRefNumInfo {
    PathRef path;  // the first member: the record serves as the file's Path
    File file = nullptr;
    FileOpenMode access = kFMReadWrite;  // includes kFMUnbuffered
    RecordFormat records;
    uint32_t currentRecord = 0;
    FileId id;  // only set for a datalog

private:
    friend class FileRecords;
    std::atomic<int32_t> m_users = 0;    // the table, and each call that uses the file; 0 means that the record is free
    std::atomic<uint32_t> m_refnum = 0;  // 0 once the refnum is closed
    FileRefNumInfo* m_nextFree = nullptr;
};

// Keeps an open file from being closed while it is used.
class UsedFile {
public:
    explicit UsedFile(uint32_t refnum);
    ~UsedFile();
    UsedFile(const UsedFile&) = delete;
    UsedFile& operator=(const UsedFile&) = delete;

    MgErr Error() const { return m_info ? kNoErr : kArgErr; }  // kArgErr if the refnum isn't that of an open file
    explicit operator bool() const { return m_info; }
    FileRefNumInfo* operator->() const { return m_info; }

private:
    FileRefNumInfo* m_info = nullptr;
};

extern "C" {  // External code calls these by name.

// Makes a refnum for an open stream. If it returns kMemErr, *refnum is 0 and the caller still owns the stream.
OUTSIDE_API [[nodiscard]] MgErr FNewRefNum(OrNull<ConstPath> path, File fileGivenAway, uint32_t* refnum);
OUTSIDE_API MgErr FDisposeRefNum(uint32_t refnum);                              // leaves the stream open; the caller owns it again
[[nodiscard]] MgErr FRefNumToPath(uint32_t refnum, Path path);  // after an error, the path is invalid
OUTSIDE_API [[nodiscard]] MgErr FRefNumToFD(uint32_t refnum, File* file);  // null after an error
int32_t FIsARefNum(uint32_t refnum);

}

[[nodiscard]] MgErr NewFileRefNum(OrNull<ConstPath> path, File fileGivenAway, uint32_t* refnum, FileOpenMode access, const RecordFormat& records);
// Closes the refnum and its file. Returns kArgErr if the refnum doesn't exist, and kIOErr if some data could not be written.
MgErr CloseFileRefNum(uint32_t refnum);
// Replaces the stream behind a refnum, and closes the old one. After an error nothing has changed.
[[nodiscard]] MgErr ExchangeFile(uint32_t refnum, File fileGivenAway, const RecordFormat& records, uint32_t currentRecord);

[[nodiscard]] MgErr InitFileRefnums();
void UninitFileRefnums();  // leaves open files open until the process ends

// A buffer in which data are flattened before they are written. One block is shared while files are open; if it is in use,
// the object allocates its own.
class FlattenBuffer {
public:
    FlattenBuffer();
    ~FlattenBuffer();
    FlattenBuffer(const FlattenBuffer&) = delete;
    FlattenBuffer& operator=(const FlattenBuffer&) = delete;

    UHandle* Slot() { return &m_handle; }

private:
    bool m_isShared;
    UHandle m_handle;
};
