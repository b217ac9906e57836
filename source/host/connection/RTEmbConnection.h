// The connection to the development host: what it says first, its commands, and the messages to it each have a file.
#pragma once
#include "host/connection/RTConnection.h"
#include "net/NetErrors.h"
#include "panels/asking/FPAsyncRef.h"
#include "panels/asking/ObjectCalls.h"
#include "panels/updates/ExtraDCOInfo.h"

class RTEmbConnection final : public RTConnection {
public:
    RTEmbConnection(JQContext* context, RTProtocol* protocol, const NCAddr& peer) : RTConnection(context, protocol, peer) {}  // std::bad_alloc

    ~RTEmbConnection() override { attributeCalls.SignalAll(kConnClosedErr); }

    int32_t EstablishAction(MgErr unused) override;
    int32_t CommandAction(MgErr unused) override;
    MgErr BuildPacket(MsgInfo* message, UHandle packet, uint32_t* size) override;

    MgErr FindRemoteJQObjRefOrRecepe(uint32_t localRef, uint32_t* remote, OrNull<JQObjReferenceInfo*> info) override
    {
        return FindRemoteObject(objects, localRef, remote, info);
    }
    // kInProgressErr: the reference gets the answer, or the connection's error. The request (DSNewPtr) is no longer the caller's in any case.
    // 64: there is no host, or it doesn't know the object's unit.
    MgErr SendAttrVector(OrNull<DataSpace*> dataSpace, uint8_t* requestGivenAway, int32_t size, JQObjReferenceInfo* infoInOut, OrNull<AsyncRef*> ref,
                         Bool32 asksProperties, int32_t kqRefOrNone) override;

    EJQExtraDCOInfoList extraDCOInfo;
    RJQObjectReferenceMapping objects;  // of panels there
    RJQAsyncRefList attributeCalls;
    // What waits for the person there, by the number of the message that asks him. Main loop.
    std::map<uint32_t, std::unique_ptr<FPAsyncRef>> dialogs;
    void FinishDialog(uint32_t sequence, int32_t buttonOrNone);  // nothing happens if there is none. 0: he has chosen nothing
    void FinishDialogs();
    bool reportsHierarchy = false;
};

void ForgetObjectAtHosts(uint32_t localRef);  // it has ended here. Any thread
