// Reservation of units. While a unit runs, the units that it calls are reserved for it, so they can
// be neither edited nor started. If this component is missing, units are never reserved.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class IKQReservation {
public:
    // Call before a run begins or a reference is reserved. If it returns true, there is enough
    // memory to complete the reservation, however many units are called.
    [[nodiscard]] virtual bool HasMemory() { return true; }
    virtual void ReserveUnreserveDS(DataSpace* dataSpace, bool reserve) {}
    virtual void ReserveUnreserveSubKQsOfKQ(Gexon* unit, bool reserve) {}
    virtual void ReserveUnreserveDSNewPooledClone(DataSpace* dataSpace, bool reserve) {}
    // Call when the unit starts by itself. Its callers can't call it, and count as bad, until
    // KQReservable is called.
    virtual void KQNotReservable(Gexon* unit) {}
    virtual void KQReservable(Gexon* unit) {}
};
