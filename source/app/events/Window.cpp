#include "app/events/Window.h"
#include "app/events/EventLoop.h"
#include "app/events/MainLoop.h"
#include "app/events/WEventQueue.h"
#include "app/events/WTimers.h"
#include "core/DebugStream.h"
#include "core/MGAppInterface.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "core/ServiceRegistry.h"
#include "core/threads/ThEvent.h"

struct Wind_t {
    int32_t disposing;
    int32_t closing;  // not 0 after the close event was sent
    WEventProc proc;
    Wind next;
    WindowKind kind;
    int32_t refcon;
    int32_t hostPort;
    UHandle regions[2];
};

static Wind gCurWind;  // always null: this target has no current window

WMgrCore* GWMgrCore() { return GetModularizationInterface<WMgrCore>(); }

static bool IsLinked(OrNull<Wind> list, OrNull<Wind> window)
{
    while (list && list != window)
        list = (*list)->next;
    return list && window;
}

bool WMgrCore::IsValidWindow(OrNull<Wind> window) const { return IsLinked(m_windows, window); }

// Returns whether the window still exists. Events can name windows that were deleted since, and whose memory
// was reused.
static bool IsAlive(OrNull<Wind> window) { return GWMgrCore()->IsValidWindow(window) || IsLinked(GWMgrCore()->m_unlisted, window); }

static void Link(Wind* list, Wind window)
{
    (*window)->next = *list;
    *list = window;
}

static void Unlink(Wind* list, Wind window)
{
    while (*list && *list != window)
        list = &(**list)->next;
    if (*list)
        *list = (*window)->next;
}

static Wind* ListFor(WindowKind kind) { return kind == kWindowUnlisted ? &GWMgrCore()->m_unlisted : &GWMgrCore()->m_windows; }

// Writes "[Wind (0x...) hostPort=0x...]".
class DbgFmtWind : public DbgFmtToDebugStream {
public:
    explicit DbgFmtWind(Wind window) : m_window(window) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override
    {
        stream << "[Wind " << (m_window == wCURWIND ? "wCURWIND " : m_window == wAPPWIND ? "wAPPWIND " : "");
        Wind window = m_window == wCURWIND ? gCurWind : m_window == wAPPWIND ? GWMgrCore()->m_appWindow : m_window;
        if (!window)
            return stream << "(NULL) hostPort=NULL\"\"]";
        int32_t port = IsAlive(window) ? (*window)->hostPort : 0;
        return stream << "(" << DbgFmtPtr(window) << ") hostPort=" << DbgFmtPtr(reinterpret_cast<void*>(port)) << "]";
    }

private:
    Wind m_window;
};

Wind WCreate(WindowKind kind, OrNull<ConstPStr>, OrNull<WEventProc> proc, OrNull<const Rect*>, int32_t, int32_t, int32_t refcon)
{
    Wind window = NewHandleOf<Wind_t>();
    if (!window)
        return nullptr;
    (*window)->proc = proc;
    (*window)->kind = kind;
    (*window)->refcon = refcon;
    Link(ListFor(kind), window);
    return window;
}

void WDestroy(OrNull<Wind> window)
{
    if (!IsAlive(window) || (*window)->disposing || (*window)->closing)
        return;
    (*window)->closing = 1;
    WEvent close;
    close.what = kWEventClose;
    close.window = window;
    WSendEvent(close);
    if (!IsAlive(window))
        return;  // the window's procedure has shut the window manager down

    Unlink(ListFor((*window)->kind), window);
    (*window)->disposing = 1;
    (*window)->proc = nullptr;
    (*window)->refcon = 0;
    Link(&GWMgrCore()->m_unlisted, window);
    WEvent destroy;
    destroy.what = kWEventDestroy;
    destroy.window = GWMgrCore()->m_managerWindow;
    destroy.destroyed = window;
    (void)WQueueEvent(destroy, false, 7);  // if there is no memory for the event, the record is freed at shutdown
}

static void DisposeWindow(Wind window)
{
    WPurgeWindowEvents(window);
    while (WKillTimer(window, -1)) {
    }
    Unlink(&GWMgrCore()->m_unlisted, window);
    for (UHandle region : (*window)->regions)
        DSDisposeHandle(region);
    ClearMem(*window, sizeof(Wind_t));
    DSDisposeHandle(window);
}

static int32_t WindowManagerProc(WEvent* event, int32_t)
{
    if (event->what == kWEventDestroy && IsLinked(GWMgrCore()->m_unlisted, event->destroyed))
        DisposeWindow(event->destroyed);
    return 0;
}

static void LeaveNestedLoop()
{
    if (gProxyRootLoop && gNestingLevel == 1)
        EventLoop_Default::Inst()->Stop(0);
}

static bool PassesWhileStopping(int32_t what) { return what == kWEventClose || what == kWEventAppExit || what == kWEventDestroy; }

