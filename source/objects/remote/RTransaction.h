// A list of methods that are committed together, in order, to one remote object and all its mirrors.
//
// Format in a stream: the transaction's id, whether panels are locked meanwhile, the object's server reference,
// the number of methods, and the methods' records.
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

// Any thread may hold a reference. Fill a transaction before passing it on, and don't change it afterwards.
class RTransaction : public RefCounted<RTransaction> {
public:
    // lockUI: 1 locks panels while the methods are carried out; 0 doesn't.
    RTransaction(RDomain rDomain, RTxID txID, uint32_t serverRefOrNone, uint32_t lockUI);
    RTransaction(const RTransaction& other);  // both share the same methods
    RTransaction& operator=(const RTransaction&) = delete;

    uint32_t Domain() const { return m_rDomain; }
    RTxID TxID() const { return m_txID; }
    uint32_t ServerRef() const { return m_serverRef; }
    uint32_t LockUI() const { return m_lockUI; }
    void SetLockUI(uint32_t lock) { m_lockUI = lock; }
    const std::vector<CountedPtr<RMethod>>& Methods() const { return m_methods; }
    void Add(RMethod* method) { m_methods.emplace_back(method); }  // throws std::bad_alloc

    // Prepares the transaction for other methods. Returns kArgErr if it still contains methods, or belongs to
    // another domain or object (0 fits all).
    MgErr Reset(RDomain rDomain, uint32_t serverRefOrAny, RTxID txID, uint32_t lockUI);

    bool operator==(const RTransaction& other) const;
    void Print(const char* prefixOrNone) const;  // to the debug stream

    // Call exactly once for each channel, and never only to measure the size: data that a channel has received
    // aren't sent to it again.
    void Flatten(BinDataWriter& writer, OrNull<RemoteObj*> obj, OrNull<const RChannel*> channel) const;
    // Returns kCorruptErr, kMemErr, or the error of a method's reader.
    [[nodiscard]] static MgErr UnFlatten(RDomain rDomain, BinDataReader& reader, CountedPtr<RTransaction>* transaction);
    // Carries out each method while reading, and stops at the first that fails. If obj is null, uses the object
    // whose server reference is in the stream.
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
