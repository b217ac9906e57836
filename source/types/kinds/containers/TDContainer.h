// Base classes of descriptors that contain other descriptors, their elements: either exactly one, or an ordered list.
// They store the elements; derived kinds add a type code and a data layout.
//
// A checked-in element is shared. A writable one is copied when it is stored, so later changes by its builder don't
// affect the container.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "types/core/descriptors/TDVisitor.h"
#include <span>
#include <string_view>
#include <vector>

enum ArrayProblems : int32_t;

class TDContainerImp : public TDImp {
public:
    bool IsContainer() const override { return true; }
    void Accept(ITDVisitor* visitor) override;

    // Calls UnephemeralizeTD for an element. If the element must change and is shared, it is replaced by a copy.
    static int32_t UnephemeralizeElement(TDImpPtr& element, bool onlyAsk);

protected:
    using TDImp::TDImp;

    // For the saving functions of derived kinds. `partsSize` is the size of the kind's own parts, without the
    // references to elements.
    [[nodiscard]] static MgErr FlattenElements(std::span<const TDImpPtr> elements, TDDataWriter* writer);
    [[nodiscard]] MgErr FlatSizeWithElements(std::span<const TDImpPtr> elements, int32_t partsSize, int32_t* size, TDDataWriter* writer,
                                             OrNull<int32_t*> index) const;
    // Reports a problem that VerifyData found, with the position of the element, and returns it.
    int32_t ReportProblem(ArrayProblems problem, const void* datum, int32_t eltOffset) const;
};

// Returns a writable copy with the other kind of booleans: the type of the destination when CopyData is called with
// kCopyToBooleanU16. Returns null if memory is short.
TDImpPtr CloneWithOtherBooleans(const TDImp& td);

std::string_view TDLabelText(const TDImp& td);  // empty if there is no label

class TDSingleContainerImp : public TDContainerImp {
public:
    uint32_t ComputeHashValue() const override;
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    MgErr FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    void ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const override;
    int32_t MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16) override;
    void Accept(ITDVisitor* visitor) override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool ConversionIsLossless(const TDImp* other) const override;
    bool IsSingleContainer() const override { return true; }
    TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse, TDImpPtr* replacementInOut) override;

    const TDImpPtr& GetEltTDImpPtr() const { return m_element; }  // null only while the container is being built
    // Returns kArgErr if `td` is null, kMemErr if memory is short.
    [[nodiscard]] MgErr SetEltTD(const TDImpPtr& td);
    // Returns a writable copy, or null if there is no element.
    TDImpPtr CloneEltTD() const;

protected:
    explicit TDSingleContainerImp(const TDImpPtr& elementOrNone = gNullImpPtr, const TDNameImpPtr& nameOrNone = gNullNameImpPtr,
                                  const TDTypedefImpPtr& typedefOrNone = gNullTypedefImpPtr)
        : TDContainerImp(nameOrNone, typedefOrNone), m_element(elementOrNone)
    {
    }
    [[nodiscard]] MgErr FlatSizeWithParts(int32_t partsSize, int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const;
    int32_t UnephemeralizeElts(bool onlyAsk) { return m_element ? UnephemeralizeElement(m_element, onlyAsk) : 0; }
    // Compares the elements. Returns a difference of the types unless both containers have one.
    uint32_t CmpElementTD(const TDImp& other, CmpFlags flags) const;

private:
    TDImpPtr m_element;
};

// For builders: gives a new container its element and label, both of which may be null. Throws std::bad_alloc.
TDImpPtr TDContaining(TDSingleContainerImp* newTD, const TDR& elementOrNone, OrNull<const char*> label);

