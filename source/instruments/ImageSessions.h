// Sessions of image drivers, which are outside libraries. A driver registers each session that it opens, and gives the refnum to
// programs. These read and write the driver's attributes through the engine. Any thread may call these functions.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/PString.h"

extern "C" {

// For drivers. Returns kArgErr if `cookie` is null or the session is 0, or kMemErr.
OUTSIDE_API MgErr OculRegisterNewSesn(ConstPStr name, uint32_t unused, uint32_t session, uint32_t* cookie) noexcept;
// Gives the session of a refnum; 0 for a null pointer or refnum 0. Returns kArgErr if no session has that refnum.
OUTSIDE_API MgErr OculReturnIDs(OrNull<const uint32_t*> cookieOrNone, uint32_t* session) noexcept;
// Returns kArgErr if no session has that refnum.
OUTSIDE_API MgErr OculUnRegisterSesn(const uint32_t* cookie, uint32_t* session) noexcept;

// For programs. Returns the driver's own result, or the reason why it can't be called. `binding` holds four texts that each end with a
// 0 byte: one that isn't used here, the driver's file, and the names of its functions that read and write an attribute.
int32_t OculGetAttribute(uint32_t cookie, const char* binding, uint32_t attribute, void* value) noexcept;
int32_t OculSetAttribute(uint32_t cookie, const char* binding, uint32_t attribute, void* value) noexcept;

}

[[nodiscard]] MgErr OculRegistryInit();
void OculRegistryUninit();  // call when no programs run any more
