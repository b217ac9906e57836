// Code that was not linked into the engine: shared libraries, and their routines by name. Any thread may call.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/Modules.h"
#include "platform/OutsideApi.h"
#include "platform/Tasks.h"

using ExtLib_t = Module;

extern ExtLib_t* gJQHandle;  // the engine itself

// Whether loaded code may ever be unloaded. A later folder answers; null: yes.
using MayUnloadProc = bool (*)();
void SetMayUnloadProc(OrNull<MayUnloadProc> proc);

[[nodiscard]] MgErr InitExtCode();  // needs the settings

// The engine's own name gives the engine (kNotSupportedErr: it is not known); any other is a file name, with its folder
// or without. kNotFoundErr: it cannot be loaded. *library is null after a failure. newErrorText, which may be null,
// receives a text for the user: on this target there is never one, and nobody is asked.
[[nodiscard]] MgErr LoadExternalLib(const char* nameOrPath, ExtLib_t** library, OrNull<LStrHandle*> newErrorText = nullptr,
                                    bool mayAsk = false);
[[nodiscard]] MgErr LoadExternalLib(ConstPath path, ExtLib_t** library, OrNull<LStrHandle*> newErrorText = nullptr, bool mayAsk = false);
[[nodiscard]] MgErr LoadExternalLibFromResDir(const char* bareName, ExtLib_t** library);  // a bare name; kArgErr
void UnloadExternalLib(OrNull<ExtLib_t*> library);  // null and the engine are ignored

// Looks in that library, and for the engine itself in everything that is loaded. kResourceNotFoundErr: it isn't there, or the
// library is null; *function is null then.
[[nodiscard]] MgErr LoadExternalFunc(const char* name, ExtLib_t* const* filledLibrary, void** function);

// Only in that library, for names that several have. Null: it has none.
void* FindExternalFunc(const char* name, ExtLib_t* library);

// Other names of a library's routines: there are none on this target. kNotFoundErr: the name is empty.
OUTSIDE_API [[nodiscard]] MgErr ExtLibGetExportList(const char* name, UHandle* newAliases, UHandle* newExports);

// These stand around each call into an outside library. This target keeps nothing for it.
inline int32_t TlsSetRTEHandle() { return 0; }
inline void TlsResetRTEHandle(int32_t unused) {}
