// Calls from programs to the objects of a panel: reading and writing properties, and calling methods. The objects exist only where the
// panel is shown. So calls are sent there, and answered by the client or host that controls the panel. Main loop only.
#pragma once
#include "panels/units/ObjectReferences.h"
#include "server/NetworkServers.h"

class Connection;
struct MemberRequest;

// A client or host that shows a unit's panel.
class ObjectCalls : public IPanelObserver {
public:
    static constexpr uint32_t kInsertKQ = 0x72583C00;  // shows a unit inside the panel; only development hosts can do that

    bool TakesReads() const override { return Answers(); }
    bool TakesMethod(uint32_t method) const override { return method != kInsertKQ; }
    MgErr SendAttrVector(JQObjRef& object, int32_t classId, const PropertyCall& call, PropAsyncRefBase** async) override;
    MgErr SendMethod(JQObjRef& object, int32_t classId, const JQMethCallRec& call, MethAsyncRef** async) override;

protected:
    virtual Connection* Peer() const = 0;      // null if it has disconnected
    // The number that both sides use for the unit; 0: they use the number of its data space.
    virtual uint32_t RefAtPeer() const = 0;
    virtual uint32_t NumberAtPeer(const Gexon* unit) const { return 0; }  // for any unit; 0 if the peer doesn't know it
    virtual bool Answers() const = 0;          // true if it has control

private:
    MgErr NameInsertedKQ(std::span<JQObjParamRec> parameters, uint32_t* numberToKeep) const;
    template <class Reply, class Out> MgErr Ask(JQObjRef& object, MemberRequest& request, OrNull<std::unique_ptr<Reply>> reply, Out** async);
};

// Gives the peer's number for an object. If the peer hasn't been asked about the object yet, an entry for it is made, *remoteRef is 0,
// and *info tells how the peer can find the object.
MgErr FindRemoteObject(RJQObjectReferenceMapping& objects, uint32_t localRef, uint32_t* remoteRef, OrNull<JQObjReferenceInfo*> info);

struct ObjectAnswer {
    uint32_t sequence;  // sequence number of the message with the call
    MgErr error;
    uint32_t made;      // the peer's number for the object, if it had none before
    // Where the objects that the values refer to begin, after the values. 0: there are no values.
    uint32_t offset;
    std::span<const uint8_t> data;
};
// Finishes the call that the answer belongs to, for the unit that runs in the data space. An answer without a call is reported.
void FinishObjectCall(const ObjectAnswer& answer, DataSpace* space, RJQAsyncRefList& calls, RJQObjectReferenceMapping& objects);
