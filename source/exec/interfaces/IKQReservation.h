// Reservation: while a unit runs, the units that it calls belong to it, and nobody edits or starts them. Without it every
// unit is free at any time.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class IKQReservation {
public:
    // Asked before a run begins, or a reference is reserved. True: it won't stop half-way, however many units it calls.
    [[nodiscard]] virtual bool HasMemory() { return true; }
    virtual void ReserveUnreserveDS(DataSpace* dataSpace, bool reserve) {}
    virtual void ReserveUnreserveSubKQsOfKQ(Gexon* unit, bool reserve) {}
    virtual void ReserveUnreserveDSNewPooledClone(DataSpace* dataSpace, bool reserve) {}
    // The unit runs by itself now: its callers can't call it, and are bad until it is free again.
    virtual void KQNotReservable(Gexon* unit) {}
    virtual void KQReservable(Gexon* unit) {}
};
