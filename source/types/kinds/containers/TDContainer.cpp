/*
 * Implements the shared behaviour of type descriptors that hold one element or an ordered list of
 * them. Changes to an element go through Keep, which shares checked-in descriptors and copies
 * writable ones, and they drop the cached hash first. Copying, checking in, comparing, hashing and
 * traversing work recursively, handling the container itself through TDImp and then its elements.
 * Saving writes the records of elements before the container's own, which holds only their
 * indices. The reference classes at the end forward to these methods and answer with defaults when
 * they refer to nothing.
 */
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDContainer.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/core/descriptors/TDUtilities.h"
#include <algorithm>

// Calls store(kept) with the descriptor that a container keeps. A checked-in descriptor is
// shared; any other still belongs to its builder, so it is copied.
template <class Store> static MgErr Keep(const TDImpPtr& td, Store store)
{
    return CodeOf([&] {
        // A null copy means there was no memory; store isn't called then, so the container keeps
        // its former elements.
        const TDImpPtr kept = td->IsCheckedIn() ? td : td->CloneOrCheckOut();
        if (!kept)
            return kMemErr;
        store(kept);
        return kNoErr;
    });
}

// Equal pointers settle the common case of a shared descriptor without a deep comparison. Two
// missing elements count as the same, one missing element as different.
static bool SameElement(const TDImpPtr& a, const TDImpPtr& b) { return a == b || (a && b && a->IsSameAs(*b)); }

// Traversal

struct ElementWalk {
    TDTraverseProc visit;
    void* data;
    TDShouldRecurseProc shouldRecurse;

    // Visits the container. Returns true if its elements should be visited, too; otherwise `result` is the result for the container.
    bool Enter(TDImp* container, TDImpPtr* replacement, TDTraverseValue& result) const
    {
        // The visitor may fill in *replacement. A replaced container isn't descended into, because
        // its caller is about to put another descriptor in its place.
        result = visit(container, data, replacement);
        if (result == kTDTraverseOn)
            return !*replacement && shouldRecurse(container, data);
        // Skipping concerns only the elements of this container. Turning it into kTDTraverseOn
        // lets the walk go on with the siblings.
        if (result == kTDTraverseSkip)
            result = kTDTraverseOn;
        return false;
    }

    // Takes the element by value, so that it stays alive while `replace` overwrites the slot it
    // came from. A replacement is stored even if the result ends the walk, and an error from
    // storing it becomes the result.
    template <class Replace> TDTraverseValue Through(TDImpPtr element, Replace replace) const
    {
        TDImpPtr replacement;
        const TDTraverseValue result = element->TraverseTD(visit, data, shouldRecurse, &replacement);
        if (replacement)
            if (const MgErr err = replace(replacement))
                return err;
        return result == kTDTraverseSkip ? kTDTraverseOn : result;
    }
};

// Saving: each element has a record of its own, written before the container's. The container refers to these records.

MgErr TDContainerImp::FlattenElements(std::span<const TDImpPtr> elements, TDDataWriter* writer)
{
    // A negative index means that the writer has no record of the element yet. Elements that are
    // containers write their own elements first in the same way, so records come out innermost
    // first.
    for (const TDImpPtr& element : elements)
        if (writer->GetTypeIndex(element.Get()) < 0)
            if (const MgErr err = TDR(element).FlattenTDForSaving(writer, nullptr))
                return err;
    return kNoErr;
}

// Adds up two sums: `partsSize` for what this container's record holds, and `records` for new
// records of elements. With parts of 2 bytes and two new elements whose records take 10 and 12
// bytes and whose references take 2 each, the base class gets 2 + 2 + 2 = 6, and 22 is added
// afterwards.
MgErr TDContainerImp::FlatSizeWithElements(std::span<const TDImpPtr> elements, int32_t partsSize, int32_t* size, TDDataWriter* writer,
                                           OrNull<int32_t*> index) const
{
    int32_t records = 0;
    for (const TDImpPtr& element : elements) {
        int32_t record = 0;
        // For an element that already has an index, `record` stays 0: only the reference to it
        // takes space.
        if (writer->GetTypeIndex(element.Get()) < 0)
            if (const MgErr err = TDR(element).GetFlatSizeForSaving(&record, writer))
                return err;
        records += record;
        partsSize += TDDataWriter::GetVariableSizeFieldSize(writer->GetTypeIndex(element.Get()));
    }
    *size = partsSize;
    // The base class must see only the size of this record. The records of the elements stand
    // outside it, so they are added after the call.
    const MgErr err = TDImp::GetFlatSizeForSaving(size, writer, index);
    *size += records;
    return err;
}

