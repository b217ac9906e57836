// Properties of objects that are values of properties themselves, such as "the name of this unit's
// application".
#pragma once
#include "server/members/Members.h"
#include "text/strings/PString.h"

// Returns whether the entry names its property by a path through other objects.
inline bool LeadsThroughObjects(const JQObjParamRec& entry) { return entry.flags & kParamHasPath && entry.path && entry.path[0] > 1; }

// Reads or writes the entry's property. object is the value of the first property on its path; its
// reference is released afterwards. Returns kNoPropertyErr if the object is of a kind whose
// properties aren't known here, and kForbiddenErr if it is an application that doesn't admit the
// client. `here` has the first property.
MgErr AskObjectOnPath(const JQContext& here, uint32_t object, const TDR& refnumType, const JQObjParamRec& entry, const Caller& caller, PStr errorText);

// Wraps a step of WorkOffVector so that it only gets entries of this class. Paths through other
// objects are followed here.
template <class Step> auto AlongPaths(const JQContext& here, int32_t classId, const Caller& caller, Step step)  // step(JQObjParamRec&, PStr errorText)
{
    return [=, &here](JQObjParamRec& entry, PStr errorText) -> MgErr {
        if (!LeadsThroughObjects(entry))
            return step(entry, errorText);
        if (const PropertyFacts property = FindProperty(classId, entry.path[1]); property.notRead == kIsDone && !property.TypeFor(true).IsJQObjRef())
            return kNoPropertyErr;  // its value has another size, and may own memory
        uint32_t object = 0;
        JQObjParamRec first;
        InitObjParamRec(&first, entry.path[1], &object, true, classId);
        const MgErr err = step(first, errorText);
        return err ? err : AskObjectOnPath(here, object, first.type, entry, caller, errorText);
    };
}
