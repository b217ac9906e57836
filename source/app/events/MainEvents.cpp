#include "app/events/MainEvents.h"
#include "app/AppInfo.h"
#include "app/AppState.h"
#include "app/start/EndOfLaunch.h"
#include "app/events/EventLoop.h"
#include "app/events/OpenDocument.h"
#include "app/events/PostEvents.h"
#include "app/start/QuitPath.h"
#include "app/start/StartUp.h"
#include "app/events/Window.h"
#include "core/DebugStream.h"
#include <map>

std::atomic<int32_t> gJQClientExiting;

static bool HandledDuringStart(int32_t what) { return what == kWEventAppInit || what == kWEventDestroy; }

int32_t JQDefaultEventFilterProc(const WQEvent* entry)
{
    const WEvent& event = entry->event;
    return IgnoreDueToNestingFlags(entry->loops) || gNestingLevel > int32_t(entry->loops & kLoopLevelMask) ||
           (!gAppInitialized && !HandledDuringStart(event.what)) ||
           (event.level != -1 && event.level < gJQInternals.callNestingLevel);
}

static void HandleQuitRequest()
{
    if (WIsAtRootLevel() && gJQInternals.callNestingLevel == 0)
        DoQuitExit();
    else
        (void)WPostQuitEvent();
}

static void QuitAgain()
{
    (void)WPostQuitEvent();
    gJQClientExiting = 1;
}

// Command codes that only older components post.
struct RetiredEvent {
    int32_t code;
    _DebugOutputLevel severity;
    const char* report;
};
static constexpr RetiredEvent kRetiredEvents[] = {
    {3, kDWarn, "Why is someone still using this old event"},
    {25, kDPrintf, "kDownloadTestSet event no longer supported"},
    {30, kDWarn, "Why is a this target sending a KQ?"},
    {31, kDWarn, "Why is a this target sending a Library?"},
};

static std::map<int32_t, CodeHandler> gCodeHandlers;
static std::map<int32_t, TimerHandler> gTimerHandlers = {{kQuitAgainTimer, QuitAgain}};

template <class Handlers, class Handler> static void Register(Handlers& handlers, int32_t number, Handler handler)
{
    if (handler)
        handlers[number] = handler;
    else
        handlers.erase(number);
}

void RegisterCodeHandler(CodeEvent code, OrNull<CodeHandler> handler) { Register(gCodeHandlers, code, handler); }
void RegisterTimerHandler(int32_t timerId, OrNull<TimerHandler> handler) { Register(gTimerHandlers, timerId, handler); }

static void HandleTimer(int32_t id)
{
    if (const auto handler = gTimerHandlers.find(id); handler != gTimerHandlers.end())
        handler->second();
}

static void HandleCode(int32_t code, const uint32_t args[8])
{
    for (const RetiredEvent& event : kRetiredEvents)
        if (event.code == code)
            DBG_REPORT(event.severity, event.report);
    if (auto handler = gCodeHandlers.find(code); handler != gCodeHandlers.end())
        handler->second(args);
}

int32_t JQMainEventProc(WEvent* event, int32_t)
{
    switch (event->what) {
    case kWEventAppInit: AppInitialize(); break;
    case kWEventAppExit: AppUninitialize(); break;
    case kWEventQuit: HandleQuitRequest(); break;
    case kWEventOpenDocument: HandleOpenDocument(event); break;
    case kWEventEndOfLaunch: EndOfLaunch(); break;
    case kWEventTimer: HandleTimer(event->timerId); break;
    case kWEventCode:
    case -kWEventCode: HandleCode(event->command.code, event->command.args); break;
    }
    return 0;
}