// Helpers for the kinds

int32_t TDContainerImp::UnephemeralizeElement(TDImpPtr& element, bool onlyAsk)
{
    // A writable element belongs to this container alone and can be changed in place. A checked-in
    // one is shared, so the change is made to a copy that then takes its slot.
    if (onlyAsk || !element->IsCheckedIn())
        return element->UnephemeralizeTD(onlyAsk);
    // Asks first, so that a shared element is copied only if there is something to change.
    const int32_t former = element->UnephemeralizeTD(true);
    const TDImpPtr copy = former ? element->CloneOrCheckOut() : nullptr;
    if (copy) {
        copy->UnephemeralizeTD(false);
        element = copy;
    }
    return former;
}

// Returns the problem it was given, so a caller can report and return in one statement.
int32_t TDContainerImp::ReportProblem(ArrayProblems problem, const void* datum, int32_t eltOffset) const
{
    DBG_REPORT(kDPrintf, "##VerifyData err " << DbgFmtHex(problem) << " at type=" << DbgFmtHex(GetTypeCode(), "0x%04x") << ", data="
                                             << DbgFmtPtr(datum) << ", eltOffset=" << DbgFmtHex(eltOffset));
    return problem;
}

// Leaves `td` alone and converts a copy. The traversal's result picks the direction: nonzero asks
// for U16, zero for the opposite. Returns null if the copy can't be made.
TDImpPtr CloneWithOtherBooleans(const TDImp& td)
{
    TDImpPtr clone = td.CloneOrCheckOut();
    if (clone)
        MutateBooleanTDImpPtr(&clone, TraverseTDImp(clone.Get(), TDContainsBooleanTD, nullptr, TDShouldRecurse_Always));
    return clone;
}

// A name is a length byte followed by its characters: 3, 'a', 'b', 'c' gives "abc". The view
// points into the descriptor's name, so it must not outlive that name. A descriptor without a name
// gives an empty view.
std::string_view TDLabelText(const TDImp& td)
{
    const ConstPStr label = td.GetName();
    return label ? std::string_view(reinterpret_cast<const char*>(label + 1), label[0]) : std::string_view();
}

void TDContainerImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRContainer, TDWContainer>(this, visitor); }

// One element

MgErr TDSingleContainerImp::SetEltTD(const TDImpPtr& td)
{
    if (!td) {
        DBG_REPORT(kDWarnInternal, "Trying to set an invalid TD to a TDSingleContainer");
        return kArgErr;
    }
    // The hash includes the element's hash, so a cached value would be stale after the change.
    ClearHash();
    return Keep(td, [&](const TDImpPtr& kept) { m_element = kept; });
}

// Without an element the container is returned empty. `container` holds newTD before the element
// is set, so nothing leaks when this throws. Every error from SetEltTD is thrown as bad_alloc.
TDImpPtr TDContaining(TDSingleContainerImp* newTD, const TDR& elementOrNone, OrNull<const char*> label)
{
    const TDImpPtr container = TDLabelled(newTD, label);
    if (elementOrNone && newTD->SetEltTD(elementOrNone.GetTDImpPtr()))
        throw std::bad_alloc();
    return container;
}

// Changes to the copy don't reach the container until it is handed back with SetEltTD.
TDImpPtr TDSingleContainerImp::CloneEltTD() const { return m_element ? m_element->CloneOrCheckOut() : nullptr; }

uint32_t TDSingleContainerImp::ComputeHashValue() const
{
    return TDImp::ComputeHashValue() + (m_element ? m_element->GetHashValue() : 0);
}

