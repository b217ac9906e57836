/*
 * Gives outside callers plain C access to variants and reports failures as error codes. Functions
 * that take a slot can put a variant there, while those that take a plain variant pointer need one
 * that exists. Setters of simple values go through SetValue; typed access to attributes goes
 * through the templates Get and Set, which turn each kind of name into a std::string with NameOf.
 * CodeOf turns exceptions into error codes, so code that creates types, strings or variants
 * belongs inside its lambda. The functions that list attributes and those that dispose of the
 * lists share Resize.
 */
#include "types/core/variants/JqVariantInterface.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/InterfaceString.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/numbers/TDVoid.h"
#include <cstring>
#include <utility>

// -- Variants

MgErr JqVariantCreate(JqVariant** newSlot)
{
    // The old pointer is overwritten, not deleted. So the slot may be uninitialised, but it must
    // not own a variant.
    if (!newSlot)
        return kArgErr;
    *newSlot = nullptr;
    return kNoErr;
}

MgErr JqVariantDestroy(OrNull<JqVariant*> variant)
{
    delete variant;
    return kNoErr;
}

// The slot becomes null before the variant is deleted, so it never points to a deleted object.
MgErr JqVariantSetToEmpty(OrNull<JqVariant**> slot) { return slot ? JqVariantDestroy(std::exchange(*slot, nullptr)) : kNoErr; }

MgErr JqVariantAllocateIfNeeded(JqVariant** slot)
{
    if (!slot)
        return kArgErr;
    // A variant that is already there stays as it is. If `new` throws, the assignment does not
    // happen and the slot stays null.
    return *slot ? kNoErr : CodeOf([&] { *slot = new JqVariant; });
}

int32_t JqVariantIsEmpty(OrNull<const JqVariant*> variant) { return !variant || variant->IsEmpty(); }
MgErr JqVariantCopy(OrNull<const JqVariant*> source, JqVariant** slot) { return slot ? CopyJqVariant(source, slot, nullptr) : kArgErr; }

void JqVariantGetCompleteDataSize(OrNull<JqVariant*> variant, int32_t* countInOut, int32_t* bytesInOut)
{
    // Without a variant both totals keep the values that the caller passed in.
    if (variant)
        variant->CountAndSize(countInOut, bytesInOut);
}

// -- Values

const TDR* JqVariantGetType(OrNull<const JqVariant*> variant) { return variant ? &variant->GetType() : &GetVoidTD(); }
void* JqVariantGetDataPtr(OrNull<const JqVariant*> variant) { return variant ? variant->GetData() : nullptr; }

MgErr JqVariantGetDataAndType(OrNull<const JqVariant*> variant, OrNull<void**> data, OrNull<TDR*> type)
{
    if (data)
        *data = JqVariantGetDataPtr(variant);
    if (type)
        *type = *JqVariantGetType(variant);
    return kNoErr;
}

MgErr JqVariantGetDataPtrAsJqVariant(const JqVariant* variant, JqVariant** nested)
{
    // A datum of variant type is itself a JqVariant*, so GetData() points to that pointer and one
    // dereference gives the inner variant. If the pointer is null, the result is null together
    // with kNoErr.
    const bool holdsOne = nested && variant && variant->GetType().IsJqVariant();
    if (nested)
        *nested = holdsOne ? *static_cast<JqVariant**>(variant->GetData()) : nullptr;
    return holdsOne ? kNoErr : kArgErr;
}

MgErr JqVariantGetContents(OrNull<JqVariant*> variant, OrNull<void*> data, OrNull<TDR*> type)
{
    const TDR asked = type ? *type : *JqVariantGetType(variant);
    // A null variant without a requested type has the void type, so there is nothing to read and
    // the call succeeds. A request for a variant goes on to JqVariantGetContentsAs even if
    // `variant` is null.
    if (!variant && !asked.IsJqVariant())
        return asked.IsVoid() ? kNoErr : kFailureErr;
    return JqVariantGetContentsAs(variant, data, asked);
}

static MgErr Store(JqVariant** slot, OrNull<const void*> data, OrNull<const TDR*> type, JqVariantOptions options)
{
    if (!slot)
        return kArgErr;
    // This is a copy of the type, because JqVariantGetType may point into the variant that the
    // next call changes or replaces.
    const TDR stored = type ? *type : *JqVariantGetType(*slot);
    return SetJqVariantSlotContents(slot, data, stored, options);
}

