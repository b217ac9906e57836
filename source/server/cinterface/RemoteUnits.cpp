#include "server/cinterface/RemoteUnits.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "remotecall/client/CallUnit.h"
#include "server/cinterface/MainCall.h"
#include "server/cinterface/Members.h"
#include "server/KQRef.h"
#include "server/opening/Opening.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/CallTypeMap.h"
#include "types/core/variants/JqVariant.h"
#include "types/flat/FlatReader.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/Gexon.h"
#include <map>
#include <memory>

constexpr uint32_t kAppVersion = 55, kReservation = 504, kFlatPane = 569, kTypeOfPane = 637;

// -- What the other engine says of the unit's connector pane

static MgErr ReadPane(uint32_t kqRef, TDR* pane, char* errorText)
{
    JqVariant* value = nullptr;
    const MgErr err = JQGetKQProperty(kqRef, kTypeOfPane, &value, errorText);
    if (!err && value)
        *pane = value->GetType();
    (void)GetJqVariantTD().DeflateDatum(&value, 1);
    return err;
}

// Older engines have only the flat type, in the form of their version.
static MgErr ReadFlatPane(uint32_t kqRef, TDR* pane, char* errorText)
{
    uint32_t version = 0, appRef = 0;
    (void)AskMain([&](PStr) {
        const KQRef* const ref = ResolveKQRef(kqRef);
        appRef = ref ? ref->appRef : 0;
        return ref ? kNoErr : MgErr(kBadKQRefErr);
    });
    UHandle words = nullptr;
    MgErr err = JQGetAppProperty(appRef, kAppVersion, &version, errorText);
    err = err ? err : JQGetKQProperty(kqRef, kFlatPane, &words, errorText);
    if (!err && words)
        *pane = TDIterReadWrite::UnflattenTD(FlatTD(*words + sizeof(int32_t), uint32_t(DSGetHandleSize(words)) - sizeof(int32_t)), nullptr, version);
    DSDisposeHandle(words);
    return err;
}

// -- Records

namespace {

struct RemoteRecord {
    explicit RemoteRecord(Gexon* unit, const TDRFunction& pane) : map(CreateCallDSTM(pane))
    {
        constexpr int32_t kCacheLine = 64;
        MgErr err = map ? kNoErr : kMemErr;
        OrThrow(err);
        dataSpace.reset(DataSpaceCreate(&err, unit, kCacheLine, 0, map.get()));
        OrThrow(err);
    }

    struct Disposes {
        void operator()(DataSpace* old) const { DataSpaceDispose(old); }
    };
    const std::unique_ptr<DSTM> map;
    std::unique_ptr<DataSpace, Disposes> dataSpace;
};

// By reference. Main thread.
std::map<uint32_t, RemoteRecord>& Records()
{
    static std::map<uint32_t, RemoteRecord> records;
    return records;
}

}  // namespace

// Nothing is passed until the caller says so, by a 0 in the place of the mark.
static void FillRecord(DSHeader* header, const TDRFunction& pane)
{
    constexpr uint32_t kNotPassed = ~0u;
    KQParamTable* const table = header->paramTable = DSDatum<KQParamTable>(header, header->typeMap->GetDSOffset(kCallTableEntry));
    const TDRCluster values(header->typeMap->GetTME(kCallParametersEntry).GetTD());
    table->tag = kKQParamTableTag;
    table->unit = header->unit;
    table->count = int32_t(pane.NumTerminals());
    for (uint32_t i = 0; i < pane.NumTerminals(); i++) {
        const uint32_t owner = pane.IsInplaceOutput(i) ? pane.GetInplaceTerminal(i) : i;  // of the value
        table->Params()[i] = {DSData(header, header->typeMap->GetDSOffset(kCallParametersEntry) + values.GetEltOffset(owner)), kNotPassed};
    }
}

static KQParamTable* TableOf(uint32_t kqRef)
{
    const auto found = Records().find(kqRef);
    return found == Records().end() ? nullptr : found->second.dataSpace->Header()->paramTable;
}

