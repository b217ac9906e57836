// Windows of an engine without a screen. A window is an event procedure to which other code posts or sends
// events. Create and destroy windows on the start-up thread only.
#pragma once
#include "app/events/WEvent.h"
#include "platform/OutsideApi.h"

using WEventProc = int32_t (*)(WEvent* event, int32_t refcon);
struct Rect;

enum WindowKind : int32_t {
    kUserWindow = 0,
    kWindowOfManager = 0x2000,  // not closed by WMgrCloseUserWindows; nor is a window with kWindowKept
    kWindowUnlisted = 0x4000,
    kWindowKept = 0x8000,
};

extern "C" {
// Returns null when memory is exhausted. Only kind, proc and refcon have an effect.
Wind WCreate(WindowKind kind, OrNull<ConstPStr> title, OrNull<WEventProc> proc, OrNull<const Rect*> rect, int32_t unused, int32_t unused2,
             int32_t refcon);
// Sends the window a close event at once; it receives no events afterwards. The main loop frees its record
// later. Does nothing if the window is null or already destroyed.
void WDestroy(OrNull<Wind> window);

// Delivers the event at once, on the calling thread. Returns the result of the window's procedure, or 0 if
// the window is destroyed or has none.
int32_t WSendEvent(WEvent event);
int32_t WDispatchQueuedEvents();  // handles the events that are ready now; events that they post wait for the next call
int32_t WEventAvail();

// Returns the window that wCURWIND or wAPPWIND stands for, or the given one. If `required` is set and there is
// no such window, returns the application window.
Wind WRealWind(OrNull<Wind> window, Bool32 required);
void WSetEventProc(Wind window, OrNull<WEventProc> proc);
OUTSIDE_API WindowKind WGetStyle(Wind window);
OUTSIDE_API int32_t WGetHostPort(Wind window);
int32_t WBackgroundFlag();
OUTSIDE_API Wind WFirstSubWindow(OrNull<Wind> reserved);
OUTSIDE_API void WSleep(uint32_t delayMs);
}

class WMServer {
public:
    virtual ~WMServer() = default;
    virtual bool IsValidWindow(OrNull<Wind> window) const = 0;  // accepts any address
};

class WMgrCore : public WMServer {
public:
    bool IsValidWindow(OrNull<Wind> window) const override;

    uint32_t m_status = 0;
    Wind m_windows = nullptr;    // newest first, linked by the records
    Wind m_unlisted = nullptr;   // windows missing from m_windows on purpose, and destroyed ones until they are freed
    uint32_t m_flags = 0;        // bit 4: the background flag
    Wind m_managerWindow = nullptr;
    Wind m_appWindow = nullptr;
};
WMgrCore* GWMgrCore();

MgErr WMgrInit();
void WMgrCloseUserWindows();
void WMgrUninit();