MgErr JqVariantSetContents(JqVariant** slot, OrNull<const void*> data, OrNull<const TDR*> type) { return Store(slot, data, type,
    kVariantPlain); }
// Store takes const data, but with kExchangeData the former datum comes back through the same
// pointer. That is why `data` is not const here, unlike in JqVariantSetContents.
MgErr JqVariantSwapContents(JqVariant** slot, OrNull<void*> data, OrNull<const TDR*> type) { return Store(slot, data, type, kExchangeData); }

// Built-in types are created on first use, which can fail for want of memory. So functions take
// the accessor of a type, and Made() checks the result.
using TypeAccessor = const TDR& (*)();
static const TDR& Made(TypeAccessor type)
{
    const TDR& made = type();
    // With a throw in one branch, the conditional still yields the other operand itself and not a
    // copy, so the returned reference stays valid. Calls belong inside CodeOf, or the exception
    // would leave a C function.
    return made ? made : throw std::bad_alloc();
}

static MgErr SetValue(JqVariant* variant, OrNull<const void*> data, TypeAccessor type, JqVariantOptions options = kKeepAttributes)
{
    // Only a pointer to the variant arrives here, so a missing variant cannot be allocated and is
    // an argument error.
    return variant ? CodeOf([&] { return variant->SetContents(data, Made(type), options); }) : kArgErr;
}

MgErr JqVariantSetVariant(JqVariant** filledSlot, JqVariant* value)
{
    // The datum is the pointer, hence &value. A slot that contains null passes this test but is
    // rejected by SetValue.
    return filledSlot && value ? SetValue(*filledSlot, &value, GetJqVariantTD, kVariantPlain) : kArgErr;
}

MgErr JqVariantSetRefNum(JqVariant* variant, const TDR* refnumType, uint32_t refnumOrNone)
{
    // The size must be exactly 4 bytes, because SetContents reads the datum from refnumOrNone
    // according to the type. A larger type would read past the variable.
    return refnumType && refnumType->DataSize() == sizeof refnumOrNone && variant ? variant->SetContents(&refnumOrNone, *refnumType, kKeepAttributes) : kArgErr;
}

// The variant and the caller exchange handles, so the one disposed here is the variant's former text, or an empty one.
MgErr JqVariantSetLStr(JqVariant* variant, OrNull<LStrHandle> textGivenAway)
{
    const MgErr err = SetValue(variant, &textGivenAway, GetStringTD, kKeepAttributes | kExchangeData);
    // After success the text belongs to the variant. The exchange changed only this function's own
    // parameter, so the caller's handle variable still has the old value and must not be disposed
    // of.
    if (!err)
        DSDisposeHandle(textGivenAway);
    return err;
}

MgErr JqVariantSetIFQStr(JqVariant* variant, const IFQStr* text)
{
    if (!variant || !text)
        return kArgErr;
    const uint32_t size = uint32_t(text->GetSize());
    // The handle holds a 4-byte count and then the characters, without a terminator: a text of 5
    // characters takes 9 bytes, an empty one 4.
    const auto copy = reinterpret_cast<LStrHandle>(DSNewHandle(sizeof(int32_t) + size));
    if (!copy)
        return kMemErr;
    (*copy)->cnt = int32_t(size);
    MoveBlock(text->GetReadPtr(), (*copy)->str, size);
    const MgErr err = JqVariantSetLStr(variant, copy);
    // If the text was not taken over, the copy still belongs to this function.
    if (err)
        DSDisposeHandle(copy);
    return err;
}

MgErr JqVariantSetBool(JqVariant* variant, Bool32 value)
{
    // Any nonzero value becomes 1. A mere cast to uint8_t would keep only the low byte and turn
    // 256 into false.
    const uint8_t byte = value != 0;
    return SetValue(variant, &byte, GetBoolTD);
}