static MgErr KQCreateParamTableForRemoteKQ(KQRef* ref)
{
    if (!ref->targetKQ) {
        DBG_REPORT(kDWarn, "KQCreateParamTableForRemoteKQ: invalid target.kq");
        return kFailureErr;
    }
    if (ref->proxyCaller)
        return kNoErr;
    return CodeOf([&] {
        const TDRFunction pane(ref->targetKQ->GetCPTM());
        DataSpace* const made = Records().try_emplace(ref->selfRef, ref->targetKQ, pane).first->second.dataSpace.get();
        FillRecord(made->Header(), pane);
        const ThMutexHolder holder(gKQRefMutex);
        ref->proxyCaller = made;
    });
}

void DisposeRemoteRecord(uint32_t kqRef)
{
    const auto found = Records().find(kqRef);
    if (found == Records().end())
        return;
    if (KQRefIsARefNum(kqRef)) {
        const ThMutexHolder holder(gKQRefMutex);
        ResolveKQRef(kqRef)->proxyCaller = nullptr;
    }
    Records().erase(found);
}

// -- Reserving

static MgErr Adopt(uint32_t kqRef, const TDR& pane)
{
    KQRef* const ref = ResolveKQRef(kqRef);
    if (!ref || !ref->targetKQ)
        return kBadKQRefErr;
    if (!TDRFunction(pane))
        return kArgErr;
    {
        const ThMutexHolder holder(gKQRefMutex);
        ref->refFlags &= ~kKQRefClonesHere;
        ref->reservation = kKQRefReserved;
    }
    ref->targetKQ->SetCPTM(pane);
    return KQCreateParamTableForRemoteKQ(ref);
}

static MgErr CheckRights(uint32_t kqRef)
{
    const KQRef* const ref = ResolveKQRef(kqRef);
    if (!ref)
        return kBadKQRefErr;
    return ref->kqroFlags & kKqroAccessDenied ? kAccessDeniedErr : ref->kqroFlags & kKqroNeedsFriends ? kNeedsFriendsErr : MgErr(kNoErr);
}

MgErr ReserveRemoteKQ(uint32_t kqRef, char* errorText)
{
    constexpr uint32_t kReserved = kKQRefReserved;
    if (const MgErr err = AskMain([=](PStr) { return CheckRights(kqRef); }, errorText))
        return err;
    if (const MgErr err = JQSetKQProperty(kqRef, kReservation, &kReserved, errorText))
        return err;
    TDR pane;
    if (ReadPane(kqRef, &pane, nullptr))
        if (const MgErr err = ReadFlatPane(kqRef, &pane, errorText))
            return err;
    return AskMain([&](PStr) { return Adopt(kqRef, pane); }, errorText);
}

MgErr UnreserveRemoteKQ(uint32_t kqRef, char* errorText)
{
    constexpr uint32_t kFree = kKQRefFree;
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
    KQParamTable* GetKQParamTablePtr() const override { return TableOf(vRef); }
};

class RemoteCall final : public MainCall {
public:
    explicit RemoteCall(uint32_t kqRef) : m_kqRef(kqRef) {}
    MgErr Do() override
    {
        const KQRef* const ref = ResolveKQRef(m_kqRef);
        KQParamTable* const table = TableOf(m_kqRef);
        if (!ref || !table) {
            DBG_REPORT(kDWarn, "JQRemoteCallEx: param table not set up");
            return kFailureErr;
        }
        auto request = std::make_unique<ProxyCIntCalleeAsyncRef>(ref->app, m_kqRef);
        Expect<ProxyCalleeAsyncRef>(request.get(), [](MainCall&, const ProxyCalleeAsyncRef& answer) { return answer.err; });
        if (const MgErr err = TSMarshallPxCallBase(m_kqRef, table, request.get())) {
            ExpectNothing();
            return err;
        }
        (void)request.release();
        return kDoneLaterErr;
    }

private:
    const uint32_t m_kqRef;
};

}  // namespace

MgErr CallRemoteKQ(uint32_t kqRef, char* errorText)
{
    const CountedPtr<RemoteCall> call(new RemoteCall(kqRef));
    return Explain(call->Ask(), errorText, call->ErrorText());
}
