// Helpers shared by the functions that read and change the type of a variant.
#pragma once
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "services/variants/VariantTypes.h"
#include "types/core/variants/JqVariantInterface.h"
#include <span>

TDR TypeInSlot(OrNull<JqVariant* const*> slot);  // void if the variant is empty or there is no slot
inline bool HoldsVariant(OrNull<JqVariant* const*> slot) { return slot && *slot; }

MgErr StoreType(JqVariant** slot, const TDR& type);  // with the type's default value
MgErr OrEmpty(OrNull<JqVariant**> slot, MgErr err);  // returns err; if it is an error, empties the variant

// Calls the work with a writable copy of the variant's type, then checks the type in and stores it. Returns kArgErr if the
// type is of another kind.
template <class Writable, class Work> MgErr ChangeType(JqVariant** slot, Work changeType)  // changeType(Writable&) returns an MgErr
{
    return CodeOf([&]() -> MgErr {
        Writable td(TypeInSlot(slot).CloneOrCheckOut());
        if (!td)
            return kArgErr;
        const MgErr err = changeType(td);
        return err ? err : StoreType(slot, td.CheckIn());
    });
}

// One-dimensional arrays of the caller, whose elements are numbers, texts or variants.
template <class Element> struct ArrayOf {
    int32_t count;
    Element elements[1];
};
template <class Element> std::span<Element> ElementsOf(UHandle array)
{
    auto* const block = reinterpret_cast<ArrayOf<Element>*>(*array);
    return {block->elements, size_t(block->count)};
}

// Creates an empty array if *array is null. Returns kArgErr if `array` is null or its block is too small for its elements;
// kMemErr.
MgErr NeedArray(UHandle* array, uint32_t eltSize);
// Reads an array. A null `array` counts as empty.
template <class Element> MgErr ReadArray(OrNull<UHandle*> array, std::span<const Element>* elements)
{
    const MgErr err = array ? NeedArray(array, sizeof(Element)) : kNoErr;
    if (!err && array)
        *elements = ElementsOf<Element>(*array);
    return err;
}

template <class Element> void Release(Element& element) {}
inline void Release(LStrHandle& text) { DSDisposeHandleAndClear(&text); }
inline void Release(ThrallList& list) { DSDisposeHandleAndClear(&list.terminals); }
inline void Release(JqVariant*& variant) { (void)JqVariantSetToEmpty(&variant); }

// Resizes an array. New elements are 0 or null. After kMemErr the array is unchanged.
template <class Element> MgErr ResizeArray(UHandle array, uint32_t count)
{
    const std::span<Element> elements = ElementsOf<Element>(array);
    const size_t before = elements.size();
    for (size_t i = count; i < before; i++)
        Release(elements[i]);
    const MgErr err = DSSetHandleSize(array, sizeof(int32_t) + count * sizeof(Element));
    if (err && count > before)
        return err;
    *reinterpret_cast<int32_t*>(*array) = int32_t(count);
    if (count > before)  // the caller's block may have been larger than its elements
        ClearMem(&ElementsOf<Element>(array)[before], (count - before) * sizeof(Element));
    return kNoErr;
}
template <class Element> void EmptyArray(UHandle array) { (void)ResizeArray<Element>(array, 0); }  // can't fail: shrinking needs no memory

// Resizes the array, then calls fillElement(Element&, uint32_t i) for each element until one call returns an error.
template <class Element, class Work> MgErr FillArray(UHandle array, uint32_t count, Work fillElement)
{
    return CodeOf([&] {
        MgErr err = ResizeArray<Element>(array, count);
        for (uint32_t i = 0; i < count && !err; i++)
            err = fillElement(ElementsOf<Element>(array)[i], i);
        return err;
    });
}

// These read the element types of a type into an array of JqVariant*, or append types from one.
class TDRMultiContainer;
class TDWMultiContainer;
MgErr FillTypes(const TDRMultiContainer& type, UHandle elements);
MgErr AppendTypes(TDWMultiContainer& td, OrNull<UHandle*> elements);
