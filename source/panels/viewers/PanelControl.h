// One of those who show a unit's panel may operate it: the panel here (or a development host's), or a client. Who wants to asks; the
// others wait in the order in which they have asked. Who has control may have to give it up after a time. Main loop.
#pragma once
#include "panels/viewers/RemoteFPObserver.h"

struct DSHeader;

// -- What a client says of a unit whose panel he shows
[[nodiscard]] MgErr RequestPanelControl(FPServerConnection& connection, Gexon* unit);  // he is told: no, later, or yes
void TellPanelControlAgain(FPServerConnection& connection, Gexon* unit);               // he has got the panel anew, and has forgotten it
void PanelControlAccepted(FPServerConnection& connection, Gexon* unit);                // from now on his time runs, if others wait
void ReleasePanelControl(FPServerConnection& connection, Gexon* unit);
// He shows the unit inside of another one's panel, whose status has changed. Control comes with that one unless somebody else has it, and is
// lost with it: he is told of both. Asking for the outer one changes nothing inside.
void FollowOuterPanel(RemoteFPObserver* inside, Gexon* unit, FPObserver::Status status);

// Takes control from the client who has it. The local panel gets it, or else the client who has waited longest.
enum ClientNotice : uint8_t { kClientHasLeft, kTellsClient };
void ReassignPanelControl(Gexon* unit, bool localTakes, ClientNotice notice);
void HostGivesUpControl(Gexon* unit);  // it is gone; who waits gets it
RemoteFPObserver* NextControlRequester(const Gexon* unit);  // null: nobody waits

// -- Who controls. Null: no client does
RemoteFPObserver* KQIsControlledByRemoteClient(OrNull<const Gexon*> unit);
struct RemoteControllerOfCall {
    FPServerConnection* connection = nullptr;  // null: no client controls the unit, nor one that calls it
    Gexon* unit = nullptr;                     // the one that he controls
};
RemoteControllerOfCall CheckCallersForRemoteController(DSHeader* header);

// Asks those whose time is over to give up control, and comes back by its timer when the next one's is.
void CheckControlTimeouts();
constexpr int32_t kControlTimer = 19;
