// Releases the references to units and projects that a program's data hold, when the program ends without doing so.
#pragma once
#include "exec/cleanup/CleanupTable.h"
#include "types/core/DSTM.h"

// Registers each reference inside the value, also those in clusters and arrays. The result is 0.
int32_t RTSetCleanupProcForKQRefsTDR(const TDR& type, const void* data);
extern "C" int32_t RTSetCleanupProcForKQRefs(const DSTM* typeMap, int32_t index, const void* data);

// The index of the routine that program code calls to release such a reference; proc (may be null) gets the procedure for
// the cleanup table. 0: there is no server of references, and proc stays.
uint32_t GetCallbackFromTDR(const TDR& type, CleanupProc* proc);
