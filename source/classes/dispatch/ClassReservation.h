// Classes are reserved with the units that use them. All classes of one hierarchy go together, with the controls of their
// private data; a call that is dispatched reserves the units of all classes that it may reach.
//
// On the main thread, within a request of KQReservation.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"
#include <cstdint>
#include <vector>

class KQReservation;
class OMUDClass;
class UDClassAPILinkObj;
class UDClassLibrary;

// What each class knows about its reservation.
struct ClassReservationState {
    int32_t count = 0;         // of the topmost class of a hierarchy; below it never more than 1
    bool wasReserved = false;  // it is not reserved while somebody releases and reserves it again
    // Of a topmost class: who reserved the hierarchy, in order to do it again.
    std::vector<Gexon*> units;
    std::vector<DataSpace*> dataSpaces;
    std::vector<Gexon*> callers;  // whose sub-units were reserved
};

void ReserveUDClass_Internal(OrNull<OMUDClass*> cls, KQReservation& reservation);
bool UnreserveUDClass_Internal(OrNull<OMUDClass*> cls, KQReservation& reservation);  // true: the whole hierarchy is free
void ReserveUDClassAPI_Internal(OMUDClass* cls, KQReservation& reservation, UDClassAPILinkObj* api);
bool UnreserveUDClassAPI_Internal(OMUDClass* cls, KQReservation& reservation, UDClassAPILinkObj* api);
void AfterUnreserveClearDynKQTable(OMUDClass* cls);
// After classes were loaded into a hierarchy that runs.
void RebuildDispatchTablesUnderReservation(OMUDClass* cls);
[[nodiscard]] MgErr RetestGoodBadStateOfHierarchy(UDClassLibrary* library, bool includeSelf);
