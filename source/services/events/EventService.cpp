/*
 * Connects event sources to the event oracle and starts and stops the parts that events need.
 * Notifications and events of sessions are packed into event objects that own their data, and the
 * oracle passes these on to the registered queues. The service brings up the oracle before the
 * registrations and user events that depend on it, and takes it down last.
 */
#include "services/events/EventService.h"
#include "core/JQExcept.h"
#include "services/events/EventRegistrations.h"
#include "services/events/EventTypes.h"
#include "services/events/UserEvents.h"
#include "types/core/TDHooks.h"

static struct : INotifierEvents {
    bool IsWanted() override { return gEventOracle.ShouldGenerateEvent({kNotifierEvents, kValueEvent, 0}); }
    void Sent(uint32_t refnum, const TDR& type, void* copyGivenAway, uint32_t timeMs) override
    {
        OccurValueEvent(kNotifierEvents, refnum, new UserEventTypeRec(type), copyGivenAway, timeMs);
    }
} gNotifierEvents;

INotifierEvents* GetNotifierEvents() { return &gNotifierEvents; }

bool CreateAndOccurEvent(ClockTime time, EventSource source, uint32_t eventCode, void* dataGivenAway, uint32_t session, const TDRCluster& dataType,
                         const RefObject* object)
{
    GenClassEventD event;
    event.m_eSource = source;
    event.m_eType = eventCode;
    event.time = time;
    event.m_ref = uint32_t(uintptr_t(object));
    event.value = dataGivenAway;
    event.type = dataType;
    event.session = session;
    EventPtr made;
    // Once the event exists, it owns the data and disposes of it when the last receiver lets go.
    // If it can't be created, the data must be disposed of here, since the caller has given it
    // away.
    if (const MgErr err = CodeOf([&] { made = new GenClassEventFiredEvent(event); })) {
        DisposeDatum(dataType, dataGivenAway);
        OrThrow(err);
    }
    return gEventOracle.OccurEvent(made);
}

IServiceObject* GetEventService()
{
    static struct EventService : BasicService {
        EventService() : BasicService("Event", {}) {}
        MgErr Init() override
        {
            MgErr err = gEventOracle.Init();
            err = err ? err : InitEventRegistrations();
            err = err ? err : InitUserEvents();
            SetEventToEventTypeEnumProc(EventToEventTypeEnum);
            return err;
        }
        MgErr Uninit() override
        {
            SetEventToEventTypeEnumProc(nullptr);
            // Ending the registrations destroys their queues, which needs the oracle, so this
            // comes before gEventOracle.Uninit.
            UninitEventRegistrations();
            UninitUserEvents();
            gEventOracle.Uninit();
            return kNoErr;
        }
    } service;
    return &service;
}
