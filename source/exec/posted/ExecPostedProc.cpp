#include "exec/posted/ExecPostedProc.h"
#include "components/IAppServerExec.h"
#include "components/PostWork.h"
#include "context/IKQExecutionState.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/signals/StoppableWait.h"
#include "exec/dataspace/DataSpaceChain.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/interfaces/IJQManager.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecQ.h"
#include <algorithm>
#include <map>
#include <memory>
#include <new>
#include <optional>

namespace {

constexpr int32_t kCachedRecords = 32;

struct EPPCache : PtrCache<ExecPostedProcRec> {
    ~EPPCache() override { DisposeAllElts(); }
    int32_t CacheExhausted() override { return 0; }  // no caller waits: it allocates a record instead
    void DisposeElt(void* record) override { delete static_cast<ExecPostedProcRec*>(record); }
};
std::unique_ptr<EPPCache> gEPPCache;

struct PostedProcs {
    ExecPostedProc proc = nullptr, refuse = nullptr;
};
std::map<int32_t, PostedProcs>& Procs()
{
    static std::map<int32_t, PostedProcs> procs;
    return procs;
}

PostedProcs GetExecPostedProcFromSelector(int32_t selector)
{
    const auto found = Procs().find(selector);
    if (found != Procs().end())
        return found->second;
    DBG_REPORT(kDWarn, "GetExecPostedProcFromSelector : Unabled to map whichProc (" << selector << ") to ExecPostedProc");
    return {};
}

// Returns null if there is no memory.
ExecPostedProcRec* NewRecord(OrNull<DSHeader*> header, ExecPostedProcPB* pb, ExecPostedProc proc)
{
    ExecPostedProcRec* record = gEPPCache ? gEPPCache->GetElt() : nullptr;
    if (!record && !(record = new (std::nothrow) ExecPostedProcRec))
        return nullptr;
    *record = {proc, pb, pb->occurrence, nullptr, nullptr, 0};
    if (!header)
        return record;
    record->dataSpace = header->owner;
    record->runSeq = DSCallCounter(header);
    record->unitWatch = ExecUnits().GetLinkObjWatcherForKQ(header->unit);
    if (record->unitWatch)
        return record;
    ExecPostedProcRec::Dispose(record);
    return nullptr;
}

bool OwnsDataSpace(OrNull<Gexon*> unit, const DataSpace* dataSpace)
{
    const IKQExecutionState* const state = ExecUnits().GetKQExecutionInterface(unit);
    return state && IsInChain(dataSpace, state->DataBlock());
}

void SayNoMemory(const ExecPostedProcRec* record)
{
    DBG_REPORT(kDWarn, "a posted procedure doesn't run: no memory");
    const auto found = std::ranges::find_if(Procs(), [=](const auto& known) { return known.second.proc == record->proc; });
    if (found != Procs().end() && found->second.refuse)
        found->second.refuse(record->pb);
}

// -- On the main thread

// Calls the procedure and always lets the clump go on, even after an exception: otherwise it would wait for ever.
int32_t Call(const ExecPostedProcRec* record)
{
    int32_t result = 0;
    if (CodeOf([&] { result = record->proc(record->pb); }) && ExecPostedProcRec::StillValid(record))
        SayNoMemory(record);
    return result;
}

void Handler(ExecPostedProcRec* record)
{
    if (ExecPostedProcRec::StillValid(record)) {
        if (Call(record))
            return;
        if (record->occurrence && ExecPostedProcRec::StillValid(record))
            ExecPostedProcRec::Signal(record);
    }
    ExecPostedProcRec::Dispose(record);
}

// Returns whether the record asks for a reference to a unit that is still being loaded. Such a request has to wait.
bool HandlerFilter(ExecPostedProcRec* record)
{
    IAppServerExec& server = Component<IAppServerExec>::Get();
    if (!ExecPostedProcRec::StillValid(record) || !server.IsGetKQRefEventProc(reinterpret_cast<void*>(record->proc)))
        return 0;
    const ExecPostedProcPB& pb = *record->pb;
    ConstPath path = nullptr;
    if (pb.targetKind == kTargetPath)
        path = static_cast<ConstPath>(const_cast<void*>(pb.target));
    else if (pb.targetKind == kTargetKQ)
        path = ExecUnits().GetKQPath(static_cast<const Gexon*>(pb.target));
    JQContext* const context = path ? server.GetContextFromAppRef(pb.appRef) : nullptr;
    return context && ExecUnits().IsKQAtPathLoading(path, context);
}

// A unit that gets ready may ask for work of the outermost loop, which waits for that unit. So such work is also done in long waits for units.
bool RootHandlerFilter(ExecPostedProcRec* record) { return Component<IJQManager>::Get().MustWaitForRootLoop() || HandlerFilter(record); }

// -- On the thread of the clump

class ReserveUnless {
public:
    explicit ReserveUnless(OrNull<ExecPostedProc> refuse)
    {
        if (!refuse)
            m_reserve.emplace();
    }

private:
    std::optional<LettingGo> m_reserve;
};

class Posting {
public:
    Posting(ExecPostedProcRec* record, uint32_t loopKind, ExecPostedProc refuse)
        : m_record(record), m_resumption(record->pb->resumption), m_clump(record->pb->clump), m_mark(&StoppedFor(*m_clump).isBeingStopped), m_runner(m_clump->runner),
          m_loopKind(loopKind & ~kPostsAlways), m_postsAlways(loopKind & kPostsAlways), m_refuse(refuse)
    {
    }
    int32_t Do()
    {
        const bool canWake = !CancelOnOccur(m_resumption);  // cancelling fails only if there was no memory when the occurrence was made
        if (!canWake)
            return Refuse();
        return MayRunHere() ? RunHere() : Post();
    }

private:
    static constexpr uint32_t kPostsAlways = 0x80000000;

