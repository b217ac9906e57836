#include "server/running/RunKQMethod.h"
#include "components/IJQMain.h"
#include "config/Settings.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/LettingGo.h"
#include "core/Temporarily.h"
#include "exec/cleanup/RefCleanup.h"
#include "exec/dataspace/DataSpace.h"
#include "server/AsyncRef.h"
#include "server/members/ServedKQ.h"
#include "server/refs/Opening.h"
#include "server/running/AutoRelease.h"
#include "units/Gexon.h"
#include "units/KQDisposal.h"
#include "units/KQReservation.h"
#include <memory>

static void ClearStarted(uint32_t ref)
{
    const ThMutexHolder holder(gKQRefMutex);
    KQRef* record = nullptr;
    if (!gKQRefJar.GetCookieInfo(ref, &record))
        record->kqroFlags &= ~kKqroStartedByMethod;
}

// -- The run and its caller

namespace {

class ThisAppKQMethAsyncRef final : public MethAsyncRef {
public:
    ThisAppKQMethAsyncRef(KQRef* ref, Gexon* unit) : MethAsyncRef(ref->app, ref->classId, kRunMethod, 0, nullptr), m_ref(ref->selfRef), m_unit(unit) {}

    void UserCancel() override;
    const char* GetClassString() const override { return "ThisAppKQMethAsyncRef"; }

    void TakeRelease(bool removesOther);
    [[nodiscard]] MgErr WaitForEnd();
    [[nodiscard]] MgErr WaitToRelease();

private:
    // Each clean-up procedure has a reference to this object, and so has the list of requests: a clean-up may run while another thread
    // cancels the wait.
    using Held = AutoRelease<ThisAppKQMethAsyncRef>;
    static void HasEnded(void* self) { Held(static_cast<ThisAppKQMethAsyncRef*>(self))->End(kNoErr); }
    static void WasReset(void* self) { Held(static_cast<ThisAppKQMethAsyncRef*>(self))->End(kStoppedErr); }
    static void ReleaseAtEnd(void* self);
    bool SetCleanup(OrNull<CleanupProc> proc, CleanupMode mode);
    void End(MgErr result);
    void ForgetCleanups();

    const uint32_t m_ref;
    Gexon* const m_unit;  // valid: the unit's clean-ups run before it is deleted
    bool m_disposeKQRef = false;
};

// From now on the reference is released at the end of this run, no longer at the end of the program that opened it.
void ThisAppKQMethAsyncRef::TakeRelease(bool removesOther)
{
    if (m_disposeKQRef)
        return;
    void* const argument = reinterpret_cast<void*>(uintptr_t(m_ref));
    if (removesOther && !RTSetCleanupProc(CleanupOf(kReleaseKQRef), argument, kCleanupRemove))
        DBG_REPORT(kDPrintf, "RemoveMainKQRefReleaseCleanupProc: Could not remove cleanup proc ?? kqRef = " << m_ref);
    m_disposeKQRef = true;
}

bool ThisAppKQMethAsyncRef::SetCleanup(OrNull<CleanupProc> proc, CleanupMode mode)
{
    AddRef();
    const bool isSet = RTSetCleanupProcForKey(m_unit, proc, this, mode);
    if (!isSet)
        Release();
    return isSet;
}

void ThisAppKQMethAsyncRef::ForgetCleanups()
{
    for (const CleanupProc proc : {HasEnded, WasReset})
        if (RTSetCleanupProcForKey(m_unit, proc, this, kCleanupRemove))  // otherwise the procedure is running now
            Release();
}

MgErr ThisAppKQMethAsyncRef::WaitForEnd()
{
    if (!SetCleanup(HasEnded, kCleanupOnIdle) || !SetCleanup(WasReset, kCleanupOnReset)) {
        ForgetCleanups();
        return kMemErr;
    }
    AddAsyncRef(this);
    return kInProgressErr;
}

MgErr ThisAppKQMethAsyncRef::WaitToRelease()
{
    return RTSetCleanupProcForKey(m_unit, ReleaseAtEnd, this, kCleanupOnIdle) ? kNoErr : kMemErr;
}

void ThisAppKQMethAsyncRef::ReleaseAtEnd(void* self)
{
    const std::unique_ptr<ThisAppKQMethAsyncRef> run(static_cast<ThisAppKQMethAsyncRef*>(self));
    if (run->m_disposeKQRef && KQRefIsARefNum(run->m_ref))
        PostAutoRelease(run->m_ref);
}

// Answers the request, unless it was cancelled: then it is no longer in the list.
void ThisAppKQMethAsyncRef::End(MgErr result)
{
    ForgetCleanups();
    ClearStarted(m_ref);
    if (RemoveAsyncRef(apro, this))
        return;
    const Held listed(this);
    Finish(result, result ? GetServerText(kKQWasResetText) : std::string(), nullptr);
    if (m_disposeKQRef && KQRefIsARefNum(m_ref))
        PostAutoRelease(m_ref);
}

void ThisAppKQMethAsyncRef::UserCancel()
{
    cbak = nullptr;
    ForgetCleanups();
    const Held listed(RemoveAsyncRef(apro, this) ? nullptr : this);  // the run may have ended just now
    KQRef* const record = ResolveKQRef(m_ref);
    if (!record)
        return;
    if (!(record->refFlags & kKQRefOwnChoiceOfDS))
        if (DataSpace* const dataSpace = KQOfRef(record)->m_execution.dataBlock)
            ContextResetDataSpace(dataSpace, 0);
    ClearStarted(m_ref);
    if (std::exchange(m_disposeKQRef, false) && KQRefIsARefNum(m_ref))
        (void)KQRefRelease(m_ref);
}

}  // namespace

