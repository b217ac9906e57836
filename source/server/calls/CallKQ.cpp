#include "server/calls/CallKQ.h"
#include "context/ContextApi.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/outside/KQEntryPoint.h"
#include "server/calls/CallRecord.h"
#include "server/calls/PassedValues.h"
#include "server/refs/KQRef.h"
#include "server/refs/OnMainThread.h"
#include "server/refs/TemporaryRef.h"
#include "units/Gexon.h"

namespace {
// Keeps a reference and its call record until the call is over, even if another thread releases the reference. No other call can use the
// record meanwhile.
class RefInUse {
public:
    explicit RefInUse(uint32_t ref) : m_ref(ref)
    {
        DataSpace* dataSpace = nullptr;
        m_error = KQRefPrepNativeCall(ref, &dataSpace);
        if (m_error)
            return;
        const DataSpace* const proxy = PxCallerDS(ref);
        m_call = proxy ? static_cast<ProxyCallerAsyncRef*>(proxy->Header()->proxyCallerRef) : nullptr;
        if (!m_call || m_call->BeginCall())
            return;
        (void)KQRefFinishNativeCall(ref);
        m_error = kWrongStateErr;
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

static MgErr RunProxyCaller(DSHeader* header, CallOptions options, OrNull<EContext*> runner = nullptr)
{
    const auto* const async = static_cast<const ProxyCallerAsyncRef*>(header->proxyCallerRef);
    if (const MgErr err = CallKQEntryOnECTX(header, runner, options.messages))
        return err;
    const auto stage = async->Stage();
    return stage == ProxyCallerAsyncRef::kKQRefDoneErrorStop || stage == ProxyCallerAsyncRef::kKQRefDoneReset ? kStoppedErr : kNoErr;
}

MgErr CallReservedKQRefv(uint32_t reservedRef, const KQCallParams& params, CallOptions options)
{
    Gexon* const unit = TargetKQ(reservedRef);
    if (!unit)
        return kBadKQRefErr;
    if (KQRefGetRefReservation(reservedRef) != kKQRefReserved)
        return kArgErr;
    const RefInUse used(reservedRef);
    if (used.Error())
        return used.Error();
    return CodeOf([&]() -> MgErr {
        DSHeader* header = nullptr;
        if (const MgErr err = KQRefGetKQParamTable(reservedRef, nullptr, &header, false))
            return err;
        CallRecord record(header, unit->GetCPTM());
        if (const MgErr err = record.Fill(params))
            return err;
        const MgErr err = RunProxyCaller(header, options);
        return err ? err : record.TakeOutputs(params);
    });
}

MgErr CallFilledKQRef(uint32_t reservedRef, KQCallFlags recordFlags, OrNull<EContext*> runner, CallOptions options)
{
    const RefInUse used(reservedRef);
    if (used.Error())
        return used.Error();
    constexpr bool kAsItStands = true;
    DSHeader* header = nullptr;
    if (const MgErr err = KQRefGetKQParamTable(reservedRef, nullptr, &header, kAsItStands))
        return err;
    header->paramTable->flags = recordFlags;
    const PassedValues passed(header->paramTable, static_cast<ProxyCallerAsyncRef*>(header->proxyCallerRef)->GivenParams());
    return RunProxyCaller(header, options, runner);
}

MgErr CallKQRef(uint32_t ref, const KQCallParams& params, CallOptions options)
{
    const ReservedForCall reserved(ref);
    return reserved.Error() ? reserved.Error() : CallReservedKQRefv(ref, params, options);
}

// -- By path. The main thread opens the unit, but the unit runs on the calling thread.

static OpenedRef OpenReserved(uint32_t appRef, const PathRef& path)
{
    TemporaryRef opened(appRef, &path);
    MgErr err = opened.Error();
    if (!err)
        err = KQRefSetRefReservation(opened.Ref(), kKQRefReserved);
    return {err, err ? 0 : opened.Take()};
}

MgErr CallInstrumentInApp(uint32_t appRef, ConstPath path, const KQCallParams& params, CallOptions options)
{
    const OpenedRef opened = OpenOnMainThread([appRef, file = PathRef(path)] { return OpenReserved(appRef, file); });
    if (opened.err)
        return opened.err;
    const MgErr err = CallReservedKQRefv(opened.ref, params, options);
    (void)KQRefRelease(opened.ref);  // released whether or not the call succeeded
    return err;
}
