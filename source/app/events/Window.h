// Windows of an engine without a screen: a window is an event procedure that others post and send to.
// Windows are made and destroyed on the start-up thread.
#pragma once
#include "app/events/WEvent.h"
#include "platform/OutsideApi.h"

using WEventProc = int32_t (*)(WEvent* event, int32_t refcon);
struct Rect;

enum WindowKind : int32_t {
    kUserWindow = 0,
    kWindowOfManager = 0x2000,  // stays when the user's windows are closed, as does 0x8000
    kWindowUnlisted = 0x4000,
    kWindowKept = 0x8000,
};

extern "C" {
// Null: out of memory. Only kind, procedure and refcon matter here.
Wind WCreate(WindowKind kind, OrNull<ConstPStr> title, OrNull<WEventProc> proc, OrNull<const Rect*> rect, int32_t unused, int32_t unused2,
             int32_t refcon);
// The window gets a close event at once and nothing more; its record goes when the main loop comes by. A window
// that is not there, or no more, is left alone.
void WDestroy(OrNull<Wind> window);  // one that has gone is left alone

// Delivers now, on this thread. The result of the window's procedure, else 0; windows that are gone get nothing.
int32_t WSendEvent(WEvent event);
int32_t WDispatchQueuedEvents();  // those that are ready now; what they post waits for the next call
int32_t WEventAvail();

// Resolves wCURWIND and wAPPWIND; when a window is required and there is none, the application window.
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
    virtual bool IsValidWindow(OrNull<Wind> window) const = 0;  // of any address
};

class WMgrCore : public WMServer {
public:
    bool IsValidWindow(OrNull<Wind> window) const override;

    uint32_t m_status = 0;
    Wind m_windows = nullptr;    // newest first, linked by the records
    Wind m_unlisted = nullptr;   // windows that are not shown in the list, and destroyed ones until they are freed
    uint32_t m_flags = 0;        // bit 4: the background flag
    Wind m_managerWindow = nullptr;
    Wind m_appWindow = nullptr;
};
WMgrCore* GWMgrCore();

MgErr WMgrInit();
void WMgrCloseUserWindows();
void WMgrUninit();
