// Areas of data that are moved as a whole. Only the repeated block treats its content as elements.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/TDContainer.h"

// Raw bytes. A negative size can only come from a damaged file and counts as 0.
class TDSizedBlockImp : public TDImp {
public:
    // Gives the stored number as it is, even a negative one. DataSizeCore gives the room that the
    // data takes.
    int32_t GetSize() const { return m_size; }
    void SetSize(int32_t size);

    // A negative size wraps around in the unsigned sum, which is well defined. TDAlignedBlockImp
    // adds its alignment to this value.
    uint32_t ComputeHashValue() const override { return TDImp::ComputeHashValue() + m_size; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    // A stored -5 gives 0 here, so code that adds up sizes or moves bytes gets no negative count.
    // The target is ignored: raw bytes take the same room everywhere.
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return m_size > 0 ? m_size : 0; }
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    // True for both derived kinds, so TDRSizedBlock can cast to this class and read the size
    // without knowing which of them it has.
    bool IsSizedBlock() const override { return true; }

protected:
    // Protected, because a sized block is only created as one of the derived kinds.
    explicit TDSizedBlockImp(int32_t size) : m_size(size) {}

private:
    // The constructor stores it unchecked; the limit to 0 is applied on use, in DataSizeCore.
    int32_t m_size;
};

class TDBlockImp : public TDSizedBlockImp {
public:
    explicit TDBlockImp(int32_t size = 0) : TDSizedBlockImp(size) {}

    TDTypeCode GetTypeCode() const override { return kTCBlock; }
    // The new block starts with this size. The label isn't passed on here.
    TDImpPtr NewInstance() const override { return new TDBlockImp(GetSize()); }
    // Bytes can start at any address, so a cluster needs no gap before a block.
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override { return 1; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    bool IsBlock() const override { return true; }
};

class TDAlignedBlockImp : public TDSizedBlockImp {
public:
    // An alignment of 0 doesn't lower that of a cluster around the block, because LargestAlignment
    // there starts at 1.
    explicit TDAlignedBlockImp(int32_t size = 0, uint16_t alignment = 0) : TDSizedBlockImp(size), m_alignment(alignment) {}

    void SetAlignment(uint16_t alignment);