// -- Starting

static void LogRun(const Gexon* unit)
{
    if (!GetSetting("numStatusItemsToLog"))
        return;
    uint8_t line[256], context[256];
    JQContextGetDbgName(unit->GetContext(), context);
    PPrintf(line, "kKQMRunInstrument -- Running: %s (%p)", unit->m_identity.GetDelimitedName().c_str(), context);
    Component<IJQMain>::Get().RecordStatusPStr(line);
}

static MgErr CheckRun(const KQRef* ref, const Gexon* unit)
{
    if (unit->m_execution.GetKQExecState() == kKQBad)
        return kKQBadErr;
    if (ref->kqroFlags & (kKqroAccessDenied | kKqroNeedsFriends))
        return ref->kqroFlags & kKqroAccessDenied ? kLibraryAccessErr : kNeedsFriendsErr;
    return kNoErr;
}

// Call if the reference was released while the unit prepared its run, perhaps because the client has disconnected.
static MgErr GoOnWithoutRef(Gexon* unit, bool isAwaited)
{
    CloseAtEndOfRun(unit);
    if (isAwaited)
        ContextResetDataSpace(unit->m_execution.dataBlock, 0);
    return kBadKQRefErr;
}

static MgErr Start(uint32_t number, Gexon* unit, const RunKQOptions& options)
{
    const Temporarily isStarting(&gStarter, options.starter);
    const MgErr err = ContextRunKQ(unit, options.retriesSuspended, true, 0);
    const KQRef* const ref = ResolveKQRef(number);
    if (!err)
        return ref ? kNoErr : GoOnWithoutRef(unit, options.waits);
    return err == kWrongStateErr && ref && ref->kqroFlags & kKqroStaysOnRelease ? kStaticCallUsesItErr : err;
}

static MgErr Run(KQRef* ref, Gexon* unit, const RunKQOptions& options, MethAsyncRef** async)
{
    if (const MgErr err = CheckRun(ref, unit))
        return err;
    LogRun(unit);
    MarkKQRefMethodUse(ref);
    auto run = std::make_unique<ThisAppKQMethAsyncRef>(ref, unit);
    const uint32_t number = ref->selfRef;
    const KqroFlags startedBefore = ref->kqroFlags & kKqroStartedByMethod;
    if (options.waits)
        ref->kqroFlags |= kKqroStartedByMethod;  // from now on the run ends with the reference, also while it gets ready
    if (const MgErr err = Start(number, unit, options)) {
        if (!startedBefore)
            ClearStarted(number);
        return err;
    }
    const LettingGo reserve;  // the unit runs: telling the waiting client and releasing the reference must not fail for want of memory
    const bool hasEnded = unit->m_execution.GetKQExecState() == kKQIdle;
    if (hasEnded)
        ClearStarted(number);
    if (hasEnded && options.releases)
        PostAutoRelease(number);
    if (hasEnded || (!options.waits && !options.releases))
        return kNoErr;
    if (options.releases)
        run->TakeRelease(!options.waits);
    const MgErr err = options.waits ? run->WaitForEnd() : run->WaitToRelease();
    if (err == kMemErr) {
        ClearStarted(number);
        return err;
    }
    if (options.waits)
        *async = run.get();
    else
        ref->kqroFlags |= kKqroAutoRelease;
    (void)run.release();  // the clean-up procedures delete it when the unit has ended
    return err;
}

MgErr RunKQ(KQRef* ref, const RunKQOptions& options, OrNull<PStr> errorTextInOut, MethAsyncRef** async)
{
    Gexon* const unit = KQOfRef(ref);
    if (!unit)
        return kBadKQRefErr;
    const MgErr err = CodeOf([&] { return Run(ref, unit, options, async); });
    if ((err == kKQBadErr || err == kWrongStateErr) && errorTextInOut)
        AddRefText(errorTextInOut, kKQNotUsableText, unit->m_identity.GetRawPath());
    return err;
}

void MarkKQRefMethodUse(KQRef* ref)
{
    if (ref->kqroFlags & kKqroMethodUse || !ref->targetKQ)
        return;
    DataSpace* const dataSpace = KQRefEffectiveDS(ref, false);
    ref->kqroFlags |= kKqroMethodUse;
    ref->targetKQ->m_flags3 |= kKQRecordsDSNow;
    if (dataSpace && dataSpace->Header()->unit)
        dataSpace->Header()->unit->m_execution.SetDSFPHeapStatus(dataSpace->Header()->fpHeapStatus, Recording(bool(ref->refFlags & kKQRefOwnChoiceOfDS)));
}
