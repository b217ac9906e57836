/*
 * Runs the path code as a service. Init installs the procedures that flatten, unflatten and print
 * paths before it starts PathRef, whose error code becomes the result of the service.
 */
#include "core/memory/AllocTracker.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "text/streams/BinDataPaths.h"
#include "text/strings/PString.h"
#include "text/strings/StringFmtPrint.h"
#include <algorithm>

int32_t gPathsAreMultibyte = 0;

static uint32_t FlattenForStream(OrNull<PathRef*> path, OrNull<OutputBuf*> output, const Endianizer* endianizer)
{
    return FlattenPathToOutputBuf(path, output, endianizer);
}

static int32_t TextForPrinting(OrNull<const PathRef*> path, char* to, int32_t size)
{
    DebugStream text(__FILE__, __LINE__, "", kDPrintf);  // used only to compose text on the stack; it is never sent
    DebugStreamPutPath(text, path);
    // Text that doesn't fit is cut, and no terminator is copied: 12 characters with a size of 8
    // give 8, so the caller must use the returned length.
    const int32_t length = std::min(StrLen(text.Text()), size);
    MoveBlock(text.Text(), to, uint32_t(length));
    return length;
}

PathManager_Service::PathManager_Service()
    : BasicService("PathManager", {TrackedMallocFreeService(), MemoryManagerService()})
{
}

PathManager_Service* PathManager_Service::Instance()
{
    // Created at the first call, so other services may ask for it during their own static
    // initialization.
    static PathManager_Service service;
    return &service;
}

MgErr PathManager_Service::Init()
{
    gPathsAreMultibyte = 0;
    SetBinDataPathProcs({FlattenForStream, UnflattenPathFromInputBuf});
    SetPathTextProc(TextForPrinting);
    return PathRef::Init();
}

MgErr PathManager_Service::Uninit() { return PathRef::Uninit(); }
