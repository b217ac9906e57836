// A unit as plain bytes, and back: for whoever keeps units away from their files. Main thread.
#pragma once
#include "components/Forward.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

class LoadState;

// The unit's file. *out is made when it is null. kArgErr; else the errors of GetKQImage, and *out stays as it is.
[[nodiscard]] MgErr FlattenKQForReload(Gexon* unit, PlatformCode platform, LStrHandle* out);  // other platforms than kThisPlatform get an error
// The path's last name is the unit's. A unit of that name that is loaded is given as it is. Either output may be null; the
// reference is the caller's. kNotSupportedErr: there is no server of references. kArgErr: no data, or no path.
OUTSIDE_API [[nodiscard]] MgErr LoadKQFromFlatData(JQContext* context, LStrHandle data, OrNull<LoadState*> state, ConstPath path,
                                                   OrNull<uint32_t*> ref, OrNull<Gexon**> unit);
