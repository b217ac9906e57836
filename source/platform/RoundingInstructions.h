// The C library's sin, cos, tan and atan2 read the rounding mode with an instruction of newer processors. The
// older ones take it for mffs, as the library expects of them, but the emulator refuses it. So the first time
// that one is reached it is written over with the mffs that it stands for.
#pragma once

// For a handler of SIGILL, which gives its third argument. False: the instruction is really illegal.
bool ReplaceRoundingInstruction(const void* signalContext);
