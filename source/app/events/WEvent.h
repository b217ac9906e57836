// The events by which any thread passes work to the start-up thread.
#pragma once
#include "components/CodeEvents.h"
#include "core/Types.h"

class JQContext;
class PathRef;
struct Wind_t;
using Wind = Wind_t**;  // from WCreate, or wCURWIND or wAPPWIND
inline const Wind wCURWIND = reinterpret_cast<Wind>(-1);  // the current window
inline const Wind wAPPWIND = reinterpret_cast<Wind>(-2);  // the application window, which receives nearly all events

enum WEventCode : int32_t {
    kWEventProc = -145,        // calls a procedure
    kWEventAppExit = -144,
    kWEventAppInit = -143,
    kWEventDestroy = -134,     // frees a destroyed window
    kWEventQuit = -19,
    kWEventOpenDocument = -18,
    kWEventClose = -4,         // sent to a window that is about to be destroyed
    kWEventEndOfLaunch = -2,
    kWEventTimer = 32,
    kWEventLeaveLoop = 52,     // leaves the nested event loop while a proxy root loop is active
    kWEventDeferred = 56,
    kWEventCode = QueuedCodeEvent::kWhat,  // a command code with arguments; the negative value means the same
};

using WProc = void (*)(void*, void*, void*, void*);
using WHoldProc = int32_t (*)(void*, void*, void*, void*);  // returns non-zero to hold the event back for now

struct WEvent {
    int32_t what = 0;
    Wind window = nullptr;
    // Depth of nested unit calls at which the event may be handled; -1 for any.
    int32_t level = 0;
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
            PathRef* path;  // owned by the event
            int16_t flags;
            Wind window;         // wAPPWIND if no window waits for the result
            JQContext* context;  // null means the main context
        } document;
        struct {
            int32_t code;
            uint32_t args[8];
        } command;
    };
};
static_assert(sizeof(WEvent) == 52);

// Compares what and window. For procedure events also compares the procedure and its arguments, for command
// codes the code and its first seven arguments.
bool EventsEqual(const WEvent& a, const WEvent& b);
