// An event that counts its references, and ends with the last one. Any thread may hold it.
#pragma once
#include "core/signals/Notifier.h"
#include <atomic>

class NotificationEvent : public fq::jq::services::INotificationEvent {
public:
    int32_t AddRef() override { return ++m_references; }
    int32_t Release() override
    {
        const int32_t left = --m_references;
        if (left == 0)
            delete this;
        return left;
    }

protected:
    NotificationEvent() = default;
    NotificationEvent(const NotificationEvent&) {}  // a copy starts without references
    NotificationEvent& operator=(const NotificationEvent&) { return *this; }
    ~NotificationEvent() override = default;

private:
    std::atomic<int32_t> m_references = 0;
};