// The cast to the container type comes only after the base class has accepted `other`.
bool TDSingleContainerImp::IsSameAs(const TDImp& other) const
{
    return this == &other ||
           (TDImp::IsSameAs(other) && SameElement(m_element, static_cast<const TDSingleContainerImp&>(other).m_element));
}

// Copies the element. Without memory for it there is no copy at all, because a container without its element would be another type.
void TDSingleContainerImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDImp::MemberCloneOrCheckOut(instance);
    // A container that has no element yet is still copied; only a failed copy of an existing
    // element discards the instance.
    if (instance && m_element && !(static_cast<TDSingleContainerImp&>(*instance).m_element = m_element->CloneOrCheckOut()))
        instance = nullptr;
}

// Checks the element in along with the container, so a checked-in container doesn't refer to an
// element that can still change.
void TDSingleContainerImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDImp::MemberCheckIn(instance);
    if (instance && m_element && !(static_cast<TDSingleContainerImp&>(*instance).m_element = m_element->CheckIn()))
        instance = nullptr;
}

MgErr TDSingleContainerImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    return FlatSizeWithParts(0, size, writer, index);
}

MgErr TDSingleContainerImp::FlatSizeWithParts(int32_t partsSize, int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    // The validity flag serves as the length of the span: 1 with an element, 0 without, so the
    // list helpers work for both cases.
    return FlatSizeWithElements({&m_element, m_element.IsValid()}, partsSize, size, writer, index);
}

MgErr TDSingleContainerImp::FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const
{
    const MgErr err = FlattenElements({&m_element, m_element.IsValid()}, writer);
    return err ? err : TDImp::FlattenTDForSaving(writer, index);
}

// Writes just the index, so the element's record must have been written before; FlattenTDForSaving
// sees to that. A container without an element can't be saved.
MgErr TDSingleContainerImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    return m_element && WriteTDIndex(m_element.Get(), writer) ? kNoErr : kFailureErr;
}

MgErr TDSingleContainerImp::ConstructTD(TDDataReader* reader)
{
    // The element is assigned directly here, not through SetEltTD, so the hash has to be cleared
    // separately.
    ClearHash();
    m_element = reader->ReadTypeRef();
    return m_element ? kNoErr : kFailureErr;
}

void TDSingleContainerImp::ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const { cursor->ConvertTypeRef(); }

// Works on a local pointer, so this container's own element stays as it is; the result goes into
// the container at *tdInOut, which must be a single container. Returns 1 only if the element
// changed and was stored.
int32_t TDSingleContainerImp::MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16)
{
    TDImpPtr element = m_element;
    return MutateBooleanTDImpPtr(&element, toU16) && !static_cast<TDSingleContainerImp&>(**tdInOut).SetEltTD(element);
}

void TDSingleContainerImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRSingleContainer, TDWSingleContainer>(this, visitor); }

int32_t TDSingleContainerImp::CompareForSorting(const TDImp* other) const
{
    return TDR(m_element).CompareForSorting(TDR(static_cast<const TDSingleContainerImp*>(other)->m_element));
}

// A missing element makes the types different even if both lack one, unlike in IsSameAs.
uint32_t TDSingleContainerImp::CmpElementTD(const TDImp& other, CmpFlags flags) const
{
    const TDImpPtr& element = static_cast<const TDSingleContainerImp&>(other).m_element;
    if (!m_element || !element)
        return kDiffType;
    return m_element == element ? 0 : CmpTDImp(m_element.Get(), element.Get(), flags);
}

bool TDSingleContainerImp::ConversionIsLossless(const TDImp* other) const
{
    if (!other->IsSingleContainer())
        return false;
    const TDImpPtr& element = static_cast<const TDSingleContainerImp*>(other)->m_element;
    // If either element is missing, the pointers are equal only when both are.
    return m_element && element ? m_element->ConversionIsLossless(element.Get()) : m_element == element;
}

TDTraverseValue TDSingleContainerImp::TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse,
                                                 TDImpPtr* replacementInOut)
{
    const ElementWalk walk{visit, argument, shouldRecurse};
    TDTraverseValue result;
    // When Enter returns false, `result` is already final. A container without an element ends
    // here with the visitor's kTDTraverseOn.
    if (!walk.Enter(this, replacementInOut, result) || !m_element)
        return result;
    return walk.Through(m_element, [this](const TDImpPtr& td) { return SetEltTD(td); });
}