class TDMultiContainerImp : public TDContainerImp {
public:
    uint32_t ComputeHashValue() const override;
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    MgErr FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    void ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const override;
    int32_t MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16) override;
    void Accept(ITDVisitor* visitor) override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool ConversionIsLossless(const TDImp* other) const override;
    bool IsMultiContainer() const override { return true; }
    TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse, TDImpPtr* replacementInOut) override;

    // Return kArgErr if the descriptor is null or there is no such position, kMemErr if memory is short. After an
    // error the container is unchanged.
    [[nodiscard]] MgErr AppendEltTD(const TDImpPtr& td);
    // Inserts before the element at `position`, or at the end.
    [[nodiscard]] MgErr InsertEltTDAt(const TDImpPtr& td, uint32_t position);
    [[nodiscard]] MgErr ReplaceEltTDAt(const TDImpPtr& td, uint32_t index);
    [[nodiscard]] MgErr RemoveEltTD(uint32_t index);
    MgErr RemoveAllEltTDs();
    MgErr ReserveElts(uint32_t count);

    const std::vector<TDImpPtr>& GetElts() const { return m_elements; }
    uint32_t GetNumElts() const { return m_elements.size(); }
    const TDImpPtr& GetEltTDImpPtr(uint32_t index) const;  // null if there is no such element
    // Returns a writable copy, or null if there is no such element.
    TDImpPtr CloneEltTD(uint32_t index) const;
    // Returns the index of the first element with that label, or -1.
    int32_t FindEltByName(const char* name) const;

protected:
    using TDContainerImp::TDContainerImp;
    // Stores the elements themselves, not copies, even if they are writable.
    TDMultiContainerImp(std::vector<TDImpPtr> elements, const TDNameImpPtr& nameOrNone, const TDTypedefImpPtr& typedefOrNone)
        : TDContainerImp(nameOrNone, typedefOrNone), m_elements(std::move(elements))
    {
    }
    int32_t UnephemeralizeElts(bool onlyAsk);

private:
    std::vector<TDImpPtr> m_elements;
};

class TDRContainer : public TDROfKind<TDR, &TDImp::IsContainer> {
public:
    using TDROfKind::TDROfKind;
};

class TDWContainer : public TDWOfKind<TDW, &TDImp::IsContainer> {
public:
    using TDWOfKind::TDWOfKind;
};

class TDRSingleContainer : public TDROfKind<TDRContainer, &TDImp::IsSingleContainer> {
public:
    using TDROfKind::TDROfKind;
    TDR GetEltTD() const;
};

class TDWSingleContainer : public TDWOfKind<TDWContainer, &TDImp::IsSingleContainer> {
public:
    using TDWOfKind::TDWOfKind;
    // Returns a copy. Call SetEltTD to store it after a change.
    TDW GetEltTD() const;
    [[nodiscard]] MgErr SetEltTD(const TDR& td);
};

class TDRMultiContainer : public TDROfKind<TDRContainer, &TDImp::IsMultiContainer> {
public:
    using TDROfKind::TDROfKind;
    uint32_t GetNumElts() const;
    TDR GetEltTD(uint32_t index) const;  // null if there is no such element
    int32_t FindEltByName(const char* name) const;  // -1 if there is none
};

class TDWMultiContainer : public TDWOfKind<TDWContainer, &TDImp::IsMultiContainer> {
public:
    using TDWOfKind::TDWOfKind;
    uint32_t GetNumElts() const;
    // Returns a copy. Call ReplaceEltTDAt to store it after a change.
    TDW GetEltTD(uint32_t index) const;
    [[nodiscard]] MgErr AppendEltTD(const TDR& td);
    [[nodiscard]] MgErr ReplaceEltTDAt(const TDR& td, uint32_t index);
    MgErr RemoveAllEltTDs();
    MgErr ReserveElts(uint32_t count);
    // Appends an element and returns the container, so that calls can be chained. If that fails, the failure is
    // reported and a null reference is returned, so that the rest of the chain has no effect.
    TDWMultiContainer& operator<<(const TDR& td);
    TDWMultiContainer& operator<<(const TDW& td) { return *this << td.View(); }  // appends a copy
};
