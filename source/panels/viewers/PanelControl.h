// Control of a unit's panel: only one of the observers that show it may operate it, either the panel here (or at a development host),
// or a client. Others can ask for control, and get it in that order. If others wait, the observer in control may have to give it up
// after a time. Main loop only.
#pragma once
#include "panels/viewers/RemoteFPObserver.h"

struct DSHeader;

// -- Requests of a client that shows the unit's panel
[[nodiscard]] MgErr RequestPanelControl(FPServerConnection& connection, Gexon* unit);  // the client is told: no, later or yes
// Call after the client has been sent the panel again, because it has then forgotten whether it has control.
void TellPanelControlAgain(FPServerConnection& connection, Gexon* unit);
void PanelControlAccepted(FPServerConnection& connection, Gexon* unit);                // starts the client's time, if others wait
void ReleasePanelControl(FPServerConnection& connection, Gexon* unit);
// Call when a client shows this unit inside another unit's panel, and its status at that panel has changed. The client gets control of
// both panels together, unless another observer controls the inner one, and loses both together; it is notified of both. A mere request
// for control of the outer panel has no effect on the inner one.
void FollowOuterPanel(RemoteFPObserver* inside, Gexon* unit, FPObserver::Status status);

enum ClientNotice : uint8_t { kClientHasLeft, kTellsClient };
// Takes control away from the client that has it. It passes to the local panel if localTakes is set, else to the client that has waited
// longest.
void ReassignPanelControl(Gexon* unit, bool localTakes, ClientNotice notice);
void HostGivesUpControl(Gexon* unit);  // call when the host has disconnected: control passes to the next that waits
RemoteFPObserver* NextControlRequester(const Gexon* unit);  // null if no client waits

// Returns whether the client shows the unit's panel, and operates it or would get control at once.
bool MayOperate(const FPServerConnection& connection, const Gexon* unit);

// -- Who has control. Null: no client
RemoteFPObserver* KQIsControlledByRemoteClient(OrNull<const Gexon*> unit);
struct RemoteControllerOfCall {
    FPServerConnection* connection = nullptr;  // null: no client controls the unit or any unit that calls it
    Gexon* unit = nullptr;                     // the unit that the client controls
};
RemoteControllerOfCall CheckCallersForRemoteController(DSHeader* header);

// Asks clients whose time is over to give up control, and sets its timer for the next one.
void CheckControlTimeouts();
constexpr int32_t kControlTimer = 19;