// A list of elements

MgErr TDMultiContainerImp::AppendEltTD(const TDImpPtr& td)
{
    if (!td)
        DBG_REPORT(kDWarnInternal, "Trying to append an invalid TD to a TDMultiContainer");
    return InsertEltTDAt(td, GetNumElts());
}

MgErr TDMultiContainerImp::InsertEltTDAt(const TDImpPtr& td, uint32_t position)
{
    // A position equal to the count appends. Null is refused here and in ReplaceEltTDAt because
    // hashing, copying and searching by name dereference the elements without a check.
    if (!td || position > GetNumElts())
        return kArgErr;
    ClearHash();
    return Keep(td, [&](const TDImpPtr& kept) { m_elements.insert(m_elements.begin() + position, kept); });
}

MgErr TDMultiContainerImp::ReplaceEltTDAt(const TDImpPtr& td, uint32_t index)
{
    if (!td || index >= GetNumElts())
        return kArgErr;
    ClearHash();
    return Keep(td, [&](const TDImpPtr& kept) { m_elements[index] = kept; });
}

// Later elements move down by one: after removing index 1 of three, the former element 2 has index
// 1.
MgErr TDMultiContainerImp::RemoveEltTD(uint32_t index)
{
    if (index >= GetNumElts())
        return kArgErr;
    ClearHash();
    m_elements.erase(m_elements.begin() + index);
    return kNoErr;
}

MgErr TDMultiContainerImp::RemoveAllEltTDs()
{
    ClearHash();
    m_elements = {};
    return kNoErr;
}

MgErr TDMultiContainerImp::ReserveElts(uint32_t count)
{
    // Changes only the capacity, not the elements, so the hash stays valid.
    return CodeOf([&] { m_elements.reserve(count); });
}

// The reference points into the list, so inserting or removing elements can invalidate it. An
// index out of range gives the shared null pointer.
const TDImpPtr& TDMultiContainerImp::GetEltTDImpPtr(uint32_t index) const
{
    return index < GetNumElts() ? m_elements[index] : gNullImpPtr;
}

TDImpPtr TDMultiContainerImp::CloneEltTD(uint32_t index) const
{
    return index < GetNumElts() ? m_elements[index]->CloneOrCheckOut() : nullptr;
}

int32_t TDMultiContainerImp::FindEltByName(const char* name) const
{
    // A stored name has at most 255 characters, as its length is one byte. A longer name is cut to
    // match, so 300 characters are compared by their first 255.
    const std::string_view wanted = std::string_view(name).substr(0, 255);
    const auto found = std::ranges::find_if(m_elements, [&](const TDImpPtr& element) { return TDLabelText(*element) == wanted; });
    // An empty name finds nothing, though it would equal the text of an element without a label.
    // Among duplicates the first one wins.
    return found == m_elements.end() || wanted.empty() ? -1 : found - m_elements.begin();
}

int32_t TDMultiContainerImp::UnephemeralizeElts(bool onlyAsk)
{
    int32_t former = 0;
    // Combines the answers without stopping early, because each element has to be converted even
    // if an earlier one already gave a nonzero answer.
    for (TDImpPtr& element : m_elements)
        former |= UnephemeralizeElement(element, onlyAsk);
    return former;
}

// Adds each element's hash, then rotates the sum by the index. From a base hash of 1 and element
// hashes 2 and 4, the steps are 1 + 2 = 3, rotated by 0, then 3 + 4 = 7, rotated by 1, which gives
// 14.
uint32_t TDMultiContainerImp::ComputeHashValue() const
{
    uint32_t hash = TDImp::ComputeHashValue();
    for (uint32_t i = 0; i < GetNumElts(); i++)
        hash = RotateLeft32(hash + m_elements[i]->GetHashValue(), i);
    return hash;
}

bool TDMultiContainerImp::IsSameAs(const TDImp& other) const
{
    return this == &other ||
           (TDImp::IsSameAs(other) && std::ranges::equal(m_elements, static_cast<const TDMultiContainerImp&>(other).m_elements, SameElement));
}

