// What happens in a context is told to its observers, and then to the rule that closes some contexts by themselves.
// Main thread.
#pragma once
#include "components/Forward.h"
#include "platform/OutsideApi.h"
#include <memory>

enum CntxtNotificationKind : int32_t {
    kContextEnding = 3,         // each observer is dropped when it hears of it
    kContextState0 = 5,         // 5 to 10: execution states 0 to 5
    kContextOtherState = 11,
    kContextKQFree = 21,        // no caller has it reserved any more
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
    void* who;      // what it is about, mostly a unit; may be null
    uint32_t oldName;
};

class CntxtObserver {
public:
    virtual ~CntxtObserver() = default;
    virtual void Notify(std::unique_ptr<CntxtNotification> notification) = 0;
    virtual bool WantsNotification(CntxtNotificationKind kind) = 0;

    uint32_t m_id = 0;
    uint32_t m_ghost = 0;  // not 0: it hears nothing for now
};

// A JQExcept of one observer keeps nothing from the others.
void CntxtNotifyObservers(JQContext* context, CntxtNotificationKind kind, OrNull<void*> who = nullptr, uint32_t unused = 0);  // who: the unit that it is about
// States 0 to 5 reach the observers as kContextState0 and the events behind it, all others as kContextOtherState.
OUTSIDE_API void CntxtNotifyStateChange(JQContext* context, int32_t state);  // only for observers
