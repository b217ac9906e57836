// The procedure of the application window, where all application events arrive, and the filter that holds
// them back while the engine isn't ready for them.
#pragma once
#include "app/WEventQueue.h"

int32_t JQMainEventProc(WEvent* event, int32_t refcon);
int32_t JQDefaultEventFilterProc(const WQEvent* entry);

extern int32_t gDoneWithEndOfLaunch;  // 1 once the start-up application runs and the welcome line is out
extern int32_t gJQClientExiting;
constexpr int32_t kQuitAgainTimer = 208;
