// Functions of the panels for the applications' properties and methods.
#pragma once
#include "server/NetworkServers.h"

IPanelServer* GetPanelServer();
