// Marks an interface to data. The marker has no data of its own; it only says whether the data of the interface may
// be resized.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"

// Stores one flag and answers questions about data with fixed values: the size is 0, and a plain
// copy succeeds without touching either pointer. The flag is part of the type's identity, so
// markers with different settings are different types. TDWInterfaceToData creates a marker with a
// given setting, and TDRInterfaceToData reads the setting back.
class TDInterfaceToDataImp : public TDImp {
public:
    TDInterfaceToDataImp() = default;

    bool IsResizable() const { return m_resizable; }
    void SetResizable(bool resizable);

    uint32_t ComputeHashValue() const override;
    TDTypeCode GetTypeCode() const override { return kTCInterfaceToData; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    // The new object is resizable at first; MemberCloneOrCheckOut and MemberCheckIn copy the real
    // setting into an instance.
    TDImpPtr NewInstance() const override { return new TDInterfaceToDataImp; }
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 0; }
    // Answers 0 whatever the fallback is.
    int32_t DefinedType(Bool32 fallback) const override { return 0; }
    int32_t DataShape(ShapeType shape) const override { return 1; }
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override
    {
        return kNoErr;
    }
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsInterfaceToData() const override { return true; }

private:
    // The same value that ConstructTD uses for versions that don't save the setting.
    bool m_resizable = true;
};

class TDWInterfaceToData : public TDWOfKind<TDW, &TDImp::IsInterfaceToData> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWInterfaceToData(bool resizable);
};

class TDRInterfaceToData : public TDROfKind<TDR, &TDImp::IsInterfaceToData> {
public:
    using TDROfKind::TDROfKind;
    // Creates the type through the writing class, since this class has no way to change the
    // setting.
    explicit TDRInterfaceToData(bool resizable) : TDROfKind(TDWInterfaceToData(resizable)) {}
    // Also false for a null reference, so false alone doesn't show that there is a marker.
    bool IsResizable() const { return m_td && static_cast<const TDInterfaceToDataImp&>(*m_td).IsResizable(); }
};

using TDInterfaceToDataFactory = TDFactoryOf<TDInterfaceToDataImp>;
inline constinit TDInterfaceToDataFactory gInterfaceToDataFactory;
