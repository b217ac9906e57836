// Whether a number is a live refnum. Only the owner of a kind of refnums can tell, so each registers a function for his kinds.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "types/kinds/refnums/RefnumKinds.h"

class JQContext;

// Not 0: it is. What extra means depends on the kind; for objects of the application it is the class.
using IsARefnumFn = int32_t (*)(JQContext* context, int32_t refnum, int32_t extra);  // the context may be null

// Replaces the former function of the kind. kArgErr, reported: null, or no kind of refnum.
// refnumKind: a RefnumKind, as compiled and outside code give it. Other numbers are refused.
MgErr RegisterIsARefnumFunction(int32_t refnumKind, IsARefnumFn function);
int32_t CallIsARefnumFunction(int32_t refnumKind, OrNull<JQContext*> context, int32_t refnum, int32_t classIdOrNone);  // 0, reported: nobody owns the kind

// For the kinds that belong to nobody else.
int32_t IsGenericRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);  // never
int32_t IsDeviceRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);   // any but 0
int32_t IsGenClassRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);  // an object with an open session
[[nodiscard]] MgErr RegisterGenClassIsARefnumFunctions();