// In these setters the accessor must describe exactly the C type of the parameter, since only an
// untyped address is passed on and the compiler cannot notice a mismatch.
MgErr JqVariantSetUI8(JqVariant* variant, uint8_t value) { return SetValue(variant, &value, GetuB); }
MgErr JqVariantSetI8(JqVariant* variant, int8_t value) { return SetValue(variant, &value, GetiB); }
MgErr JqVariantSetUI16(JqVariant* variant, uint16_t value) { return SetValue(variant, &value, GetuW); }
MgErr JqVariantSetI16(JqVariant* variant, int16_t value) { return SetValue(variant, &value, GetiW); }
MgErr JqVariantSetUI32(JqVariant* variant, uint32_t value) { return SetValue(variant, &value, GetuL); }
MgErr JqVariantSetI32(JqVariant* variant, int32_t value) { return SetValue(variant, &value, GetiL); }
MgErr JqVariantSetSGL(JqVariant* variant, float value) { return SetValue(variant, &value, GetfS); }
MgErr JqVariantSetDBL(JqVariant* variant, double value) { return SetValue(variant, &value, GetfD); }

MgErr JqVariantCreateJqVariantInVariant(JqVariant** slot)
{
    JqVariant zero;
    MgErr err = JqVariantSetUI32(&zero, 0);
    // The slot is touched only after the inner value is ready. A null slot is rejected here,
    // before SetVariant; a variant already in the slot is reused.
    if (!err)
        err = JqVariantAllocateIfNeeded(slot);
    // The value is copied, so the local variant may end with this function.
    return err ? err : JqVariantSetVariant(slot, &zero);
}

// -- Attributes

static std::string NameOf(OrNull<const char*> name) { return name ? name : ""; }
static std::string NameOf(OrNull<ConstPStr> name) { return name ? StdStringFromPStr(name) : std::string(); }
// The length is passed explicitly, so zero bytes inside the name are kept, whereas a const char*
// name ends at the first one. A missing name or buffer gives the empty name.
static std::string NameOf(OrNull<const IFQStr*> name)
{
    return name && name->GetReadPtr() ? std::string(name->GetReadPtr(), size_t(name->GetSize())) : std::string();
}

template <class Name> static MgErr Get(JqVariant** slot, Name name, void* value, TypeAccessor type)
{
    if (const MgErr err = JqVariantAllocateIfNeeded(slot))
        return err;
    // NameOf and Made are called inside the lambda because both can throw.
    return CodeOf([&] { return JqVariantGetAttributeByName(slot, NameOf(name), value, Made(type)); });
}

// Unlike Get, this does not allocate a variant first; JqVariantSetAttributeByName receives the
// slot as it is.
template <class Name> static MgErr Set(JqVariant** slot, Name name, const void* value, TypeAccessor type)
{
    return CodeOf([&] { return JqVariantSetAttributeByName(slot, NameOf(name), value, Made(type)); });
}

// In the typed getters `value` becomes a void*, so the accessor must match the type it points to,
// or the write would have the wrong size.
MgErr JqVariantCStrGetUI8Attr(JqVariant** slot, const char* name, OrNull<uint8_t*> value) { return Get(slot, name, value, GetuB); }
MgErr JqVariantCStrGetI8Attr(JqVariant** slot, const char* name, OrNull<int8_t*> value) { return Get(slot, name, value, GetiB); }
MgErr JqVariantCStrGetUI16Attr(JqVariant** slot, const char* name, OrNull<uint16_t*> value) { return Get(slot, name, value, GetuW); }
MgErr JqVariantCStrGetI16Attr(JqVariant** slot, const char* name, OrNull<int16_t*> value) { return Get(slot, name, value, GetiW); }
MgErr JqVariantCStrGetUI32Attr(JqVariant** slot, const char* name, OrNull<uint32_t*> value) { return Get(slot, name, value, GetuL); }
MgErr JqVariantCStrGetI32Attr(JqVariant** slot, const char* name, OrNull<int32_t*> value) { return Get(slot, name, value, GetiL); }
MgErr JqVariantCStrGetDoubleAttr(JqVariant** slot, const char* name, OrNull<double*> value) { return Get(slot, name, value, GetfD); }

MgErr JqVariantCStrGetStringAttr(JqVariant** slot, const char* name, OrNull<LStrHandle*> value)
{
    return Get(slot, name, value, GetStringTD);
}


