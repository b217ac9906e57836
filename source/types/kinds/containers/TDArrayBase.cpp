#include "types/kinds/containers/TDArrayBase.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>

// Dimensions

ArrayCapacity TDArrayBaseImp::GetCapacity() const
{
    if (std::ranges::count(m_dims, kVariableSize))
        return {ArrayCapacity::kVariable};
    int32_t sizes[kMaxDimensions], overflow;
    std::ranges::transform(m_dims, sizes, DeclaredCapacity);
    const int32_t count = NArrayElts(NumDims(), sizes, &overflow);
    if (overflow)
        return {ArrayCapacity::kTooLarge};
    return {std::ranges::all_of(m_dims, IsFixedSize) ? ArrayCapacity::kFixed : ArrayCapacity::kBounded, count};
}

bool TDArrayBaseImp::IsNullByDefault() const
{
    const auto declaresSize = [](int32_t declared) { return declared != kVariableSize && DeclaredCapacity(declared); };
    return !GetCapacity().count && std::ranges::none_of(m_dims, declaresSize);
}

MgErr TDArrayBaseImp::SetDimSize(uint32_t dimension, DeclaredSize size)
{
    if (dimension >= NumDims())
        return kArgErr;
    ClearHash();
    m_dims[dimension] = size;
    return kNoErr;
}

MgErr TDArrayBaseImp::InsertDim(DeclaredSize size, int32_t dimensionOrEnd)
{
    if (NumDims() == kMaxDimensions)
        return kArgErr;
    ClearHash();
    const bool before = dimensionOrEnd >= 0 && uint32_t(dimensionOrEnd) < NumDims();
    return CodeOf([&] { m_dims.insert(before ? m_dims.begin() + dimensionOrEnd : m_dims.end(), size); });
}

MgErr TDArrayBaseImp::SetNumDims(uint32_t dimensions)
{
    if (dimensions > kMaxDimensions)
        return kArgErr;
    ClearHash();
    return CodeOf([&] { m_dims.resize(dimensions, kVariableSize); });
}

MgErr TDArrayBaseImp::ClearDims()
{
    ClearHash();
    m_dims.clear();
    return kNoErr;
}

int32_t TDWArrayBase::SetColumnVector(bool column)
{
    const int32_t former = m_td && m_td->HasFlag(kTDArray);
    if (m_td)
        m_td->SetFlag(kTDArray, column);
    return former;
}

// Identity and copies

uint32_t TDArrayBaseImp::ComputeHashValue() const
{
    uint32_t hash = TDSingleContainerImp::ComputeHashValue();
    for (uint32_t i = 0; i < NumDims(); i++)
        hash += RotateLeft32(m_dims[i], i + 1);
    return hash;
}

bool TDArrayBaseImp::IsSameAs(const TDImp& other) const
{
    return this == &other || (TDSingleContainerImp::IsSameAs(other) && m_dims == static_cast<const TDArrayBaseImp&>(other).m_dims);
}

void TDArrayBaseImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDSingleContainerImp::MemberCloneOrCheckOut(instance);
    if (instance)
        static_cast<TDArrayBaseImp&>(*instance).m_dims = m_dims;
}

void TDArrayBaseImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDSingleContainerImp::MemberCheckIn(instance);
    if (instance)
        static_cast<TDArrayBaseImp&>(*instance).m_dims = m_dims;
}

TDImpPtr TDArrayBaseImp::CopyAs(TDArrayBaseImp* newArray) const
{
    const TDImpPtr copy(newArray);
    if (GetEltTDImpPtr() && newArray->SetEltTD(GetEltTDImpPtr()))
        return nullptr;
    newArray->m_dims = m_dims;
    newArray->SetFlags(Flags() & ~kTDCheckedIn);
    newArray->SetNameAttr(GetNameAttr());
    newArray->SetTypedefAttr(GetTypedefAttr());
    return copy;
}

int32_t TDArrayBaseImp::UnephemeralizeTD(Bool32 onlyAsk) { return TDImp::UnephemeralizeTD(onlyAsk) | UnephemeralizeElts(onlyAsk); }

// Saving: the number of dimensions, their declared sizes, the element.

MgErr TDArrayBaseImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    return FlatSizeWithParts(2 + 4 * NumDims(), size, writer, index);
}

MgErr TDArrayBaseImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteI16(NumDims());
    for (const int32_t size : m_dims)
        writer->WriteI32(size);
    return TDSingleContainerImp::FlattenTDPartsForSaving(writer);
}

// If the record has no dimensions, the new descriptor keeps the one that it was created with.
MgErr TDArrayBaseImp::ConstructTD(TDDataReader* reader)
{
    const int16_t count = reader->ReadI16();
    if (count > int32_t(kMaxDimensions))
        return kCorruptErr;
    if (count > 0)
        if (const MgErr err = SetNumDims(count))
            return err;
    for (int32_t i = 0; i < count; i++)
        m_dims[i] = reader->ReadI32();
    return TDSingleContainerImp::ConstructTD(reader);
}

