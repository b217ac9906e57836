/*
 * Opens a contained file by reading its whole contents and opening them in memory.
 */
#include "loading/containers/Container.h"
#include "loading/containers/ArchiveData.h"

MgErr Container::Open(const PathRef& inside, int32_t* refnum)
{
    AutoDSHandle<UHandle> contents;
    const MgErr err = Read(inside, contents.Slot());
    return err ? err : OpenInMemory(&contents, refnum);
}