MgErr JqVariantCStrGetBoolAttr(JqVariant** slot, const char* name, OrNull<uint8_t*> value)
{
    return Get(slot, name, value, GetBoolTD);
}

MgErr JqVariantCStrSetUI8Attr(JqVariant** slot, const char* name, uint8_t value) { return Set(slot, name, &value, GetuB); }
MgErr JqVariantCStrSetI8Attr(JqVariant** slot, const char* name, int8_t value) { return Set(slot, name, &value, GetiB); }
MgErr JqVariantCStrSetUI16Attr(JqVariant** slot, const char* name, uint16_t value) { return Set(slot, name, &value, GetuW); }
MgErr JqVariantCStrSetI16Attr(JqVariant** slot, const char* name, int16_t value) { return Set(slot, name, &value, GetiW); }
MgErr JqVariantCStrSetUI32Attr(JqVariant** slot, const char* name, uint32_t value) { return Set(slot, name, &value, GetuL); }
MgErr JqVariantCStrSetI32Attr(JqVariant** slot, const char* name, int32_t value) { return Set(slot, name, &value, GetiL); }
MgErr JqVariantCStrSetDoubleAttr(JqVariant** slot, const char* name, double value) { return Set(slot, name, &value, GetfD); }

MgErr JqVariantCStrSetStringAttr(JqVariant** slot, const char* name, OrNull<LStrHandle> value)
{
    // The datum of a string is its handle, so the address of the handle is passed, not that of the
    // characters.
    return Set(slot, name, &value, GetStringTD);
}

// The byte is passed on as given, while JqVariantSetBool first reduces its value to 0 or 1.
MgErr JqVariantCStrSetBoolAttr(JqVariant** slot, const char* name, uint8_t value) { return Set(slot, name, &value, GetBoolTD); }

MgErr JqVariantPStrGetUI32Attr(JqVariant** slot, ConstPStr name, OrNull<uint32_t*> value) { return Get(slot, name, value, GetuL); }

MgErr JqVariantPStrGetStringAttr(JqVariant** slot, ConstPStr name, OrNull<LStrHandle*> value)
{
    return Get(slot, name, value, GetStringTD);
}

MgErr JqVariantPStrGetJqVariantAttr(JqVariant** filledSlot, ConstPStr name, JqVariant** value)
{
    // The extra tests mean that the allocation in Get never takes place here, and that a null
    // `value` is an error instead of a request to check the type.
    return filledSlot && *filledSlot && value ? Get(filledSlot, name, value, GetJqVariantTD) : kArgErr;
}
MgErr JqVariantPStrSetUI32Attr(JqVariant** slot, ConstPStr name, uint32_t value) { return Set(slot, name, &value, GetuL); }

MgErr JqVariantPStrSetStringAttr(JqVariant** slot, ConstPStr name, OrNull<LStrHandle> value)
{
    return Set(slot, name, &value, GetStringTD);
}


MgErr JqVariantPStrSetJqVariantAttr(JqVariant** slot, ConstPStr name, OrNull<JqVariant*> value)
{
    return Set(slot, name, &value, GetJqVariantTD);
}

MgErr JqVariantSetDBLAttr(JqVariant** slot, const IFQStr* name, double value) { return Set(slot, name, &value, GetfD); }
MgErr JqVariantSetUI32Attr(JqVariant** slot, const IFQStr* name, uint32_t value) { return Set(slot, name, &value, GetuL); }

MgErr JqVariantLStrGetAttribute(JqVariant** slot, LStrHandle name, OrNull<void*> data, const TDR& type, OrNull<bool*> found)
{
    const MgErr err = CodeOf([&]() -> MgErr {
        std::string key;
        if (const MgErr nameErr = ConvertLStrToStdString(name, &key))
            return nameErr;
        // An empty slot takes this path even without `data`, so the line below can dereference
        // both pointers. That line tests only for the name and ignores `type`.
        if (data || !slot || !*slot)
            return JqVariantGetAttributeByName(slot, key, data, type);
        return (*slot)->HasAttributeNamed(key) ? kNoErr : kNoAttributeErr;
    });
    // The flag is false after every error, so it alone does not tell a missing attribute from,
    // say, a name that could not be converted.
    if (found)
        *found = !err;
    return err;
}

