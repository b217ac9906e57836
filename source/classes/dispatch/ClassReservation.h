// Reservation of classes together with the units that use them. The classes of one hierarchy are always reserved
// together, with the controls of their private data. A dispatched call reserves the units of all classes that it may
// reach.
//
// Main thread, within a request of KQReservation.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"
#include <cstdint>
#include <vector>

class KQReservation;
class OMUDClass;
class UDClassAPILinkObj;
class UDClassLibrary;

// The reservation state of each class.
struct ClassReservationState {
    int32_t count = 0;         // in the topmost class of a hierarchy the number of reservations; in others 0 or 1
    // True while the users of a reserved class release and reserve it again.
    bool wasReserved = false;
    // Only in a topmost class: what reserved the hierarchy, so that this can be repeated.
    std::vector<Gexon*> units;
    std::vector<DataSpace*> dataSpaces;
    std::vector<Gexon*> callers;  // units whose sub-units were reserved
};

void ReserveUDClass_Internal(OrNull<OMUDClass*> cls, KQReservation& reservation);
bool UnreserveUDClass_Internal(OrNull<OMUDClass*> cls, KQReservation& reservation);  // returns true if the whole hierarchy is free
void ReserveUDClassAPI_Internal(OMUDClass* cls, KQReservation& reservation, UDClassAPILinkObj* api);
bool UnreserveUDClassAPI_Internal(OMUDClass* cls, KQReservation& reservation, UDClassAPILinkObj* api);
void AfterUnreserveClearDynKQTable(OMUDClass* cls);
void ForgetReserver(const void* unitOrDataSpace);  // call before it is deleted
// Call after classes were loaded into a hierarchy that is in use.
void RebuildDispatchTablesUnderReservation(OMUDClass* cls);
[[nodiscard]] MgErr RetestGoodBadStateOfHierarchy(UDClassLibrary* library, bool includeSelf);
