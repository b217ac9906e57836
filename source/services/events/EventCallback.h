// A unit that is called for each event it is registered for, on the thread that fires the event.
#pragma once
#include "components/Forward.h"
#include "services/events/FiredEvent.h"
#include <atomic>
#include <memory>

class KQEntryPoint;

class EventCallback {
public:
    // Copies the parameter; a null type means that there is none. Waits for the main thread, so call without holding a lock.
    // Returns kBadKQRefErr if the unit doesn't exist, and kCancelledErr if the calling clump or the engine is being stopped.
    [[nodiscard]] static MgErr Create(uint32_t kqRef, const TDR& parameterTypeOrNone, OrNull<const void*> parameter,
                                      std::shared_ptr<EventCallback>* callback);
    EventCallback(const EventCallback&) = delete;
    EventCallback& operator=(const EventCallback&) = delete;
    ~EventCallback();  // any thread may delete it

    const TDR& ParameterType() const { return m_parameterType; }
    const void* Parameter() const { return m_parameter; }

    // Returns kMemErr if too many calls are running. The unit can change the event if there are no other receivers.
    MgErr Call(const EventPtr& event, EventRef ref);

private:
    struct Opening;
    EventCallback() = default;
    [[nodiscard]] MgErr OpenUnit(uint32_t kqRef);
    [[nodiscard]] MgErr Supply(DSHeader* header, const EventPtr& event, EventRef ref) const;
    MgErr CallOn(DSHeader* header, const EventPtr& event, EventRef ref) const;
    static void OpenPosted(Opening* postedGivenAway);

    KQEntryPoint* m_entryPoint = nullptr;
    TDR m_pane;
    TDR m_parameterType;
    void* m_parameter = nullptr;
    std::atomic<int32_t> m_running = 0;
};
