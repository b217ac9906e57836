// Sessions of image drivers, which are outside libraries. A driver registers what it opens and gives programs the refnum;
// programs reach its attributes through the engine. Any thread may call.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/PString.h"

extern "C" {

// For drivers. kArgErr: no place for the refnum, or session 0. kMemErr
OUTSIDE_API MgErr OculRegisterNewSesn(ConstPStr name, uint32_t unused, uint32_t session, uint32_t* cookie) noexcept;
// Null and refnum 0 are fine and give nothing. kArgErr: no session has that refnum
OUTSIDE_API MgErr OculReturnIDs(OrNull<const uint32_t*> cookieOrNone, uint32_t* session) noexcept;
// kArgErr: no session has that refnum
OUTSIDE_API MgErr OculUnRegisterSesn(const uint32_t* cookie, uint32_t* session) noexcept;

// For programs: the driver's own result, or why it can't be asked. binding has four C strings behind each other: one for
// others, the driver's file, its functions that read and write an attribute.
// binding: four texts behind each other, each with a zero byte: one for others, the driver's file, its functions that read and write an attribute.
int32_t OculGetAttribute(uint32_t cookie, const char* binding, uint32_t attribute, void* value) noexcept;
int32_t OculSetAttribute(uint32_t cookie, const char* binding, uint32_t attribute, void* value) noexcept;

}

[[nodiscard]] MgErr OculRegistryInit();
void OculRegistryUninit();  // nobody runs programs any more
