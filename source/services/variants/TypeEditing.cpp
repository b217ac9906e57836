/*
 * Moves types into and out of variant slots and checks the callers' arrays before they are used.
 * NeedArray has to accept an array before its elements are read or resized; FillTypes and
 * AppendTypes then copy element types one by one and stop at the first error.
 */
#include "services/variants/TypeEditing.h"
#include "types/kinds/containers/TDContainer.h"
#include "types/kinds/numbers/TDVoid.h"

TDR TypeInSlot(OrNull<JqVariant* const*> slot) { return HoldsVariant(slot) ? (*slot)->GetType() : GetVoidTD(); }

MgErr StoreType(JqVariant** slot, const TDR& type)
{
    return CodeOf([&] { return SetJqVariantSlotContents(slot, nullptr, type); });
}

MgErr OrEmpty(OrNull<JqVariant**> slot, MgErr err)
{
    if (err)
        (void)JqVariantSetToEmpty(slot);  // only the first error is returned
    return err;
}

MgErr NeedArray(UHandle* array, uint32_t eltSize)
{
    if (!array)
        return kArgErr;
    if (!*array)
        *array = DSNewHClr(sizeof(int32_t));
    if (!*array)
        return kMemErr;
    const uint32_t size = DSGetHandleSize(*array);
    const bool hasCount = size >= sizeof(int32_t);
    const uint32_t count = hasCount ? *reinterpret_cast<const uint32_t*>(**array) : 0;
    // Dividing the space avoids an overflow that multiplying the count could cause: a block of 20
    // bytes has room for (20 - 4) / 4 = 4 elements of 4 bytes. A negative count reads as a huge
    // unsigned one and is refused.
    return hasCount && count <= (size - sizeof(int32_t)) / eltSize ? kNoErr : kArgErr;
}

MgErr FillTypes(const TDRMultiContainer& type, UHandle elements)
{
    return FillArray<JqVariant*>(elements, type.GetNumElts(),
                                 [&](JqVariant*& element, uint32_t i) { return StoreType(&element, type.GetEltTD(i)); });
}

MgErr AppendTypes(TDWMultiContainer& td, OrNull<UHandle*> elements)
{
    std::span<JqVariant* const> types;
    MgErr err = ReadArray(elements, &types);
    for (size_t i = 0; i < types.size() && !err; i++)
        err = td.AppendEltTD(TypeInSlot(&types[i]));
    return err;
}
