// One panel client or remote debugger, and all that this engine does for him. Main loop.
#pragma once
#include "core/signals/Occurrence.h"
#include "linker/graph/LinkObj.h"
#include "panels/asking/FPAsyncRef.h"
#include "panels/asking/ObjectCalls.h"
#include "panels/connection/FPConnection.h"
#include "panels/connection/NetTraffic.h"
#include "panels/connection/RDRChannel.h"
#include "panels/serving/ServedUnits.h"
#include "panels/units/ObjectReferences.h"
#include "panels/updates/ExtraDCOInfo.h"

struct PanelViewer;

class FPServerConnection final : public FPConnection {
public:
    FPServerConnection(ProtocolGlobals& globals, uint32_t conn, const NCAddr& peer, bool debugs);
    ~FPServerConnection() override;

    bool IsServer() const override { return true; }
    bool IsRemotePanelServer() const override { return true; }
    JQContext* GetJQContext() const;  // whose units he gets to see
    RDRChannel& GetRChannel() { return m_channel; }

    // What the list of the web server allows him.
    struct Rights {
        bool watches = false, controls = false;
    };
    Rights rights;

    // He is one of ours from now on. The name is his own.
    void Establish(const std::string& clientNameOrNone);
    const std::string& ClientName() const { return m_clientName; }
    void TakeAcknowledgement(uint32_t sequence);
    // He operates the panel, and has set that element. If an older value may still have been on its way to him, he is told what the panel
    // shows as soon as he rests: before, it would replace what he sets next.
    void HasSetValue(const PanelViewer& viewer, int32_t element);
    void TellWhatIsShown();  // now

    size_t GetOpenKQRefCount() const override { return units.Count(); }
    MgErr Serve(const ServedUnit& unit);  // kMemErr
    // Takes one unit off the connection. Now: the unit is about to go. kBadKQRefErr: the connection hasn't got it.
    MgErr CloseKQForConnection(uint32_t ref, bool now = false);

    MgErr FindRemoteJQObjRefOrRecepe(uint32_t localRef, uint32_t* remote, OrNull<JQObjReferenceInfo*> info) override
    {
        return FindRemoteObject(objects, localRef, remote, info);
    }
    // kInProgressErr: the reference gets the answer, or kConnClosedErr. The request (DSNewPtr) is no longer the caller's in any case.
    MgErr SendAttrVector(OrNull<DataSpace*> dataSpace, uint8_t* requestGivenAway, int32_t size, JQObjReferenceInfo* infoInOut, OrNull<AsyncRef*> ref,
                         Bool32 asksProperties, int32_t kqRefOrNone) override;

    ServedUnits units;
    std::vector<LinkObjWatcher> libraries;  // that a debugger gets with them. The first one has number 1
    uint32_t librariesMade = 0;             // JQLibrary::MadeUntilNow when he got the last one
    uint32_t lastUnit = 0;  // of those that a debugger is being sent: once he has that one, he has all. 0: nothing is on its way
    RJQObjectReferenceMapping objects;
    RJQAsyncRefList attributeCalls;
    FPAsyncRefList questions;
    EJQExtraDCOInfoList extraDCOInfo;
    ClientTraffic traffic;  // but what is about single units

private:
    void CommandAction() override;
    void HasRefused() override;
    uint32_t LongestBody() const override;
    void FillMessage(FPMsgInfo& message) override;
    void HasRead() override;
    void LogNetTraffic(const Passed& message) override;
    void End(MgErr why) override;
    bool MaySendCommand(const FPCommandInfo& command) const;
    void Refuse(const FPCommandInfo& command);
    void Release(const ServedUnit& unit, bool now);
    void CheckInactivity();
    template <void (FPServerConnection::*kWork)()> static void OnTimer(void* number);

    struct SentValue {
        uint32_t sequence, ref;
        int32_t element;
    };
    std::vector<SentValue> m_sentValues;  // the last one of each element, while he hasn't acknowledged it
    struct DoubtfulValue {
        uint32_t serverRef, clientRef;
        int32_t element;
    };
    std::vector<DoubtfulValue> m_doubtful;  // what he may see otherwise than it is
    OccurWait m_restTimer = {};

    RDRChannel m_channel;
    std::string m_clientName;
    OccurWait m_inactivityTimer = {};
    uint32_t m_calls = 0;  // to objects, until now
    uint32_t m_lastRead;  // on the MilliSecs clock
};
