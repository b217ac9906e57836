// An event that counts its references and is deleted with the last one. Any thread may hold a reference.
#pragma once
#include "core/memory/Counted.h"
#include "core/signals/Notifier.h"

class NotificationEvent : public fq::jq::services::INotificationEvent {
public:
    int32_t AddRef() override { return m_references.Add(); }
    int32_t Release() override
    {
        const int32_t left = m_references.Drop();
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
    ReferenceCount m_references;
};
