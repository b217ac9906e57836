// How binary streams read and write paths. Paths are implemented in a folder above that of the
// streams. That folder installs its two functions here when it starts.
#pragma once
#include "core/MgErr.h"

class Endianizer;
class InputBuf;
class OutputBuf;
class PathRef;

struct BinDataPathProcs {
    // FlattenPathToOutputBuf. Returns the number of bytes written or, with a null buffer, needed; 0
    // if the path can't be flattened.
    uint32_t (*flatten)(PathRef* path, OutputBuf* buffer, const Endianizer* endianizer);
    // UnflattenPathFromInputBuf. Creates a new path, which the caller owns.
    MgErr (*unflatten)(InputBuf* buffer, PathRef** path, const Endianizer* endianizer);
};

// Before this call, reading a path returns kNotSupportedErr; writing one reports an error and
// writes nothing.
void SetBinDataPathProcs(const BinDataPathProcs& procs);
const BinDataPathProcs& GetBinDataPathProcs();
