#include "server/cinterface/RemoteUnits.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "remotecall/client/CallUnit.h"
#include "server/calls/PassedValues.h"
#include "server/cinterface/MainCall.h"
#include "server/cinterface/Members.h"
#include "server/cinterface/OpenRefs.h"
#include "server/cinterface/TypeForms.h"
#include "server/proxy/PxCallees.h"
#include "server/refs/KQRef.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/CallTypeMap.h"
#include "types/core/variants/JqVariant.h"
#include "types/flat/FlatReader.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/Gexon.h"
#include <memory>
#include <optional>
#include <vector>

constexpr uint32_t kAppVersion = 55, kReservation = 504, kFlatPane = 569, kTypeOfPane = 637;

// -- What the other engine reports about the unit's connector pane

static MgErr ReadPane(uint32_t kqRef, TDR* pane, OrNull<char*> errorText)
{
    JqVariant* value = nullptr;
    const MgErr err = JQGetKQProperty(kqRef, kTypeOfPane, &value, errorText);
    if (!err && value)
        *pane = value->GetType();
    (void)GetJqVariantTD().DeflateDatum(&value, 1);
    return err;
}

// Reads the connector pane from an older engine, which only sends a flat type in the form of its own version.
static MgErr ReadFlatPane(uint32_t kqRef, TDR* pane, OrNull<char*> errorText)
{
    uint32_t version = 0, appRef = 0;
    (void)AskMain([&](PStr) {
        const KQRef* const ref = ResolveKQRef(kqRef);
        appRef = ref ? ref->appRef : 0;
        return ref ? kNoErr : kBadKQRefErr;
    });
    UHandle words = nullptr;
    MgErr err = JQGetAppProperty(appRef, kAppVersion, &version, errorText);
    err = err ? err : JQGetKQProperty(kqRef, kFlatPane, &words, errorText);
    if (!err && words) {
        const FlatTD type(*words + sizeof(int32_t), uint32_t(DSGetHandleSize(words)) - sizeof(int32_t));
        *pane = TDIterReadWrite::UnflattenTD(type, GetMyComputerJQContext(), version);
    }
    DSDisposeHandle(words);
    return err;
}

// -- Records

struct RemoteRecord {
    RemoteRecord(OrNull<Gexon*> unit, const TDRFunction& itsPane) : pane(itsPane), map(CreateCallDSTM(itsPane))
    {
        constexpr int32_t kCacheLine = 64;
        MgErr err = map ? kNoErr : kMemErr;
        OrThrow(err);
        dataSpace.reset(DataSpaceCreate(&err, unit, kCacheLine, 0, map.get()));
        OrThrow(err);
    }

    struct Disposes {
        void operator()(OrNull<DataSpace*> old) const { DataSpaceDispose(old); }
    };
    const TDR pane;
    const std::unique_ptr<DSTM> map;
    std::unique_ptr<DataSpace, Disposes> dataSpace;
    std::vector<KQParam> given;  // the parameters as the caller gets them
    bool isCalled = false;
};

static void FillRecord(RemoteRecord& record, const TDRFunction& pane)
{
    constexpr uint32_t kNotMarked = ~0u;
    DSHeader* const header = record.dataSpace->Header();
    KQParamTable* const table = header->paramTable = DSDatum<KQParamTable>(header, header->typeMap->GetDSOffset(kCallTableEntry));
    const TDRCluster values(header->typeMap->GetTME(kCallParametersEntry).GetTD());
    table->tag = kKQParamTableTag;
    table->unit = header->unit;
    table->count = int32_t(pane.NumTerminals());
    for (uint32_t i = 0; i < pane.NumTerminals(); i++) {
        const uint32_t owner = pane.IsInplaceOutput(i) ? pane.GetInplaceTerminal(i) : i;  // the terminal that owns the value
        table->Params()[i] = {DSData(header, header->typeMap->GetDSOffset(kCallParametersEntry) + values.GetEltOffset(owner)), kNotMarked};
    }
    record.given.assign(table->Params(), table->Params() + table->count);
}

// Call on the main thread, or with gKQRefMutex locked.
static RemoteRecord* FindRecord(uint32_t kqRef)
{
    const KQRef* const ref = ResolveKQRef(kqRef);
    return ref ? ref->remoteRecord.get() : nullptr;
}
std::span<KQParam> GivenParamsOfRemoteKQ(uint32_t kqRef)
{
    const ThMutexHolder holder(gKQRefMutex);
    RemoteRecord* const record = FindRecord(kqRef);
    return record ? std::span(record->given) : std::span<KQParam>();
}
static KQParamTable* TableOf(OrNull<const RemoteRecord*> record) { return record ? record->dataSpace->Header()->paramTable : nullptr; }

// Makes the call record of a remote unit. A record that fits the connector pane is kept: the caller may still have its address.
static MgErr KQCreateParamTableForRemoteKQ(KQRef* ref)
{
    return CodeOf([&] {
        const TDRFunction pane(ref->targetKQ->GetCPTM());
        if (ref->remoteRecord && ref->remoteRecord->pane == pane)
            return;
        ForgetFlatPane(ref->selfRef);
        auto record = std::make_shared<RemoteRecord>(ref->targetKQ, pane);
        FillRecord(*record, pane);
        const ThMutexHolder holder(gKQRefMutex);
        ref->proxyCaller = record->dataSpace.get();
        ref->remoteRecord.swap(record);
    });
}

