// Functions with which compiled and outside code moves data into and out of variants. JqVariantInterface.h explains
// the pointers to variants. The type of a datum is that of the entry tmi in the map.
#pragma once
#include "components/Forward.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"
#include "types/core/variants/JqVariant.h"

MgErr ConvertGDataToJqVariantExec(OrNull<const void*> datum, const DSTM* map, uint32_t tmi, JqVariant** variant);
// Write the variant's value to datum, converted if its type differs. After an error datum has its default value.
MgErr ConvertJqVariantToGDataExec(OrNull<JqVariant*> variant, OrNull<void*> datum, const DSTM* map, uint32_t tmi);
MgErr SwapJqVariantWithGData(OrNull<JqVariant*> variant, OrNull<void*> datum, const DSTM* map, uint32_t tmi);
// Exchanges the value of the variant with datum, without a copy.
MgErr SwapGDataWithJqVariant(OrNull<void*> datum, const DSTM* map, uint32_t tmi, JqVariant** variant);

// Convert between variants and flattened data with a type in the form that diagrams contain. Either output may be
// null. After an error the variant is empty.
MgErr ConvertFlatGDataToJqVariant(OrNull<LStrHandle> flat, UHandle type, OrNull<JqVariant**> variant, OrNull<Gexon*> caller);
MgErr ConvertJqVariantToFlatGData(OrNull<const JqVariant*> variant, OrNull<LStrHandle*> flat, OrNull<UHandle*> type);

// Set and get an attribute. If map is null, datum is the address of a variant. The pointers to flags may be null.
// Return kNoAttributeErr if there is no such attribute.
MgErr JqVariantSetAttribute(JqVariant** variant, LStrHandle name, const void* datum, OrNull<const DSTM*> map, uint32_t tmi,
                            OrNull<bool*> replaced);
MgErr JqVariantGetAttribute(JqVariant** variant, LStrHandle name, OrNull<void*> datum, OrNull<const DSTM*> map, uint32_t tmi,
                            OrNull<bool*> found);

// Sets *datum to the address of the variant's own value if that has the requested type. Otherwise copies fallback to
// copyDatum, and sets *datum to the address of the copy.
MgErr GetVariantPtrIfValid(OrNull<JqVariant*> variant, void** datum, const void* fallback, void* copyDatum, const DSTM* map, uint32_t tmi);

extern "C" {  // external code calls these by name
// Flattens a whole variant. After an error the handle is unchanged.
OUTSIDE_API MgErr JqVariantFlattenExp(OrNull<const JqVariant*> variant, LStrHandle* flat, uint32_t version);
// Reads a variant in the context of the application that appRefOrOwn refers to; 0 means the engine's own. Returns
// kBadAppRefErr if there is no such application. After an error the variant is unchanged.
OUTSIDE_API MgErr JqVariantUnFlattenExp(JqVariant** variant, OrNull<const void*> bytes, uint32_t length, uint32_t version, uint32_t appRefOrOwn);
// Stores the default value of a type, given in the form that diagrams contain. Null or an empty array leaves the
// variant empty. Returns kFlattenedDataErr if the type is damaged.
OUTSIDE_API MgErr TypeStringToJqVariant(OrNull<UHandle> type, JqVariant** variant);
// Returns kNotSupportedErr, because variants have no text in this engine, or kNoErr if text is null.
OUTSIDE_API MgErr JqVariantGetContentsAsText(OrNull<const JqVariant*> variant, int32_t unused, OrNull<LStrHandle*> text);
}
