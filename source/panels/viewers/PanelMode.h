// What becomes of a unit while somebody shows its panel from another machine. Main loop.
#pragma once
#include "components/Forward.h"

// A unit that clients show, or are about to, is not for editing. Before the first comes, and after the last has gone.
void EnterRemotePanelMode(Gexon* unit);
void LeaveRemotePanelMode(Gexon* unit);
void SwitchModes(Gexon* unit);  // between editing and running, while it is idle

// The unit's panel is loaded as long as a client or a development host shows it: its code tells of new values, and waits for
// the panel where it asks for that. After somebody has come or gone.
[[nodiscard]] MgErr UpdatePanelStatus(Gexon* unit);  // kMemErr: nobody will see its values
void HostShowsPanel(Gexon* unit, bool shows);  // which then has all values, and hears of new ones
void SetShownByHost(Gexon* unit, bool isShown);
