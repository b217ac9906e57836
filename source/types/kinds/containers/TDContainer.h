// Descriptors that are made of others, their elements: exactly one, or an ordered list. These classes keep the
// elements; the kinds derived from them add a type code and a data layout.
//
// An element that is checked in is shared as it is. A writable one is copied when it is stored, so a container
// never changes through a reference that its builder keeps.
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

    // UnephemeralizeTD for an element. One that others share is exchanged for a copy.
    static int32_t UnephemeralizeElement(TDImpPtr& element, bool onlyAsk);

protected:
    using TDImp::TDImp;

    // For the kinds' own savers. The parts are those without the references to elements.
    [[nodiscard]] static MgErr FlattenElements(std::span<const TDImpPtr> elements, TDDataWriter* writer);
    [[nodiscard]] MgErr FlatSizeWithElements(std::span<const TDImpPtr> elements, int32_t partsSize, int32_t* size, TDDataWriter* writer,
                                             OrNull<int32_t*> index) const;
    // What VerifyData does with a problem: reports it, with the place of the element, and returns it.
    int32_t ReportProblem(ArrayProblems problem, const void* datum, int32_t eltOffset) const;
};

// A writable copy with booleans of the other kind: where CopyData puts data under kCopyToBooleanU16. Null: no memory
TDImpPtr CloneWithOtherBooleans(const TDImp& td);

std::string_view TDLabelText(const TDImp& td);  // empty without a label

class TDSingleContainerImp : public TDContainerImp {
public:
    uint32_t ComputeHashValue() const override;
    MgErr GetFlatSizeForSaving(SavedSizeSum* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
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
    bool ConversionIsLossless(const AnyTDImp* other) const override;
    bool IsSingleContainer() const override { return true; }
    TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse, TDImpPtr* replacementInOut) override;

    const TDImpPtr& GetEltTDImpPtr() const { return m_element; }  // null only while the container is being built
    [[nodiscard]] MgErr SetEltTD(const TDImpPtr& td);             // kArgErr: null; kMemErr
    TDImpPtr CloneEltTD() const;                                  // writable; null without an element

protected:
    explicit TDSingleContainerImp(const TDImpPtr& elementOrNone = gNullImpPtr, const TDNameImpPtr& nameOrNone = gNullNameImpPtr,
                                  const TDTypedefImpPtr& typedefOrNone = gNullTypedefImpPtr)
        : TDContainerImp(nameOrNone, typedefOrNone), m_element(elementOrNone)
    {
    }
    [[nodiscard]] MgErr FlatSizeWithParts(int32_t partsSize, int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const;
    int32_t UnephemeralizeElts(bool onlyAsk) { return m_element ? UnephemeralizeElement(m_element, onlyAsk) : 0; }
    // The comparison of the elements; without both of them the types differ.
    uint32_t CmpElementTD(const TDImp& other, CmpFlags flags) const;

private:
    TDImpPtr m_element;
};

// For builders: the new container with an element, which may be null, and a label. Throws std::bad_alloc.
TDImpPtr TDContaining(TDSingleContainerImp* newTD, const TDR& elementOrNone, OrNull<const char*> label);

class TDMultiContainerImp : public TDContainerImp {
public:
    uint32_t ComputeHashValue() const override;
    MgErr GetFlatSizeForSaving(SavedSizeSum* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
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
    bool ConversionIsLossless(const AnyTDImp* other) const override;
    bool IsMultiContainer() const override { return true; }
    TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse, TDImpPtr* replacementInOut) override;

    // kArgErr: a null descriptor, or no such place; kMemErr. A refused edit changes nothing.
    [[nodiscard]] MgErr AppendEltTD(const TDImpPtr& td);
    [[nodiscard]] MgErr InsertEltTDAt(const TDImpPtr& td, uint32_t position);  // before that element, or at the end
    [[nodiscard]] MgErr ReplaceEltTDAt(const TDImpPtr& td, uint32_t index);
    [[nodiscard]] MgErr RemoveEltTD(uint32_t index);
    MgErr RemoveAllEltTDs();
    MgErr ReserveElts(uint32_t count);

    const std::vector<TDImpPtr>& GetElts() const { return m_elements; }
    uint32_t GetNumElts() const { return m_elements.size(); }
    const TDImpPtr& GetEltTDImpPtr(uint32_t index) const;  // null for an index outside
    TDImpPtr CloneEltTD(uint32_t index) const;             // writable; null for an index outside
    int32_t FindEltByName(const char* name) const;         // the first with that label, or -1

protected:
    using TDContainerImp::TDContainerImp;
    // Takes the elements as they are, writable or not.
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
    TDW GetEltTD() const;  // a copy: store it with SetEltTD once it is changed
    [[nodiscard]] MgErr SetEltTD(const TDR& td);
};

class TDRMultiContainer : public TDROfKind<TDRContainer, &TDImp::IsMultiContainer> {
public:
    using TDROfKind::TDROfKind;
    uint32_t GetNumElts() const;
    TDR GetEltTD(uint32_t index) const;  // null for an index outside
    int32_t FindEltByName(const char* name) const;  // -1: none
};

class TDWMultiContainer : public TDWOfKind<TDWContainer, &TDImp::IsMultiContainer> {
public:
    using TDWOfKind::TDWOfKind;
    uint32_t GetNumElts() const;
    TDW GetEltTD(uint32_t index) const;  // a copy: store it with ReplaceEltTDAt once it is changed
    [[nodiscard]] MgErr AppendEltTD(const TDR& td);
    [[nodiscard]] MgErr ReplaceEltTDAt(const TDR& td, uint32_t index);
    MgErr RemoveAllEltTDs();
    MgErr ReserveElts(uint32_t count);
    // Appends, for chains. After a failure, which is reported, the rest of the chain goes to a null reference:
    // no element follows a missing one.
    TDWMultiContainer& operator<<(const TDR& td);
    TDWMultiContainer& operator<<(const TDW& td) { return *this << td.View(); }  // a copy
};
