// An event on its way from its source to its receivers. The receivers share one object, which is deleted after the last has
// released it.
#pragma once
#include "core/memory/Counted.h"
#include "core/memory/CountedPtr.h"
#include "types/kinds/containers/TDCluster.h"
#include <atomic>
#include <compare>

// The source of an event: a refnum, the address of a session's RefObject, or ~0 for the program's own unit or application.
using EventRef = uint32_t;

// The kind of refnum of an event's source, if it has one.
enum EventSource : uint32_t { kPanelEvents = 0, kPanelVariantEvents = 1, kNotifierEvents = 17, kUserEvents = 25 };

constexpr uint32_t kValueEvent = 1000;  // the only type of user events and notifiers
constexpr uint32_t kTimeoutEvent = 0x40000001;

// The kind of event that a receiver registers for.
struct EventKind {
    EventSource source;
    uint32_t type;  // number of the event among those of the source; 0 for none
    uint32_t flags;  // EventFlags
    friend auto operator<=>(const EventKind&, const EventKind&) = default;
};

// Compiled code reads this record, and the fields that the kinds of events add to it.
struct EventData {
    uint32_t m_heap = 0;  // the panel where the event occurred, and m_uid the item on it; 0 if none
    uint32_t m_uid = 0;
    uint32_t reservedA = 0;
    uint32_t m_flags = 0;
    uint32_t deliveryFlags = 0;
    void* m_callback = nullptr;
    uint32_t m_cbarg = 0;
    uint32_t sequenceNumber = 0;
    uint32_t reservedB = 0;
    EventSource m_eSource = kPanelEvents;
    uint32_t m_eType = 0;
    uint32_t time = 0;    // when it was fired, on the MilliSecs clock
    uint32_t m_ref = 0;   // the object that fired it
};
static_assert(sizeof(EventData) == 52);

class AbstractEvent : public RefCounted<AbstractEvent> {
public:
    AbstractEvent() = default;
    AbstractEvent(const AbstractEvent&) = delete;
    AbstractEvent& operator=(const AbstractEvent&) = delete;
    virtual ~AbstractEvent() = default;
    virtual EventData* DataPtr() = 0;
    virtual TDR ValueType() const = 0;     // of the value that the waiting program receives
    virtual void* Value() = 0;

    const EventData& Data() { return *DataPtr(); }
    EventKind Kind() { return {Data().m_eSource, Data().m_eType, Data().m_flags}; }
    void Print();                          // writes to the debug stream
};
using EventPtr = CountedPtr<AbstractEvent>;

// Copies a datum into a new block of DSNewPtr. `source` may be null if the type has no data. Returns kMemErr if there is no
// memory.
[[nodiscard]] MgErr NewDatumCopy(const TDR& type, OrNull<const void*> source, void** copy);
// Like NewDatumCopy, but converts the datum to copyType. Also returns kMismatchedTypeErr.
[[nodiscard]] MgErr NewConvertedCopy(const TDR& type, OrNull<const void*> source, const TDR& copyType, void** copy);
void DisposeDatum(const TDR& typeOrNone, OrNull<void*> datum);  // datum must be a block of DSNewPtr

// The type and owner shared by all values that a user event sends. The values can outlive the user event, so this is
// reference-counted.
class UserEventTypeRec : public RefCounted<UserEventTypeRec> {
public:
    explicit UserEventTypeRec(const TDR& typeOrNone, OrNull<JQContext*> owner = nullptr) : type(typeOrNone), owner(owner) {}
    const TDR type;
    JQContext* const owner;  // the application that may send and destroy the event; null if no program created it
};

struct UserEventFiredD : EventData {
    void* value = nullptr;
    CountedPtr<UserEventTypeRec> type;
};
static_assert(sizeof(UserEventFiredD) == 60);

struct GenClassEventD : EventData {
    void* value = nullptr;
    TDRCluster type;
    uint32_t session = 0;  // of the refnum object that fired the event
};
static_assert(sizeof(GenClassEventD) == 64);

template <class D> class Event : public AbstractEvent {
public:
    explicit Event(const D& data) : m_data(data) {}  // takes ownership of the value
    ~Event() override { DisposeDatum(ValueType(), m_data.value); }
    EventData* DataPtr() override { return &m_data; }
    TDR ValueType() const override;
    void* Value() override { return m_data.value; }

private:
    D m_data;
};
using UserEventFiredEvent = Event<UserEventFiredD>;
using GenClassEventFiredEvent = Event<GenClassEventD>;
template <> inline TDR UserEventFiredEvent::ValueType() const { return m_data.type ? m_data.type->type : TDR(); }
template <> inline TDR GenClassEventFiredEvent::ValueType() const { return m_data.type; }
