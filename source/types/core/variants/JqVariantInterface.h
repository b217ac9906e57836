// Variants for external and compiled code, which call these by name. A slot is a JqVariant* of the caller; null in it
// is an empty variant. Null arguments where something is needed give kArgErr, a null type the variant's own. Values
// are copied in and out unless a line here says otherwise.
#pragma once
#include "text/strings/LString.h"
#include "types/core/variants/JqVariant.h"

class IFQStr;

struct JqVariantArray {
    int32_t count;
    JqVariant* elements[1];
};

extern "C" {

MgErr JqVariantCreate(JqVariant** slot);  // null: a variant is made on first use
MgErr JqVariantDestroy(JqVariant* variant);
MgErr JqVariantSetToEmpty(JqVariant** slot);
[[nodiscard]] MgErr JqVariantAllocateIfNeeded(JqVariant** slot);
int32_t JqVariantIsEmpty(const JqVariant* variant);
[[nodiscard]] MgErr JqVariantCopy(const JqVariant* source, JqVariant** slot);
int32_t JqVariantCompare(const JqVariant* a, const JqVariant* b);  // negative, 0 or positive
void JqVariantGetCompleteDataSize(JqVariant* variant, int32_t* count, int32_t* bytes);  // with all in its attributes

const TDR* JqVariantGetType(const JqVariant* variant);
void* JqVariantGetDataPtr(const JqVariant* variant);
MgErr JqVariantGetDataAndType(const JqVariant* variant, void** data, TDR* type);         // the outputs may be null
[[nodiscard]] MgErr JqVariantGetDataPtrAsJqVariant(const JqVariant* variant, JqVariant** nested);  // not a copy
[[nodiscard]] MgErr JqVariantGetContents(JqVariant* variant, void* data, TDR* type);     // a default value after a failure
[[nodiscard]] MgErr JqVariantSetContents(JqVariant** slot, const void* data, const TDR* type);
[[nodiscard]] MgErr JqVariantSwapContents(JqVariant** slot, void* data, const TDR* type);  // the caller gets the old datum

// These keep the attributes.
[[nodiscard]] MgErr JqVariantSetVariant(JqVariant** slot, JqVariant* value);  // but this one drops them
[[nodiscard]] MgErr JqVariantSetRefNum(JqVariant* variant, const TDR* type, uint32_t refnum);
[[nodiscard]] MgErr JqVariantSetLStr(JqVariant* variant, LStrHandle text);    // takes the handle over
[[nodiscard]] MgErr JqVariantSetIFQStr(JqVariant* variant, const IFQStr* text);
[[nodiscard]] MgErr JqVariantSetBool(JqVariant* variant, int32_t value);
#define JQ_VARIANT_NUMBERS(X)                                                                       \
    X(UI8, uint8_t, GetuB) X(I8, int8_t, GetiB) X(UI16, uint16_t, GetuW) X(I16, int16_t, GetiW) \
    X(UI32, uint32_t, GetuL) X(I32, int32_t, GetiL) X(SGL, float, GetfS) X(DBL, double, GetfD)
#define JQ_VARIANT_SETTER(Name, Type, Get) [[nodiscard]] MgErr JqVariantSet##Name(JqVariant* variant, Type value);
JQ_VARIANT_NUMBERS(JQ_VARIANT_SETTER)
#undef JQ_VARIANT_SETTER
[[nodiscard]] MgErr JqVariantCreateJqVariantInVariant(JqVariant** slot);  // a variant that holds 0

// Attributes by name. A null output only asks for the type. Reading makes a variant in an empty slot.
#define JQ_VARIANT_ATTRIBUTES(X)                                                                    \
    X(UI8, uint8_t, GetuB) X(I8, int8_t, GetiB) X(UI16, uint16_t, GetuW) X(I16, int16_t, GetiW) \
    X(UI32, uint32_t, GetuL) X(I32, int32_t, GetiL) X(Double, double, GetfD)                      \
    X(String, LStrHandle, GetStringTD) X(Bool, uint8_t, GetBoolTD)
#define JQ_VARIANT_ATTRIBUTE(Name, Type, Get)                                                           \
    [[nodiscard]] MgErr JqVariantCStrGet##Name##Attr(JqVariant** slot, const char* name, Type* value); \
    [[nodiscard]] MgErr JqVariantCStrSet##Name##Attr(JqVariant** slot, const char* name, Type value);
JQ_VARIANT_ATTRIBUTES(JQ_VARIANT_ATTRIBUTE)
#undef JQ_VARIANT_ATTRIBUTE
[[nodiscard]] MgErr JqVariantPStrGetUI32Attr(JqVariant** slot, ConstPStr name, uint32_t* value);
[[nodiscard]] MgErr JqVariantPStrGetStringAttr(JqVariant** slot, ConstPStr name, LStrHandle* value);
[[nodiscard]] MgErr JqVariantPStrGetJqVariantAttr(JqVariant** slot, ConstPStr name, JqVariant** value);  // the slot needs a variant
[[nodiscard]] MgErr JqVariantPStrSetUI32Attr(JqVariant** slot, ConstPStr name, uint32_t value);
[[nodiscard]] MgErr JqVariantPStrSetStringAttr(JqVariant** slot, ConstPStr name, LStrHandle value);
[[nodiscard]] MgErr JqVariantPStrSetJqVariantAttr(JqVariant** slot, ConstPStr name, JqVariant* value);
[[nodiscard]] MgErr JqVariantSetDBLAttr(JqVariant** slot, const IFQStr* name, double value);
[[nodiscard]] MgErr JqVariantSetUI32Attr(JqVariant** slot, const IFQStr* name, uint32_t value);

// *found and *replaced may be null. Without data, only whether there is such an attribute.
[[nodiscard]] MgErr JqVariantLStrGetAttribute(JqVariant** slot, LStrHandle name, void* data, const TDR& type, bool* found);
[[nodiscard]] MgErr JqVariantLStrSetAttribute(JqVariant** slot, LStrHandle name, const void* data, const TDR& type, bool* replaced);
[[nodiscard]] MgErr JqVariantAttributeDestroy(JqVariant** slot, LStrHandle name, bool* found);  // without a name, all of them
// In the order of the names; what the arrays held is replaced. An empty array is null. Either may be left out.
[[nodiscard]] MgErr JqVariantGetAllAttributes(const JqVariant* variant, _LStrArray*** names, JqVariantArray*** values);
MgErr DisposeJqVariantAttrNameArrHdl(_LStrArray** names);
MgErr DisposeJqVariantAttrValueArrHdl(JqVariantArray** values);

}  // extern "C"
