// Releases the references to units and projects that a program's data hold, when the program ends without doing so.
#pragma once
#include "components/IAppServerExec.h"
#include "core/Guarded.h"
#include "exec/cleanup/CleanupTable.h"
#include "types/core/DSTM.h"

template <MgErr (IAppServerExec::*release)(uint32_t)> MgErr ReleaseRef(uint32_t ref) { return (Component<IAppServerExec>::Get().*release)(ref); }

// Program code calls these, and registers them for clean-up: there they are found again by their address.
using RefRelease = MgErr (*)(uint32_t ref);
inline constexpr RefRelease kReleaseKQRef = Guarded<&ReleaseRef<&IAppServerExec::KQRefRelease>, kErrorCode>;
inline constexpr RefRelease kReleaseJQAppRef = Guarded<&ReleaseRef<&IAppServerExec::JQAppRefRelease>, kErrorCode>;
inline constexpr RefRelease kReleaseJQObjRef = Guarded<&ReleaseRef<&IAppServerExec::JQObjRefRelease>, kErrorCode>;
inline constexpr RefRelease kReleaseProjRef = Guarded<&ReleaseRef<&IAppServerExec::ProjRefRelease>, kErrorCode>;
inline CleanupProc CleanupOf(RefRelease release) { return reinterpret_cast<CleanupProc>(reinterpret_cast<void (*)()>(release)); }

// Registers each reference inside the value, also those in clusters and arrays. The result is 0.
int32_t RTSetCleanupProcForKQRefsTDR(const TDR& type, const void* data);
extern "C" int32_t RTSetCleanupProcForKQRefs(const DSTM* typeMap, int32_t tmi, const void* data);

// The index of the routine that program code calls to release such a reference; proc (may be null) gets the procedure for
// the cleanup table. 0: there is no server of references, and proc stays.
uint32_t GetCallbackFromTDR(const TDR& type, OrNull<CleanupProc*> proc);
