// Saves a unit as plain bytes and loads it again, for programs that store units elsewhere than in files. Main thread only.
#pragma once
#include "components/Forward.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

class LoadState;

// Gives the contents of the unit's file. A null *out gets a new handle. Returns kArgErr if an argument is 0 or null, or the errors of
// GetKQImage; *out is then unchanged.
[[nodiscard]] MgErr FlattenKQForReload(Gexon* unit, QuadChar platform, LStrHandle* out);
// Loads a unit, whose name is the last name of the path. If a unit of that name is loaded already, it is returned instead. `ref` and
// `unit` may be null; the caller owns the reference. Returns kNotSupportedErr without a server of references, and kArgErr without data
// or a path.
CPP_API [[nodiscard]] MgErr LoadKQFromFlatData(JQContext* context, LStrHandle data, OrNull<LoadState*> state, ConstPath path,
                                                   OrNull<uint32_t*> ref, OrNull<Gexon**> unit);
