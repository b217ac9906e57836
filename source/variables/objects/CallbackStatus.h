// How routines that compiled code and libraries call end: what they do works on a status, and this makes an answer of it.
#pragma once
#include "variables/objects/IObject.h"
#include "variables/objects/OpenRefnums.h"

namespace fq::variable::dynamic {

// The code of the error or warning.
template <class Work> MgErr StatusOf(Work workWithStatus, std::source_location where = std::source_location::current())
{
    JQStatus status;
    status.guard([&] { workWithStatus(status); }, where);
    return status.code();
}

// The same, and *isErrorInOut becomes 1 for an error. A warning leaves it.
template <class Work> MgErr StatusOf(Bool32* isErrorInOut, Work workWithStatus, std::source_location where = std::source_location::current())
{
    JQStatus status;
    status.guard([&] { workWithStatus(status); }, where);
    if (status.failed())
        *isErrorInOut = 1;
    return status.code();
}

// The object, in use until the scope ends. Empty: the status has that error.
inline ObjectUse FindObject(uint32_t refnum, int32_t errorIfMissing, JQStatus& status)
{
    auto use = gRefnumMap.Find(refnum);
    if (!use)
        status.raise(errorIfMissing);
    return use;
}
// The same, to read or write it.
inline ObjectUse FindObjectValue(uint32_t refnum, JQStatus& status)
{
    auto use = gRefnumMap.FindValue(refnum);
    if (!use)
        status.raise(kBadObjRefErr);
    return use;
}

// For what was just opened. Without a free number the status fails, and *refnum stays.
template <class Opened> void GiveRefnum(OpenRefnums<Opened>& refnums, const SmartPtr<Opened>& opened, uint32_t* refnum, JQStatus& status)
{
    if (const uint32_t made = refnums.Add(opened))
        *refnum = made;
    else
        status.raise(kMemErr);
}

}  // namespace fq::variable::dynamic
