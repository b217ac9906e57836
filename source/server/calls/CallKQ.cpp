#include "server/calls/CallKQ.h"
#include "context/ContextApi.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"
#include "exec/calls/KQEntryPoint.h"
#include "exec/calls/NestedCall.h"
#include "exec/dataspace/DataSpace.h"
#include "headless/interfaces/IJQMain.h"
#include "server/calls/CallRecord.h"
#include "server/KQRef.h"
#include "server/opening/TemporaryRef.h"
#include "units/Gexon.h"
#include <atomic>
#include <memory>

namespace {
// Whoever releases the reference meanwhile, it stays until the call is over, and the call's record with it. Nobody else gets the
// record before.
class RefInUse {
public:
    explicit RefInUse(uint32_t ref) : m_ref(ref)
    {
        DataSpace* dataSpace = nullptr;
        m_error = KQRefPrepNativeCall(ref, &dataSpace);
        if (m_error)
            return;
        m_call = static_cast<ProxyCallerAsyncRef*>(dataSpace->Header()->proxyCallerRef);
        if (!m_call || m_call->BeginCall())
            return;
        (void)KQRefFinishNativeCall(ref);
        m_error = kKQWrongStateErr;
    }
    ~RefInUse()
    {
        if (m_error)
            return;
        if (m_call)
            m_call->EndCall();
        (void)KQRefFinishNativeCall(m_ref);
    }
    RefInUse(const RefInUse&) = delete;
    RefInUse& operator=(const RefInUse&) = delete;
    MgErr Error() const { return m_error; }

private:
    const uint32_t m_ref;
    MgErr m_error;
    ProxyCallerAsyncRef* m_call = nullptr;
};
}  // namespace

static MgErr RunProxyCaller(DSHeader* header, CallOptions options)
{
    const auto* const async = static_cast<const ProxyCallerAsyncRef*>(header->proxyCallerRef);
    const NestedCall scope(options.nested);
    if (const MgErr err = CallKQEntryOnECTX(header, nullptr, options.messages))
        return err;
    const auto stage = async->Stage();
    return stage == ProxyCallerAsyncRef::kKQRefDoneErrorStop || stage == ProxyCallerAsyncRef::kKQRefDoneReset ? kCallStoppedErr : kNoErr;
}

MgErr CallReservedKQRefv(uint32_t ref, const KQCallParams& params, CallOptions options)
{
    Gexon* const unit = TargetKQ(ref);
    if (!unit)
        return kBadKQRefErr;
    if (KQRefGetRefReservation(ref) != kKQRefReserved)
        return kArgErr;
    const RefInUse used(ref);
    if (used.Error())
        return used.Error();
    return CodeOf([&]() -> MgErr {
        DSHeader* header = nullptr;
        if (const MgErr err = KQRefGetKQParamTable(ref, nullptr, &header, false))
            return err;
        CallRecord record(header, unit->GetCPTM());
        if (const MgErr err = record.Fill(params))
            return err;
        const MgErr err = RunProxyCaller(header, options);
        return err ? err : record.TakeOutputs(params);
    });
}

MgErr CallKQRef(uint32_t ref, const KQCallParams& params, CallOptions options)
{
    const ReservedForCall reserved(ref);
    return reserved.Error() ? reserved.Error() : CallReservedKQRefv(ref, params, options);
}

// -- By path. Units are loaded on the main thread only; they run where they are called.

static MgErr OpenReserved(uint32_t appRef, ConstPath path, uint32_t* ref)
{
    TemporaryRef opened(appRef, path);
    MgErr err = opened.Error();
    if (!err)
        err = KQRefSetRefReservation(opened.Ref(), kKQRefReserved);
    *ref = err ? 0 : opened.Take();
    return err;
}

namespace {
// For a caller on another thread, who gives up when the engine ends. Whoever leaves second cleans up.
struct PostedOpening {
    uint32_t appRef;
    PathRef path;
    uint32_t ref = 0;
    MgErr err = kNoErr;
    std::atomic<bool> hasOneLeft = false;

    static void Open(void* argument, void*, void*, void*)
    {
        auto* const self = static_cast<PostedOpening*>(argument);
        self->err = CodeOf([=] { return OpenReserved(self->appRef, &self->path, &self->ref); });
        if (!self->hasOneLeft.exchange(true))
            return;
        (void)KQRefPtrRelease(&self->ref);
        delete self;
    }
};
}  // namespace

static MgErr OpenFromAnyThread(uint32_t appRef, ConstPath path, uint32_t* ref)
{
    if (ThIsStartUpThread() || !path)
        return OpenReserved(appRef, path, ref);
    auto* const opening = new PostedOpening{appRef, *path};
    if (const MgErr err = Component<IJQMain>::Get().WPostUserProc({.proc = PostedOpening::Open, .args = {opening}, .loopKind = 0, .level = PostLevel::kAny})) {
        delete opening;
        return err;
    }
    while (!opening->hasOneLeft && gEditorJQContext)
        ThSleep(1);
    if (!opening->hasOneLeft.exchange(true))
        return kCallStoppedErr;
    const std::unique_ptr<PostedOpening> done(opening);
    *ref = done->ref;
    return done->err;
}

MgErr CallInstrumentInApp(uint32_t appRef, ConstPath path, const KQCallParams& params, CallOptions options)
{
    uint32_t ref = 0;
    if (const MgErr err = CodeOf([&] { return OpenFromAnyThread(appRef, path, &ref); }))
        return err;
    const MgErr err = CallReservedKQRefv(ref, params, options);
    (void)KQRefRelease(ref);  // it ends in any case
    return err;
}
