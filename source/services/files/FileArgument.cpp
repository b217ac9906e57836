#include "services/files/FileArgument.h"

FileArgument::FileArgument(uintptr_t file, bool isPath, FileOperation operation, FileOpenMode access, OrNull<uint32_t*> refnumOut)
    : m_refnum(isPath ? 0 : uint32_t(file)), m_isOwn(isPath && !refnumOut)
{
    if (isPath)
        m_err = FPOpenFilePrim(reinterpret_cast<ConstPath>(file), operation, access, &m_refnum, false);
    if (refnumOut)
        *refnumOut = m_refnum;
    if (m_err)
        return;
    m_used.emplace(m_refnum);
    m_err = m_used->Error();
    if (!m_err)
        m_turn.emplace(Stream()->Lock());
}

// A full disk has an error code of its own, since the program or its user can do something about it.
MgErr FileArgument::Write(const void* data, int32_t size)
{
    uint32_t written;
    const MgErr err = size > 0 ? Stream()->Write(data, uint32_t(size), &written) : kNoErr;
    return err && err != kDiskFullErr ? kIOErr : err;
}

MgErr FileArgument::CloseOwn(MgErr err)
{
    const MgErr closeErr = RTFPClose(std::exchange(m_refnum, 0));
    return err ? err : closeErr;
}
