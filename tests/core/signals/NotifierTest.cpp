/*
 * Publishes events to recording handlers and checks who receives what. A fixture starts and stops
 * the notifier module around each test. Handlers keep the IDs they got and count references, which
 * shows whether a notifier still holds them; CreateNotifier and Broadcast are the two ends of the
 * path.
 */
#include "core/JQExcept.h"
#include "core/signals/Notifier.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>
#include <functional>

using namespace fq::jq::services;

namespace {

struct Event : INotificationEvent {
    explicit Event(uint32_t id) : id(id) {}
    int32_t AddRef() override { return 1; }
    int32_t Release() override { return 1; }
    uint32_t ID() const override { return id; }
    INotificationEvent* Clone() const override { return new Event(id); }
    uint32_t id;
};

struct Handler : INotificationEventHandler {
    int32_t AddRef() override { return ++refs; }
    int32_t Release() override { return --refs; }
    void Process(const INotificationEvent** events, unsigned int count) override
    {
        for (unsigned int i = 0; i < count; i++)
            received.push_back(events[i]->ID());
        if (onEvent)
            onEvent();
    }
    int32_t refs = 0;
    std::vector<uint32_t> received;
    std::function<void()> onEvent;
};

// The tests look at received right after this returns, so the deliveries have to be over by then.
void Broadcast(uint32_t id, uint32_t sender = 0)
{
    Event event(id);
    BroadcastNotificationEvent(&event, 100, sender);
}

// A result of 0 without an exception becomes kFailureErr, so a silent refusal cannot pass for a
// thrown error.
MgErr ErrorOfCreate(INotificationEventHandler* handler, std::vector<uint32_t> ids)
{
    try {
        return CreateNotifier(handler, &ids) ? kNoErr : kFailureErr;
    } catch (const JQExcept& e) {
        return e.err();
    }
}

class NotifierTest : public testing::Test {
protected:
    NotifierTest() { EXPECT_EQ(InitNotifireModule(), kNoErr); }
    ~NotifierTest() { UninitNotifierModule(); }

    uint32_t Subscribe(Handler& handler, std::vector<uint32_t> ids) { return CreateNotifier(&handler, &ids); }

    Handler handler, a, b, all;  // declared first, so that they outlive their notifiers
};

TEST_F(NotifierTest, DeliversWhatWasSubscribed)
{
    uint32_t notifierA = Subscribe(a, {3, 7}), notifierB = Subscribe(b, {7});
    // Without a list of IDs the notifier gets nothing, rather than everything.
    CreateNotifier(&all, nullptr);
    for (uint32_t id : {3, 5, 7, 35, 36, -1})
        Broadcast(id);
    // The sender is skipped: a stays at {3, 7}, while b gets a second 7.
    Broadcast(7, notifierA);
    EXPECT_EQ(a.received, (std::vector<uint32_t>{3, 7}));
    EXPECT_EQ(b.received, (std::vector<uint32_t>{7, 7}));
    EXPECT_TRUE(all.received.empty());

    EXPECT_EQ(DestroyNotifier(notifierB), kNoErr);
    EXPECT_EQ(DestroyNotifier(notifierB), kArgErr);
    EXPECT_EQ(b.refs, 0);
    Broadcast(7);
    EXPECT_EQ(b.received.size(), 2u);
    EXPECT_EQ(a.received.size(), 3u);
}

// A subscriber unsubscribes during its own delivery. The handler lives until that delivery has returned, even if other threads
// publish meanwhile, and gets no further events.
TEST_F(NotifierTest, DestroyedDuringADeliveryItEndsWithIt)
{
    uint32_t notifier = Subscribe(handler, {1});
    handler.onEvent = [&] {
        EXPECT_EQ(DestroyNotifier(notifier), kNoErr);
        EXPECT_EQ(DestroyNotifier(notifier), kArgErr);
        EXPECT_EQ(handler.refs, 1);
        // Must not reach the handler again; otherwise this callback would run inside itself and
        // received would grow past one entry.
        Broadcast(1);
    };
    Broadcast(1);
    EXPECT_EQ(handler.received.size(), 1u);
    EXPECT_EQ(handler.refs, 0);
}

TEST_F(NotifierTest, RefusesBadSubscriptions)
{
    DebugLines lines;
    // One bad ID refuses the whole list, though 1 is valid, and it does so without a debug line.
    EXPECT_EQ(ErrorOfCreate(&handler, {1, 36}), kArgErr);
    EXPECT_EQ(ErrorOfCreate(nullptr, {1}), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "callBackHndlr is not supplied while creating Notifier"}}));
    EXPECT_EQ(handler.refs, 0);
}

TEST_F(NotifierTest, StopsWithItsNotifiersAndStartsAgain)
{
    // The returned notifiers are dropped, so the 200 references have to be released by the
    // module's stop.
    for (int i = 0; i < 200; i++)
        Subscribe(handler, {2});
    UninitNotifierModule();
    EXPECT_EQ(handler.refs, 0);
    DebugLines lines;
    EXPECT_EQ(Subscribe(handler, {2}), 0u);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Notifier module is not initialized"}}));

    ASSERT_EQ(InitNotifireModule(), kNoErr);
    // One new subscription gives one delivery: the 200 from before the stop must not come back.
    Subscribe(handler, {2});
    Broadcast(2);
    EXPECT_EQ(handler.received.size(), 1u);
}

TEST_F(NotifierTest, ReportsAWaitWithoutLimit)
{
    DebugLines lines;
    Subscribe(handler, {4});
    Event event(4);
    // The limit of -1 means no limit; it is reported, but the event is still delivered.
    BroadcastNotificationEvent(&event, -1, 0);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "Waiting for notification(s) for ever! (not a common practice)"}}));
    EXPECT_EQ(handler.received.size(), 1u);
}

}  // namespace
