// A panel client or remote debugger who has a unit. Clients see its panel from the beginning, debuggers once a person has opened it.
//
// Each unit counts those who have it, or a clone of it (Gexon::m_remoteViewers): every write to an indicator asks for that number.
// All is the main loop's, but what says otherwise.
#pragma once
#include "panels/asking/ObjectCalls.h"
#include "panels/connection/NetTraffic.h"
#include "panels/viewers/FPObserver.h"
#include <array>
#include <span>

// Who he is, and both sides' numbers of the unit.
struct PanelViewer {
    uint32_t connection, clientRef, serverRef;  // clientRef 0: none
    bool debugs;
    bool hasControl = false;
};

class RemoteFPObserver final : public FPObserver, private ObjectCalls {
public:
    static constexpr uint32_t kNoDeadline = uint32_t(-1);

    explicit RemoteFPObserver(const PanelViewer& viewer) : m_viewer(viewer) { showsPanel = !viewer.debugs; }

    bool IsRemotePanelObserver() const override { return true; }
    FPServerConnection* GetConnection() const override;  // null: it has ended
    uint32_t GetKQRefC() const { return m_viewer.clientRef; }
    uint32_t GetKQRefS() const { return m_viewer.serverRef; }
    bool Debugs() const { return m_viewer.debugs; }
    PanelViewer AsViewer() const { return {m_viewer.connection, m_viewer.clientRef, m_viewer.serverRef, m_viewer.debugs, HasControl()}; }
    IPanelObserver* AsksForObjects() override { return this; }
    void DeleteSelf() override { delete this; }

    void SetFPObserverStatus(FPObserver::Status status) override;  // the panels inside this one follow it at the same client
    MgErr GiveupControlRight() override;                // asks him to; he has it until he does
    ClientTraffic traffic;                              // about this unit
    uint32_t deadline = kNoDeadline;                    // of his control, by UptimeInSecs

    // Units that the client has inside this one's panel, by the engine's numbers.
    [[nodiscard]] MgErr AddSubPanelKQ(uint32_t serverRef);  // kMemErr
    void RemoveSubPanelKQ(uint32_t serverRef);
    void SetSubPanelLocalStatus(FPObserver::Status status);  // of their local observers, where nobody has control
    uint32_t owner = 0;                           // the unit whose panel this one is inside; 0: none

private:
    Connection* Peer() const override;
    uint32_t RefAtPeer() const override { return GetKQRefS(); }
    bool Answers() const override { return HasControl(); }

    const PanelViewer m_viewer;
    std::vector<uint32_t> m_subPanels;
};

RemoteFPObserver* FindRemoteFPObserver(const Gexon* unit, OrNull<const FPServerConnection*> connection);  // null: he doesn't have it

// The client gets the unit. From now on its values reach him; before, it has taken over those that nobody had
// fetched. Owner: the engine's number of the unit inside whose panel it is shown; 0: it is a panel of its own. kMemErr
[[nodiscard]] MgErr AddRemoteFPObserver(Gexon* unit, FPServerConnection& connection, uint32_t clientRefOrNone, uint32_t serverRef,
                                        uint32_t ownerRefOrNone = 0);
// He has it no more, or is gone: control passes on.
void RemoveRemoteFPObserver(Gexon* unit, FPServerConnection& connection);

// -- Any thread
std::vector<PanelViewer> ViewersOf(const Gexon* unit);  // std::bad_alloc
// As many as fit of those who came before that turn. It is that of the last one then: others may go before the next call.
size_t CopyViewers(const Gexon* unit, uint32_t* turnInOut, std::span<PanelViewer> viewers);  // *turnInOut: UINT32_MAX for the first call
// For messages to all who have it: takes no memory, so that nobody misses one without anybody's notice. No lock is held meanwhile.
template <class Use> void ForEachViewer(const Gexon* unit, Use use)  // use(const PanelViewer&)
{
    std::array<PanelViewer, 16> viewers;
    uint32_t turn = UINT32_MAX;
    for (size_t count = viewers.size(); count == viewers.size();) {
        count = CopyViewers(unit, &turn, viewers);
        for (size_t i = 0; i < count; i++)
            use(viewers[i]);
    }
}
struct ViewerKinds {
    bool panelClients = false, debuggers = false;
};
ViewerKinds KindsOfViewers(const Gexon* unit);
