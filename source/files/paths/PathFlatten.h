// Paths as bytes, for files, flattened data and the network: "PTH0", a 32-bit length, 16 bits each for the path
// type and the number of names, then the names as Pascal strings.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"

class OutputBuf;

// Returns the size in bytes. A null output only measures; a full buffer records its own error. A null path takes
// 12 bytes. Returns 0, and writes nothing, if the path can't be flattened: a name has over 255 bytes, or there are
// more than 32767 names.
uint32_t FlattenPathToOutputBuf(OrNull<ConstPath> path, OrNull<OutputBuf*> output, const Endianizer* endianizer);

// Reads a path into *out, and makes the Path if *out is null. On failure *out is unchanged. For a flattened null
// path *out must be null, and remains null; otherwise returns kArgErr. If `out` itself is null, the bytes are
// skipped.
[[nodiscard]] MgErr UnflattenPathFromInputBuf(InputBuf* input, OrNull<Path*> out, const Endianizer* endianizer);

// Write and read paths in plain memory, in big-endian order.
extern "C" {
uint32_t FFlattenPath(OrNull<ConstPath> path, OrNull<void*> destination);  // a null destination only measures
// Returns the number of bytes read, or 0 on failure. Use only for bytes that this engine has flattened itself,
// since the size of the source isn't checked.
OUTSIDE_API uint32_t FUnFlattenPath(const void* source, OrNull<Path*> out);
// Returns the number of bytes read, or size + 1 on failure.
uint32_t FUnFlattenPathSized(OrNull<const void*> source, OrNull<Path*> out, uint32_t size);
}
