// Helpers for routines that compiled code and libraries call. Their work reports its result through
// a status, which these functions turn into a return value.
#pragma once
#include "variables/objects/IObject.h"
#include "variables/objects/OpenRefnums.h"

namespace fq::variable::dynamic {

// Returns the code of the error or warning that the work has put into the status.
template <class Work> MgErr StatusOf(Work workWithStatus, std::source_location where = std::source_location::current())
{
    JQStatus status;
    status.guard([&] { workWithStatus(status); }, where);
    return status.code();
}

// Returns the code of the error or warning. Sets *isErrorInOut to 1 after an error, and leaves it
// unchanged otherwise.
template <class Work> MgErr StatusOf(Bool32* isErrorInOut, Work workWithStatus, std::source_location where = std::source_location::current())
{
    JQStatus status;
    status.guard([&] { workWithStatus(status); }, where);
    if (status.failed())
        *isErrorInOut = 1;
    return status.code();
}

// Returns the object, which stays in use until the scope ends. If there is none, the result is
// empty and the status has errorIfMissing.
inline ObjectUse FindObject(uint32_t refnum, int32_t errorIfMissing, JQStatus& status)
{
    auto use = gRefnumMap.Find(refnum);
    if (!use)
        status.raise(errorIfMissing);
    return use;
}
// Returns the object in order to read or write its value. If there is none, the result is empty and
// the status has kBadObjRefErr.
inline ObjectUse FindObjectValue(uint32_t refnum, JQStatus& status)
{
    auto use = gRefnumMap.FindValue(refnum);
    if (!use)
        status.raise(kBadObjRefErr);
    return use;
}

// Gives a newly opened object its refnum. If no number is free, the status fails and *refnum
// doesn't change.
template <class Opened> void GiveRefnum(OpenRefnums<Opened>& refnums, const SmartPtr<Opened>& opened, uint32_t* refnum, JQStatus& status)
{
    if (const uint32_t made = refnums.Add(opened))
        *refnum = made;
    else
        status.raise(kMemErr);
}

}  // namespace fq::variable::dynamic
