// What lower folders ask of the panels.
#pragma once
#include "components/IRemotePanel.h"

IRemotePanel* GetRemotePanelInterface();

inline constinit bool gInFinishDownload = false;  // a unit that a development host has sent is being loaded. Main thread
