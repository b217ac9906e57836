// The procedure of the application window, where all application events arrive, and the filter that holds
// them back while the engine isn't ready for them.
#pragma once
#include "app/events/WEventQueue.h"
#include <atomic>

int32_t JQMainEventProc(WEvent* event, int32_t refcon);
int32_t JQDefaultEventFilterProc(const WQEvent* entry);

// Who handles a command code of WPostCodeEvent. On the start-up thread; the last one registered for a code counts,
// null takes it back. Codes without a handler do nothing.
using CodeHandler = void (*)(const uint32_t args[8]);  // the arguments that the code's row in CODE_EVENTS names
void RegisterCodeHandler(CodeEvent code, OrNull<CodeHandler> handler);
// The same for timers of the application window.
using TimerHandler = void (*)();
void RegisterTimerHandler(TimerNumber timerId, OrNull<TimerHandler> handler);

extern int32_t gDoneWithEndOfLaunch;  // 1 once the start-up application runs and the welcome line is out
extern std::atomic<int32_t> gJQClientExiting;  // outside code, or the engine, is about to leave
constexpr int32_t kQuitAgainTimer = 208;
