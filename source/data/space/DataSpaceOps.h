// What compiled code does with whole entries of its data space. The type is that of the map's entry; an index outside
// the map has none, which is kArgErr where data would be made and kFailureErr where they would be copied or reset.
// A datum that is no variable of that type, in a function of the code, is refused, and people hear which unit's code it was.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"
#include "data/space/FlatString.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

MgErr InflateDefDataDSTM(const DSTM* map, int32_t tmi, void* datum);          // what it held is released
MgErr InflateDefDataForCINDSTM(const DSTM* map, int32_t tmi, void* datum);  // what it holds stays
// The bytes released. The second empties the handles and keeps them.
int32_t DeflateDataDSTM(const DSTM* map, int32_t tmi, OrNull<void*> start, void* end);
int32_t DeflateSubDataDSTM(const DSTM* map, int32_t tmi, OrNull<void*> start, void* end);
MgErr ResetToDefaultDataDSTM(const DSTM* map, int32_t tmi, void* datum);
MgErr CopyDataDSTM(const DSTM* map, int32_t tmi, const void* source, void* destination, CopyFlags options);

// See FlatString.h. Type becomes the descriptor as diagrams have it, unless null; kXMLUnreadableErr: it could not, but the string is
// complete. Order is what EndianizerFromSelector knows.
// order: a ByteOrderSelector in 16 bits.
MgErr FlattenInLStrDSTM(OrNull<LStrHandle*> string, const DSTM* map, int32_t tmi, OrNull<const void*> datum, uint32_t version,
                        Bool32 removeTypedefs, OrNull<UHandle*> type, Bool32 includeSizes, int16_t order);
// options: option flags of compiled code. Only kUseOldFlatData means something here.
MgErr UnFlattenFromLStrDSTM(OrNull<LStrHandle> string, const DSTM* map, int32_t tmi, OrNull<void*> datum, int32_t options,
                            OrNull<Gexon*> caller, Bool32 sizesIncluded, ByteOrderSelector order, OrNull<void*> remaining, Bool32 asView);
MgErr FlattenJQXMLDSTM(OrNull<LStrHandle*> text, const DSTM* map, int32_t tmi, const void* datum);
// The template is a variant's datum, whose type the text then has; null: variants can't be read.
MgErr UnFlattenJQXMLDSTM(LStrHandle text, const DSTM* map, int32_t tmi, OrNull<void*> datum, OrNull<const void*> variantTemplate,
                         OrNull<Gexon*> caller);

// An array without handles in its elements, into a block that was made once and never grows. kArgErr: it is larger than
// capacityInBytes. With allocate, a missing destination is made.
MgErr CopyFlatPreallocArray(int32_t capacityInBytes, int32_t headerSize, OrNull<UHandle> source, UHandle* destination, int32_t dimensions,
                            int32_t eltSize, Bool32 allocate);  // without allocate, the destination's handle is there

extern "C" {  // external code calls these by name
OUTSIDE_API MgErr CopyDataTDRPtr(const TDR* type, const void* source, void* destination);
OUTSIDE_API MgErr CopyString(OrNull<LStrHandle> source, LStrHandle* destination);  // an empty text has a handle, too
OUTSIDE_API MgErr CopyHandle(OrNull<UHandle> source, UHandle* destination);
}
