// Functions of the panels for lower folders.
#pragma once
#include "components/IRemotePanel.h"

IRemotePanel* GetRemotePanelInterface();

inline constinit bool gInFinishDownload = false;  // true while a unit from a development host is being loaded. Main thread only
