// Functions with which outside code calls units that it has reserved, and runs functions on the
// main thread.
#pragma once
#include "core/Flags.h"
#include "exec/systems/EContext.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathRef.h"
#include "text/strings/LString.h"

class JQContext;

enum JQCallFlags : uint32_t {
    kCallPlain = 0,
    kShowsPanelInCall = 0x01,
    kOpensPanelInCall = 0x02,  // only together with kShowsPanelInCall
    kLogsCall = 0x04,
    kSuspendsCall = 0x08,
    kCallIgnoresPause = 0x10,  // when the caller is single-stepping, the step doesn't pause inside the unit
    kCallRunsCleanups = 0x20,  // the unit closes what it has opened
    kCallIsNested = 0x40,      // set for all calls that the main thread makes
};
FLAGS(JQCallFlags)

struct JQThreadArray {
    int32_t count;
    struct {
        void* handle;
        int32_t extra;
    } threads[];
};

extern "C" {

// Calls a reserved unit. The caller fills the unit's KQParam entries first, and finds the outputs there
// afterwards. It may set the size of each entry that it passes to 0; the others then keep the unit's own
// values. If it changes no size, all entries are passed. Returns kNotReservedErr if the unit isn't
// reserved, and kStoppedErr if the unit was stopped.
MgErr JQCallEx(uint32_t reservedKQRef, JQCallFlags flags, OrNull<EContext*> runner, OrNull<ErrorTextBuffer> errorText);
// Sets the flags that say how the unit treats parameters that aren't passed. For callers that mark
// such parameters.
MgErr SetParamTableFlags(uint32_t reservedKQRef);

using UIThreadFunction = void (*)(void*, void*, void*, void*);
MgErr RunFuncInUIThread(Bool32 waitsForRootLoop, UIThreadFunction function, OrNull<void*> a, OrNull<void*> b, OrNull<void*> c, OrNull<void*> d);

EContext* GetEntryPointECWrapper();
MgErr SpecifyNumOfThreadsForExecSystemWrapper(EContext* runner, int32_t countOrDefault);
MgErr GetAllThreadsForExecSystem(const EContext* runner, JQThreadArray*** threads);  // a new handle

MgErr FileInArchiveWrapper(const PathRef* archive, const char* name, OrNull<QuadChar*> type);
MgErr FileInContainerWrapper(const PathRef* path, OrNull<QuadChar*> type);
MgErr FileInContainer(const PathRef* path, OrNull<QuadChar*> type);  // does what FileInContainerWrapper does
// Looks for a file (1) or folder (2) on the disk or in a container; returns 0 if there is none.
// *kindInOut is the kind of container to look in, or 0 for any. It becomes the kind of the
// container in which the path was found, and doesn't change if that is the disk.
FileExistence FExistsUseContainer(const PathRef* path, OrNull<QuadChar*> kindInOut, OrNull<JQContext*> context);
void GetErrorStringC(MgErr code, ErrorTextBuffer text);  // text: 256 bytes
MgErr OccurrenceSet(const uint32_t* occurrence);

}
