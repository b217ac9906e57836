// The connection of one panel client or remote debugger, with everything that this engine does for it. Main loop only.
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
    JQContext* GetJQContext() const;  // the client sees the units of this context
    RDRChannel& GetRChannel() { return m_channel; }

    // What the web server's access list allows the client to do.
    struct Rights {
        bool watches = false, controls = false;
    };
    Rights rights;

    // Completes the connection. The client chooses its name.
    void Establish(const std::string& clientNameOrNone);
    const std::string& ClientName() const { return m_clientName; }
    void TakeAcknowledgement(uint32_t sequence);
    // Call after the client, which controls the panel, has set this element. If an older value may still have been on its way to the
    // client, it is sent the element's current value once it pauses: if that came at once, it would replace what the client sets next.
    void HasSetValue(const PanelViewer& viewer, int32_t element);
    void TellWhatIsShown();  // sends those current values now

    // Call when a program begins to wait for an answer that the client gives by itself. If the client says nothing for five seconds, its PC
    // may be asleep: then the program goes on without the answer, and doesn't ask again until the client says something.
    void AwaitAnswer();
    bool IsAsleep() const { return m_isAsleep; }

    size_t GetOpenKQRefCount() const override { return units.Count(); }
    MgErr Serve(const ServedUnit& unit);  // returns kMemErr
    // Takes a unit off the connection. Set `now` if the unit is about to be deleted. Returns kBadKQRefErr if the connection doesn't
    // have the unit.
    MgErr CloseKQForConnection(uint32_t ref, bool now = false);

    MgErr FindRemoteJQObjRefOrRecepe(uint32_t localRef, uint32_t* remote, OrNull<JQObjReferenceInfo*> info) override
    {
        return FindRemoteObject(objects, localRef, remote, info);
    }
    // Returns kInProgressErr if the request was sent: `ref` then gets the answer, or kConnClosedErr. Takes the request, which must come
    // from DSNewPtr, in any case.
    MgErr SendAttrVector(OrNull<DataSpace*> dataSpace, uint8_t* requestGivenAway, int32_t size, JQObjReferenceInfo* infoInOut, OrNull<AsyncRef*> ref,
                         Bool32 asksProperties, int32_t kqRefOrNone) override;

    ServedUnits units;
    std::vector<LinkObjWatcher> libraries;  // sent to a debugger along with its units; the first one has number 1
    uint32_t librariesMade = 0;             // JQLibrary::MadeUntilNow when the last library was sent
    // Last unit of those that are being sent to a debugger: when it has arrived, all have. 0 if none are being sent.
    uint32_t lastUnit = 0;
    RJQObjectReferenceMapping objects;
    RJQAsyncRefList attributeCalls;
    FPAsyncRefList questions;
    EJQExtraDCOInfoList extraDCOInfo;
    ClientTraffic traffic;  // all traffic but that about single units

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
    void GoOnWithoutAnswers();
    template <void (FPServerConnection::*kWork)()> static void OnTimer(void* number);

    // A value that was sent to the client.
    struct SentValue {
        uint32_t sequence, ref;
        int32_t element;
    };
    std::vector<SentValue> m_sentValues;  // the latest of each element, until the client acknowledges it
    struct DoubtfulValue {
        uint32_t serverRef, clientRef;
        int32_t element;
    };
    std::vector<DoubtfulValue> m_doubtful;  // elements that may look different at the client
    OccurWait m_restTimer = {};

    RDRChannel m_channel;
    std::string m_clientName;
    OccurWait m_inactivityTimer = {};
    uint32_t m_calls = 0;  // number of calls to objects so far
    uint64_t m_silentMs = 0;  // from one check of inactivity to the next, since the client last said something, or was being sent something
    bool m_isAwaited = false, m_isAsleep = false;
};
