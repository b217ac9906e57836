// Small pieces of code by which program code reaches routines that are too far away for a branch.
#pragma once
#include <cstdint>

// Returns code in the program memory that jumps to the routine and changes no registers except r12 and ctr.
// All units share it, and it remains until the engine ends. Returns null if no program memory is left. Any
// thread may call.
const uint32_t* BranchIslandTo(uint32_t address);
