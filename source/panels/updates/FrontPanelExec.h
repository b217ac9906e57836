// Functions of the panels' updates for the execution system.
#pragma once
#include "components/IFrontPanelExec.h"

IFrontPanelExec* GetFrontPanelExec();