// Copies all elements. If one of them can't be copied, `copy` becomes null.
template <class Copy> static void CopyElements(const std::vector<TDImpPtr>& elements, std::vector<TDImpPtr>& copies, TDImpPtr& copy, Copy copyOf)
{
    copies.reserve(elements.size());
    for (const TDImpPtr& element : elements) {
        copies.push_back(copyOf(*element));
        if (!copies.back()) {
            copy = nullptr;
            // Must return at once: `copies` is a member of the object that was just released and
            // may no longer exist.
            return;
        }
    }
}

void TDMultiContainerImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDImp::MemberCloneOrCheckOut(instance);
    if (instance)
        CopyElements(m_elements, static_cast<TDMultiContainerImp&>(*instance).m_elements, instance, [](const TDImp& td) { return td.CloneOrCheckOut(); });
}

void TDMultiContainerImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDImp::MemberCheckIn(instance);
    if (instance)
        CopyElements(m_elements, static_cast<TDMultiContainerImp&>(*instance).m_elements, instance, [](const TDImp& td) { return td.CheckIn(); });
}

MgErr TDMultiContainerImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    return FlatSizeWithElements(m_elements, TDDataWriter::GetVariableSizeFieldSize(GetNumElts()), size, writer, index);
}

MgErr TDMultiContainerImp::FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const
{
    const MgErr err = FlattenElements(m_elements, writer);
    return err ? err : TDImp::FlattenTDForSaving(writer, index);
}

// The layout is the count followed by one index per element. GetFlatSizeForSaving, ConstructTD and
// ConvertTDIndicesToTDImpPtrs depend on it, so they have to change together.
MgErr TDMultiContainerImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteVariableSizeField(GetNumElts());
    for (const TDImpPtr& element : m_elements)
        if (!WriteTDIndex(element.Get(), writer))
            return kFailureErr;
    return kNoErr;
}

MgErr TDMultiContainerImp::ConstructTD(TDDataReader* reader)
{
    for (int32_t left = reader->ReadVariableSizeField(); left > 0; --left) {
        const TDImpPtr& element = reader->ReadTypeRef();
        if (!element)
            return kFailureErr;
        // Appending applies the usual rules: null is refused, writable elements are copied and the
        // hash is cleared. After an error, the elements read so far stay in the list.
        if (const MgErr err = AppendEltTD(element))
            return err;
    }
    return kNoErr;
}

void TDMultiContainerImp::ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const
{
    // Checks for an error before each reference, so a bad count can't keep the loop running past
    // the first failure.
    for (int32_t left = cursor->ReadVariableSizeField(); left > 0 && !cursor->GetError(); --left)
        cursor->ConvertTypeRef();
}

int32_t TDMultiContainerImp::MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16)
{
    auto& mutated = static_cast<TDMultiContainerImp&>(**tdInOut);
    int32_t changed = 0;
    // Replacing keeps the count and the order, so the index stays right while elements are
    // exchanged. An element counts as changed only if its replacement was stored.
    for (uint32_t i = 0; i < mutated.GetNumElts(); i++) {
        TDImpPtr element = mutated.m_elements[i];
        if (MutateBooleanTDImpPtr(&element, toU16) && !mutated.ReplaceEltTDAt(element, i))
            changed = 1;
    }
    return changed;
}

void TDMultiContainerImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRMultiContainer, TDWMultiContainer>(this, visitor); }

int32_t TDMultiContainerImp::CompareForSorting(const TDImp* other) const
{
    const auto& elements = static_cast<const TDMultiContainerImp*>(other)->m_elements;
    // Shorter lists sort first. The unsigned difference wraps, but the cast restores its sign:
    // sizes 2 and 3 give -1. Only lists of equal length are compared by their first differing
    // element.
    if (const int32_t order = int32_t(m_elements.size() - elements.size()))
        return order;
    for (uint32_t i = 0; i < GetNumElts(); i++)
        if (const int32_t order = TDR(m_elements[i]).CompareForSorting(TDR(elements[i])))
            return order;
    return 0;
}

