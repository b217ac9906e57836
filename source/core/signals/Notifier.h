// Publishes events of the engine's services, such as the removal of a program unit. Every notifier that has
// subscribed to an event's id receives the event, on the publisher's thread, while no lock is held.
//
// A handler may be called on several threads at once. Once DestroyNotifier has returned, no new delivery begins, but
// one that had already begun may still be running. The last delivery is over when the handler's Release is called for
// the reference that CreateNotifier took.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <vector>

namespace fq::jq::services {

class INotificationEvent {
public:
    virtual int32_t AddRef() = 0;
    virtual int32_t Release() = 0;
    virtual uint32_t ID() const = 0;
    virtual INotificationEvent* Clone() const = 0;
    virtual ~INotificationEvent() = default;
};

class INotificationEventHandler {
public:
    virtual int32_t AddRef() = 0;
    virtual int32_t Release() = 0;
    // The events belong to the publisher and are valid only during the call. To keep an event, clone it or add a
    // reference.
    virtual void Process(const INotificationEvent** events, unsigned int count) = 0;
    virtual ~INotificationEventHandler() = default;
};

}  // namespace fq::jq::services

// Event ids are 0 to 35.
constexpr uint32_t kNotificationEventIDs = 36;

// Starts the module unless it already runs. Any thread may call this; each subscriber does before it creates a
// notifier.
MgErr InitNotifireModule();
// Destroys the remaining notifiers. No other thread may publish or subscribe meanwhile.
void UninitNotifierModule();

// Returns the notifier's cookie, or 0 if the module isn't started. Event ids are 0 to 35. Without a list of ids the
// notifier counts as a subscriber of every id but receives nothing. Throws a JQExcept: kArgErr for a null handler or
// an unknown id, kMemErr if memory is exhausted. It may also throw std::bad_alloc instead of kMemErr.
CPP_API uint32_t CreateNotifier(fq::jq::services::INotificationEventHandler* handler, OrNull<const std::vector<uint32_t>*> eventIdsOrNone);
MgErr DestroyNotifier(uint32_t cookie);  // returns kArgErr if the notifier doesn't exist

// Calls all subscribed handlers except that of the sender's own notifier; the sender's cookie may be 0. Handlers run
// during the call, so timeoutMs can't interrupt them. It must be at least 0: -1, for no limit, is reported as
// unusual.
void BroadcastNotificationEvent(fq::jq::services::INotificationEvent* event, int32_t timeoutMs, uint32_t senderCookieOrNone);
