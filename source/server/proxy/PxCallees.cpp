/*
 * Runs a call to a unit of another machine in two passes through PxCalleeRunProc. The first pass
 * sends the call through IRemoteKQCalls and gives up the thread. PxCalleeReplied then stores the
 * result in the caller's record and queues the unit's own element, whose second pass leaves the
 * unit and goes on with the caller. The stage of that element tells the passes apart, so it must
 * be set before the call is sent and put back when the call ends. The second half finds or creates
 * such units and gives them data spaces, which are all set up by Prepare.
 */
#include "server/proxy/PxCallees.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Surely.h"
#include "exec/ClumpCode.h"
#include "exec/calls/ResetList.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/outside/PxCaller.h"
#include "exec/running/KQNormalCRoutine.h"
#include "exec/systems/ExecQ.h"
#include "remotecall/ServerLog.h"
#include "server/refs/KQRef.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/KQDataSpace.h"
#include "units/KQDisposal.h"
#include "units/NewUnits.h"
#include <algorithm>
#include <array>

// kHasReply is set before sending, so it means that the next run of the element will find the
// reply, not that the reply has come already.
enum PxCalleeStage : uint32_t { kStartsCall = 0, kHasReply = 4 };  // stages of the unit's own queue element

// -- A call

KQParamTable* PxCalleeParams(DSHeader* callee)
{
    // The table belongs to the caller's queue element, so it can be reached only while a caller is
    // recorded in the entry. Whatever needs it must come before KQExit.
    const QElement* const caller = callee->entry.caller;
    return caller ? static_cast<KQParamTable*>(caller->paramTable) : nullptr;
}

void LogPxCall(const char* stage, uint32_t kqRef, DSHeader* header)
{
    if (!TSShouldLog(kLogClient))
        return;
    const auto number = [](const void* pointer) { return static_cast<unsigned long>(reinterpret_cast<uintptr_t>(pointer)); };
    // A header with parameters of its own is logged with those; a callee's header falls back on
    // the table of its caller.
    const KQParamTable* const params = header->paramTable ? header->paramTable : PxCalleeParams(header);
    Surely([&] {
        TSrvrLog(kLogClient, "KQ call", "%s call: ref=0x%lx; (\"%s\"; 0x%lx; 0x%lx)", stage, static_cast<unsigned long>(kqRef),
                 header->unit->m_identity.GetDelimitedName().c_str(), number(params), number(header->owner));
    });
}

// Returns the result record of a call through a reference, or null: for other calls the field holds a truth value.
static PxCallResult* ResultOf(DSHeader* callee)
{
    const KQParamTable* const call = PxCalleeParams(callee);
    // The values 0 and 1 are plain truth values and give null. Anything larger is taken as the
    // address of a PxCallResult.
    return call && call->keepsHeldUnits > 1 ? reinterpret_cast<PxCallResult*>(call->keepsHeldUnits) : nullptr;
}

static void SetResult(DSHeader* callee, MgErr err, const std::string& errorText)
{
    // Without a record nobody reads the outcome, so it is dropped.
    PxCallResult* const result = ResultOf(callee);
    if (!result)
        return;
    result->err = err;
    StdStringToPStr(errorText, result->errorText);
}

void PxCalleeReplied(DSHeader* callee, MgErr err, const std::string& errorTextOrNone)
{
    // The result must be written before the element is queued. As soon as it is queued, another
    // thread can run EndCall and let the caller read the record.
    SetResult(callee, err, errorTextOrNone);
    EnQRunQ(&callee->entry.callee);
}

// Sends the call. Returns false if no answer will come. After true, another thread may already have the answer.
static bool StartCall(DSHeader* header)
{
    QElement& own = header->entry.callee;
    const PxCallResult* const result = ResultOf(header);
    // A stopped call isn't sent. The false return makes PxCalleeRunProc end the call at once, and
    // the caller finds kStoppedErr.
    if (own.isBeingStopped) {
        SetResult(header, kStoppedErr, "");
        return false;
    }
    // The element must be complete before the call is sent, because the reply may queue it before
    // StartRemoteKQCall returns. If the stage were still kStartsCall then, that run would send the
    // call a second time.
    own.stage = kHasReply;
    own.state = kQEBusy;
    own.resumePoint = reinterpret_cast<void*>(Skidoodle);
    // This is logged before sending, because the record may not be read any more once the call is
    // on its way.
    if (result)
        LogPxCall("starting", result->kqRef, header);
    // The reference number is in the result record, so a call without a record can't be sent and
    // fails with kBadKQRefErr.
    const MgErr err = result ? Component<IRemoteKQCalls>::Get().StartRemoteKQCall(result->kqRef, header) : kBadKQRefErr;
    // After an error no reply comes, so this thread may still write the result. After success
    // neither the header nor the record may be touched here; the return value uses just the local
    // err.
    if (err)
        SetResult(header, err, "The call could not be sent to the other machine.");
    return !err;
}