static int32_t Deliver(WEvent& event)
{
    if (event.what == kWEventDeferred)
        DBG_REPORT(kDWarn, "WSetup not called for deferred events");
    Wind_t* window = *event.window;
    return window->proc ? window->proc(&event, window->refcon) : 0;
}

// Sends an event to its window. Call only if that window exists.
static int32_t Send(WEvent& event)
{
    switch (event.what) {
    case kWEventProc:
        event.call.proc(event.call.args[0], event.call.args[1], event.call.args[2], event.call.args[3]);
        return 0;
    case kWEventLeaveLoop:
        LeaveNestedLoop();
        return 0;
    default:
        return Deliver(event);
    }
}

// Replaces the event's window by the one that really handles it. Returns whether that window still takes
// events.
static bool ResolveWindow(WEvent& event)
{
    event.window = WRealWind(event.window, 1);
    return IsAlive(event.window) && !(*event.window)->disposing;
}

int32_t WSendEvent(WEvent event)
{
    if (ResolveWindow(event))
        return MainLoop_Default::Inst()->IsStopping() && !PassesWhileStopping(event.what) ? 0 : Send(event);
    DBG_REPORT(kDWarnInternal, "WSendEvent to disposing window. event:[WEvent: who: " << DbgFmtWind(event.window)
                                   << ", what: " << event.what << "]");
    return 0;
}

int32_t WDispatchQueuedEvents()
{
    int32_t taken = 0;
    const uint32_t last = WLastPostedEvent();
    // Events queued after a stop stay in the queue. One of them may be the end of a run, and its unit is
    // closed only later.
    for (bool more = true; more && !MainLoop_Default::Inst()->IsStopping();) {
        WEvent event;
        taken = WGetEventPostedUpTo(last, &event, &more);
        if (!taken)
            break;
        if (ResolveWindow(event))
            Send(event);
    }
    return taken;
}

int32_t WEventAvail()
{
    ProcessOccurrences(GetOccurrenceManagerMainThreadGroupIndex());
    return WCountReadyEvents() > 0 || gMGApp->AppHasPendingWork();
}

Wind WRealWind(OrNull<Wind> window, Bool32 required)
{
    Wind real = window == wCURWIND ? gCurWind : window == wAPPWIND ? GWMgrCore()->m_appWindow : window;
    if (real || required <= 0)
        return real;
    DBG_REPORT(kDWarn, "WRealWind(): NULL window");
    return GWMgrCore()->m_appWindow;
}

static Wind_t* RecordOf(Wind window)
{
    Wind real = WRealWind(window, 1);
    return IsAlive(real) ? *real : nullptr;
}

void WSetEventProc(Wind window, OrNull<WEventProc> proc)
{
    if (Wind_t* record = RecordOf(window))
        record->proc = proc;
}

WindowKind WGetStyle(Wind window)
{
    Wind_t* record = RecordOf(window);
    return record ? record->kind : kUserWindow;
}

int32_t WGetHostPort(Wind window)
{
    Wind_t* record = RecordOf(window);
    return record ? record->hostPort : 0;
}

int32_t WBackgroundFlag() { return GWMgrCore()->m_flags >> 4 & 1; }

Wind WFirstSubWindow(OrNull<Wind> reserved)
{
    if (!reserved)
        return GWMgrCore()->m_windows;
    DBG_REPORT(kDWarnInternal, "WFirstSubWindow not implemented for non-null parent Wind.");
    return nullptr;
}

void WSleep(uint32_t delayMs) { ThSleep(delayMs); }

MgErr WMgrInit()
{
    WMgrCore* manager = GWMgrCore();
    manager->m_managerWindow = WCreate(kWindowOfManager, nullptr, WindowManagerProc, nullptr, 0, 0, int32_t(manager));
    manager->m_appWindow = WCreate(kWindowOfManager, nullptr, nullptr, nullptr, 0, 0, 0);
    return manager->m_managerWindow && manager->m_appWindow ? kNoErr : kMemErr;
}

// Frees the windows whose destroy events are queued, and drops all other events.
static void DrainQueue()
{
    WEvent event;
    while (WGetNextEvent(&event))
        if (event.what == kWEventDestroy && event.window == GWMgrCore()->m_managerWindow)
            WindowManagerProc(&event, 0);
}

void WMgrCloseUserWindows()
{
    gCurWind = nullptr;
    Wind& head = GWMgrCore()->m_windows;
    while (head && !((*head)->kind & (kWindowOfManager | kWindowKept)))
        WDestroy(head);
    DrainQueue();
}

void WMgrUninit()
{
    WMgrCore* manager = GWMgrCore();
    while (manager->m_windows)
        WDestroy(manager->m_windows);
    DrainQueue();
    while (manager->m_unlisted)  // windows that were never listed, or whose destroy event couldn't be queued
        DisposeWindow(manager->m_unlisted);
    manager->m_status = 0;
    manager->m_managerWindow = manager->m_appWindow = nullptr;
}
