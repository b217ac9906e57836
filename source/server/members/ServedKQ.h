// Prepares a unit while the server reads its properties or calls one of its methods, and restores
// it afterwards.
#pragma once
#include "server/refs/KQRef.h"
#include "units/Gexon.h"

// Returns the unit whose data space the reference uses: a clone, if the reference runs one. Returns
// null if the unit was deleted.
Gexon* KQOfRef(const KQRef* ref);

class ServedKQ {
public:
    ServedKQ(Gexon* unit, const KQRef& ref, const char* caller);
    ~ServedKQ();
    ServedKQ(const ServedKQ&) = delete;
    ServedKQ& operator=(const ServedKQ&) = delete;

    // Reserves the unit, for requests that change or run it. Returns kWrongStateErr if the
    // reference is already reserved for calls, kKQLockedErr if the unit is locked and the reference
    // may not unlock it, and kNotReservedErr if no reservation is given for such requests.
    MgErr Reserve(KQRef* ref, bool runsUnit);
    void Forget() { m_unit = nullptr; }  // call if the unit was deleted or replaced

private:
    MgErr Unlock(const KQRef& ref, bool runsUnit);

    Gexon* m_unit;
    const uint32_t m_reference;
    const uint32_t m_servedBefore;
    const bool m_wasServed;
    bool m_reserved = false;
    bool m_unlocked = false;
};
