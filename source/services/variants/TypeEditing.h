// What reading and changing the type of a variant have in common.
#pragma once
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "services/variants/VariantTypes.h"
#include "types/core/variants/JqVariantInterface.h"
#include <span>

TDR TypeInSlot(OrNull<JqVariant* const*> slot);  // void for an empty variant and without a slot
inline bool HoldsVariant(OrNull<JqVariant* const*> slot) { return slot && *slot; }

MgErr StoreType(JqVariant** slot, const TDR& type);  // with its default value
MgErr OrEmpty(OrNull<JqVariant**> slot, MgErr err);  // gives the error; after one the variant is empty

// Gives the work a writable copy of the type, if that is of the kind, and then checks it in and stores it.
template <class Writable, class Work> MgErr ChangeType(JqVariant** slot, Work changeType)  // changeType(Writable&): its MgErr
{
    return CodeOf([&]() -> MgErr {
        Writable td(TypeInSlot(slot).CloneOrCheckOut());
        if (!td)
            return kArgErr;
        const MgErr err = changeType(td);
        return err ? err : StoreType(slot, td.CheckIn());
    });
}

// Arrays of the caller, with one dimension. Their elements are numbers, texts and variants.
template <class Element> struct ArrayOf {
    int32_t count;
    Element elements[1];
};
template <class Element> std::span<Element> ElementsOf(UHandle array)
{
    auto* const block = reinterpret_cast<ArrayOf<Element>*>(*array);
    return {block->elements, size_t(block->count)};
}

// An empty array where there is none. kArgErr: null, or too small for its elements; kMemErr.
MgErr NeedArray(UHandle* array, uint32_t eltSize);
// Null is an empty array, too.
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

// New elements are 0 or null. kMemErr: the array stays as it was.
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
template <class Element> void EmptyArray(UHandle array) { (void)ResizeArray<Element>(array, 0); }  // to shrink needs no memory

// Resizes the array, and calls the work with each element and its index until one fails.
template <class Element, class Work> MgErr FillArray(UHandle array, uint32_t count, Work fillElement)  // fillElement(Element&, uint32_t i): its MgErr
{
    return CodeOf([&] {
        MgErr err = ResizeArray<Element>(array, count);
        for (uint32_t i = 0; i < count && !err; i++)
            err = fillElement(ElementsOf<Element>(array)[i], i);
        return err;
    });
}

// Lists of types, as arrays of variants.
class TDRMultiContainer;
class TDWMultiContainer;
MgErr FillTypes(const TDRMultiContainer& type, UHandle elements);  // elements: JqVariant*
MgErr AppendTypes(TDWMultiContainer& td, OrNull<UHandle*> elements);  // elements: JqVariant*
