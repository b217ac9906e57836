// Base class of all array kinds: the element type, and the declared size of each dimension (DeclaredSize.h),
// outermost first.
#pragma once
#include "types/kinds/containers/DeclaredSize.h"
#include "types/kinds/containers/TDContainer.h"

// An array with more dimensions could only be stored if most of their sizes were 1. Walks through the dimensions rely
// on this limit.
constexpr uint32_t kMaxDimensions = 64;
inline constexpr int32_t kNoSizes[kMaxDimensions] = {};  // the sizes of an empty array

// How many elements the data of an array may have.
struct ArrayCapacity {
    enum Kind {
        kVariable,  // any number, because at least one dimension is variable
        kBounded,   // at most `count`
        kFixed,     // exactly `count`
        kTooLarge,  // more than memory could hold
    } kind;
    int32_t count = 0;  // bounded and fixed arrays always have room for this many elements
};

bool IsSingleValue(const TDImp* td);  // true for booleans and real numbers

class TDArrayBaseImp : public TDSingleContainerImp {
public:
    explicit TDArrayBaseImp(const TDImpPtr& elementOrNone = gNullImpPtr, std::vector<int32_t> dims = {kVariableSize},
                            const TDNameImpPtr& nameOrNone = gNullNameImpPtr, const TDTypedefImpPtr& typedefOrNone = gNullTypedefImpPtr)
        : TDSingleContainerImp(elementOrNone, nameOrNone, typedefOrNone), m_dims(std::move(dims))
    {
        if (NumDims() > kMaxDimensions)
            m_dims.resize(kMaxDimensions);
    }

    uint32_t ComputeHashValue() const override;
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    int32_t UnephemeralizeTD(Bool32 onlyAsk) override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    void ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const override;
    int32_t DefinedType(Bool32 fallback) const override;
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsArrayBase() const override { return true; }
    bool IsArrayFloat64Wfms() const override;
    bool IsSemiGeneric() const override;

    const std::vector<int32_t>& GetDims() const { return m_dims; }
    uint32_t NumDims() const { return m_dims.size(); }
    int32_t GetDimSize(uint32_t dimension) const { return dimension < m_dims.size() ? m_dims[dimension] : 0; }
    [[nodiscard]] MgErr SetDimSize(uint32_t dimension, DeclaredSize size);  // returns kArgErr if there is no such dimension
    // InsertDim adds a dimension before `dimensionOrEnd`, or as the last one. Both return kArgErr if there would be
    // more than kMaxDimensions.
    [[nodiscard]] MgErr InsertDim(DeclaredSize size, int32_t dimensionOrEnd);
    [[nodiscard]] MgErr SetNumDims(uint32_t dimensions);                    // new dimensions are variable
    MgErr ClearDims();
    ArrayCapacity GetCapacity() const;
    // Returns true if the default value is null. Otherwise the default value has room for the sizes and elements.
    bool IsNullByDefault() const;
    // Copies all properties of this array into `newArray`, which is of another array kind, and returns it.
    TDImpPtr CopyAs(TDArrayBaseImp* newArray) const;

private:
    uint32_t CompareWithCluster(const TDMultiContainerImp& cluster, CmpFlags flags) const;
    uint32_t CompareWithArray(const TDArrayBaseImp& other, CmpFlags flags) const;

    std::vector<int32_t> m_dims;
};

class TDRArrayBase : public TDROfKind<TDRSingleContainer, &TDImp::IsArrayBase> {
public:
    using TDROfKind::TDROfKind;
    const TDArrayBaseImp* Imp() const { return static_cast<const TDArrayBaseImp*>(m_td.Get()); }

    uint32_t GetNumDims() const { return m_td ? Imp()->NumDims() : 0; }
    int32_t GetDimSize(uint32_t dimension) const { return m_td ? Imp()->GetDimSize(dimension) : 0; }
    int32_t IsColumnVector() const { return m_td && m_td->HasFlag(kTDArray); }
};

class TDWArrayBase : public TDWOfKind<TDWSingleContainer, &TDImp::IsArrayBase> {
public:
    using TDWOfKind::TDWOfKind;
    TDArrayBaseImp* Imp() const { return static_cast<TDArrayBaseImp*>(m_td.Get()); }

    uint32_t GetNumDims() const { return m_td ? Imp()->NumDims() : 0; }
    [[nodiscard]] MgErr SetNumDims(uint32_t dimensions) { return m_td ? Imp()->SetNumDims(dimensions) : kFailureErr; }
    [[nodiscard]] MgErr SetDimSize(uint32_t dimension, DeclaredSize size) { return m_td ? Imp()->SetDimSize(dimension, size) : kFailureErr; }
    int32_t SetColumnVector(bool column);  // returns the former state
};
