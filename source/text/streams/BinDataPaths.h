// How binary streams read and write paths. The streams lie below the folder that knows paths,
// which installs its two operations here when it starts.
#pragma once
#include "core/MgErr.h"

class Endianizer;
class InputBuf;
class OutputBuf;
class PathRef;

struct BinDataPathProcs {
    // FlattenPathToOutputBuf: the bytes written or, with a null buffer, needed; 0: the path has no such form.
    uint32_t (*flatten)(PathRef* path, OutputBuf* buffer, const Endianizer* endianizer);
    // UnflattenPathFromInputBuf: a new path of the caller.
    MgErr (*unflatten)(InputBuf* buffer, PathRef** path, const Endianizer* endianizer);
};

// Until then reading a path is kNotSupportedErr, and writing one is reported and writes nothing.
void SetBinDataPathProcs(const BinDataPathProcs& procs);
const BinDataPathProcs& GetBinDataPathProcs();