    bool MayRunHere() const
    {
        if (m_postsAlways || !m_runner || !m_runner->OnUISystem())
            return false;
        IJQMain& main = Component<IJQMain>::Get();
        const bool wantsRoot = m_loopKind == 1 || m_loopKind == 7 || m_loopKind == 8;
        return !main.IgnoreDueToNestingFlags(main.WLoopMask(int32_t(m_loopKind))) && (!wantsRoot || main.WIsAtRootLevel()) &&
               !IsHeldBack();
    }

    // Returns whether the request has to wait. If there is no memory to find that out, it is left to the main loop.
    bool IsHeldBack() const
    {
        bool isHeldBack = true;
        (void)CodeOf([&] { isHeldBack = HandlerFilter(m_record); });
        return isHeldBack;
    }

    int32_t RunHere()
    {
        if (m_runner->running != m_clump)
            DBG_REPORT(kDAbort, "Wrong execution context for queue element!");
        QElement* const outer = std::exchange(m_runner->nested, m_clump);  // the procedure's event loop may run other clumps
        const int32_t result = Call(m_record);
        m_runner->nested = outer;
        if (result) {  // the clump may have ended since, and then its record is deleted
            Wait();
            return result;
        }
        ExecPostedProcRec::Dispose(m_record);
        if (m_runner->running == m_clump)
            return 0;
        TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, m_clump);
        EnqESystemRunQ(m_runner->system, m_clump);
        return 1;
    }

    // Returns whether a reset is stopping the clump. The record's run number isn't enough: it would match while the
    // clump ends and frees its block.
    bool IsClumpStopped() const { return __atomic_load_n(m_mark, __ATOMIC_SEQ_CST); }

    // Suspends the clump. Call this last: another thread may resume the clump at once, and its unit may be deleted
    // before this function returns.
    void Wait()
    {
        TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, m_clump);
        (void)OnOccurrenceOrStop(m_resumption, 0, m_mark);
    }

    // Posts the procedure to the main thread. The clump is suspended only when all else is done: a stop queues
    // waiting clumps, and a clump that still had work to do here would run twice.
    int32_t Post()
    {
        if (IsClumpStopped()) {
            ExecPostedProcRec::Dispose(m_record);
            return 0;
        }
        if (PostRecord())
            return Refuse();
        Wait();
        return 1;
    }

    MgErr PostRecord() const
    {
        const ReserveUnless reserve(m_refuse);
        return m_loopKind == kOutermostLoop ? PostWork<Handler, RootHandlerFilter>({}, m_record)
                                            : PostWork<Handler, HandlerFilter>({.loopKind = int32_t(m_loopKind)}, m_record);
    }

    int32_t Refuse()
    {
        SayNoMemory(m_record);
        ExecPostedProcRec::Dispose(m_record);
        return 0;
    }

    ExecPostedProcRec* const m_record;
    const uint32_t m_resumption;
    QElement* const m_clump;
    const uint8_t* const m_mark;
    EContext* const m_runner;
    const uint32_t m_loopKind;
    const bool m_postsAlways;
    const ExecPostedProc m_refuse;
};

}  // namespace

bool ExecPostedProcRec::StillValid(const ExecPostedProcRec* record)
{
    if (!record->proc)
        return false;
    if (!record->dataSpace)
        return true;
    Gexon* const unit = ExecUnits().WatchedKQ(record->unitWatch);
    return unit && OwnsDataSpace(unit, record->dataSpace) && DSCallCounter(record->dataSpace->Header()) == record->runSeq;
}

void ExecPostedProcRec::Signal(const ExecPostedProcRec* record)
{
    if (!record->occurrence)
        DBG_REPORT(kDWarn, "no occurrence");
    else if (const MgErr err = Occur(record->occurrence))
        DBG_REPORT(kDWarn, "PostedProc's Occur failed. Error: " << err);
}

void ExecPostedProcRec::Dispose(ExecPostedProcRec* record)
{
    ExecUnits().DeleteLinkObjWatcher(std::exchange(record->unitWatch, nullptr));
    if (!gEPPCache || !gEPPCache->ReleaseElt(record))
        delete record;
}

MgErr RegisterExecPostedProc(int32_t selector, ExecPostedProc proc, OrNull<ExecPostedProc> refuse)
{
    if (!proc) {
        DBG_REPORT(kDWarnInternal, "RegisterExecPostedProc : fnPtr should not be NULL");
        return kArgErr;
    }
    Procs()[selector] = {proc, refuse};
    return kNoErr;
}

void InitEPPCache()
{
    auto cache = std::make_unique<EPPCache>();
    for (int32_t i = 0; i < kCachedRecords; i++) {
        auto record = std::make_unique<ExecPostedProcRec>();
        if (!cache->AddElt(record.get()))
            throw std::bad_alloc();
        (void)record.release();
    }
    gEPPCache = std::move(cache);
}

void UninitEPPCache() { gEPPCache.reset(); }

int32_t ExecPostedProcRecPost(OrNull<DSHeader*> header, ExecPostedProcPB* pb, int32_t selector, uint32_t loopKind)
{
    const auto [proc, refuse] = GetExecPostedProcFromSelector(selector);
    if (header && header->isSubroutine)
        header = StoppedFor(*pb->clump).dataSpace;  // a stop changes the number of the clump's run
    {
        const ReserveUnless reserve(refuse);
        pb->record = proc ? NewRecord(header, pb, proc) : nullptr;
    }
    if (pb->record)
        return Posting(pb->record, loopKind, refuse).Do();
    return refuse ? refuse(pb) : 0;
}
