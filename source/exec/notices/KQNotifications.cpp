/*
 * Broadcasts changes of running units to subscribers. Each Notify function picks an event class
 * and passes its arguments to one template, which builds the event, sends it with the sender's
 * cookie and destroys it on return. Clones made by listeners live on and are counted by the
 * events' base class; the report at the end reads that count, so it makes sense only once
 * listeners have deleted theirs.
 */
#include "exec/notices/KQNotifications.h"
#include "core/DebugStream.h"

// Sends the event to all listeners. It lives on the caller's stack: a listener that wants to keep it has to clone it.
template <class Event, class... Args> static void Notify(uint32_t sender, Args... args)
{
    constexpr int32_t kNoTimeout = 0;
    Event event(args...);
    BroadcastNotificationEvent(&event, kNoTimeout, sender);
}

void Notify_KQExecStateIsChanged(Gexon* unit, KQExecState stateBefore, KQExecState state, uint32_t senderCookieOrNone)
{
    Notify<KQExecStateIsChanged>(senderCookieOrNone, unit, stateBefore, state);
}
void Notify_KQExecStateReserved(Gexon* unit, bool running, KQExecState stateBefore, uint32_t senderCookieOrNone)
{
    // The event's constructor takes the state before the flag, the reverse of this function's
    // parameters.
    Notify<KQExecStateReserved>(senderCookieOrNone, unit, stateBefore, running);
}
void Notify_KQExecStateClearReserved(Gexon* unit, uint32_t senderCookieOrNone) { Notify<KQExecStateClearReserved>(senderCookieOrNone, unit); }
void Notify_KQExecStateIsFreeRun(Gexon* unit, bool on, uint32_t senderCookieOrNone) { Notify<KQExecStateIsFreeRun>(senderCookieOrNone, unit, on); }

void Notify_KQExecStateSetKQIdle(Gexon* unit, KQExecState state, uint32_t senderCookieOrNone)
{
    Notify<KQExecStateSetKQIdle>(senderCookieOrNone, unit, state);
}

void Notify_KQExecDSRunStateChanged(Gexon* unit, uint32_t senderCookieOrNone) { Notify<KQExecDSRunStateChanged>(senderCookieOrNone, unit); }
void Notify_DCOExecValueChanged(Gexon* unit, uint32_t element, bool flag, uint32_t senderCookieOrNone)
{
    Notify<DCOExecValueChanged>(senderCookieOrNone, unit, element, flag);
}

void Notify_DCOOperateValueChanged(Gexon* unit, uint32_t element, uint32_t senderCookieOrNone)
{
    Notify<DCOOperateValueChanged>(senderCookieOrNone, unit, element);
}

void ReportLeakedKQNotificationEvents()
{
    // The atomic is read just once, so the number in the report is the one that was tested.
    if (const int32_t left = KQNotificationEvent::M_NumKQNotificationEvents)
        DBG_REPORT(kDWarn, "Leaking M_NumKQNotificationEvents = " << left);
}
