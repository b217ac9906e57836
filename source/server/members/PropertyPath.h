// Properties of objects that are themselves values of properties, as "the name of this unit's application".
#pragma once
#include "server/members/Members.h"
#include "text/strings/PString.h"

// Whether the entry names its property by a path through other objects.
inline bool LeadsThroughObjects(const JQObjParamRec& entry) { return entry.flags & kParamHasPath && entry.path && entry.path[0] > 1; }

// The entry's property, of an object that the first one of its path has given. The object's reference ends with that. kNoPropertyErr: it
// is none whose properties are known here.
MgErr AskObjectOnPath(uint32_t object, const TDR& refnumType, const JQObjParamRec& entry, const Caller& caller, PStr errorText);

// For WorkOffVector: the step gets entries of this class alone, and their paths are followed.
template <class Step> auto AlongPaths(int32_t classId, const Caller& caller, Step step)  // step(JQObjParamRec&, PStr errorText)
{
    return [=](JQObjParamRec& entry, PStr errorText) -> MgErr {
        if (!LeadsThroughObjects(entry))
            return step(entry, errorText);
        uint32_t object = 0;
        JQObjParamRec first;
        InitObjParamRec(&first, entry.path[1], &object, true, classId);
        const MgErr err = step(first, errorText);
        return err ? err : AskObjectOnPath(object, first.type, entry, caller, errorText);
    };
}
