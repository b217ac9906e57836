/*
 * Keeps together the refnums that belong to one unit, and closes them in the right order. Open
 * opens the file and passes it to Attach, which takes it over and then tries OpenConglomerate. If
 * that succeeds in chaining the two, GetRF gives the chain, or else the file alone. Archives get
 * no conglomerate, and m_isArchive makes Close hand them to the archive cache.
 */
#include "loading/KQRF.h"
#include "components/IJQArchive.h"
#include "core/memory/MemoryManager.h"
#include "loading/containers/Containers.h"
#include "text/streams/ZUncompress.h"
#include "types/core/variants/DataVersion.h"
#include <utility>

constexpr uint32_t kFirstVersionWithConglomerate = 0x08604002;

KQRF& KQRF::operator=(KQRF&& other) noexcept
{
    // Without this test, Close would close the very files that are to be moved.
    if (this == &other)
        return *this;
    Close();
    m_chain = other.m_chain;
    m_conglomerate = other.m_conglomerate;
    m_file = other.m_file;
    m_allowConglomerate = other.m_allowConglomerate;
    m_isArchive = other.m_isArchive;
    // Otherwise the destructor of other would close the files that now belong here.
    other.Clear();
    return *this;
}

void KQRF::Clear()
{
    m_chain = m_conglomerate = m_file = 0;
    m_allowConglomerate = true;
    m_isArchive = false;
}

static bool HasArchiveMarker(int32_t refnum, bool directoryOnly = false)
{
    int32_t exists = 0;
    RExists(refnum, MakeQuadChar("ADir"), 0, &exists);
    if (!exists && !directoryOnly)
        RExists(refnum, MakeQuadChar("JQzp"), 0, &exists);
    return exists;
}

MgErr KQRF::Attach(int32_t* refnumInOut, uint32_t versionOrOwn, OrNull<uint32_t*> versionOut)
{
    if (IsValid()) {
        DBG_REPORT(kDWarnInternal, "Unexpected");
        return kNoErr;
    }
    const bool isArchive = HasArchiveMarker(*refnumInOut);
    if (!isArchive) {
        if (versionOrOwn == 0)
            if (const MgErr err = Component<IJQArchive>::Get().GetKQVersion(*refnumInOut, &versionOrOwn))
                return err;
        if (versionOut)
            *versionOut = versionOrOwn;
    }
    // Set only after the last step that can return an error, so a failed Attach leaves the object
    // empty and the file with the caller.
    m_isArchive = isArchive;
    m_file = *refnumInOut;
    // If the conglomerate can't be opened, the unit is still in the file itself.
    if (!isArchive && !VersionShouldMutate(versionOrOwn, kFirstVersionWithConglomerate))
        (void)OpenConglomerate();
    *refnumInOut = GetRF();
    return kNoErr;
}

MgErr KQRF::OpenConglomerate()
{
    if (m_conglomerate || !m_allowConglomerate)
        return kNoErr;
    UHandle packed = nullptr;
    if (const MgErr err = RGet(m_file, MakeQuadChar("CGRS"), 0, &packed))
        return err == kResourceNotFoundErr ? kNoErr : err;
    UHandle image = nullptr;
    MgErr err = ZUncompressDataChecked(packed, &image);
    RRelease(packed);
    if (!err)
        err = ROpenMemFile(image, kFMReadOnly, &m_conglomerate, nullptr, nullptr);
    if (err) {
        DSDisposeHandle(image);
        m_conglomerate = 0;
        return err;
    }
    const int32_t members[] = {m_conglomerate, m_file};
    err = RChain(members, 2, &m_chain);
    // The conglomerate stays open without a chain; GetRF then falls back to the file, and
    // CloseConglomerate still closes it.
    if (err)
        m_chain = 0;
    return err;
}

MgErr KQRF::Open(const FilePlace& place)
{
    if (IsValid()) {
        DBG_REPORT(kDWarnInternal, "Unexpected");
        return kArgErr;
    }
    int32_t refnum = 0;
    MgErr err = place.Open(&refnum);
    if (err && place.exists == kFileThere && !place.container)
        return kWrongFileKindErr;
    // Only the ADir marker rules a file out here. One with just JQzp goes on to Attach, which
    // treats it as an archive.
    if (!err && HasArchiveMarker(refnum, true))
        err = kResourceNotFoundErr;  // the file holds units but isn't one itself
    if (!err)
        err = Attach(&refnum, 0, nullptr);
    if (err && refnum)
        RCloseFile(refnum);
    return err;
}

MgErr KQRF::CloseConglomerate()
{
    // The chain refers to the other two files, so it goes first.
    if (const int32_t chain = std::exchange(m_chain, 0))
        RDisposeFile(chain);
    if (const int32_t conglomerate = std::exchange(m_conglomerate, 0))
        RCloseFileRetry(conglomerate);
    return kNoErr;
}

MgErr KQRF::Close()
{
    CloseConglomerate();
    const int32_t file = std::exchange(m_file, 0);
    if (!file)
        return kNoErr;
    return m_isArchive ? Component<IArcCaching>::Get().CloseArchive(file) : RCloseFileRetry(file);
}
