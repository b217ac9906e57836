// Tells whether a number is a valid refnum. Only the code that owns a kind of refnums can know, so it registers a
// function for that kind.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "types/kinds/refnums/RefnumKinds.h"

class JQContext;

// Returns 0 if refnum isn't valid. The meaning of `extra` depends on the kind; for objects of the application it
// is the class. The context may be null.
using IsARefnumFn = int32_t (*)(JQContext* context, int32_t refnum, int32_t extra);

// Replaces the kind's previous function. refnumKind is a RefnumKind; it is an integer because compiled and outside
// code pass it. Returns kArgErr, and reports it, if the function is null or there is no such kind.
MgErr RegisterIsARefnumFunction(int32_t refnumKind, IsARefnumFn function);
// Returns 0, and reports it, if no function is registered for the kind.
int32_t CallIsARefnumFunction(int32_t refnumKind, OrNull<JQContext*> context, int32_t refnum, int32_t classIdOrNone);

// Functions for kinds that no other code owns.
int32_t IsGenericRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);  // always 0
int32_t IsDeviceRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);   // not 0 for any refnum but 0
int32_t IsGenClassRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);  // not 0 for an object with an open session
[[nodiscard]] MgErr RegisterGenClassIsARefnumFunctions();
