#include "core/signals/Notifier.h"
#include "core/lists/CookieJar.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include <algorithm>
#include <atomic>
#include <memory>

using namespace fq::jq::services;

namespace fq::jq::services {

struct Notifier {
    INotificationEventHandler* handler;
    bool listsEvents;  // without a list it counts as a subscriber of every event, but isn't sent any
    std::vector<uint32_t> subscriptions;
    std::atomic<bool> destroyed{false};  // true once the creator's reference was released; deliveries may hold others

    bool Wants(uint32_t id) const { return std::find(subscriptions.begin(), subscriptions.end(), id) != subscriptions.end(); }
};

}  // namespace fq::jq::services

static RefCountedCookieJar<Notifier*> gNotifierJar;
static std::atomic<int32_t> gSubscriberCounts[kNotificationEventIDs];  // a broadcast without subscribers returns at once
static constinit Lock<"Notifier"> gStartLock;  // needed because subscribers on any thread can start the module

MgErr InitNotifireModule()
{
    std::lock_guard lock(gStartLock);
    MgErr err = gNotifierJar.IsValid() ? kNoErr : gNotifierJar.Create();
    if (err)
        DBG_REPORT(kDWarn, "Failed to initialise notifier module");
    return err;
}

void UninitNotifierModule()
{
    std::lock_guard lock(gStartLock);
    CookieList left;
    if (gNotifierJar.GetCookieList(left) == kNoErr)
        for (int32_t i = 0; i < left.Count(); i++)
            (void)DestroyNotifier(left.At(i));  // fails if the subscriber has just destroyed it
    gNotifierJar.Dispose();
}

static void CountSubscriber(const Notifier* notifier, int32_t change)
{
    if (!notifier->listsEvents)
        for (auto& count : gSubscriberCounts)
            count += change;
    for (uint32_t id : notifier->subscriptions)
        gSubscriberCounts[id] += change;
}

static void ReleaseNotifier(uint32_t cookie, Notifier* notifier)
{
    if (gNotifierJar.ReleaseCookie(cookie) != 1)
        return;
    CountSubscriber(notifier, -1);
    notifier->handler->Release();
    delete notifier;
}

static void CheckSubscription(const INotificationEventHandler* handler, const std::vector<uint32_t>& subscriptions)
{
    if (!handler) {
        DBG_REPORT(kDWarn, "callBackHndlr is not supplied while creating Notifier");
        throw JQExcept(kArgErr, nullptr, _fileName_, __LINE__);
    }
    for (uint32_t id : subscriptions)
        if (id >= kNotificationEventIDs)
            throw JQExcept(kArgErr, "unknown notification event", _fileName_, __LINE__);
}

uint32_t CreateNotifier(INotificationEventHandler* handler, OrNull<const std::vector<uint32_t>*> eventIdsOrNone)
{
    if (!gNotifierJar.IsValid()) {
        DBG_REPORT(kDWarn, "Notifier module is not initialized");
        return 0;
    }
    std::unique_ptr<Notifier> notifier(new Notifier{handler, eventIdsOrNone != nullptr, {}});
    if (eventIdsOrNone)
        notifier->subscriptions = *eventIdsOrNone;
    CheckSubscription(handler, notifier->subscriptions);
    handler->AddRef();
    CountSubscriber(notifier.get(), 1);
    uint32_t cookie = gNotifierJar.NewCookie(notifier.get());
    if (!cookie) {
        CountSubscriber(notifier.get(), -1);
        handler->Release();
        throw JQExcept(kMemErr, nullptr, _fileName_, __LINE__);
    }
    notifier.release();
    return cookie;
}

MgErr DestroyNotifier(uint32_t cookie)
{
    Notifier* notifier;
    if (!gNotifierJar.AcquireCookieInfo(cookie, &notifier))
        return kArgErr;
    bool first = !notifier->destroyed.exchange(true);
    if (first)
        ReleaseNotifier(cookie, notifier);  // releases the creator's reference
    ReleaseNotifier(cookie, notifier);
    return first ? kNoErr : kArgErr;
}

static void DeliverNotificationEvent(uint32_t cookie, const INotificationEvent* event, int32_t timeoutMs)
{
    if (timeoutMs == -1)
        DBG_REPORT(kDPrintf, "Waiting for notification(s) for ever! (not a common practice)");
    Notifier* notifier;
    if (!gNotifierJar.AcquireCookieInfo(cookie, &notifier))
        return;
    if (!notifier->destroyed && notifier->Wants(event->ID()))
        notifier->handler->Process(&event, 1);
    ReleaseNotifier(cookie, notifier);
}

void BroadcastNotificationEvent(INotificationEvent* event, int32_t timeoutMs, uint32_t senderCookieOrNone)
{
    uint32_t id = event->ID();
    if (id >= kNotificationEventIDs || gSubscriberCounts[id] == 0)
        return;
    CookieList notifiers;
    if (gNotifierJar.GetCookieList(notifiers))
        return;
    for (int32_t i = 0; i < notifiers.Count(); i++)
        if (notifiers.At(i) != senderCookieOrNone)
            DeliverNotificationEvent(notifiers.At(i), event, timeoutMs);
}
