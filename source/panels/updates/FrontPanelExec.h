// How execution reaches the updates of panels.
#pragma once
#include "components/IFrontPanelExec.h"

IFrontPanelExec* GetFrontPanelExec();
