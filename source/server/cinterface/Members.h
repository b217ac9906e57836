// Outside code reads and writes properties of applications and units, and calls their methods. Values are laid out as their types
// say, which TypeForms.h gives.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

// Errors come with a text for the buffer, which has 256 bytes or is null. kArgErr: no unit, or more parameters than a call takes.
extern "C" {

MgErr JQGetAppProperty(uint32_t appRefOrOwn, uint32_t property, void* value, OrNull<ErrorTextBuffer> errorText);
MgErr JQSetAppProperty(uint32_t appRefOrOwn, uint32_t property, const void* value, OrNull<ErrorTextBuffer> errorText);
MgErr JQGetKQProperty(uint32_t kqRef, uint32_t property, void* value, OrNull<ErrorTextBuffer> errorText);
MgErr JQSetKQProperty(uint32_t kqRef, uint32_t property, const void* value, OrNull<ErrorTextBuffer> errorText);

// A place for each parameter; the first, and those of outputs, take what the method gives.
MgErr AppInvokeMeth(uint32_t appRefOrOwn, uint32_t method, int32_t count, OrNull<void* const*> parameters, OrNull<ErrorTextBuffer> errorText);
MgErr KQInvokeMeth(uint32_t kqRef, uint32_t method, int32_t count, OrNull<void* const*> parameters, OrNull<ErrorTextBuffer> errorText);

// Projects and libraries are for systems in which programs are written: kNotInThisSystemErr.
MgErr OpenProjRef(const char* path, uint32_t appRef, uint32_t* ref, OrNull<ErrorTextBuffer> errorText);
MgErr CloseProjRef(uint32_t* ref);
MgErr CloseProjItemRef(uint32_t* ref);
MgErr JQProjectProperty(uint32_t ref, uint32_t property, void* value, OrNull<ErrorTextBuffer> errorText);  // any, of projects, their items and libraries
MgErr ProjectInvokeMeth(uint32_t ref, uint32_t method, int32_t count, void* const* parameters, OrNull<ErrorTextBuffer> errorText);

}
