// The connection to the development host. The first messages, the host's commands, and the messages to the host are each handled in a
// file of their own.
#pragma once
#include "host/connection/RTConnection.h"
#include "net/NetErrors.h"
#include "panels/asking/FPAsyncRef.h"
#include "panels/asking/ObjectCalls.h"
#include "panels/updates/ExtraDCOInfo.h"

class RTEmbConnection final : public RTConnection {
public:
    // Throws std::bad_alloc.
    RTEmbConnection(JQContext* context, RTProtocol* protocol, const NCAddr& peer) : RTConnection(context, protocol, peer) {}

    ~RTEmbConnection() override { attributeCalls.SignalAll(kConnClosedErr); }

    int32_t EstablishAction(MgErr unused) override;
    int32_t CommandAction(MgErr unused) override;
    MgErr BuildPacket(MsgInfo* message, UHandle packet, uint32_t* size) override;

    MgErr FindRemoteJQObjRefOrRecepe(uint32_t localRef, uint32_t* remote, OrNull<JQObjReferenceInfo*> info) override
    {
        return FindRemoteObject(objects, localRef, remote, info);
    }
    // Returns kInProgressErr if the request was sent: `ref` then gets the answer, or the connection's error. Takes the request, which
    // must come from DSNewPtr, in any case. Returns kNotConnectedErr (64) if there is no host, or if it doesn't know the object's unit.
    MgErr SendAttrVector(OrNull<DataSpace*> dataSpace, uint8_t* requestGivenAway, int32_t size, JQObjReferenceInfo* infoInOut, OrNull<AsyncRef*> ref,
                         Bool32 asksProperties, int32_t kqRefOrNone) override;

    EJQExtraDCOInfoList extraDCOInfo;
    RJQObjectReferenceMapping objects;  // of panels at the host
    RJQAsyncRefList attributeCalls;
    // Questions to the host's user that wait for an answer, by the sequence number of their message. Main loop only.
    std::map<uint32_t, std::unique_ptr<FPAsyncRef>> dialogs;
    // Ends a question; does nothing if it doesn't exist. Button 0: the user has chosen none.
    void FinishDialog(uint32_t sequence, int32_t buttonOrNone);
    void FinishDialogs();
    bool reportsHierarchy = false;
};

void ForgetObjectAtHosts(uint32_t localRef);  // call when the object has been deleted here. Any thread
