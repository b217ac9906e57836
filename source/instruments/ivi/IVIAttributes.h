// Attributes of instruments, by the names of their IVI drivers' functions.
#pragma once
#include "instruments/ivi/IVIReferences.h"
#include "services/errors/ErrorClusters.h"

enum IVIAttrOp : int32_t { kIVIGet, kIVISet };  // others reset the attribute

extern "C" {

// names: see LoadIVIDriver; a text value is the place of a handle. Below 0: errors, above: warnings, or one of the engine's
// small codes: kArgErr for a type that no attribute has, kResourceNotFoundErr for what the driver lacks. The error, which may be
// null, gets it, with the driver's explanation, unless quiet; the last two of its arguments go to SetErrorIOClustWithArg.
// names: texts behind each other, each with a zero byte: the driver's prefix, its library, and for "ivi.dll" the functions that get and set values.
int32_t IVIAttributeDSTM(IVIAttrOp op, RefObject* refnum, OrNull<LStrHandle> channel, const char* names, uint32_t attribute, OrNull<void*> value,
                         IVITypeCode typeCode, OrNull<ErrorIOClust*> error, int32_t textIndex, OrNull<DSHeader*> header, Bool32 quiet,
                         OrNull<const DSTM*> map, int32_t typeIndex, int32_t node);
  // value: null only to reset. textIndex: what the error names as its source
}

constexpr int32_t kIVIChannelTooLong = int32_t(0xBFFA0054);
