// The object behind the refnum of an event registration.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "services/events/EventRegistrations.h"
#include "services/events/WantedRefs.h"
#include <string>

// A copy of a value that compiled code has passed. The code may change its own value afterwards.
class KeptValue {
public:
    KeptValue() = default;
    KeptValue(KeptValue&& other) noexcept { Swap(other); }
    KeptValue& operator=(KeptValue&& other) noexcept { return Swap(other), *this; }
    ~KeptValue() { DisposeDatum(m_type, m_datum); }

    [[nodiscard]] MgErr Take(const TDR& type, const void* value)
    {
        m_type = type;
        return value ? NewDatumCopy(type, value, &m_datum) : kMemErr;
    }
    const void* Datum() const { return m_datum; }

private:
    void Swap(KeptValue& other)
    {
        std::swap(m_type, other.m_type);
        std::swap(m_datum, other.m_datum);
    }
    TDR m_type;
    void* m_datum = nullptr;
};

// What one entry registers for.
struct Wish {
    EventKind kind{};
    WantedRefs refs;
    KeptValue value;  // the value from which the refs were read
    std::string name;
    std::shared_ptr<EventCallback> callback;
};

// A registration of events. Compiled code can change the record that Info returns, so the engine never reads its own data
// from there.
class EventRegistrationObject : public RefCounted<EventRegistrationObject> {
public:
    EventRegistrationObject(int32_t count, bool isForCallbacks);
    ~EventRegistrationObject();

    MgErr Register();
    MgErr UnregisterAll();
    void Close(bool force);
    void TellLibraries(int32_t argument) const;  // tells them that no program waits for events of their sessions any more
    // Both are for sessions that are being deleted. Call with the registration lock and the mutex of the refnum objects
    // held.
    void AddEventsOf(const RefObject* object, std::vector<uint32_t>* codes) const;
    void Forget(const RefObject* object);
    DynEventRegHandle Info() const { return m_info; }
    int32_t Count() const { return int32_t(m_wishes.size()); }
    uint32_t Queue() const { return m_queue; }

private:
    struct Change {
        DynEventEntry* entry;
        Wish* place;
        Wish wish;
        MgErr err = kNoErr;
    };
    void ReadEntries(std::vector<Change>* changes);
    [[nodiscard]] MgErr Enter(const Wish& wish) const;
    void Leave(const Wish& wish) const;

    std::vector<Wish> m_wishes;
    AutoDSHandle<DynEventRegHandle> m_info;
    uint32_t m_queue = 0;
    bool m_isClosed = false;  // guarded by the registration lock
};
using RegistrationPtr = CountedPtr<EventRegistrationObject>;
