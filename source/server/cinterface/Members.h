// Functions with which outside code reads and writes properties of applications and units, and
// calls their methods. Values are laid out as their types say; TypeForms.h gives the types.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

// After an error errorText, which has 256 bytes or is null, holds an explanation. The error is
// kArgErr if there is no such unit, or if there are more parameters than a call takes.
extern "C" {

MgErr JQGetAppProperty(uint32_t appRefOrOwn, uint32_t property, void* value, OrNull<ErrorTextBuffer> errorText);
MgErr JQSetAppProperty(uint32_t appRefOrOwn, uint32_t property, const void* value, OrNull<ErrorTextBuffer> errorText);
MgErr JQGetKQProperty(uint32_t kqRef, uint32_t property, void* value, OrNull<ErrorTextBuffer> errorText);
MgErr JQSetKQProperty(uint32_t kqRef, uint32_t property, const void* value, OrNull<ErrorTextBuffer> errorText);

// parameters has a place for each parameter. The method writes its result to the first, and its
// outputs to theirs.
MgErr AppInvokeMeth(uint32_t appRefOrOwn, uint32_t method, int32_t count, OrNull<void* const*> parameters, OrNull<ErrorTextBuffer> errorText);
MgErr KQInvokeMeth(uint32_t kqRef, uint32_t method, int32_t count, OrNull<void* const*> parameters, OrNull<ErrorTextBuffer> errorText);

// Projects and libraries exist only in systems in which programs are written. These functions
// return kNotInThisSystemErr.
MgErr OpenProjRef(const char* path, uint32_t appRef, uint32_t* ref, OrNull<ErrorTextBuffer> errorText);
MgErr CloseProjRef(uint32_t* ref);
MgErr CloseProjItemRef(uint32_t* ref);
// For all properties of projects, their items and libraries.
MgErr JQProjectProperty(uint32_t ref, uint32_t property, void* value, OrNull<ErrorTextBuffer> errorText);
MgErr ProjectInvokeMeth(uint32_t ref, uint32_t method, int32_t count, void* const* parameters, OrNull<ErrorTextBuffer> errorText);

}
