// The engine's publish-and-subscribe channel for events of its services, such as the removal of a program unit.
// An event goes to every notifier that subscribed to its id, on the publisher's thread, without any lock held.
//
// A handler may be called on several threads at once. A delivery that had begun before DestroyNotifier may still be
// running when that returns; none begins afterwards. The last one is over when the handler's Release is called for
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
    // The events belong to the publisher and end with the call: clone or count what is to stay.
    virtual void Process(const INotificationEvent** events, unsigned int count) = 0;
    virtual ~INotificationEventHandler() = default;
};

}  // namespace fq::jq::services

// Event ids are 0 to 35.
constexpr uint32_t kNotificationEventIDs = 36;

// Starts the module unless it runs. Any thread may ask, so each subscriber does before it creates a notifier.
MgErr InitNotifireModule();
// Destroys the notifiers that are left. Nobody may publish or subscribe meanwhile.
void UninitNotifierModule();

// The notifier's cookie; 0: the module is not started. Without a list it counts as a subscriber of every id but
// receives nothing. Throws a JQExcept with kArgErr without a handler or for an unknown id, with kMemErr without
// memory, or std::bad_alloc, which counts as the same.
OUTSIDE_API uint32_t CreateNotifier(fq::jq::services::INotificationEventHandler* handler, OrNull<const std::vector<uint32_t>*> eventIdsOrNone);  // ids from 0 to 35
MgErr DestroyNotifier(uint32_t cookie);  // kArgErr: no live notifier

// The sender's own notifier, which may be 0, is left out. Handlers run inside the call, so no time limit can cut
// them short; -1, no limit, is unusual and reported.
// timeoutMs: from 0. There is no wait without a limit.
void BroadcastNotificationEvent(fq::jq::services::INotificationEvent* event, int32_t timeoutMs, uint32_t senderCookieOrNone);
