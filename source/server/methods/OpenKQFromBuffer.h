// Opens a unit whose file a client sends along. Main loop.
#pragma once
#include "files/paths/PathRef.h"
#include "linker/graph/LoadState.h"
#include "text/strings/LString.h"

// Options as 32-bit masks have them: bit by bit those of loads. The sign stands for all that have no bit of their own.
// mask: the lower 32 of LoadStateFlags; the sign stands for all that have no bit here.
constexpr LoadStateFlags LoadStateFlagsFromMask(int32_t mask) { return LoadStateFlags(uint64_t(int64_t(mask)) & 0xFF'FFFF'FFFF); }
static_assert(LoadStateFlagsFromMask(0x200) == LoadStateFlags::kNoCleanupProc && LoadStateFlagsFromMask(INT32_MIN).Has(LoadStateFlags::kIsSmartProbe));

// The buffer is the image of the file. Without a path the unit gets a new name in the folder for units that come so. kArgErr:
// no buffer, or it is shorter than it says; kNameTakenErr: a unit of that name is in memory; else the error of the load.
[[nodiscard]] MgErr OpenKQFromBuffer(JQContext* context, LStrHandle fileImage, OrNull<ConstPath> path, int32_t options, Gexon** unit);
PathRef FolderForUnits();  // where clients' units lie that come without a folder, by the settings. Throws
