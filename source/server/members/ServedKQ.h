// What the server changes on a unit while it reads its properties or calls a method of it, and takes back in the end.
#pragma once
#include "server/refs/KQRef.h"
#include "units/Gexon.h"

Gexon* KQOfRef(const KQRef* ref);  // the one whose data space is the effective one: a clone, if the reference has an instance of its own. Null: it is gone

class ServedKQ {
public:
    ServedKQ(Gexon* unit, const KQRef& ref, const char* caller);
    ~ServedKQ();
    ServedKQ(const ServedKQ&) = delete;
    ServedKQ& operator=(const ServedKQ&) = delete;

    // For what changes or runs the unit. kNotReservedErr: reservations are not given for it; kWrongStateErr: another reference
    // has it; kKQLockedErr: it is locked, and the reference may not unlock it.
    MgErr Reserve(KQRef* ref, bool runsUnit);
    void Forget() { m_unit = nullptr; }  // it is gone, or another one now

private:
    MgErr Unlock(const KQRef& ref, bool runsUnit);

    Gexon* m_unit;
    const uint32_t m_reference;
    const uint32_t m_servedBefore;
    const bool m_wasServed;
    bool m_reserved = false;
    bool m_unlocked = false;
};
