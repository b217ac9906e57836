// How compiled and outside code move data into and out of variants. Slots are as in JqVariantInterface.h; the type of a
// datum is that of the map's entry.
#pragma once
#include "components/Forward.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"
#include "types/core/variants/JqVariant.h"

MgErr ConvertGDataToJqVariantExec(OrNull<const void*> datum, const DSTM* map, uint32_t tmi, JqVariant** variant);
// Converted where the types differ; a default value after a failure.
MgErr ConvertJqVariantToGDataExec(OrNull<JqVariant*> variant, OrNull<void*> datum, const DSTM* map, uint32_t tmi);
MgErr SwapJqVariantWithGData(OrNull<JqVariant*> variant, OrNull<void*> datum, const DSTM* map, uint32_t tmi);
// The datum goes into the variant without a copy, and gets what that held.
MgErr SwapGDataWithJqVariant(OrNull<void*> datum, const DSTM* map, uint32_t tmi, JqVariant** variant);

// With a type as diagrams have it; either output may be null. After a failure the variant is empty.
MgErr ConvertFlatGDataToJqVariant(OrNull<LStrHandle> flat, UHandle type, OrNull<JqVariant**> variant, OrNull<Gexon*> caller);
MgErr ConvertJqVariantToFlatGData(OrNull<const JqVariant*> variant, OrNull<LStrHandle*> flat, OrNull<UHandle*> type);

// Without a map, the value is a variant itself. The flags may be null. kNoAttributeErr
MgErr JqVariantSetAttribute(JqVariant** variant, LStrHandle name, const void* datum, OrNull<const DSTM*> map, uint32_t tmi,
                            OrNull<bool*> replaced);  // without a map, datum is the place of a variant
MgErr JqVariantGetAttribute(JqVariant** variant, LStrHandle name, OrNull<void*> datum, OrNull<const DSTM*> map, uint32_t tmi,
                            OrNull<bool*> found);  // as above

// *datum becomes the variant's own value if it has that type, or else the buffer, which gets a copy of the fallback.
MgErr GetVariantPtrIfValid(OrNull<JqVariant*> variant, void** datum, const void* fallback, void* copyDatum, const DSTM* map, uint32_t tmi);

extern "C" {  // external code calls these by name
// A whole variant. After a failure the handle, and the variant, are as they were.
OUTSIDE_API MgErr JqVariantFlattenExp(OrNull<const JqVariant*> variant, LStrHandle* flat, uint32_t version);
// In the context of an application that is referred to; 0: the engine's own. kBadAppRefErr: there is none.
OUTSIDE_API MgErr JqVariantUnFlattenExp(JqVariant** variant, OrNull<const void*> bytes, uint32_t length, uint32_t version, uint32_t appRefOrOwn);
// The default value of a type as diagrams have it; null and the empty array leave the variant empty. kFlattenedDataErr: a damaged type.
OUTSIDE_API MgErr TypeStringToJqVariant(OrNull<UHandle> type, JqVariant** variant);
// kNotSupportedErr: variants have no text here; kNoErr: nobody wants it.
OUTSIDE_API MgErr JqVariantGetContentsAsText(OrNull<const JqVariant*> variant, int32_t unused, OrNull<LStrHandle*> text);
}
