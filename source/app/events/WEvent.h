// The records in which every thread hands work to the start-up thread.
#pragma once
#include "components/CodeEvents.h"
#include "core/Types.h"

class JQContext;
class PathRef;
struct Wind_t;
using Wind = Wind_t**;  // from WCreate, or one of the next two
inline const Wind wCURWIND = reinterpret_cast<Wind>(-1);  // the current window
inline const Wind wAPPWIND = reinterpret_cast<Wind>(-2);  // the application window, which nearly every event goes to

enum WEventCode : int32_t {
    kWEventProc = -145,        // calls a procedure
    kWEventAppExit = -144,
    kWEventAppInit = -143,
    kWEventDestroy = -134,     // disposes of a destroyed window
    kWEventQuit = -19,
    kWEventOpenDocument = -18,
    kWEventClose = -4,         // to a window that is about to go
    kWEventEndOfLaunch = -2,
    kWEventTimer = 32,
    kWEventLeaveLoop = 52,     // leaves the nested event loop while a proxy root loop is active
    kWEventDeferred = 56,
    kWEventCode = QueuedCodeEvent::kWhat,  // a command code with arguments; so is its negative
};

using WProc = void (*)(void*, void*, void*, void*);
using WHoldProc = int32_t (*)(void*, void*, void*, void*);  // non-zero: not yet

struct WEvent {
    int32_t what = 0;
    Wind window = nullptr;
    int32_t level = 0;  // of nested unit calls at which it may be handled; -1: any
    int32_t flag = 0;   // 1 in procedure and timer events
    union {
        uint32_t data[9] = {};
        struct {
            WProc proc;
            void* args[4];
            WHoldProc hold;
        } call;
        int32_t timerId;
        Wind destroyed;
        struct {
            PathRef* path;  // the event's
            int16_t flags;
            Wind window;         // wAPPWIND: nobody watches
            JQContext* context;  // null: the main one
        } document;
        struct {
            int32_t code;
            uint32_t args[8];
        } command;
    };
};
static_assert(sizeof(WEvent) == 52);

// The same what and window; procedure events also in procedure and arguments, command codes in code and
// their first seven arguments.
bool EventsEqual(const WEvent& a, const WEvent& b);
