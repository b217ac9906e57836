/*
 * Moves flattened types in and out of resource files. The two writers flatten into a new handle
 * and pass it, with the flattening error, to AddToResourceFile, which adds it or disposes of it;
 * the reader gets the handle and unflattens it.
 */
#include "core/MemoryManager.h"
#include "files/ResourceManager.h"
#include "types/core/TDFlatten.h"

static MgErr AddToResourceFile(MgErr err, UHandle handle, int32_t resID, int32_t resFile, QuadChar resType)
{
    if (!err)
        err = RAdd(handle, resFile, resType, resID, nullptr);
    // Covers a failed flattening as well as a failed RAdd. After a success the handle is left
    // alive.
    if (err)
        DSDisposeHandle(handle);
    return err;
}

MgErr FlattenTypeListToResource(JQDataOptions* options, int32_t resID, int32_t resFile, QuadChar resType,
                                const TMTypeList* list, const int32_t* extras, bool single)
{
    UHandle handle = nullptr;
    const MgErr err = FlattenListOfTypes(options, list, extras, &handle, single, nullptr);
    return AddToResourceFile(err, handle, resID, resFile, resType);
}

MgErr FlattenSingleTDToResource(JQDataOptions* options, int32_t resID, int32_t resFile, QuadChar resType, const TDR& td)
{
    UHandle handle = nullptr;
    const MgErr err = FlattenSingleTD(options, td, &handle, nullptr);
    return AddToResourceFile(err, handle, resID, resFile, resType);
}

MgErr UnFlattenOneTypeFromResource(const JQDataOptions& options, int32_t resID, int32_t resFile, QuadChar resType, TDR* td)
{
    UHandle handle = nullptr;
    const MgErr err = RGet(resFile, resType, resID, &handle);
    // If RGet fails, its error is returned and *td keeps its old value.
    return err ? err : UnFlattenOneType(options, handle, td, nullptr);
}
