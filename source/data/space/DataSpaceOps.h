// Operations of compiled code on whole entries of its data space. The type is that of the entry tmi in the map. An
// index outside the map gives kArgErr where data would be created, and kFailureErr where it would be copied or reset.
// If the datum is a local variable of the code and too small for the type, the call is refused, and a message to the
// user names the unit.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"
#include "data/space/FlatString.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

MgErr InflateDefDataDSTM(const DSTM* map, int32_t tmi, void* datum);          // releases the old value
MgErr InflateDefDataForCINDSTM(const DSTM* map, int32_t tmi, void* datum);  // doesn't release the old value
// Return the number of bytes released. DeflateDataDSTM disposes of the handles; DeflateSubDataDSTM empties and keeps
// them.
int32_t DeflateDataDSTM(const DSTM* map, int32_t tmi, OrNull<void*> start, void* end);
int32_t DeflateSubDataDSTM(const DSTM* map, int32_t tmi, OrNull<void*> start, void* end);
MgErr ResetToDefaultDataDSTM(const DSTM* map, int32_t tmi, void* datum);
MgErr CopyDataDSTM(const DSTM* map, int32_t tmi, const void* source, void* destination, CopyFlags options);

// Flattens a datum (see FlatString.h). EndianizerFromSelector explains order. *type, unless type is null, receives
// the type in the form that diagrams contain. Returns kXMLUnreadableErr if the type has no such form; the string is
// complete nevertheless.
MgErr FlattenInLStrDSTM(OrNull<LStrHandle*> string, const DSTM* map, int32_t tmi, OrNull<const void*> datum, uint32_t version,
                        Bool32 removeTypedefs, OrNull<UHandle*> type, Bool32 includeSizes, int16_t order);
// options are the option flags of compiled code. Only kUseOldFlatData has an effect here.
MgErr UnFlattenFromLStrDSTM(OrNull<LStrHandle> string, const DSTM* map, int32_t tmi, OrNull<void*> datum, int32_t options,
                            OrNull<Gexon*> caller, Bool32 sizesIncluded, int32_t order, OrNull<void*> remaining, Bool32 asView);
MgErr FlattenJQXMLDSTM(OrNull<LStrHandle*> text, const DSTM* map, int32_t tmi, const void* datum);
// variantTemplate is a variant's datum; variants in the text are read as the type that it contains. If it is null,
// variants can't be read.
MgErr UnFlattenJQXMLDSTM(LStrHandle text, const DSTM* map, int32_t tmi, OrNull<void*> datum, OrNull<const void*> variantTemplate,
                         OrNull<Gexon*> caller);

// Copies an array whose elements contain no handles to a block that was allocated once and never grows. Returns
// kArgErr if the array is larger than capacityInBytes. The destination must exist, unless `allocate` is set.
MgErr CopyFlatPreallocArray(int32_t capacityInBytes, int32_t headerSize, OrNull<UHandle> source, UHandle* destination, int32_t dimensions,
                            int32_t eltSize, Bool32 allocate);

extern "C" {  // external code calls these by name
OUTSIDE_API MgErr CopyDataTDRPtr(const TDR* type, const void* source, void* destination);
OUTSIDE_API MgErr CopyString(OrNull<LStrHandle> source, LStrHandle* destination);  // creates a handle even for an empty text
OUTSIDE_API MgErr CopyHandle(OrNull<UHandle> source, UHandle* destination);
}
