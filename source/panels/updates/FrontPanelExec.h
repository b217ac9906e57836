// How execution reaches the updates of panels.
#pragma once
#include "headless/interfaces/IFrontPanelExec.h"

IFrontPanelExec* GetFrontPanelExec();
