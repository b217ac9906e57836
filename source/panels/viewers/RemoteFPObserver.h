// A panel client or remote debugger that has a unit. Clients show the unit's panel from the start, debuggers once the user has opened
// it.
//
// Each unit counts its remote viewers, including those of its clones, in Gexon::m_remoteViewers, because every write to an indicator
// checks that number. Main loop only, unless a comment says otherwise.
#pragma once
#include "panels/asking/ObjectCalls.h"
#include "panels/connection/NetTraffic.h"
#include "panels/viewers/FPObserver.h"
#include <array>
#include <span>

// Identifies the connection, with both sides' numbers for the unit.
struct PanelViewer {
    uint32_t connection, clientRef, serverRef;  // clientRef may be 0
    bool debugs;
    bool hasControl = false;
};

class RemoteFPObserver final : public FPObserver, private ObjectCalls {
public:
    static constexpr uint32_t kNoDeadline = uint32_t(-1);

    explicit RemoteFPObserver(const PanelViewer& viewer) : m_viewer(viewer) { showsPanel = !viewer.debugs; }

    bool IsRemotePanelObserver() const override { return true; }
    FPServerConnection* GetConnection() const override;  // null if the connection has ended
    uint32_t GetKQRefC() const { return m_viewer.clientRef; }
    uint32_t GetKQRefS() const { return m_viewer.serverRef; }
    bool Debugs() const { return m_viewer.debugs; }
    PanelViewer AsViewer() const { return {m_viewer.connection, m_viewer.clientRef, m_viewer.serverRef, m_viewer.debugs, HasControl()}; }
    IPanelObserver* AsksForObjects() override { return this; }
    void DeleteSelf() override { delete this; }

    void SetFPObserverStatus(FPObserver::Status status) override;  // panels shown inside this one at the same client get the same status
    MgErr GiveupControlRight() override;                // asks the client to give up control, which it keeps until it does
    ClientTraffic traffic;                              // concerning this unit
    uint32_t deadline = kNoDeadline;                    // by UptimeInSecs: when the client has to give up control
    uint32_t request = 0;                               // number of its last request for control that had to wait

    // Units that the client shows inside this unit's panel, by the engine's numbers.
    [[nodiscard]] MgErr AddSubPanelKQ(uint32_t serverRef);  // returns kMemErr
    void RemoveSubPanelKQ(uint32_t serverRef);
    // Sets the status of the local observers of units inside this panel, for units that no observer controls.
    void SetSubPanelLocalStatus(FPObserver::Status status);
    uint32_t owner = 0;                           // the unit inside whose panel this one is shown; 0: none

private:
    Connection* Peer() const override;
    uint32_t RefAtPeer() const override { return GetKQRefS(); }
    bool Answers() const override;

    const PanelViewer m_viewer;
    std::vector<uint32_t> m_subPanels;
};

RemoteFPObserver* FindRemoteFPObserver(const Gexon* unit, OrNull<const FPServerConnection*> connection);  // null: none

// Call when a client gets a unit: from then on new values of the unit are sent to it. Values that the unit's code has written before
// are first copied to the panel. `ownerRefOrNone` is the engine's number of the unit inside whose panel this one is shown; 0: the panel
// has a window of its own. Returns kMemErr.
[[nodiscard]] MgErr AddRemoteFPObserver(Gexon* unit, FPServerConnection& connection, uint32_t clientRefOrNone, uint32_t serverRef,
                                        uint32_t ownerRefOrNone = 0);
// Call when the client no longer has the unit, or has disconnected. Its control is passed on.
void RemoveRemoteFPObserver(Gexon* unit, FPServerConnection& connection);

// -- Any thread may call these
std::vector<PanelViewer> ViewersOf(const Gexon* unit);  // throws std::bad_alloc
// Copies viewers that were added before *turnInOut, as many as fit, and returns their number. *turnInOut becomes the turn of the last
// one copied, so that viewers may be removed between two calls.
size_t CopyViewers(const Gexon* unit, uint32_t* turnInOut, std::span<PanelViewer> viewers);  // first call: UINT32_MAX
// Calls `use` for every viewer. Allocates no memory, so no viewer is left out when memory is short. Holds no lock during the calls.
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
