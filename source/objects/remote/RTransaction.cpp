#include "objects/remote/RTransaction.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/remote/RemoteObj.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"
#include <algorithm>

namespace fq::jq::remoteobject {

static std::atomic<int32_t> M_RTransactionCnt;

static constexpr const char* gRTxName[] = {  // ORDER RTXNAMES
    "kGenericTxID", "kExecDebugEventRTxID", "kChgDSNodeDBGFlagsFlagsRTxID", "kKQUpdateSStepMaskRTxID", "kSetKQPausedRTxID",
    "kSetKQUnPausedRTxID", "kSetKQOnRTxID", "kCallReturnedRTxID", "kSetKQExecStateRTxID-Sync", "kSetKQReservedRTxID",
    "kLocalGoRightsRTxID", "kUpdateDCOValueRtxID", "kGoRTxID", "kSetDSFPHeapStatusRTxID", "kClearKQReservedRTxID",
};
static_assert(std::size(gRTxName) == kLastTxID);

RTransaction::RTransaction(RDomain rDomain, RTxID txID, uint32_t serverRefOrNone, uint32_t lockUI)
    : m_rDomain(rDomain), m_txID(txID), m_serverRef(serverRefOrNone), m_lockUI(lockUI)
{
    M_RTransactionCnt++;
}

RTransaction::RTransaction(const RTransaction& other)
    : RTransaction(other.m_rDomain, other.m_txID, other.m_serverRef, other.m_lockUI)
{
    m_methods = other.m_methods;
}

RTransaction::~RTransaction() { M_RTransactionCnt--; }
int32_t RTransaction::LiveCount() { return M_RTransactionCnt; }

static bool IsMismatch(uint32_t given, uint32_t own, const char* report)
{
    if (given == 0 || given == own)
        return false;
    DBG_REPORT(kDWarnInternal, report);
    return true;
}

MgErr RTransaction::Reset(RDomain rDomain, uint32_t serverRefOrAny, RTxID txID, uint32_t lockUI)
{
    if (!m_methods.empty()) {
        DBG_REPORT(kDWarnInternal, "Can not reset RTransaction with pending methods");
        return kArgErr;
    }
    const bool otherDomain = IsMismatch(rDomain, m_rDomain, "rDomain mismtach");
    const bool otherObject = IsMismatch(serverRefOrAny, m_serverRef, "serverRef mismtach");
    m_txID = txID;
    m_lockUI = lockUI;
    return otherDomain || otherObject ? kArgErr : kNoErr;
}

bool RTransaction::operator==(const RTransaction& other) const
{
    return m_rDomain == other.m_rDomain && m_serverRef == other.m_serverRef &&
           std::equal(m_methods.begin(), m_methods.end(), other.m_methods.begin(), other.m_methods.end(),
                      [](RMethod* a, RMethod* b) { return *a == *b; });
}

void RTransaction::Print(const char* prefixOrNone) const
{
    DBG_REPORT(kDPrintf, prefixOrNone << "RTransaction (" << (m_txID < kLastTxID ? gRTxName[m_txID] : "Bad ID") << ", ref= " << DbgFmtHex(m_serverRef)
                                << "), RMethods =" << uint32_t(m_methods.size()) << " ,Lock UI =" << m_lockUI);
    for (const RMethod* method : m_methods) {
        DebugStream line(_fileName_, __LINE__, _rcsid_, kDPrintf);
        method->DbgPrint(line);
        line.Emit();
    }
}

void RTransaction::Flatten(BinDataWriter& writer, OrNull<RemoteObj*> obj, OrNull<const RChannel*> channel) const
{
    for (uint32_t word : {uint32_t(m_txID), m_lockUI, m_serverRef, uint32_t(m_methods.size())})
        writer.WriteU32(word);
    for (const RMethod* method : m_methods)
        method->Serialize(writer, obj, channel);
}

namespace {
struct Header {
    explicit Header(BinDataReader& reader) { reader.ReadNumbers(txID, lockUI, serverRef, count); }
    RTxID txID;
    uint32_t lockUI, serverRef, count;
};
}  // namespace

MgErr RTransaction::UnFlatten(RDomain rDomain, BinDataReader& reader, CountedPtr<RTransaction>* transaction)
{
    return CodeOf([&] {
        const Header header(reader);
        const CountedPtr<RTransaction> made = new RTransaction(rDomain, header.txID, header.serverRef, header.lockUI);
        MgErr err = reader.GetError();
        // The count may be wrong, but each record takes at least 8 bytes, so the loop ends with the stream.
        for (uint32_t i = 0; i < header.count && !err; i++) {
            CountedPtr<RMethod> method;
            err = RMethodDeSerializers::QueryUnFlatten(reader, &method);
            if (!err)
                made->Add(method);
        }
        if (!err)
            *transaction = made;
        return err;
    });
}

MgErr RTransaction::ExecuteFlattened(RDomain rDomain, BinDataReader& reader, OrNull<RemoteObj*> obj, CallReturned* result)
{
    const Header header(reader);
    MgErr err = reader.GetError();
    if (!err && !obj)
        obj = RemoteObj::Find(header.serverRef, rDomain);
    for (uint32_t i = 0; i < header.count && !err; i++)
        err = RMethodDeSerializers::DeSerializeAndExecute(reader, obj, result);
    return err;
}

}  // namespace fq::jq::remoteobject
