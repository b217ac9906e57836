// Opens a unit whose file a client sends in a buffer. Main loop.
#pragma once
#include "files/paths/PathRef.h"
#include "linker/graph/LoadState.h"
#include "text/strings/LString.h"

// Converts a 32-bit mask, whose bits are the lower 32 of LoadStateFlags. The sign also sets the
// flags above bit 31.
constexpr LoadStateFlags LoadStateFlagsFromMask(int32_t mask) { return LoadStateFlags(uint64_t(int64_t(mask)) & 0xFF'FFFF'FFFF); }
static_assert(LoadStateFlagsFromMask(0x200) == LoadStateFlags::kNoCleanupProc && LoadStateFlagsFromMask(INT32_MIN).Has(LoadStateFlags::kIsSmartProbe));

// fileImage contains the unit's file. Without a path the unit gets a new name in FolderForUnits.
// Returns kArgErr if there is no buffer or it is shorter than the length in it, kNameTakenErr if a
// unit of that name is in memory, or the error of loading.
[[nodiscard]] MgErr OpenKQFromBuffer(JQContext* context, LStrHandle fileImage, OrNull<ConstPath> path, int32_t options, Gexon** unit);
PathRef FolderForUnits();  // the folder for clients' units without a path, from the settings. Throws
