// Refnums of open files, which stand for a byte stream or for a datalog. Any thread may call. A file that is closed while
// another thread still reads it stays open until that one is done; its refnum is gone at once.
#pragma once
#include "files/manager/FileManager.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"
#include <atomic>
#include <utility>

// What a datalog's records are.
struct RecordFormat {
    TDR type;  // null: the file is a byte stream
    uint32_t version = 0;
    uint32_t dataStart = 0;  // where the header and the type end
    uint32_t newVersion = 0;  // in which new ones are written: variants say it themselves
};

struct FileRefNumInfo {
    PathRef path;  // the first member: the record serves as the file's Path
    File file = nullptr;
    FileOpenMode access = kFMReadWrite;  // 0 to 7: a FileOpenMode, and 4 for a file without a buffer
    RecordFormat records;
    uint32_t currentRecord = 0;
    FileId id;  // of a datalog

private:
    friend class FileRecords;
    std::atomic<int32_t> m_users = 0;    // the table, and who works with the file now. 0: the record is free
    std::atomic<uint32_t> m_refnum = 0;  // 0 once that doesn't stand for the file any more
    FileRefNumInfo* m_nextFree = nullptr;
};

// An open file while somebody works with it.
class UsedFile {
public:
    explicit UsedFile(uint32_t refnum);
    ~UsedFile();
    UsedFile(const UsedFile&) = delete;
    UsedFile& operator=(const UsedFile&) = delete;

    MgErr Error() const { return m_info ? kNoErr : kArgErr; }  // kArgErr: no refnum of an open file
    explicit operator bool() const { return m_info; }
    FileRefNumInfo* operator->() const { return m_info; }

private:
    FileRefNumInfo* m_info = nullptr;
};

extern "C" {  // external code calls these by name

// Of a stream that is open already. After an error, kMemErr, *refnum is 0 and the stream the caller's.
OUTSIDE_API [[nodiscard]] MgErr FNewRefNum(OrNull<ConstPath> path, File fileGivenAway, uint32_t* refnum);
OUTSIDE_API MgErr FDisposeRefNum(uint32_t refnum);                              // the stream stays open, and is the caller's
[[nodiscard]] MgErr FRefNumToPath(uint32_t refnum, Path path);  // not a path after an error
OUTSIDE_API [[nodiscard]] MgErr FRefNumToFD(uint32_t refnum, File* file);  // null after an error
int32_t FIsARefNum(uint32_t refnum);

}

[[nodiscard]] MgErr NewFileRefNum(OrNull<ConstPath> path, File fileGivenAway, uint32_t* refnum, FileOpenMode access, const RecordFormat& records);
// Ends the refnum and closes its file. kArgErr: no such refnum; kIOErr: not all could be written.
MgErr CloseFileRefNum(uint32_t refnum);
// The refnum stands for another stream from now on, and the old one is closed. After an error nothing has changed.
[[nodiscard]] MgErr ExchangeFile(uint32_t refnum, File fileGivenAway, const RecordFormat& records, uint32_t currentRecord);

[[nodiscard]] MgErr InitFileRefnums();
void UninitFileRefnums();  // files that are still open stay so until the process ends

// One block for all who flatten data before they write them, as long as files are open. Who comes second has to take one of
// his own.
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
