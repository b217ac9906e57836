// Ways from program code to routines that no branch of it reaches.
#pragma once
#include <cstdint>

// Code in the program memory that goes on to the routine, and leaves all registers but r12 and ctr as they are. All units
// share it; it stays as long as the engine runs. Null: no program memory is left. Safe on any thread.
const uint32_t* BranchIslandTo(uint32_t address);
