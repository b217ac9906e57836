/*
 * Reads one property from a property bag and stores it in a variant of the matching type.
 * GetPropertyBagItem asks the bag for the property's type, and StoreProperty then picks the getter
 * and the type descriptor. The helpers turn a failed getter into kArgErr and may leave a
 * half-finished variant behind. GetPropertyBagItem empties it after an error and also turns
 * exhausted memory into an error code.
 */
#include "libraries/project/PropertyVariants.h"
#include "core/DebugStream.h"
#include "files/paths/PathFunctions.h"
#include "text/streams/Endianizer.h"
#include "text/streams/InputBuf.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include <cstdlib>

namespace {

// Returns the bag's result, or the error of storing the value.
MgErr Stored(int32_t result, JqVariant** slot, OrNull<const void*> value, const TDR& type)
{
    // Callers often call the getter in the argument list itself. That works in any order of
    // evaluation, because `value` is only an address, which isn't read before this point.
    return Succeeded(result) ? SetJqVariantSlotContents(slot, value, type) : kArgErr;
}

MgErr StoreText(int32_t result, const OwnedText& wide, JqVariant** slot)
{
    if (!Succeeded(result))
        return kArgErr;
    // The getter succeeded without giving a text. This isn't an error; the variant stays empty.
    if (!wide)
        return kNoErr;
    CProjectStringHell text(wide.Get());
    const LStrHandle narrow = text.GetLStr();
    // The constructor of `text` can't return an error, so a null CStr() is the sign that its
    // conversion ran out of memory.
    return text.CStr() && narrow ? SetJqVariantSlotContents(slot, &narrow, GetStringTD()) : kMemErr;
}

MgErr StorePath(IjqProjectPropertyBag* bag, OrNull<const char16_t*> name, JqVariant** slot)
{
    Path path = nullptr;
    const MgErr err = Stored(bag->GetPathProperty(name, &path), slot, &path, GetPathTD());
    // The path is freed here whether or not it could be stored.
    FDestroyPath(&path);
    return err;
}

MgErr StoreRelativePath(IjqProjectPropertyBag* anyBag, OrNull<const char16_t*> name, JqVariant** slot)
{
    const auto bag = InterfacePtr<IjqProjectPropertyBag3>::Ask(anyBag, IID_IjqProjectPropertyBag3);
    // Without this interface the property still counts as found, but the variant stays empty.
    if (!bag) {
        DBG_REPORT(kDWarnInternal, "IjqProjectPropertyBag3 needed to get path persisted relative property");
        return kNoErr;
    }
    Path path = nullptr;
    const MgErr err = Stored(bag->GetPathPersistedRelativeProperty(name, &path), slot, &path, GetPathTD());
    FDestroyPath(&path);
    constexpr uint8_t kTrue = 1;
    // The attribute is added to the variant that was just stored, so it must come second. If
    // adding it fails, GetPropertyBagItem removes the path again.
    return err ? err : JqVariantSetAttributeByName(slot, kPersistRelativeAttribute, &kTrue, GetBoolTD());
}

MgErr StoreFlattened(OrNull<const JQContext*> context, IjqProjectPropertyBag* bag, OrNull<const char16_t*> name, JqVariant** slot)
{
    uint32_t size = 0;
    uint8_t* taken = nullptr;
    if (!Succeeded(bag->GetBinaryProperty(name, &size, &taken)))
        return kArgErr;
    // Takes over the bag's buffer, which was allocated with malloc. It is declared before `input`
    // and `reader`, so it is freed after them.
    const std::unique_ptr<uint8_t, void (*)(void*)> bytes(taken, std::free);
    MemInputBuf input(taken, size);
    JQDataReader reader(&input, gJQAPIVersion, context, GetNonSwappingEndianizer(), 0);
    // The slot receives the variant only after reading has succeeded; until then, an early return
    // or an exception deletes it.
    auto variant = std::make_unique<JqVariant>();
    if (const MgErr err = variant->Read(&reader))
        return err;
    *slot = variant.release();
    DropEmptyJqVariant(slot);
    return kNoErr;
}

MgErr StoreProperty(OrNull<const JQContext*> context, IjqProjectPropertyBag* bag, OrNull<const char16_t*> name, _jqProjectPropType type,
                    JqVariant** slot)
{
    OwnedText text;
    int32_t integer = 0;
    uint32_t number = 0;
    double real = 0;
    switch (type) {
    case kStringProperty: return StoreText(bag->GetStringProperty(name, text.Out()), text, slot);
    case kXmlProperty: return StoreText(bag->GetXmlProperty(name, text.Out()), text, slot);
    case kIntegerProperty: return Stored(bag->GetIntegerProperty(name, &integer), slot, &integer, GetiL());
    case kUnsignedProperty: return Stored(bag->GetUnsignedIntegerProperty(name, &number), slot, &number, GetuL());
    case kBooleanProperty: {
        // Called before Stored, unlike the other getters, because `value` is computed from the
        // result.
        const int32_t result = bag->GetBooleanProperty(name, &integer);
        const uint8_t value = integer != 0;
        return Stored(result, slot, &value, GetBoolTD());
    }
    case kDoubleProperty: {
        const auto bag2 = InterfacePtr<IjqProjectPropertyBag2>::Ask(bag, IID_IjqProjectPropertyBag2);
        // If the interface is missing, kNoInterfaceResult takes the place of the getter's result,
        // so both failures are handled alike.
        return Stored(bag2 ? bag2->GetDoubleProperty(name, &real) : kNoInterfaceResult, slot, &real, GetfD());
    }
    case kPathProperty: return StorePath(bag, name, slot);
    case kRelativePathProperty: return StoreRelativePath(bag, name, slot);
    case kBinaryProperty: return StoreFlattened(context, bag, name, slot);
    case kRefProperty: return kArgErr;
    default: DBG_REPORT(kDWarnInternal, "unsupported"); return kArgErr;
    }
}

}  // namespace

MgErr GetPropertyBagItem(OrNull<JQContext*> context, IjqProjectPropertyBag* bag, const CProjectStringHell& name, OrNull<JqVariant**> variant,
                         OrNull<int32_t*> found, OrNull<int32_t*> found2, int32_t unused)
{
    // The outputs are reset before anything can fail, so they are defined on every return.
    if (variant)
        JqVariantSetToEmpty(variant);
    for (int32_t* flag : {found, found2})
        if (flag)
            *flag = 0;
    if (!name.CStr())
        return kMemErr;  // the name exists, so only memory can be missing
    try {
        const fq::hyx::WString wide = name.ToWide();
        const auto bag2 = InterfacePtr<IjqProjectPropertyBag2>::Ask(bag, IID_IjqProjectPropertyBag2);
        _jqProjectPropType type;
        // A bag that can't tell the type is treated like a missing property: no error, and the
        // flags stay 0.
        if (!bag2 || !Succeeded(bag2->GetPropertyType(wide.c_str(), &type)))
            return kNoErr;
        // Set before the value is read. A property that exists but can't be read therefore gives 1
        // together with an error.
        for (int32_t* flag : {found, found2})
            if (flag)
                *flag = 1;
        const MgErr err = variant ? StoreProperty(context, bag, wide.c_str(), type, variant) : kNoErr;
        // `variant` isn't null here, because without it there is no error.
        if (err)
            JqVariantSetToEmpty(variant);
        return err;
    } catch (const std::bad_alloc&) {
        // The flags are left alone: they are 1 if memory ran out while the value was being read.
        if (variant)
            JqVariantSetToEmpty(variant);
        return kMemErr;
    }
}
