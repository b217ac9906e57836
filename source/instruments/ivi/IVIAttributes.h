// Reads and writes attributes of instruments, with functions of their IVI drivers.
#pragma once
#include "instruments/ivi/IVIReferences.h"
#include "services/errors/ErrorClusters.h"

enum IVIAttrOp : int32_t { kIVIGet, kIVISet };  // all other values reset the attribute

extern "C" {

// Reads, writes or resets an attribute. `value` may only be null to reset; for texts it points to a string handle. `names` is described
// at LoadIVIDriver. Results below 0 are errors; results above 0 are warnings, or one of the engine's small codes: kArgErr if no
// attribute has that type, kResourceNotFoundErr if the driver lacks the function.
// The error is also stored in *error, with the driver's explanation, unless `error` is null or `quiet` is set. textIndex tells what the
// error names as its source; it and `header` are passed to SetErrorIOClustWithArg.
int32_t IVIAttributeDSTM(IVIAttrOp op, RefObject* refnum, OrNull<LStrHandle> channel, const char* names, uint32_t attribute, OrNull<void*> value,
                         IVITypeCode typeCode, OrNull<ErrorIOClust*> error, int32_t textIndex, OrNull<DSHeader*> header, Bool32 quiet,
                         OrNull<const DSTM*> map, int32_t typeIndex, int32_t node);
}

constexpr int32_t kIVIChannelTooLong = int32_t(0xBFFA0054);
