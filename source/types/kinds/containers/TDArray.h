// Arrays. A datum is a handle, or null for an empty array. Its block holds the current size of each dimension,
// followed by the elements; the last dimension varies fastest. ArrayData.h has the functions for such blocks.
#pragma once
#include "core/Flags.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/TDArrayBase.h"

class TDArrayImp : public TDArrayBaseImp {
public:
    using TDArrayBaseImp::TDArrayBaseImp;
    TDArrayImp() = default;  // one variable dimension, no element type yet

    TDTypeCode GetTypeCode() const override { return kTCArray; }
    TDImpPtr NewInstance() const override { return new TDArrayImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsArray() const override { return true; }
    bool IsArrayOnly() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override;  // returns 0 or a set of ArrayProblems
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DataShape(ShapeType shape) const override { return 1; }
    // The default value of a bounded or fixed array has room for all its elements; that of a variable array is null.
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    // Returns the number of bytes released.
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    // Without a datum, returns the size of the type's default value, or -1 if an array of the type would be too
    // large.
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    bool IsFlatDataFixedSize() const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

    // Makes room for the elements and stores the sizes, as far as the type allows them. Elements that no longer fit
    // are released.
    [[nodiscard]] MgErr TakeSizes(const int32_t* sizes, UHandle* array) const;

private:
    void StoreDefaultSizes(UHandle array) const;
    MgErr ReadArray(JQDataReader* reader, OrNull<UHandle*> slot) const;
    MgErr MakeRoomToRead(JQDataReader* reader, UHandle* array, const int32_t* sizes, int32_t count) const;
    MgErr ReadElements(JQDataReader* reader, OrNull<UHandle*> slot, const int32_t* sizes, int32_t count) const;
    MgErr TakeSizesIntoRoom(const int32_t* sizes, UHandle* array) const;
    MgErr CopyElements(const TDArrayImp& destinationTD, OrNull<UHandle> from, UHandle* to, CopyFlags flags, OrNull<const JQContext*> context) const;
    MgErr CopyBooleans(OrNull<UHandle> from, UHandle* to) const;
};

// Option of a reader: bounded and fixed arrays accept data of any size.
constexpr int32_t kReadAnySize = 0x1;

enum ArrayProblems : int32_t {
    kArrayIsSound = 0,
    kArrayNotBounded = 0x80,    // a bounded array where none is accepted
    kArrayBadHandle = 0x400,    // not a handle, or too small for its elements
    kArrayWrongCount = 0x1000,  // a fixed array with the wrong number of elements
};
FLAGS(ArrayProblems)

class TDRArray;

class TDWArray : public TDWOfKind<TDWArrayBase, &TDImp::IsArrayOnly> {
public:
    using TDWOfKind::TDWOfKind;
    // All dimensions are variable.
    TDWArray(int32_t dimensions, const TDR& element, OrNull<const char*> label = nullptr);
    explicit TDWArray(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDArrayImp, label)) {}
    explicit TDWArray(const TDR& source) : TDWOfKind(source.CloneOrCheckOut()) {}  // makes a writable copy
    explicit TDWArray(const TDRArrayBase& source);  // makes an array of the same shape from any kind of array or view
};

class TDRArray : public TDROfKind<TDRArrayBase, &TDImp::IsArrayOnly> {
public:
    using TDROfKind::TDROfKind;
    TDRArray(int32_t dimensions, const TDR& element, OrNull<const char*> label = nullptr) : TDROfKind(TDWArray(dimensions, element, label)) {}
    explicit TDRArray(OrNull<const char*> label) : TDROfKind(TDWArray(label)) {}
    explicit TDRArray(const TDRArrayBase& source) : TDROfKind(TDWArray(source).GetTDImpPtr()) {}  // doesn't check the array in

    // Returns null if there is no array.
    void* GetFirstEltPtr(OrNull<UHandle> array, OrNull<ITargetPlatformAlignment*> target = nullptr) const;
    [[nodiscard]] MgErr SetArraySize(UHandle* array, uint32_t count) const;                 // see SetArraySizeFromTDPtr
};

// The address of elements in memory, without the array around them. A datum is one plain word.
class TDArrayDataPtrImp : public TDArrayBaseImp {
public:
    using TDArrayBaseImp::TDArrayBaseImp;
    TDArrayDataPtrImp() = default;

    TDTypeCode GetTypeCode() const override { return kTCArrayDataPtr; }
    TDImpPtr NewInstance() const override { return new TDArrayDataPtrImp; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;  // an address read from a stream is always null
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void Accept(ITDVisitor* visitor) override;
    bool IsArrayDataPtr() const override { return true; }
};

class TDRArrayDataPtr : public TDROfKind<TDRArrayBase, &TDImp::IsArrayDataPtr> {
public:
    using TDROfKind::TDROfKind;
};

class TDWArrayDataPtr : public TDWOfKind<TDWArrayBase, &TDImp::IsArrayDataPtr> {
public:
    using TDWOfKind::TDWOfKind;
};

const TDR& GetVoid1DTD();  // an array with one variable dimension and void elements
using TDArrayFactory = TDFactoryOf<TDArrayImp, GetVoid1DTD>;
using TDArrayDataPtrFactory = TDFactoryOf<TDArrayDataPtrImp>;
inline constinit TDArrayFactory gArrayFactory;
inline constinit TDArrayDataPtrFactory gArrayDataPtrFactory;
