#include "exec/notices/KQNotifications.h"
#include "context/IKQExecutionState.h"
#include <gtest/gtest.h>
#include <memory>

namespace {

using namespace fq::jq::services;

struct Subscriber : INotificationEventHandler {
    int32_t AddRef() override { return 1; }
    int32_t Release() override { return 1; }
    void Process(const INotificationEvent** events, unsigned int count) override
    {
        for (unsigned int i = 0; i < count; i++)
            kept.emplace_back(events[i]->Clone());
    }
    std::vector<std::unique_ptr<INotificationEvent>> kept;
};

}  // namespace

TEST(KQNotifications, ReachSubscribersAndCountWhatTheyKeep)
{
    ASSERT_EQ(InitNotifireModule(), kNoErr);
    Subscriber subscriber;
    const std::vector<uint32_t> ids = {17};
    const uint32_t notifier = CreateNotifier(&subscriber, &ids);
    Gexon* const unit = reinterpret_cast<Gexon*>(0x1000);

    Notify_KQExecStateReserved(unit, true, kKQIdleReserved, 0);
    Notify_KQExecStateReserved(unit, true, kKQActiveReserved, notifier);  // sent by the subscriber itself
    Notify_KQExecStateClearReserved(unit, 0);             // no subscriber wants this event
    ASSERT_EQ(subscriber.kept.size(), 1u);
    const auto& event = dynamic_cast<const KQExecStateReserved&>(*subscriber.kept[0]);
    EXPECT_EQ(event.unit, unit);
    EXPECT_EQ(event.value, kKQIdleReserved);
    EXPECT_TRUE(event.flag);
    EXPECT_EQ(KQNotificationEvent::M_NumKQNotificationEvents, 1);
    subscriber.kept.clear();
    EXPECT_EQ(KQNotificationEvent::M_NumKQNotificationEvents, 0);
    DestroyNotifier(notifier);
    UninitNotifierModule();
}
