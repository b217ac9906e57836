#include "server/cinterface/Calls.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThMutex.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/outside/KQEntryPoint.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ESystemTable.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/containers/Containers.h"
#include "server/calls/CallKQ.h"
#include "server/calls/PassedValues.h"
#include "server/cinterface/MainCall.h"
#include "server/cinterface/OpenRefs.h"
#include "server/cinterface/RemoteUnits.h"
#include "server/proxy/ProxyCallerAsyncRef.h"
#include "server/refs/KQRef.h"
#include "units/Gexon.h"

// -- Calls of units

static uint32_t RecordFlagsFor(JQCallFlags flags)
{
    uint32_t word = kCallCopiesOutputs;
    if (flags & kShowsPanelInCall)
        word |= flags & kOpensPanelInCall ? kCallShowsPanel | kCallOpensPanel : kCallShowsPanel;
    if (flags & kLogsCall)
        word |= kCallLogs;
    if (flags & kSuspendsCall)
        word |= kCallSuspends | kCallShowsPanel;
    return word;
}

static MgErr CallLocalKQ(uint32_t kqRef, JQCallFlags flags, OrNull<EContext*> runner)
{
    const MgErr err = CallFilledKQRef(kqRef, RecordFlagsFor(flags), runner, {.messages = !(flags & kCallIgnoresPause)});
    DataSpace* const called = flags & kCallRunsCleanups ? TargetDS(kqRef) : nullptr;
    if (called)
        CallCleanupProcs(called);
    return err;
}

static MgErr Call(uint32_t kqRef, JQCallFlags flags, OrNull<EContext*> runner, OrNull<char*> errorText)
{
    if (!IsCInterfaceReady())
        return kFailureErr;
    if (!KQRefIsARefNum(kqRef))
        return kBadKQRefErr;
    if (KQRefGetRefReservation(kqRef) != kKQRefReserved)
        return kNotReservedErr;
    if (!PxCallerDS(kqRef))
        return kArgErr;
    const CallInProgress call(kqRef);
    if (call.Error())
        return call.Error();
    return IsLocalKQRef(kqRef) ? CallLocalKQ(kqRef, flags, runner) : CallRemoteKQ(kqRef, errorText);
}

MgErr JQCallEx(uint32_t reservedKQRef, JQCallFlags flags, OrNull<EContext*> runner, OrNull<ErrorTextBuffer> errorText)
{
    if (errorText)
        errorText[0] = 0;
    const MgErr err = CodeOf([&] { return Call(reservedKQRef, flags, runner, errorText); });
    return err > 0 && errorText && !errorText[0] ? Explain(err, errorText) : err;
}

// Sets the flags of the record's parameters. If the caller had marked no parameter before, it counts as having marked none afterwards.
MgErr SetParamTableFlags(uint32_t reservedKQRef)
{
    constexpr bool kAsItStands = true;
    const bool isRemote = KQRefIsARefNum(reservedKQRef) && !IsLocalKQRef(reservedKQRef);
    KQParamTable* table = nullptr;
    DSHeader* header = nullptr;
    if (const MgErr err = KQRefGetKQParamTable(reservedKQRef, &table, &header, kAsItStands, isRemote))
        return err;
    Gexon* const unit = TargetKQ(reservedKQRef);
    if (!unit)
        return kBadKQRefErr;
    const std::span<KQParam> given = isRemote ? GivenParamsOfRemoteKQ(reservedKQRef) : static_cast<ProxyCallerAsyncRef*>(header->proxyCallerRef)->GivenParams();
    const std::span<const KQParam> params(table->Params(), given.size());
    const bool marksNone = MarksNone(params, given);
    const MgErr err = InitParamTableFlags(table->Params(), unit->GetCPTM());
    for (size_t i = 0; marksNone && i < given.size(); i++)
        given[i].size = params[i].size;
    return err;
}

// -- Functions on the main thread

MgErr RunFuncInUIThread(Bool32 waitsForRootLoop, UIThreadFunction function, OrNull<void*> a, OrNull<void*> b, OrNull<void*> c, OrNull<void*> d)
{
    if (!function)
        return kArgErr;
    return AskMain([=](PStr) { return function(a, b, c, d), kNoErr; }, nullptr,
                   waitsForRootLoop ? MainThreadWork::kAtRootLevel : MainThreadWork::kInAnyLoop);
}

MgErr FileInArchiveWrapper(const PathRef* archive, const char* name, OrNull<QuadChar*> type)
{
    if (!archive || !name)
        return kArgErr;
    return AskMain([=](PStr) {
        uint8_t text[256];
        CToPStr(name, text);
        return FileInArchive(*archive, text, type);
    });
}

MgErr FileInContainerWrapper(const PathRef* path, OrNull<QuadChar*> type)
{
    return path ? AskMain([=](PStr) { return FileInContainer(*path, type); }) : kArgErr;
}
MgErr FileInContainer(const PathRef* path, OrNull<QuadChar*> type) { return FileInContainerWrapper(path, type); }

FileExistence FExistsUseContainer(const PathRef* path, OrNull<QuadChar*> kindInOut, OrNull<JQContext*> context)
{
    FileExistence found = kNothingThere;
    const MgErr err = !path ? kArgErr : AskMain([&](PStr) {
        const FilePlace place = FindPlace(*path, context);
        const QuadChar wanted = kindInOut ? *kindInOut : 0, holds = place.container ? place.container->kind : 0;
        if (holds && wanted && holds != wanted)
            return kNoErr;
        if (holds && kindInOut)
            *kindInOut = holds;
        found = FileExistence(place.exists);
        return kNoErr;
    });
    return err ? kNothingThere : found;
}

// -- Execution systems

EContext* GetEntryPointECWrapper() { return GetEntryPointEC(); }

MgErr SpecifyNumOfThreadsForExecSystemWrapper(EContext* runner, int32_t countOrDefault)
{
    return SpecifyNumOfThreadsForExecSystem(runner, countOrDefault);
}

MgErr GetAllThreadsForExecSystem(const EContext* runner, JQThreadArray*** threads)
{
    if (!runner || !threads || !IsESystem(runner->index))
        return kArgErr;
    const ThMutexHolder holder(gExtraESystemRights);
    const std::span<EContext* const> contexts = GetESystem(runner->index)->Contexts();
    auto** const list = reinterpret_cast<JQThreadArray**>(DSNewHClr(uint32_t(sizeof(JQThreadArray) + contexts.size() * sizeof(JQThreadArray::threads[0]))));
    if (!list)
        return kMemErr;
    (*list)->count = int32_t(contexts.size());
    for (size_t i = 0; i < contexts.size(); i++)
        if (const ThThread thread = contexts[i]->thread)
            ThThreadGetSysHandle(thread, &(*list)->threads[i].handle, &(*list)->threads[i].extra);
    *threads = list;
    return kNoErr;
}

// -- Other calls

void GetErrorStringC(MgErr code, ErrorTextBuffer text)
{
    uint8_t found[256];
    GetErrorString(code, found);
    PToCStr(found, text);
}

MgErr OccurrenceSet(const uint32_t* occurrence) { return occurrence ? Occur(*occurrence), kNoErr : kArgErr; }
