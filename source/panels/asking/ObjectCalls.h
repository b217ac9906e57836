// What programs ask of the objects on a panel, which lives where it is shown: properties and methods go there, and whoever controls the
// panel answers. Main loop.
#pragma once
#include "panels/units/ObjectReferences.h"
#include "server/NetworkServers.h"

class Connection;
struct MemberRequest;

// One who shows a unit's panel.
class ObjectCalls : public IPanelObserver {
public:
    static constexpr uint32_t kInsertKQ = 0x72583C00;  // shows a unit inside of the panel, where only a development host can

    bool TakesReads() const override { return Answers(); }
    bool TakesMethod(uint32_t method) const override { return method != kInsertKQ; }
    MgErr SendAttrVector(JQObjRef& object, int32_t classId, const PropertyCall& call, PropAsyncRefBase** async) override;
    MgErr SendMethod(JQObjRef& object, int32_t classId, const JQMethCallRec& call, MethAsyncRef** async) override;

protected:
    virtual Connection* Peer() const = 0;      // null: he is gone
    virtual uint32_t RefAtPeer() const = 0;    // the number by which both name the unit; 0: they go by its data space
    virtual uint32_t NumberAtPeer(const Gexon* unit) const { return 0; }  // of any unit; 0: he doesn't know it
    virtual bool Answers() const = 0;          // he has control

private:
    MgErr NameInsertedKQ(std::span<JQObjParamRec> parameters, uint32_t* numberToKeep) const;
    template <class Reply, class Out> MgErr Ask(JQObjRef& object, MemberRequest& request, OrNull<std::unique_ptr<Reply>> reply, Out** async);
};

// The other side's number of an object. One that it hasn't been asked about yet is entered, with what it is found by: *remote is 0 then.
MgErr FindRemoteObject(RJQObjectReferenceMapping& objects, uint32_t localRef, uint32_t* remoteRef, OrNull<JQObjReferenceInfo*> info);

struct ObjectAnswer {
    uint32_t sequence;  // of the message that asked
    MgErr error;
    uint32_t made;      // the other side's number of the object, if it had none before
    uint32_t offset;    // behind the values come the objects that they name. 0: there are no values
    std::span<const uint8_t> data;
};
// For the unit that runs in the data space. An answer to what nobody has asked is reported.
void FinishObjectCall(const ObjectAnswer& answer, DataSpace* space, RJQAsyncRefList& calls, RJQObjectReferenceMapping& objects);
