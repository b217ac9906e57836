// The C library's sin, cos, tan and atan2 read the rounding mode with an instruction of newer processors. Older
// processors treat it as mffs, which the library relies on, but the emulator refuses it. So the first time such an
// instruction is reached, it is replaced by mffs.
#pragma once

// Call from a handler of SIGILL with the handler's third argument. Returns false if the instruction is really
// illegal.
bool ReplaceRoundingInstruction(const void* signalContext);
