// Notifies a context's observers of events, and then closes the context if its flags say so. Main thread only.
#pragma once
#include "components/Forward.h"
#include "platform/OutsideApi.h"
#include <memory>

enum CntxtNotificationKind : int32_t {
    kContextEnding = 3,         // each observer is removed after this notification
    kContextState0 = 5,         // execution state 0; states 1 to 5 are the numbers 6 to 10
    kContextOtherState = 11,
    kContextKQFree = 21,        // no caller reserves the unit any more
    kContextKQRemoved = 22,
    kContextKQDeleted = 23,
    kContextKQDoneStarted = 24,
    kContextKQDoneComplete = 25,
    kContextServerStarted = 31,
    kContextServerStopped = 33,
};

struct CntxtNotification {
    uint32_t observerID;
    CntxtNotificationKind what;
    JQContext* where;
    void* who;      // subject of the event, mostly a unit; may be null
    uint32_t oldName;
};

class CntxtObserver {
public:
    virtual ~CntxtObserver() = default;
    virtual void Notify(std::unique_ptr<CntxtNotification> notification) = 0;
    virtual bool WantsNotification(CntxtNotificationKind kind) = 0;

    uint32_t m_id = 0;
    uint32_t m_ghost = 0;  // while it isn't 0, the observer isn't notified
};

// If an observer throws a JQExcept, the others are still notified. `who` is the unit that the event is about.
void CntxtNotifyObservers(JQContext* context, CntxtNotificationKind kind, OrNull<void*> who = nullptr, uint32_t unused = 0);
// States 0 to 5 become kContextState0 and the five numbers after it; all others become kContextOtherState.
CPP_API void CntxtNotifyStateChange(JQContext* context, int32_t state);  // doesn't close the context
