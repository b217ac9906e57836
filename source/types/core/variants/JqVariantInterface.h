// Variants for external and compiled code, which call these functions by name. A slot is a JqVariant* that belongs to
// the caller; null in it stands for an empty variant. Functions return kArgErr if a required argument is null. A null
// type stands for the variant's own type. Values are copied in and out, unless the function says otherwise.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include "types/core/variants/JqVariant.h"

class IFQStr;

struct JqVariantArray {
    int32_t count;
    JqVariant* elements[1];
};

extern "C" {

// Creates an empty variant: the slot becomes null, and the first function that stores something allocates the
// variant.
OUTSIDE_API MgErr JqVariantCreate(JqVariant** newSlot);
MgErr JqVariantDestroy(OrNull<JqVariant*> variant);
MgErr JqVariantSetToEmpty(OrNull<JqVariant**> slot);
[[nodiscard]] MgErr JqVariantAllocateIfNeeded(JqVariant** slot);
int32_t JqVariantIsEmpty(OrNull<const JqVariant*> variant);
[[nodiscard]] MgErr JqVariantCopy(OrNull<const JqVariant*> source, JqVariant** slot);
int32_t JqVariantCompare(OrNull<const JqVariant*> a, OrNull<const JqVariant*> b);  // returns a negative number, 0 or a positive number
// Counts the variant with everything in its attributes.
void JqVariantGetCompleteDataSize(OrNull<JqVariant*> variant, int32_t* countInOut, int32_t* bytesInOut);

const TDR* JqVariantGetType(OrNull<const JqVariant*> variant);
void* JqVariantGetDataPtr(OrNull<const JqVariant*> variant);
OUTSIDE_API MgErr JqVariantGetDataAndType(OrNull<const JqVariant*> variant, OrNull<void**> data, OrNull<TDR*> type);
// Gives the contained variant itself, which still belongs to the outer one. Returns kArgErr unless the variant
// contains another one.
[[nodiscard]] MgErr JqVariantGetDataPtrAsJqVariant(const JqVariant* variant, JqVariant** nested);
// After a failure `data` has a default value.
[[nodiscard]] MgErr JqVariantGetContents(OrNull<JqVariant*> variant, OrNull<void*> data, OrNull<TDR*> type);
[[nodiscard]] MgErr JqVariantSetContents(JqVariant** slot, OrNull<const void*> data, OrNull<const TDR*> type);
// Gives the caller the variant's former datum in `data`.
[[nodiscard]] MgErr JqVariantSwapContents(JqVariant** slot, OrNull<void*> data, OrNull<const TDR*> type);

// Store a new value. They keep the attributes, except for JqVariantSetVariant, which deletes them.
[[nodiscard]] MgErr JqVariantSetVariant(JqVariant** filledSlot, JqVariant* value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetRefNum(JqVariant* variant, const TDR* refnumType, uint32_t refnumOrNone);
// After an error the text still belongs to the caller.
[[nodiscard]] MgErr JqVariantSetLStr(JqVariant* variant, OrNull<LStrHandle> textGivenAway);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetIFQStr(JqVariant* variant, const IFQStr* text);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetBool(JqVariant* variant, Bool32 value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetUI8(JqVariant* variant, uint8_t value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetI8(JqVariant* variant, int8_t value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetUI16(JqVariant* variant, uint16_t value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetI16(JqVariant* variant, int16_t value);
[[nodiscard]] MgErr JqVariantSetUI32(JqVariant* variant, uint32_t value);
[[nodiscard]] MgErr JqVariantSetI32(JqVariant* variant, int32_t value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetSGL(JqVariant* variant, float value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetDBL(JqVariant* variant, double value);
// Sets the value to another variant, whose value is 0.
OUTSIDE_API [[nodiscard]] MgErr JqVariantCreateJqVariantInVariant(JqVariant** slot);

// Read and write attributes by name. If `value` is null, reading only checks the type. Reading from an empty slot
// allocates a variant there.
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrGetUI8Attr(JqVariant** slot, const char* name, OrNull<uint8_t*> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrGetI8Attr(JqVariant** slot, const char* name, OrNull<int8_t*> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrGetUI16Attr(JqVariant** slot, const char* name, OrNull<uint16_t*> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrGetI16Attr(JqVariant** slot, const char* name, OrNull<int16_t*> value);
[[nodiscard]] MgErr JqVariantCStrGetUI32Attr(JqVariant** slot, const char* name, OrNull<uint32_t*> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrGetI32Attr(JqVariant** slot, const char* name, OrNull<int32_t*> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrGetDoubleAttr(JqVariant** slot, const char* name, OrNull<double*> value);
[[nodiscard]] MgErr JqVariantCStrGetStringAttr(JqVariant** slot, const char* name, OrNull<LStrHandle*> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrGetBoolAttr(JqVariant** slot, const char* name, OrNull<uint8_t*> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrSetUI8Attr(JqVariant** slot, const char* name, uint8_t value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrSetI8Attr(JqVariant** slot, const char* name, int8_t value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrSetUI16Attr(JqVariant** slot, const char* name, uint16_t value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrSetI16Attr(JqVariant** slot, const char* name, int16_t value);
[[nodiscard]] MgErr JqVariantCStrSetUI32Attr(JqVariant** slot, const char* name, uint32_t value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrSetI32Attr(JqVariant** slot, const char* name, int32_t value);
[[nodiscard]] MgErr JqVariantCStrSetDoubleAttr(JqVariant** slot, const char* name, double value);
[[nodiscard]] MgErr JqVariantCStrSetStringAttr(JqVariant** slot, const char* name, OrNull<LStrHandle> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantCStrSetBoolAttr(JqVariant** slot, const char* name, uint8_t value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantPStrGetUI32Attr(JqVariant** slot, ConstPStr name, OrNull<uint32_t*> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantPStrGetStringAttr(JqVariant** slot, ConstPStr name, OrNull<LStrHandle*> value);
// The slot must already contain a variant.
OUTSIDE_API [[nodiscard]] MgErr JqVariantPStrGetJqVariantAttr(JqVariant** filledSlot, ConstPStr name, JqVariant** value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantPStrSetUI32Attr(JqVariant** slot, ConstPStr name, uint32_t value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantPStrSetStringAttr(JqVariant** slot, ConstPStr name, OrNull<LStrHandle> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantPStrSetJqVariantAttr(JqVariant** slot, ConstPStr name, OrNull<JqVariant*> value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetDBLAttr(JqVariant** slot, const IFQStr* name, double value);
OUTSIDE_API [[nodiscard]] MgErr JqVariantSetUI32Attr(JqVariant** slot, const IFQStr* name, uint32_t value);

// `found` and `replaced` may be null. If `data` is null, JqVariantLStrGetAttribute only checks whether there is such
// an attribute.
[[nodiscard]] MgErr JqVariantLStrGetAttribute(JqVariant** slot, LStrHandle name, OrNull<void*> data, const TDR& type,
                                              OrNull<bool*> found);
[[nodiscard]] MgErr JqVariantLStrSetAttribute(JqVariant** slot, LStrHandle name, const void* data, const TDR& type,
                                              OrNull<bool*> replaced);
// Deletes one attribute, or all of them if there is no name.
[[nodiscard]] MgErr JqVariantAttributeDestroy(JqVariant** slot, OrNull<LStrHandle> nameOrAll, OrNull<bool*> found);
// Lists the attributes, sorted by name. The former content of the arrays is released. An empty array is null. Either
// output may be omitted.
[[nodiscard]] MgErr JqVariantGetAllAttributes(OrNull<const JqVariant*> variant, OrNull<_LStrArray***> names, OrNull<JqVariantArray***> values);
OUTSIDE_API MgErr DisposeJqVariantAttrNameArrHdl(OrNull<_LStrArray**> names);
MgErr DisposeJqVariantAttrValueArrHdl(OrNull<JqVariantArray**> values);

}  // extern "C"
