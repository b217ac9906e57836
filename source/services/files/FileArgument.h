// The files that programs name in a call, and exclusive access to them during the call.
#pragma once
#include "files/manager/FileStream.h"
#include "services/files/FileOpening.h"
#include <optional>

// Tries to serve a small read or write from the buffer of the refnum's stream alone, which is the usual case. Returns false
// if that isn't enough; the caller then needs a FileArgument. useFile(FileStream&) returns whether the buffer was enough.
template <class Use> bool UseBuffer(uint32_t refnum, Use useFile)
{
    const UsedFile file(refnum);
    if (!file)
        return false;
    const FileHolder turn(file->file->Lock());
    return useFile(*file->file);
}

// A file given by path or refnum. Locks the refnum's stream for the whole call, so that parallel loops can share a file and
// each line stays whole.
class FileArgument {
public:
    // `file` is a ConstPath if isPath is set, else a refnum. If it is a path, opens it. The destructor closes it again
    // unless refnumOut receives its refnum.
    FileArgument(uintptr_t file, bool isPath, FileOperation operation, FileOpenMode access, OrNull<uint32_t*> refnumOut);
    ~FileArgument() { (void)Close(kNoErr); }
    FileArgument(const FileArgument&) = delete;
    FileArgument& operator=(const FileArgument&) = delete;

    MgErr Error() const { return m_err; }
    const UsedFile& Used() const { return *m_used; }
    uint32_t Refnum() const { return m_refnum; }
    File Stream() const { return (*m_used)->file; }
    MgErr Write(const void* data, int32_t size);
    MgErr Close(MgErr err)  // returns `err`, or else the error of closing: the last data are written only then
    {
        m_turn.reset();
        m_used.reset();
        return m_isOwn && m_refnum ? CloseOwn(err) : err;
    }

private:
    MgErr CloseOwn(MgErr err);

    MgErr m_err = kNoErr;
    uint32_t m_refnum = 0;
    bool m_isOwn;
    std::optional<UsedFile> m_used;
    std::optional<FileHolder> m_turn;
};
