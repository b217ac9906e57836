// The files that programs name, and those who use them for one call.
#pragma once
#include "files/manager/FileStream.h"
#include "services/files/FileOpening.h"
#include <optional>

// Most programs read and write little at a time. What a refnum's stream has in its buffer, or has room for there, takes no more than
// this. False: then the whole way is needed.
template <class Use> bool UseBuffer(uint32_t refnum, Use useFile)  // useFile(FileStream&): whether that was enough
{
    const UsedFile file(refnum);
    if (!file)
        return false;
    const FileHolder turn(file->file->Lock());
    return useFile(*file->file);
}

// A path, or a refnum. Until the call is over nobody else uses the refnum's stream: so parallel loops can share a file, and each line
// stays whole.
class FileArgument {
public:
    // A path is opened; without a place for its refnum it is closed at the end.
    FileArgument(PathOrRefnum file, bool isPath, FileOperation operation, FileOpenMode access, OrNull<uint32_t*> refnumOut);
    ~FileArgument() { (void)Close(kNoErr); }
    FileArgument(const FileArgument&) = delete;
    FileArgument& operator=(const FileArgument&) = delete;

    MgErr Error() const { return m_err; }
    const UsedFile& Used() const { return *m_used; }
    uint32_t Refnum() const { return m_refnum; }
    File Stream() const { return (*m_used)->file; }
    MgErr Write(const void* data, int32_t size);
    MgErr Close(MgErr err)  // the call's error, or what closing gives: the last data are written only then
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