static void* EndCall(DSHeader* header)
{
    // The next call must find kStartsCall, or it would end without being sent. This also undoes
    // the stage that StartCall set before a failed send.
    header->entry.callee.stage = kStartsCall;
    // ResultOf goes through the recorded caller, so this must happen before KQExit.
    if (const PxCallResult* const result = ResultOf(header))
        LogPxCall("finishing", result->kqRef, header);
    QElement* const caller = KQExit(&header->entry);
    // KQExit can return 0 or 1 instead of an element. Then there is nothing to go on with here,
    // and null is returned; a real element gives its resumePoint.
    const bool goesOnHere = reinterpret_cast<uintptr_t>(caller) > 1;
    return goesOnHere ? caller->resumePoint : nullptr;
}

// Compiled code enters the unit before it calls this with the unit's own element. Other callers pass their own element, and the unit is
// entered here.
static void* PxCalleeRunProc(DSHeader* header, QElement* clump)
{
    QElement* const own = &header->entry.callee;
    if (clump == &header->goElement) {  // the unit was started without a caller, so there is nothing to run
        // If the end of the run can't be posted, the element is queued again, so that a later run
        // repeats the attempt.
        if (!PostKQDoneRunning(header->owner))
            EnQRunQ(clump);
        return nullptr;
    }
    // If the entry isn't granted, this thread has nothing more to do. The second pass comes with
    // the unit's own element, so it doesn't enter again.
    if (clump != own && !KQEntrance(clump, &header->entry))
        return nullptr;
    // In the first pass the stage is 0: StartCall sends, and true means leave without touching the
    // header. In the second pass the stage is 4, so StartCall is skipped and the call ends. If
    // StartCall returns false, the call ends in the first pass.
    if (own->stage != kHasReply && StartCall(header))
        return nullptr;
    return EndCall(header);
}

static DSHeader* PxCalleeResetProc(DSHeader* header, QElement* clump)
{
    // Null means that there is nothing to reset for this element.
    DSHeader* const reset = RemQEKQEntry(clump, &header->entry);
    if (!reset)
        return nullptr;
    if (reset != header)
        DBG_REPORT(kDWarn, "Why would we reset " << reset->unit << " instead of " << header->unit);
    DBG_REPORT(kDPrintf, "PxCalleeResetProc: resetting " << header->unit);
    // Only a call that was sent has another side to tell. The stage stays kHasReply, because the
    // answer still arrives and its run must end the call.
    if (header->entry.callee.stage == kHasReply)
        Component<IRemoteKQCalls>::Get().SendResetDown(header);
    return reset;
}

static MgErr PxCalleeInitProc(DSHeader* header)
{
    // Repeated initialization must not put back the stage of a call that is waiting for its
    // answer.
    if (header->initialized)
        return kNoErr;
    header->initialized = 1;
    const struct { QElement* clump; uint32_t index; } elements[] = {
        {&header->entry.callee, kQECallee}, {&header->goElement, kQEGo}, {&header->invariantElement, kQEInvariant}};
    for (const auto& [element, index] : elements) {
        element->dataSpace = header;
        element->index = index;
        element->stage = kStartsCall;
        element->resumePoint = reinterpret_cast<void*>(Skidoodle);
    }
    header->entryAddress = reinterpret_cast<void*>(Skidoodle);
    // The unit has no code, so it has no clumps; the elements set up above are enough to run it.
    header->clumpCount = 0;
    header->clumps = nullptr;
    header->fpElementCount = header->fpElementTable = 0;
    return kNoErr;
}

