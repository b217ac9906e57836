// Tells which data lie at a given offset of a data space, according to its type map. The offsets
// may come from units' files, so they can be wrong.
#pragma once
#include "exec/dataspace/DataSpace.h"

struct DSRange {
    int32_t begin, end;
    bool Overlaps(const DSRange& other) const { return begin < other.end && other.begin < end; }
};

// Whether the range lies behind the header and contains no handle. The engine and the linker may
// only write to such ranges; elsewhere they would overwrite the program's texts and arrays. Accepts
// any numbers.
bool IsPlainBlockAt(const DataSpace* dataSpace, int32_t offset, int64_t size);
// Whether data of one type can be used as data of the other. Ignores names, typedefs, and the types
// that flat data stand for.
bool HasSameData(const TDR& a, const TDR& b);
// Whether a datum of this type begins at the offset, possibly inside a cluster. Accepts any offset.
bool HasDatumAt(const DataSpace* dataSpace, int32_t offset, const TDR& type);