    // The sum isn't unique: size 8 with alignment 4 and size 4 with alignment 8 both add 12. Equal
    // hashes therefore don't prove equal types.
    uint32_t ComputeHashValue() const override { return TDSizedBlockImp::ComputeHashValue() + m_alignment; }
    TDTypeCode GetTypeCode() const override { return kTCAlignedBlock; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    TDImpPtr NewInstance() const override { return new TDAlignedBlockImp(GetSize(), m_alignment); }
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    // Returns the stored value for every target. A cluster around the block still limits it in
    // LargestAlignment.
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override { return m_alignment; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsAlignedBlock() const override { return true; }

private:
    // At most 65,535, which the margin kLargest in TDClusterImp::PlaceFields allows for.
    uint16_t m_alignment;
};

// Common base of the blocks that refer to one other type. It adds only the conversion, which
// TDRepeatedBlockImp overrides again, so this version serves the type block and the void block.
class TDBlockContainerImp : public TDSingleContainerImp {
public:
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
};

// Raw bytes with the size and alignment of another type. The block doesn't own the handles that the bytes may
// contain.
class TDTypeBlockImp : public TDBlockContainerImp {
public:
    TDTypeCode GetTypeCode() const override { return kTCTypeBlock; }
    // Starts without an element, whereas the sized blocks pass on their size here. The constructor
    // of TDWTypeBlock supplies the element through TDContaining.
    TDImpPtr NewInstance() const override { return new TDTypeBlockImp; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override;
    // Both set kArgErr if the other type contains handles, which are valid only in this process.
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    bool IsTypeBlock() const override { return true; }
};

// Has no data, only refers to a type.
class TDVoidBlockImp : public TDBlockContainerImp {
public:
    TDTypeCode GetTypeCode() const override { return kTCVoidBlock; }
    TDImpPtr NewInstance() const override { return new TDVoidBlockImp; }
    // With no size and an alignment of 1, a field of this kind takes no room in a cluster.
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 0; }
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override { return 1; }
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override
    {
        // There is nothing to move, so neither pointer is used and both may be null.
        return kNoErr;
    }
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    bool IsVoidBlock() const override { return true; }
};

// Elements of one type, stored without gaps. If all elements together would not fit in memory, the block has no data.
class TDRepeatedBlockImp : public TDBlockContainerImp {
public:
    // A count of 0 is valid and describes a block without elements.
    explicit TDRepeatedBlockImp(uint32_t count = 0) : m_count(count) {}

    uint32_t GetRepeatCount() const { return m_count; }
    void SetRepeatCount(uint32_t count);

    // The count is part of the type: ten and twenty elements of the same kind are different types
    // and get different hashes.
    uint32_t ComputeHashValue() const override { return TDBlockContainerImp::ComputeHashValue() + m_count; }
    TDTypeCode GetTypeCode() const override { return kTCRepeatedBlock; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    // Passes on the count but not the element type, which has to be added to the new block.
    TDImpPtr NewInstance() const override { return new TDRepeatedBlockImp(m_count); }
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    void ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const override;
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsRepeatedBlock() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override;
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DefinedType(Bool32 fallback) const override;
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    int32_t DataShape(ShapeType shape) const override;
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    bool IsFlatDataFixedSize() const override;
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override;
    void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    MgErr ResetToDefaultData(void* datum) const override;

private:
    // Works in 64 bits because a valid count and a valid element size can have a product that no
    // int32_t holds: 65,536 elements of 65,536 bytes make 4,294,967,296 bytes. DataSizeCore has to
    // return an int32_t, so such a total must be caught before it is narrowed.
    int64_t FullSize(OrNull<ITargetPlatformAlignment*> target) const;
    // Only declared here. As the template is private, its definition can stay in the source file
    // that uses it.
    template <class Visit> int32_t ForEachElt(Visit visitElement) const;  // int32_t visitElement(const TDImp& element, int32_t offset)
    template <class Measure> int32_t SumOfElts(Measure measureElement) const;  // int32_t measureElement(const TDImp& element, int32_t offset)

    // Counts elements, not bytes. It is unsigned and can exceed INT32_MAX, so don't put it into an
    // int32_t without a check.
    uint32_t m_count;
};

// Base of the writable references to both sized kinds, which share this SetSize.
class TDWSizedBlock : public TDWOfKind<TDW, &TDImp::IsSizedBlock> {
public:
    using TDWOfKind::TDWOfKind;
    MgErr SetSize(int32_t size);
};

class TDRSizedBlock : public TDROfKind<TDR, &TDImp::IsSizedBlock> {
public:
    using TDROfKind::TDROfKind;
    // The cast is valid only for descriptors that pass IsSizedBlock, the test named in the base
    // class. A negative stored size is returned unchanged, so -1 alone doesn't prove that the
    // reference is null.
    int32_t GetSize() const { return m_td ? static_cast<const TDSizedBlockImp*>(m_td.Get())->GetSize() : -1; }  // -1 for a null reference
};

class TDWBlock : public TDWOfKind<TDWSizedBlock, &TDImp::IsBlock> {
public:
    using TDWOfKind::TDWOfKind;
    // The label may be null.
    TDWBlock(int32_t size, OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDBlockImp(size), label)) {}
};

class TDRBlock : public TDROfKind<TDRSizedBlock, &TDImp::IsBlock> {
public:
    using TDROfKind::TDROfKind;
};

class TDWAlignedBlock : public TDWOfKind<TDWSizedBlock, &TDImp::IsAlignedBlock> {
public:
    using TDWOfKind::TDWOfKind;
    TDWAlignedBlock(int32_t size, int32_t alignment,
                    OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDAlignedBlockImp(size, alignment), label)) {}
    // Returns an error code, unlike the method of the same name in TDAlignedBlockImp, which
    // returns nothing.
    MgErr SetAlignment(int32_t alignment);
};

class TDRAlignedBlock : public TDROfKind<TDRSizedBlock, &TDImp::IsAlignedBlock> {
public:
    using TDROfKind::TDROfKind;
    // Builds the type through the writable class, without a label, and then refers to it only for
    // reading.
    TDRAlignedBlock(int32_t size, int32_t alignment) : TDROfKind(TDWAlignedBlock(size, alignment, nullptr)) {}
    // A null reference gives 0, but so does a block that was created with the default alignment.
    // The null target asks for the alignment in this process.
    uint16_t GetAlignment() const { return m_td ? m_td->GetAlignment(nullptr) : 0; }
};

// The test is IsSingleContainer, so passing it doesn't prove that the descriptor is a
// TDBlockContainerImp. Code that casts needs the narrower test of a derived reference, such as
// IsRepeatedBlock.
class TDWBlockContainer : public TDWOfKind<TDWSingleContainer, &TDImp::IsSingleContainer> {
public:
    using TDWOfKind::TDWOfKind;
};

class TDRBlockContainer : public TDROfKind<TDRSingleContainer, &TDImp::IsSingleContainer> {
public:
    using TDROfKind::TDROfKind;
};

class TDWTypeBlock : public TDWOfKind<TDWBlockContainer, &TDImp::IsTypeBlock> {
public:
    using TDWOfKind::TDWOfKind;
    // Takes no size or alignment, because the block gets both from the element.
    TDWTypeBlock(const TDR& elementOrNone, OrNull<const char*> label) : TDWOfKind(TDContaining(new TDTypeBlockImp, elementOrNone, label)) {}
};

class TDRTypeBlock : public TDROfKind<TDRBlockContainer, &TDImp::IsTypeBlock> {
public:
    using TDROfKind::TDROfKind;
};

class TDWVoidBlock : public TDWOfKind<TDWBlockContainer, &TDImp::IsVoidBlock> {
public:
    using TDWOfKind::TDWOfKind;
    TDWVoidBlock(const TDR& elementOrNone, OrNull<const char*> label) : TDWOfKind(TDContaining(new TDVoidBlockImp, elementOrNone, label)) {}
};

class TDRVoidBlock : public TDROfKind<TDRBlockContainer, &TDImp::IsVoidBlock> {
public:
    using TDROfKind::TDROfKind;
};

class TDWRepeatedBlock : public TDWOfKind<TDWBlockContainer, &TDImp::IsRepeatedBlock> {
public:
    using TDWOfKind::TDWOfKind;
    // The count is in elements: 10 with a 4-byte element describes 40 bytes.
    TDWRepeatedBlock(uint32_t count, const TDR& elementOrNone, OrNull<const char*> label)
        : TDWOfKind(TDContaining(new TDRepeatedBlockImp(count), elementOrNone, label))
    {
    }
    // The cast relies on the test IsRepeatedBlock in the base class. The result is 0 both for a
    // null reference and for a block without elements.
    uint32_t GetRepeatCount() const { return m_td ? static_cast<const TDRepeatedBlockImp*>(m_td.Get())->GetRepeatCount() : 0; }
    MgErr SetRepeatCount(uint32_t count);
};

class TDRRepeatedBlock : public TDROfKind<TDRBlockContainer, &TDImp::IsRepeatedBlock> {
public:
    using TDROfKind::TDROfKind;
    uint32_t GetRepeatCount() const { return m_td ? static_cast<const TDRepeatedBlockImp*>(m_td.Get())->GetRepeatCount() : 0; }
};

// Plain descriptors, without a size or an element.
const TDR& GetBlockTD();
const TDR& GetAlignedBlockTD();
const TDR& GetVoidBlockTD();
const TDR& GetRepeatedBlockTD();

using TDBlockFactory = TDFactoryOf<TDBlockImp, GetBlockTD>;
using TDAlignedBlockFactory = TDFactoryOf<TDAlignedBlockImp, GetAlignedBlockTD>;
using TDTypeBlockFactory = TDFactoryOf<TDTypeBlockImp>;
using TDVoidBlockFactory = TDFactoryOf<TDVoidBlockImp, GetVoidBlockTD>;
using TDRepeatedBlockFactory = TDFactoryOf<TDRepeatedBlockImp, GetRepeatedBlockTD>;
// Because of `inline`, all files that include this header share one object of each factory.
// Because of `constinit`, the objects are ready before any code runs, so the initialisation of
// other globals can use them in any order.
inline constinit TDBlockFactory gBlockFactory;
inline constinit TDAlignedBlockFactory gAlignedBlockFactory;
// Its factory type names no plain descriptor, unlike the others: without another type, a type
// block has no size or alignment to offer.
inline constinit TDTypeBlockFactory gTypeBlockFactory;
inline constinit TDVoidBlockFactory gVoidBlockFactory;
inline constinit TDRepeatedBlockFactory gRepeatedBlockFactory;
