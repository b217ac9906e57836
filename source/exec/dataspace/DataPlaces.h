// What lies where in a data space, by its type map. Places come from units' files.
#pragma once
#include "exec/dataspace/DataSpace.h"

struct DSRange {
    int32_t begin, end;
    bool Overlaps(const DSRange& other) const { return begin < other.end && other.begin < end; }
};

// Whether nothing that lies there, behind the header, holds a handle. Only such places are left for the engine and the linker: elsewhere
// they would write over the program's own texts and arrays.
bool IsPlainBlockAt(const DataSpace* dataSpace, int32_t offset, int64_t size);  // any numbers
// Whether one can be taken for the other. Names and typedefs don't count, nor does what flat data stand for.
bool HasSameData(const TDR& a, const TDR& b);
// Whether such a datum begins there, also inside of clusters.
bool HasDatumAt(const DataSpace* dataSpace, int32_t offset, const TDR& type);  // any offset
