// Notifications about running units, for subscribers (see core/signals/Notifier.h). Any thread may
// send them. The sender's own notifier isn't notified; the sender's cookie may be 0.
#pragma once
#include "components/Forward.h"
#include "core/signals/NotificationEvent.h"

// Subscribers identify the events by the numbers of their IDs, so these must not change.
class KQNotificationEvent : public NotificationEvent {
public:
    // Not owned. A clone copies just this pointer and doesn't keep the unit alive, so a listener
    // that holds one must not use the pointer after the unit is gone.
    Gexon* unit;
    // Number of existing events; at shutdown, events that still exist are reported.
    static inline std::atomic<int32_t> M_NumKQNotificationEvents = 0;

protected:
    explicit KQNotificationEvent(Gexon* aUnit) : unit(aUnit) { ++M_NumKQNotificationEvents; }
    // Clones are made through this constructor and not the one above. Without its own increment,
    // the destructor would subtract more than was added. An event with one clone counts 2, then 1
    // when the original goes out of scope, and 0 once the clone is deleted.
    KQNotificationEvent(const KQNotificationEvent& other) : NotificationEvent(other), unit(other.unit) { ++M_NumKQNotificationEvents; }
    ~KQNotificationEvent() override { --M_NumKQNotificationEvents; }
};

// Event is the class that derives from this template. Knowing it, the template supplies the number
// and the cloning for all events, and an event only has to declare its fields.
template <class Event, uint32_t kId> class KQNotificationOf : public KQNotificationEvent {
public:
    uint32_t ID() const final { return kId; }
    // The cast is valid only if a class names itself as Event; naming another one would copy the
    // wrong type. The copy includes the event's own fields, and whoever asked for it has to delete
    // it.
    INotificationEvent* Clone() const final { return new Event(static_cast<const Event&>(*this)); }

protected:
    using KQNotificationEvent::KQNotificationEvent;
};

struct KQExecStateIsChanged final : KQNotificationOf<KQExecStateIsChanged, 16> {
    KQExecStateIsChanged(Gexon* aUnit, KQExecState stateBefore, KQExecState state) : KQNotificationOf(aUnit), values{stateBefore, state} {}
    // Index 0 is the state before the change, index 1 the state after it.
    KQExecState values[2];
};
struct KQExecStateReserved final : KQNotificationOf<KQExecStateReserved, 17> {
    KQExecStateReserved(Gexon* aUnit, KQExecState stateBefore, bool running) : KQNotificationOf(aUnit), value(stateBefore), flag(running) {}
    // The state before the reservation; the flag says whether the unit is running.
    KQExecState value;
    bool flag;
};
struct KQExecStateClearReserved final : KQNotificationOf<KQExecStateClearReserved, 18> {
    explicit KQExecStateClearReserved(Gexon* aUnit) : KQNotificationOf(aUnit) {}
};
struct KQExecStateIsFreeRun final : KQNotificationOf<KQExecStateIsFreeRun, 19> {
    KQExecStateIsFreeRun(Gexon* aUnit, bool isOn) : KQNotificationOf(aUnit), on(isOn) {}
    // 1 or 0, kept as a 32-bit number, though the constructor takes a bool.
    int32_t on;
};
struct KQExecStateSetKQIdle final : KQNotificationOf<KQExecStateSetKQIdle, 20> {
    KQExecStateSetKQIdle(Gexon* aUnit, KQExecState state) : KQNotificationOf(aUnit), value(state) {}
    KQExecState value;
};
struct KQExecDSRunStateChanged final : KQNotificationOf<KQExecDSRunStateChanged, 21> {
    explicit KQExecDSRunStateChanged(Gexon* aUnit) : KQNotificationOf(aUnit) {}
};
// The numbers go from 21 to 25 here. Closing the gap would change what subscribers receive.
struct DCOExecValueChanged final : KQNotificationOf<DCOExecValueChanged, 25> {
    DCOExecValueChanged(Gexon* aUnit, uint32_t anElement, Bool32 hasEnded) : KQNotificationOf(aUnit), element(anElement), flag(hasEnded) {}
    uint32_t element;
    // Not 0 if hasEnded was true.
    int32_t flag;
};
struct DCOOperateValueChanged final : KQNotificationOf<struct DCOOperateValueChanged, 26> {
    DCOOperateValueChanged(Gexon* aUnit, uint32_t anElement) : KQNotificationOf(aUnit), element(anElement) {}
    uint32_t element;
};

void Notify_KQExecStateIsChanged(Gexon* unit, KQExecState stateBefore, KQExecState state, uint32_t senderCookieOrNone);
void Notify_KQExecStateReserved(Gexon* unit, bool running, KQExecState stateBefore, uint32_t senderCookieOrNone);
void Notify_KQExecStateClearReserved(Gexon* unit, uint32_t senderCookieOrNone);
void Notify_KQExecStateIsFreeRun(Gexon* unit, bool on, uint32_t senderCookieOrNone);
void Notify_KQExecStateSetKQIdle(Gexon* unit, KQExecState state, uint32_t senderCookieOrNone);
void Notify_KQExecDSRunStateChanged(Gexon* unit, uint32_t senderCookieOrNone);
void Notify_DCOExecValueChanged(Gexon* unit, uint32_t element, bool hasEnded, uint32_t senderCookieOrNone);
void Notify_DCOOperateValueChanged(Gexon* unit, uint32_t element, uint32_t senderCookieOrNone);

// Counts every event that exists at the moment of the call, including one that another thread is
// still sending.
void ReportLeakedKQNotificationEvents();
