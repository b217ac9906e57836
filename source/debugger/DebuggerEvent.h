// Events of units that are being debugged. Subscribers register for an event's number; see core/signals/Notifier.h.
#pragma once
#include "core/Surely.h"
#include "components/Forward.h"
#include "core/signals/NotificationEvent.h"
#include "core/signals/Notifier.h"

class DebuggerEvent : public NotificationEvent {
public:
    explicit DebuggerEvent(Gexon* unit) : unit(unit) { gNumDebuggerEvent++; }
    DebuggerEvent(const DebuggerEvent& other) : NotificationEvent(other), unit(other.unit) { gNumDebuggerEvent++; }
    ~DebuggerEvent() override { gNumDebuggerEvent--; }

    Gexon* const unit;

    static inline std::atomic<int32_t> gNumDebuggerEvent = 0;  // the number of existing events; the shutdown reports any that are left
};

template <class Event, uint32_t id> class DebuggerEventOf : public DebuggerEvent {
public:
    using DebuggerEvent::DebuggerEvent;
    uint32_t ID() const override { return id; }
    fq::jq::services::INotificationEvent* Clone() const override { return new Event(static_cast<const Event&>(*this)); }
};

struct DbgEvent_KQPaused : DebuggerEventOf<DbgEvent_KQPaused, 1> { using DebuggerEventOf::DebuggerEventOf; };
struct DbgEvent_KQUnpaused : DebuggerEventOf<DbgEvent_KQUnpaused, 2> { using DebuggerEventOf::DebuggerEventOf; };
struct DbgEvent_ShowBreakObj : DebuggerEventOf<DbgEvent_ShowBreakObj, 4> {
    DbgEvent_ShowBreakObj(Gexon* unit, uint32_t node, bool isNode) : DebuggerEventOf(unit), object(node), isNode(isNode) {}
    uint32_t object;
    bool isNode;  // true for a node, false for a wire
};
struct DbgEvent_LastPendingNodeFired : DebuggerEventOf<DbgEvent_LastPendingNodeFired, 5> { using DebuggerEventOf::DebuggerEventOf; };
struct DbgEvent_HiliteOff : DebuggerEventOf<DbgEvent_HiliteOff, 6> { using DebuggerEventOf::DebuggerEventOf; };
struct DbgEvent_StartHiliting : DebuggerEventOf<DbgEvent_StartHiliting, 7> {
    DbgEvent_StartHiliting(Gexon* unit, int32_t lastNodeOrNone) : DebuggerEventOf(unit), lastNode(lastNodeOrNone) {}
    int32_t lastNode;
};
struct DbgEvent_RemoveHiliteKQ : DebuggerEventOf<DbgEvent_RemoveHiliteKQ, 8> { using DebuggerEventOf::DebuggerEventOf; };
struct DbgEvent_SubKQCall : DebuggerEventOf<DbgEvent_SubKQCall, 10> {
    DbgEvent_SubKQCall(Gexon* unit, bool entering, int32_t callerNodeOrNone, int32_t callerRefOrNone)
        : DebuggerEventOf(unit), entering(entering), callerNode(callerNodeOrNone), callerID(callerRefOrNone)
    {
    }
    bool entering;
    int32_t callerNode, callerID;
};

// Sends an event to its subscribers, as in Raise(DbgEvent_KQPaused(unit)). Errors are ignored: the caller continues even if
// a subscriber can't be told.
template <class Event> void Raise(Event event)
{
    Surely([&] { BroadcastNotificationEvent(&event, 0, 0); });
}