// Elements are paired by position, and lists of different lengths are never lossless, even if one
// begins with the other.
bool TDMultiContainerImp::ConversionIsLossless(const TDImp* other) const
{
    return other->IsMultiContainer() &&
           std::ranges::equal(m_elements, static_cast<const TDMultiContainerImp*>(other)->m_elements,
                              [](const TDImpPtr& a, const TDImpPtr& b) { return a->ConversionIsLossless(b.Get()); });
}

TDTraverseValue TDMultiContainerImp::TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse,
                                                TDImpPtr* replacementInOut)
{
    const ElementWalk walk{visit, argument, shouldRecurse};
    TDTraverseValue result;
    if (!walk.Enter(this, replacementInOut, result))
        return result;
    // Any result other than zero ends the walk, including an error from ReplaceEltTDAt. The count
    // is read again on each pass because the visitor may change the list.
    for (uint32_t i = 0; i < GetNumElts() && !result; i++)
        result = walk.Through(m_elements[i], [&](const TDImpPtr& td) { return ReplaceEltTDAt(td, i); });
    return result;
}

// References

static TDSingleContainerImp* Single(const TDR& td) { return static_cast<TDSingleContainerImp*>(td.GetTDImpPtr().Get()); }
// Like Single, casts without a check. Callers test m_td first, and the descriptor must really be
// of this kind.
static TDMultiContainerImp* Multi(const TDR& td) { return static_cast<TDMultiContainerImp*>(td.GetTDImpPtr().Get()); }

TDR TDRSingleContainer::GetEltTD() const { return m_td ? TDR(Single(*this)->GetEltTDImpPtr()) : TDR(); }
// Returns a writable copy, whereas TDRSingleContainer::GetEltTD refers to the element itself. To
// change the container, pass the edited copy to SetEltTD.
TDW TDWSingleContainer::GetEltTD() const { return m_td ? TDW(Single(*this)->CloneEltTD()) : TDW(); }
MgErr TDWSingleContainer::SetEltTD(const TDR& td) { return m_td ? Single(*this)->SetEltTD(td.GetTDImpPtr()) : kFailureErr; }

uint32_t TDRMultiContainer::GetNumElts() const { return m_td ? Multi(*this)->GetNumElts() : 0; }
TDR TDRMultiContainer::GetEltTD(uint32_t index) const { return m_td ? TDR(Multi(*this)->GetEltTDImpPtr(index)) : TDR(); }
int32_t TDRMultiContainer::FindEltByName(const char* name) const { return m_td ? Multi(*this)->FindEltByName(name) : -1; }

uint32_t TDWMultiContainer::GetNumElts() const { return m_td ? Multi(*this)->GetNumElts() : 0; }
// Also a copy: edits take effect only after ReplaceEltTDAt.
TDW TDWMultiContainer::GetEltTD(uint32_t index) const { return m_td ? TDW(Multi(*this)->CloneEltTD(index)) : TDW(); }
MgErr TDWMultiContainer::AppendEltTD(const TDR& td) { return m_td ? Multi(*this)->AppendEltTD(td.GetTDImpPtr()) : kFailureErr; }
MgErr TDWMultiContainer::ReplaceEltTDAt(const TDR& td, uint32_t index)
{
    return m_td ? Multi(*this)->ReplaceEltTDAt(td.GetTDImpPtr(), index) : kFailureErr;
}
MgErr TDWMultiContainer::RemoveAllEltTDs() { return m_td ? Multi(*this)->RemoveAllEltTDs() : kFailureErr; }
MgErr TDWMultiContainer::ReserveElts(uint32_t count) { return m_td ? Multi(*this)->ReserveElts(count) : kFailureErr; }

TDWMultiContainer& TDWMultiContainer::operator<<(const TDR& td)
{
    const MgErr err = AppendEltTD(td);
    if (!err)
        return *this;
    // Lack of memory is thrown; other errors are only reported.
    if (err == kMemErr)
        throw std::bad_alloc();
    DBG_REPORT(kDWarnInternal, "TDWMultiContainer::operator<<: AppendEltTD failed (" << err << ")");
    // Static because it is returned by reference. It refers to no container, so the remaining <<
    // of a chain fail too and nothing is appended after the element that failed.
    static TDWMultiContainer null;
    return null;
}