MgErr JqVariantLStrSetAttribute(JqVariant** slot, LStrHandle name, const void* data, const TDR& type, OrNull<bool*> replaced)
{
    return CodeOf([&] {
        std::string key;
        const MgErr err = ConvertLStrToStdString(name, &key);
        // If the name cannot be converted, the slot is not touched and `replaced` is not written.
        return err ? err : JqVariantSetAttributeByName(slot, key, data, type, replaced);
    });
}

static MgErr DeleteAttributes(JqVariant* variant, OrNull<LStrHandle> name)
{
    // An empty name counts as no name and so leads to the deletion of all attributes. The caller
    // must make sure that `variant` is not null.
    if (name && (*name)->cnt)
        return CodeOf([&] { return variant->DeleteAttributeNamed(StdStringFromLStrPtr(*name)); });
    variant->DeleteAllAttributes();
    return kNoErr;
}

MgErr JqVariantAttributeDestroy(JqVariant** slot, OrNull<LStrHandle> nameOrAll, OrNull<bool*> found)
{
    if (!slot)
        return kArgErr;
    // An empty slot gives kNoAttributeErr even if all attributes were to be deleted, whereas an
    // existing variant without attributes gives kNoErr in that case.
    const MgErr err = *slot ? DeleteAttributes(*slot, nameOrAll) : kNoAttributeErr;
    // This comes after the deletion, which may have removed the last thing that the variant
    // contained.
    DropEmptyJqVariant(slot);
    if (found)
        *found = !err;
    return err;
}

template <class List> static MgErr Resize(List*** list, const TDR& element, size_t count)
{
    const auto array = reinterpret_cast<UHandle*>(list);
    // A null `list` means that the caller does not want this output, which is no error.
    const MgErr err = array ? Set1DArraySizeFromTDR(element, array, uint32_t(count)) : kNoErr;
    // The resize to 0 elements comes first, since it needs the element type to release what they
    // own. Then the handle itself goes, and the caller's pointer becomes null.
    if (!err && array && !count)
        DSDisposeHandle(std::exchange(*array, nullptr));
    return err;
}

static MgErr ListAttributes(OrNull<const JqVariant*> variant, OrNull<_LStrArray***> names, OrNull<JqVariantArray***> values)
{
    static const JqVariant::Attributes none;
    // The empty collection stands in for a null variant, so both outputs become empty arrays in
    // the usual way.
    const JqVariant::Attributes& attributes = variant ? variant->GetAttributes() : none;
    MgErr err = Resize(names, GetStringTD(), attributes.size());
    if (!err)
        err = Resize(values, GetJqVariantTD(), attributes.size());
    int32_t i = 0;
    // Both arrays have their full size by now, and the same index joins a name to its value: with
    // attributes "a" and "b", names[1] is "b" and values[1] is a copy of its value. The loop ends
    // at the first error; elements filled until then stay in the arrays.
    for (auto attribute = attributes.begin(); !err && attribute != attributes.end(); ++attribute, ++i) {
        if (names)
            err = ConvertStdStringToLStr(attribute->first, &(**names)->elements[i]);
        if (!err && values)
            err = JqVariantCopy(attribute->second.get(), &(**values)->elements[i]);
    }
    return err;
}

MgErr JqVariantGetAllAttributes(OrNull<const JqVariant*> variant, OrNull<_LStrArray***> names, OrNull<JqVariantArray***> values)
{
    return CodeOf([&] { return ListAttributes(variant, names, values); });
}

template <class List> static MgErr Dispose(List** list, const TDR& element)
{
    // Resize receives the address of the local parameter. With count 0 it disposes of the handle
    // and sets `list` to null, so the test below prevents a second disposal. The caller's own
    // variable keeps its old value.
    if (const MgErr err = list ? Resize(&list, element, 0) : kHandleErr)
        return err;
    return list ? DSDisposeHandle(list) : kNoErr;
}

MgErr DisposeJqVariantAttrNameArrHdl(OrNull<_LStrArray**> names) { return Dispose(names, GetStringTD()); }
MgErr DisposeJqVariantAttrValueArrHdl(OrNull<JqVariantArray**> values) { return Dispose(values, GetJqVariantTD()); }
