// One event on its way from its source to those who wait for it. All of them share the event, which ends with the last.
#pragma once
#include "core/memory/Counted.h"
#include "core/memory/CountedPtr.h"
#include "types/kinds/containers/TDCluster.h"
#include <atomic>
#include <compare>

// Whose events: a refnum, the address of a session's RefObject, or ~0 for the program's own unit or application.
using EventRef = uint32_t;

// The kind of refnum of the source, for those that have one.
enum EventSource : uint32_t { kPanelEvents = 0, kPanelVariantEvents = 1, kNotifierEvents = 17, kUserEvents = 25 };

constexpr uint32_t kValueEvent = 1000;  // the one type of user events and notifiers
constexpr uint32_t kTimeoutEvent = 0x40000001;

// What receivers ask for.
struct EventKind {
    EventSource source;
    uint32_t type;  // which of the source's events; 0: none
    uint32_t flags;  // EventFlags
    friend auto operator<=>(const EventKind&, const EventKind&) = default;
};

// Compiled code reads this, and what the kinds of events add to it.
struct EventData {
    uint32_t m_heap = 0;  // of the panel that it happened on; 0: none, as m_uid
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
    uint32_t m_ref = 0;   // of the object that fired it
};
static_assert(sizeof(EventData) == 52);

class AbstractEvent : public RefCounted<AbstractEvent> {
public:
    AbstractEvent() = default;
    AbstractEvent(const AbstractEvent&) = delete;
    AbstractEvent& operator=(const AbstractEvent&) = delete;
    virtual ~AbstractEvent() = default;
    virtual EventData* DataPtr() = 0;
    virtual TDR ValueType() const = 0;     // of what the program that waits gets
    virtual void* Value() = 0;

    const EventData& Data() { return *DataPtr(); }
    EventKind Kind() { return {Data().m_eSource, Data().m_eType, Data().m_flags}; }
    void Print();                          // to the debug stream
};
using EventPtr = CountedPtr<AbstractEvent>;

// A datum in a block of its own, which DSNewPtr made. A type without data needs no source.
[[nodiscard]] MgErr NewDatumCopy(const TDR& type, OrNull<const void*> source, void** copy);  // source: null for a type without data. kMemErr
// As a datum of another type.
[[nodiscard]] MgErr NewConvertedCopy(const TDR& type, OrNull<const void*> source, const TDR& copyType, void** copy);  // source: null for a type without data. Also kMismatchedTypeErr
void DisposeDatum(const TDR& typeOrNone, OrNull<void*> datum);  // datum: a block of DSNewPtr

// What all values that one user event sends have in common. They outlive it.
class UserEventTypeRec : public RefCounted<UserEventTypeRec> {
public:
    explicit UserEventTypeRec(const TDR& typeOrNone, OrNull<JQContext*> owner = nullptr) : type(typeOrNone), owner(owner) {}
    const TDR type;
    JQContext* const owner;  // who may send and end it; null: it was made outside of programs
};

struct UserEventFiredD : EventData {
    void* value = nullptr;
    CountedPtr<UserEventTypeRec> type;
};
static_assert(sizeof(UserEventFiredD) == 60);

struct GenClassEventD : EventData {
    void* value = nullptr;
    TDRCluster type;
    uint32_t session = 0;  // of the refnum object that fired it
};
static_assert(sizeof(GenClassEventD) == 64);

template <class D> class Event : public AbstractEvent {
public:
    explicit Event(const D& data) : m_data(data) {}  // takes over the value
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
