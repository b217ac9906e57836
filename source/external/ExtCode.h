// Shared libraries that aren't linked into the engine, and their routines, found by name. Any thread may
// call.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/Modules.h"
#include "platform/OutsideApi.h"
#include "platform/Tasks.h"

using ExtLib_t = Module;

extern ExtLib_t* gJQHandle;  // the engine itself

// Sets the function that tells whether loaded code may be unloaded. A higher folder provides it; null means
// that it always may.
using MayUnloadProc = bool (*)();
void SetMayUnloadProc(OrNull<MayUnloadProc> proc);

[[nodiscard]] MgErr InitExtCode();  // call once the settings can be read

// Loads a library by its file name, with or without a folder. The engine's own name gives the engine itself,
// or kNotSupportedErr if gJQHandle isn't set. Returns kNotFoundErr if the library can't be loaded. *library
// is null after a failure. On this target newErrorText, which may be null, never receives a text, and mayAsk
// has no effect.
[[nodiscard]] MgErr LoadExternalLib(const char* nameOrPath, ExtLib_t** library, OrNull<LStrHandle*> newErrorText = nullptr,
                                    bool mayAsk = false);
[[nodiscard]] MgErr LoadExternalLib(ConstPath path, ExtLib_t** library, OrNull<LStrHandle*> newErrorText = nullptr, bool mayAsk = false);
[[nodiscard]] MgErr LoadExternalLibFromResDir(const char* bareName, ExtLib_t** library);  // returns kArgErr if the name contains a folder
void UnloadExternalLib(OrNull<ExtLib_t*> library);  // null and the engine are ignored

// Looks for the function in the library, or in all loaded code if the library is the engine itself. Returns
// kResourceNotFoundErr if it isn't found or the library is null; *function is null then.
[[nodiscard]] MgErr LoadExternalFunc(const char* name, ExtLib_t* const* filledLibrary, void** function);

// Looks for the function in this library only. Use it for names that several libraries have. Returns null if
// it isn't found.
void* FindExternalFunc(const char* name, ExtLib_t* library);

// Gives the alternative names of a library's routines. There are none on this target. Returns kNotFoundErr if
// name is empty.
CPP_API [[nodiscard]] MgErr ExtLibGetExportList(const char* name, UHandle* newAliases, UHandle* newExports);

// Call these before and after each call into an outside library. They do nothing on this target.
inline int32_t TlsSetRTEHandle() { return 0; }
inline void TlsResetRTEHandle(int32_t unused) {}
