// Outside code calls units that it has reserved, and has the main thread call functions.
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
    kOpensPanelInCall = 0x02,  // only with the first
    kLogsCall = 0x04,
    kSuspendsCall = 0x08,
    kCallIgnoresPause = 0x10,  // a single step of the caller goes on behind the unit
    kCallRunsCleanups = 0x20,  // the unit gives back what it has opened
    kCallIsNested = 0x40,      // as all are that the main thread makes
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

// The caller has filled the unit's parameters, and finds the outputs there. He passes all, or only those behind which he has put a 0. The
// runner may be null. kNotReservedErr; kStoppedErr: it was stopped.
MgErr JQCallEx(uint32_t reservedKQRef, JQCallFlags flags, OrNull<EContext*> runner, OrNull<ErrorTextBuffer> errorText);
// For whoever has marked parameters that he doesn't pass: tells how the unit treats them.
MgErr SetParamTableFlags(uint32_t reservedKQRef);

using UIThreadFunction = void (*)(void*, void*, void*, void*);
MgErr RunFuncInUIThread(Bool32 waitsForRootLoop, UIThreadFunction function, OrNull<void*> a, OrNull<void*> b, OrNull<void*> c, OrNull<void*> d);

EContext* GetEntryPointECWrapper();
MgErr SpecifyNumOfThreadsForExecSystemWrapper(EContext* runner, int32_t countOrDefault);
MgErr GetAllThreadsForExecSystem(const EContext* runner, JQThreadArray*** threads);  // a new handle

MgErr FileInArchiveWrapper(const PathRef* archive, const char* name, OrNull<QuadChar*> type);
MgErr FileInContainerWrapper(const PathRef* path, OrNull<QuadChar*> type);
MgErr FileInContainer(const PathRef* path, OrNull<QuadChar*> type);  // the same
// 0 none, 1 file, 2 folder, on the disk or in a container. The kind, which may be null, says in which kind to look, 0 in any, and
// becomes that where it was found; for the disk it stays.
FileExistence FExistsUseContainer(const PathRef* path, OrNull<QuadChar*> kindInOut, OrNull<JQContext*> context);
void GetErrorStringC(MgErr code, ErrorTextBuffer text);  // 256 bytes
MgErr OccurrenceSet(const uint32_t* occurrence);

}
