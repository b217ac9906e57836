// Releases references to units and projects in a program's data if the program ends without
// releasing them.
#pragma once
#include "components/IAppServerExec.h"
#include "core/Guarded.h"
#include "exec/cleanup/CleanupTable.h"
#include "types/core/DSTM.h"

template <MgErr (IAppServerExec::*release)(uint32_t)> MgErr ReleaseRef(uint32_t ref) { return (Component<IAppServerExec>::Get().*release)(ref); }

// Program code calls these functions and also registers them for cleanup. The cleanup table finds a
// registration by the function's address.
using RefRelease = MgErr (*)(uint32_t ref);
inline constexpr RefRelease kReleaseKQRef = Guarded<&ReleaseRef<&IAppServerExec::KQRefRelease>, kErrorCode>;
inline constexpr RefRelease kReleaseJQAppRef = Guarded<&ReleaseRef<&IAppServerExec::JQAppRefRelease>, kErrorCode>;
inline constexpr RefRelease kReleaseJQObjRef = Guarded<&ReleaseRef<&IAppServerExec::JQObjRefRelease>, kErrorCode>;
inline constexpr RefRelease kReleaseProjRef = Guarded<&ReleaseRef<&IAppServerExec::ProjRefRelease>, kErrorCode>;
inline CleanupProc CleanupOf(RefRelease release) { return reinterpret_cast<CleanupProc>(reinterpret_cast<void (*)()>(release)); }

// Registers each reference inside the value, including those in clusters and arrays. Returns 0.
int32_t RTSetCleanupProcForKQRefsTDR(const TDR& type, const void* data);
extern "C" int32_t RTSetCleanupProcForKQRefs(const DSTM* typeMap, int32_t tmi, const void* data);

// Returns the index of the routine that program code calls to release a reference of this type, and
// stores the procedure for the cleanup table in *proc, which may be null. Returns 0 and leaves
// *proc unchanged if the component that manages references is missing.
uint32_t GetCallbackFromTDR(const TDR& type, OrNull<CleanupProc*> proc);
