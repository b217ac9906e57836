#include "server/calls/CallKQ.h"
#include "core/JQExcept.h"
#include "exec/calls/KQEntryPoint.h"
#include "exec/calls/NestedCall.h"
#include "exec/dataspace/DataSpace.h"
#include "server/calls/CallRecord.h"
#include "server/KQRef.h"
#include "server/opening/TemporaryRef.h"
#include "units/Gexon.h"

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

MgErr CallInstrumentInApp(uint32_t appRef, ConstPath path, const KQCallParams& params, CallOptions options)
{
    const TemporaryRef ref(appRef, path);
    return ref.Error() ? ref.Error() : CallKQRef(ref.Ref(), params, options);
}
