// Arrays that an object owns. External code and the data objects of compiled code use them. A datum is a reference to
// the object, or null. The array in the object has the type of an ordinary array with the same elements.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/JQDataInterfaceBase.h"
#include "types/kinds/containers/TDArrayBase.h"

// Creates an object that takes over an array. The component that implements such objects sets the function when it
// starts. Null if there is no such component.
using NewArrayObjectProc = MgErr (*)(const TDR& type, UHandle array, IUnknown** object);
inline constinit NewArrayObjectProc gNewArrayObjectProc = nullptr;
inline void SetNewArrayObjectProc(OrNull<NewArrayObjectProc> proc) { gNewArrayObjectProc = proc; }

// Functions that need the array return kFailureErr, and report it, if the object has none.
class TDArrayInterfaceImp : public TDArrayBaseImp {
public:
    using TDArrayBaseImp::TDArrayBaseImp;
    TDArrayInterfaceImp() = default;  // one variable dimension, no element type yet

    TDTypeCode GetTypeCode() const override { return kTCArrayInterface; }
    TDImpPtr NewInstance() const override { return new TDArrayInterfaceImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsArrayInterface() const override { return true; }
    bool IsArray() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override { return 0; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 4; }
    int32_t DataShape(ShapeType shape) const override { return 1; }
    // The default value is an object with an empty array.
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    // Returns the number of bytes released.
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    // Converts from and to arrays of every kind.
    int32_t CopyDataConvertDestOverride(const TDImp* sourceTD, const void* source, void* destination, ConvertFlags flags,
                                        MgErr& err) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

private:
    TDImpPtr PlainArray() const;  // returns the type of the array in the object
    template <class Use> MgErr UseArray(OrNull<const void*> datum, const char* operation, Use useArray) const;  // MgErr useArray(UHandle* array)
    template <class Use> MgErr UseOrMakeArray(void* datum, const char* operation, Use useArray) const;  // MgErr useArray(UHandle* array)
};

class TDWArrayInterface : public TDWOfKind<TDWArrayBase, &TDImp::IsArrayInterface> {
public:
    using TDWOfKind::TDWOfKind;
    // All dimensions are variable.
    TDWArrayInterface(int32_t dimensions, const TDR& elementOrNone, OrNull<const char*> label = nullptr);
};

class TDRArrayInterface : public TDROfKind<TDRArrayBase, &TDImp::IsArrayInterface> {
public:
    using TDROfKind::TDROfKind;
    TDRArrayInterface(int32_t dimensions, const TDR& elementOrNone,
                      OrNull<const char*> label = nullptr) : TDROfKind(TDWArrayInterface(dimensions, elementOrNone, label)) {}
};

using TDArrayInterfaceFactory = TDFactoryOf<TDArrayInterfaceImp>;
inline constinit TDArrayInterfaceFactory gArrayInterfaceFactory;
