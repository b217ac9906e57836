// Prepares units for being shown on other machines. Main loop only.
#pragma once
#include "components/Forward.h"

// A unit can't be edited while clients show it. Call EnterRemotePanelMode before the first client gets the unit, and
// LeaveRemotePanelMode after the last one has closed it.
void EnterRemotePanelMode(Gexon* unit);
void LeaveRemotePanelMode(Gexon* unit);
void SwitchModes(Gexon* unit);  // switches between editing and running while the unit is idle

// Call after a client or development host has opened or closed the unit's panel. As long as any of them shows it, the panel counts as
// loaded: the unit's code reports new values, and waits for the panel where it has to.
[[nodiscard]] MgErr UpdatePanelStatus(Gexon* unit);  // after kMemErr its values won't be shown
void HostShowsPanel(Gexon* unit, bool shows);  // the host then gets all values, and is notified of new ones
void SetShownByHost(Gexon* unit, bool isShown);