// -- Reserving

// Gives the remote unit's proxy this connector pane, and marks the reference as reserved. Returns kWrongPaneErr if other references have
// reserved the proxy with another pane, since their callers rely on that.
static MgErr Adopt(uint32_t kqRef, const TDR& pane)
{
    KQRef* const ref = ResolveKQRef(kqRef);
    if (!ref || !ref->targetKQ) {
        DBG_REPORT(kDWarn, "KQCreateParamTableForRemoteKQ: invalid target.kq");
        return kFailureErr;
    }
    Gexon* unit = nullptr;
    MgErr err = pane ? PxCalleeFindOrCreate(ref->targetKQ->m_identity, pane, &unit) : kArgErr;
    err = err ? err : KQCreateParamTableForRemoteKQ(ref);
    if (err)
        return err;
    const ThMutexHolder holder(gKQRefMutex);
    ref->refFlags &= ~kKQRefClonesHere;
    ref->reservation = kKQRefReserved;
    return kNoErr;
}

MgErr ReserveRemoteKQ(uint32_t kqRef, OrNull<ErrorTextBuffer> errorText)
{
    constexpr KQRefReservation kReserved = kKQRefReserved;
    if (const MgErr err = AskMain([=](PStr) { return MayRunKQ(kqRef); }, errorText))
        return err;
    if (const MgErr err = JQSetKQProperty(kqRef, kReservation, &kReserved, errorText))
        return err;
    TDR pane;
    if (ReadPane(kqRef, &pane, nullptr))
        if (const MgErr err = ReadFlatPane(kqRef, &pane, errorText))
            return err;
    return AskMain([&](PStr) { return Adopt(kqRef, pane); }, errorText);
}

MgErr UnreserveRemoteKQ(uint32_t kqRef, OrNull<ErrorTextBuffer> errorText)
{
    constexpr KQRefReservation kFree = kKQRefFree;
    if (const MgErr err = JQSetKQProperty(kqRef, kReservation, &kFree, errorText))
        return err;
    return AskMain([=](PStr) {
        const ThMutexHolder holder(gKQRefMutex);
        if (KQRef* const ref = ResolveKQRef(kqRef))
            ref->reservation = kKQRefFree;
        return kNoErr;
    });
}

// -- Calling

namespace {

class ProxyCIntCalleeAsyncRef final : public ProxyCalleeAsyncRef {
public:
    using ProxyCalleeAsyncRef::ProxyCalleeAsyncRef;
    const char* GetClassString() const override { return "ProxyCIntCalleeAsyncRef"; }
    KQParamTable* GetKQParamTablePtr() const override { return TableOf(FindRecord(vRef)); }
};

class RemoteCall final : public MainCall {
public:
    explicit RemoteCall(uint32_t kqRef) : m_kqRef(kqRef) {}
    MgErr Do() override
    {
        const KQRef* const ref = ResolveKQRef(m_kqRef);
        const std::shared_ptr<RemoteRecord> record = ref ? ref->remoteRecord : nullptr;
        if (!record) {
            DBG_REPORT(kDWarn, "JQRemoteCallEx: param table not set up");
            return kFailureErr;
        }
        if (std::exchange(record->isCalled, true))
            return kWrongStateErr;  // the record holds the values of another call
        m_record = record;
        m_passed.emplace(TableOf(record.get()), record->given);
        LogPxCall("starting", m_kqRef, record->dataSpace->Header());
        const MgErr err = Send(*ref, *record);
        if (err != kInProgressErr)
            End();
        return err;
    }

private:
    void End()
    {
        if (const KQRef* const ref = ResolveKQRef(m_kqRef); ref && ref->targetKQ)  // otherwise the unit may be closed; the log names it
            LogPxCall("finishing", m_kqRef, m_record->dataSpace->Header());
        m_passed.reset();
        m_record->isCalled = false;
        m_record.reset();
    }
    MgErr Send(const KQRef& ref, const RemoteRecord& record)
    {
        auto request = std::make_unique<ProxyCIntCalleeAsyncRef>(ref.app, m_kqRef);
        Expect<ProxyCalleeAsyncRef>(request.get(), [](MainCall& call, const ProxyCalleeAsyncRef& answer) {
            static_cast<RemoteCall&>(call).End();
            return answer.err;
        });
        if (const MgErr err = TSMarshallPxCallBase(m_kqRef, TableOf(&record), request.get())) {
            ExpectNothing();
            return err;
        }
        (void)request.release();
        return kInProgressErr;
    }

    const uint32_t m_kqRef;
    std::shared_ptr<RemoteRecord> m_record;  // shared, because the reference may be closed during the call
    std::optional<PassedValues> m_passed;
};

}  // namespace

MgErr CallRemoteKQ(uint32_t reservedKQRef, OrNull<ErrorTextBuffer> errorText)
{
    const CountedPtr<RemoteCall> call(new RemoteCall(reservedKQRef));  // JQCallEx catches what this throws
    return Explain(call->Ask(), errorText, call->ErrorText());
}
