// Tells which data lie at a given offset of a data space, according to its type map. The offsets
// may come from units' files, so they can be wrong.
#pragma once
#include "exec/dataspace/DataSpace.h"

struct DSRange {
    int32_t begin, end;
    bool Overlaps(const DSRange& other) const { return begin < other.end && other.begin < end; }
};

// Whether nothing that lies there, behind the header, holds a handle. Only such places are left for the engine and the linker: elsewhere
// they would write over the program's own texts and arrays.
bool IsPlainBlockAt(const DataSpace* dataSpace, int32_t offset, int64_t size);  // any numbers
// Whether data of one type can be used as data of the other. Ignores names, typedefs, and the types
// that flat data stand for.
bool HasSameData(const TDR& a, const TDR& b);
// Whether a datum of this type begins at the offset, possibly inside a cluster. Accepts any offset.
bool HasDatumAt(const DataSpace* dataSpace, int32_t offset, const TDR& type);
