// A unit that is called for each event that it was registered for, on the thread that fires the event.
#pragma once
#include "components/Forward.h"
#include "services/events/FiredEvent.h"
#include <atomic>
#include <memory>

class KQEntryPoint;

class EventCallback {
public:
    // The parameter is copied; a null type: there is none. Waits for the main thread, so hold no lock. kBadKQRefErr: no such unit.
    // kCancelledErr: the calling clump is being stopped, or the engine
    [[nodiscard]] static MgErr Create(uint32_t kqRef, const TDR& parameterTypeOrNone, OrNull<const void*> parameter,
                                      std::shared_ptr<EventCallback>* callback);  // without a type there is no parameter
    EventCallback(const EventCallback&) = delete;
    EventCallback& operator=(const EventCallback&) = delete;
    ~EventCallback();  // any thread

    const TDR& ParameterType() const { return m_parameterType; }
    const void* Parameter() const { return m_parameter; }

    // kMemErr: too many calls are running. An event that nobody else has can be changed by the unit.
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
