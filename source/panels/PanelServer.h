// What the applications' properties and methods ask of the panels.
#pragma once
#include "server/NetworkServers.h"

IPanelServer* GetPanelServer();
