/*
 * Holds the table of functions through which FIFOs reach nbfifo.dll, and fills it from that
 * library. Until this succeeds, the table consists of stubs: creating gives null, reads and writes
 * give kNoFifoLibraryErr and the others do nothing. LoadFifoLibrary collects the addresses first
 * and replaces the table in one copy, so a failed load leaves the stubs in place.
 */
#include "services/fifos/FifoLibrary.h"
#include "core/DebugStream.h"
#include "external/ModuleEntries.h"
#include <cstring>
#include <iterator>

constinit FifoLibrary gFifoLibrary = {
    .create = [](uint32_t, uint32_t, uint32_t, uint32_t) { return FifoLibrary::Fifo(); },
    .createInstance = [](FifoLibrary::Fifo) { return FifoLibrary::Instance(); },
    .destroyInstance = [](FifoLibrary::Instance) {},
    .destroyHintInstance = [](FifoLibrary::Instance) {},
    .destroy = [](FifoLibrary::Fifo) {},
    .resetCallback = [](void*) {},
    .unreserveCallback = [](void*) {},
    .readWithTimestamp = [](FifoLibrary::Instance, void*, int32_t*, int32_t, int32_t*, uint32_t*, void*, ATime128*) { return kNoFifoLibraryErr; },
    .writeWithTimestamp = [](FifoLibrary::Instance, const void*, int32_t, int32_t, int32_t*, uint32_t*, void*, ATime128*) { return kNoFifoLibraryErr; },
    .read = [](FifoLibrary::Instance, void*, int32_t*, int32_t, int32_t*, uint32_t*, void*) { return kNoFifoLibraryErr; },
    .createWithName = nullptr,
};
// Changes together with the table: a null FIFO means a missing library while the stubs are in use,
// and a lack of memory afterwards.
MgErr gDefaultCreateFailErr = kNoFifoLibraryErr;

// In the order of FifoLibrary's members. The library must have all but the last.
static constexpr const char* kNames[] = {
    "CreateCNBFIFO", "CreateCNBFIFOInstance", "DestroyCNBFIFOInstance", "DestroyHintCNBFIFOInstance", "DestroyCNBFIFO", "ResetCallbackCNBFIFO",
    "UnreserveCallbackCNBFIFO", "ReadCNBFIFOWithTimestamp", "WriteCNBFIFOWithTimestamp", "ReadCNBFIFO", "CreateCNBFIFOWithName"};
static_assert(sizeof(FifoLibrary) == std::size(kNames) * sizeof(void*));

MgErr LoadFifoLibrary()
{
    // Not synchronised here; RTFIFOSysInit calls under gCreateDestroyLock. Set last, so that a
    // call after an error tries again.
    static ExtLib_t* gDllInst = nullptr;
    if (gDllInst)
        return kNoErr;
    ExtLib_t* library = nullptr;
    if (const MgErr err = OpenModuleAnywhere("nbfifo.dll", &library))
        return err;
    void* found[std::size(kNames)];
    for (size_t i = 0; i < std::size(kNames); i++) {
        found[i] = FindExternalFunc(kNames[i], library);
        // The last name, i = 10, may be missing; its null entry makes NewFifo use create instead.
        if (!found[i] && i + 1 < std::size(kNames)) {
            DBG_REPORT(kDPrintf, "Couldn't load the required RT FIFO library functions");
            UnloadExternalLib(library);
            return kResourceNotFoundErr;
        }
    }
    std::memcpy(&gFifoLibrary, found, sizeof gFifoLibrary);
    gDllInst = library;
    gDefaultCreateFailErr = kMemErr;
    return kNoErr;
}
