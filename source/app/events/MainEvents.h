// JQMainEventProc is the event procedure of the application window, which receives all application events.
// JQDefaultEventFilterProc holds events back until the engine is ready for them.
#pragma once
#include "app/events/WEventQueue.h"
#include <atomic>

int32_t JQMainEventProc(WEvent* event, int32_t refcon);
int32_t JQDefaultEventFilterProc(const WQEvent* entry);

// Sets the function that handles a command code of WPostCodeEvent. Replaces an earlier handler for the code;
// null removes it. Codes without a handler are ignored. Call on the start-up thread.
using CodeHandler = void (*)(const uint32_t args[8]);  // args: as listed for the code in CODE_EVENTS
void RegisterCodeHandler(CodeEvent code, OrNull<CodeHandler> handler);
// Sets the function that handles a timer of the application window. Replaces an earlier handler; null removes
// it. Call on the start-up thread.
using TimerHandler = void (*)();
void RegisterTimerHandler(int32_t timerId, OrNull<TimerHandler> handler);

extern int32_t gDoneWithEndOfLaunch;  // 1 once the start-up application runs and the welcome line has been printed
extern std::atomic<int32_t> gJQClientExiting;  // set when outside code disconnects, or the engine is about to end
constexpr int32_t kQuitAgainTimer = 208;
