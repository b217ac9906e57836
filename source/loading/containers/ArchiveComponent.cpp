/*
 * Publishes the archive functions through two component interfaces, and reads whole files into
 * handles. Both interface objects are stateless and pass each call to the free function of the
 * same name. StartArchives makes them available; StopArchives takes them back and then closes the
 * archive files.
 */
#include "loading/containers/ArchiveComponent.h"
#include "core/memory/AutoDeletor.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/containers/PackedLibraryAccess.h"

namespace {

struct : IJQArchive {
    // The leading :: is needed in these methods: without it the name would mean the method itself,
    // which would call itself without end.
    MgErr ArchiveExtractResource(int32_t archiveResFile, int32_t id, OrNull<ConstPath> destination, OrNull<int32_t*> out) override
    {
        return ::ArchiveExtractResource(archiveResFile, id, destination, out);
    }
    const ADEntry* GetADEntryForName(int32_t archiveResFile, ConstPStr name) override { return ::GetADEntryForName(archiveResFile, name); }
    std::shared_ptr<const RenamedLibrary> FindRenamedLibraryAround(const LinkIdentity& member) override { return ::FindRenamedLibraryAround(member); }
} gArchives;

struct : IArcCaching {
    bool IsArcCaching() override { return ::IsArcCaching(); }
    void StartArcCaching() override { ::StartArcCaching(); }
    void StopArcCaching() override { ::StopArcCaching(); }
    MgErr CloseArchive(int32_t resFile) override { return ::CloseArchive(resFile); }
} gArcCaching;

}  // namespace

MgErr StartArchives()
{
    Component<IJQArchive>::Provide(&gArchives);
    Component<IArcCaching>::Provide(&gArcCaching);
    return kNoErr;
}

void StopArchives()
{
    // The interfaces are withdrawn before the files are closed, so that nobody is handed one while
    // the archives shut down.
    Component<IArcCaching>::Provide(nullptr);
    Component<IJQArchive>::Provide(nullptr);
    CloseArchiveFiles();
}

MgErr ReadFileIntoHandle(const PathRef& path, UHandle* newContents, bool asCountedString)
{
    *newContents = nullptr;
    File file = nullptr;
    const MgErr err = FMOpen(&file, &path, kFMReadOnly, kFMDenyNone);
    return err ? err : ReadFileIntoHandle(file, newContents, asCountedString);
}

MgErr ReadFileIntoHandle(File fileToClose, UHandle* newContents, bool asCountedString)
{
    *newContents = nullptr;
    int32_t size = 0;
    const uint32_t header = asCountedString ? kLStrHeader : 0;
    MgErr err = FGetEOF(fileToClose, &size);
    // After a failed FGetEOF no handle is made, and the check below keeps that error instead of
    // kMemErr.
    AutoDSHandle<UHandle> data(err ? nullptr : DSNewHandle(header + uint32_t(size)));
    if (!err && !data)
        err = kMemErr;
    if (!err) {
        // The count leaves out the header: for a file of 10 bytes cnt is 10, and the handle is
        // kLStrHeader bytes longer.
        if (asCountedString)
            reinterpret_cast<LStr*>(*data.Get())->cnt = size;
        err = FMRead(fileToClose, size, nullptr, *data.Get() + header);
    }
    // Reached on every path, since the caller has given the file away.
    FMClose(fileToClose);
    if (!err)
        *newContents = data.Detach();
    return err;
}
