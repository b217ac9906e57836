// Methods that are committed together, in their order, to one remote object and to everything that mirrors it.
//
// In a stream: number of the transaction's kind, whether panels are locked meanwhile, the object's server reference,
// the count of methods, and their records.
#pragma once
#include "core/Types.h"
#include "core/memory/Counted.h"
#include "objects/remote/RMethod.h"
#include <string>
#include <vector>

namespace fq::jq::remoteobject {

enum RTxID : uint32_t {  // ORDER RTXNAMES
    kGenericTxID,
    kExecDebugEventRTxID,
    kChgDSNodeDBGFlagsFlagsRTxID,
    kKQUpdateSStepMaskRTxID,
    kSetKQPausedRTxID,
    kSetKQUnPausedRTxID,
    kSetKQOnRTxID,
    kCallReturnedRTxID,
    kSetKQExecStateRTxID,
    kSetKQReservedRTxID,
    kLocalGoRightsRTxID,
    kUpdateDCOValueRtxID,
    kGoRTxID,
    kSetDSFPHeapStatusRTxID,
    kClearKQReservedRTxID,
    kLastTxID,
};

// Any thread may hold one. Who builds it fills it before he hands it on; then it stays as it is.
class RTransaction : public RefCounted<RTransaction> {
public:
    // lockUI: 1: panels are locked while the methods are carried out; 0: they aren't.
    RTransaction(RDomain rDomain, RTxID txID, uint32_t serverRefOrNone, uint32_t lockUI);
    RTransaction(const RTransaction& other);  // shares the methods
    RTransaction& operator=(const RTransaction&) = delete;

    uint32_t Domain() const { return m_rDomain; }
    RTxID TxID() const { return m_txID; }
    uint32_t ServerRef() const { return m_serverRef; }
    uint32_t LockUI() const { return m_lockUI; }
    void SetLockUI(uint32_t lock) { m_lockUI = lock; }
    const std::vector<CountedPtr<RMethod>>& Methods() const { return m_methods; }
    void Add(RMethod* method) { m_methods.emplace_back(method); }  // std::bad_alloc

    // For other methods. kArgErr: it still holds some, or belongs to another domain or object (0 fits all).
    MgErr Reset(RDomain rDomain, uint32_t serverRefOrAny, RTxID txID, uint32_t lockUI);

    bool operator==(const RTransaction& other) const;
    void Print(const char* prefixOrNone) const;  // to the debug stream

    // Once for each channel, and never only to measure: what a channel has got is not sent to it again.
    void Flatten(BinDataWriter& writer, OrNull<RemoteObj*> obj, OrNull<const RChannel*> channel) const;
    // kCorruptErr, kMemErr, or the error of a method's reader.
    [[nodiscard]] static MgErr UnFlatten(RDomain rDomain, BinDataReader& reader, CountedPtr<RTransaction>* transaction);
    // Carries each method out as it is read, up to the first that can't be. Without an object, the one whose server
    // reference the stream names.
    [[nodiscard]] static MgErr ExecuteFlattened(RDomain rDomain, BinDataReader& reader, OrNull<RemoteObj*> obj, CallReturned* result);

    static int32_t LiveCount();

protected:
    friend RefCounted;
    virtual ~RTransaction();

private:
    uint32_t m_rDomain;
    RTxID m_txID;
    uint32_t m_serverRef;
    uint32_t m_lockUI;
    std::vector<CountedPtr<RMethod>> m_methods;
};

}  // namespace fq::jq::remoteobject
