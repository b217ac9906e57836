// Paths as bytes in files, in flattened data and on the network: "PTH0", a 32-bit length, 16 bits each
// for the path type and the number of names, then the names as Pascal strings.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"

class OutputBuf;

// The size in bytes; a null buffer only measures, and a full one keeps its error. A null path takes 12 bytes.
// 0: the path has no flattened form (a name over 255 bytes, more than 32767 names), and nothing is written.
uint32_t FlattenPathToOutputBuf(OrNull<ConstPath> path, OrNull<OutputBuf*> output, const Endianizer* endianizer);

// *out may hold null, then the Path is made. A failure leaves *out alone. The flattened null path leaves
// a null *out null, and is kArgErr for one that holds a Path. A null out only reads over the bytes.
[[nodiscard]] MgErr UnflattenPathFromInputBuf(InputBuf* input, OrNull<Path*> out, const Endianizer* endianizer);

// The same over plain memory, big-endian.
extern "C" {
uint32_t FFlattenPath(OrNull<ConstPath> path, OrNull<void*> destination);  // null destination: only measures
// The number of bytes read. Only for bytes that this engine flattened itself: nothing limits the reading.
OUTSIDE_API uint32_t FUnFlattenPath(const void* source, OrNull<Path*> out);  // 0: failed
uint32_t FUnFlattenPathSized(OrNull<const void*> source, OrNull<Path*> out, uint32_t size);  // size + 1: failed
}