void TDArrayBaseImp::ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const
{
    const int16_t count = cursor->ReadI16();
    cursor->Skip(4 * std::max<int32_t>(count, 0));
    TDSingleContainerImp::ConvertTDIndicesToTDImpPtrs(cursor);
}

// Comparison

int32_t TDArrayBaseImp::CompareForSorting(const TDImp* other) const
{
    const auto& dims = static_cast<const TDArrayBaseImp*>(other)->m_dims;
    if (m_dims.size() != dims.size())
        return m_dims.size() < dims.size() ? -1 : 1;
    return m_dims != dims ? (m_dims < dims ? -1 : 1) : TDSingleContainerImp::CompareForSorting(other);
}

bool IsSingleValue(const TDImp* td)
{
    const TDTypeCode code = td->GetTypeCode();
    return code == kTCBoolean || (IsBasicNumericCode(code) && NumClass(code) != kComplex);
}

// Compares the types of two elements. Dynamic data can replace many types, but not a single value.
static uint32_t CompareElements(const TDImp* a, const TDImp* b, CmpFlags flags)
{
    if (a->IsExpressDynamic() != b->IsExpressDynamic() && (IsSingleValue(a) || IsSingleValue(b)))
        return kDiffType;
    return CmpTDImp(a, b, flags);
}

uint32_t TDArrayBaseImp::CompareWithCluster(const TDMultiContainerImp& cluster, CmpFlags flags) const
{
    if (!GetEltTDImpPtr())
        return kDiffType;
    uint32_t result = kDiffConvert;
    for (const TDImpPtr& field : cluster.GetElts())
        result |= CompareElements(GetEltTDImpPtr().Get(), field.Get(), flags);
    return result;
}

static uint32_t CompareSizes(int32_t size, int32_t other, CmpFlags flags)
{
    if (size == other)
        return 0;
    const bool isSmaller = IsFixedSize(size) || (size != kVariableSize && size < DeclaredCapacity(other));
    if (isSmaller && !(flags & kCmpNoSmallerSizes))
        return kDiffSmaller | kDiffSizes;
    return flags & kCmpAnySizes ? 0u : kDiffSizes;
}

uint32_t TDArrayBaseImp::CompareWithArray(const TDArrayBaseImp& other, CmpFlags flags) const
{
    uint32_t result = 0;
    if ((IsArrayInterface() && other.IsArrayOnly()) || (IsArrayOnly() && other.IsArrayInterface())) {
        DBG_REPORT(kDPrintf, "TDArrayBaseImp::CmpTD : Should check array dimensions and datatype before setting sConvert.");
        result |= kDiffConvert;
    }
    if (GetTypeCode() != other.GetTypeCode() && !(flags & kCmpAnySizes))
        result |= kDiffSizes;
    if (NumDims() != other.NumDims())
        result |= kDiffDims;
    for (uint32_t i = 0; i < std::min(NumDims(), other.NumDims()); i++)
        result |= CompareSizes(m_dims[i], other.m_dims[i], flags);
    if (!GetEltTDImpPtr() || !other.GetEltTDImpPtr())
        return result | kDiffType;
    return result | CompareElements(GetEltTDImpPtr().Get(), other.GetEltTDImpPtr().Get(), flags);
}

uint32_t TDArrayBaseImp::CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const
{
    uint32_t result;
    if ((flags & kCmpStandIns) && other->IsClust() && m_dims == std::vector{kVariableSize})
        result = CompareWithCluster(static_cast<const TDMultiContainerImp&>(*other), flags);
    else if (other->IsArrayBase())
        result = CompareWithArray(static_cast<const TDArrayBaseImp&>(*other), flags);
    else
        return kDiffType;

    constexpr uint32_t kStillMatches = kDiffSlight | kDiffSizes | kDiffConvert;
    const TDImp* const element = GetEltTDImpPtr().Get();
    // If the types differ, `other` may still match this array's element. Elements of that element aren't tried: they can't give a
    // match, and the work would double with each level.
    if (((result | resultSoFar) & kDiffType) && element && !(flags & kCmpNoElementMatch) &&
        !(CmpTDImp(element, other, flags | kCmpNoElementMatch) & ~kStillMatches))
        result |= kDiffElementMatch;
    return result;
}

// Predicates

int32_t TDArrayBaseImp::DefinedType(Bool32 fallback) const { return GetEltTDImpPtr() ? GetEltTDImpPtr()->DefinedType(fallback) : 0; }
bool TDArrayBaseImp::IsArrayFloat64Wfms() const { return NumDims() == 1 && GetEltTDImpPtr() && GetEltTDImpPtr()->IsFloat64Waveform(); }
bool TDArrayBaseImp::IsSemiGeneric() const
{
    return GetEltTDImpPtr() && (GetEltTDImpPtr()->IsGeneric() || GetEltTDImpPtr()->IsSemiGeneric());
}
void TDArrayBaseImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRArrayBase, TDWArrayBase>(this, visitor); }