// Uses the procedures of a proxy caller, except for those that the call itself needs.
void PxCalleeInitCodePtrsProc(DSHeader* header)
{
    // The table is built once, at the first use, and shared by the headers set up here. It is
    // static because they keep a pointer into it.
    static std::array<CodeProc, kCodeProcs> gKQProxyCalleeCodePtrs = [] {
        std::array<CodeProc, kCodeProcs> procs;
        std::copy_n(gKQProxyCallerCodePtrs, procs.size(), procs.begin());
        procs[kProcRun] = AsCodeProc(PxCalleeRunProc);
        procs[kProcReset] = AsCodeProc(PxCalleeResetProc);
        procs[kProcInit] = AsCodeProc(PxCalleeInitProc);
        procs[kProcErrorStop] = AsCodeProc(NormalKQErrorStopProc);
        // With the caller's version of this entry, setting the procedures again through the table
        // would replace these by those of a proxy caller.
        procs[kProcInitCodePtrs] = AsCodeProc(PxCalleeInitCodePtrsProc);
        return procs;
    }();
    header->procs = gKQProxyCalleeCodePtrs.data();
}

// -- Units and data spaces

static MgErr Prepare(DataSpace* dataSpace)
{
    InitDataSpace(dataSpace, kInitNewDataSpace);
    CodeInitCodePtrsMsg(dataSpace);
    return CodeSetExecSystemMsg(dataSpace);
}

MgErr PxCalleeCompile(Gexon* unit)
{
    // There is no code to generate: compiling amounts to making a minimal data space and preparing
    // it.
    const MgErr err = InitMinimalDataSpace(unit);
    return err ? err : Prepare(unit->m_execution.dataBlock);
}

// Compares the connector panes as compiled callers see them: names and typedefs don't matter.
static bool HasPane(Gexon* unit, const TDR& pane)
{
    constexpr int32_t kAsCallersSeeIt = int32_t(0xA1000028);
    // CmpTD returns zero for types that match under these flags, hence the negation.
    return !unit->GetCPTM().CmpTD(pane, kAsCallersSeeIt);
}

static MgErr Adopt(Gexon* unit, const TDR& pane)
{
    if (!pane || HasPane(unit, pane))
        return kNoErr;
    // A unit that is reserved to run keeps its pane, because its callers were prepared for the
    // present one.
    if (KQHasRefsInXReservation(unit, kKQRefReserved))
        return kWrongPaneErr;
    unit->SetCPTM(pane);
    return kNoErr;
}

MgErr PxCalleeFindOrCreate(const LinkIdentity& identity, const TDR& paneOrNone, Gexon** unit)
{
    *unit = nullptr;
    if (paneOrNone && !TDRFunction(paneOrNone))
        return kArgErr;
    Gexon* const known = FindKQByIdentity(identity);
    Gexon* const found = known ? known : NewKQCore(kPxCalleeKQ, identity);
    // The name may already belong to a unit of another kind, which is left alone.
    if (!found || found->Kind() != kPxCalleeKQ)
        return kArgErr;
    // If the pane is refused, a unit created here is deleted again, while one that was known
    // before stays as it was. *unit remains null in both cases.
    const MgErr err = CodeOf([&] { return Adopt(found, paneOrNone); });
    if (!err)
        *unit = found;
    else if (!known)
        DisposeInstrument(found, true);
    return err;
}

MgErr PxCalleeCreateDS(Gexon* reentrantCallee, DataSpace** dataSpace)
{
    constexpr int32_t kAlignment = 64;
    *dataSpace = nullptr;
    if (!reentrantCallee->IsReentrant())
        return kArgErr;
    MgErr err = kNoErr;
    DataSpace* const made = DataSpaceCreate(&err, reentrantCallee, kAlignment);
    if (!made)
        return err;
    // A data space that can't be prepared is deleted here, so the caller gets either a usable one
    // or null with an error.
    err = Prepare(made);
    if (err)
        DisposeDataSpace(made);
    else
        *dataSpace = made;
    return err;
}

void DisposePxCalleeDS(Gexon* reentrantCallee, DataSpace* dataSpace)
{
    if (!reentrantCallee->IsReentrant())
        DBG_REPORT(kDWarn, "DisposePxCalleeDS: not reentrant!");
    // The target is looked up in the unit's chain and merely compared, so an address that isn't in
    // the chain is never followed.
    DataSpace* each = reentrantCallee->m_execution.dataBlock;
    // The first data space belongs to the unit itself, not to a reference, so it isn't deleted
    // here.
    if (each == dataSpace) {
        DBG_REPORT(kDWarn, "DisposePxCalleeDS: disposing top level ds");
        return;
    }
    while (each && each != dataSpace)
        each = each->Header()->nextClone;
    if (each)
        DisposeDataSpace(each);
    else
        DBG_REPORT(kDWarn, "DisposePxCalleeDS:Could not find dsTarget in KQ data spaces");
}
