// What lower folders ask of the panels.
#pragma once
#include "headless/interfaces/IRemotePanel.h"

IRemotePanel* GetRemotePanelInterface();
