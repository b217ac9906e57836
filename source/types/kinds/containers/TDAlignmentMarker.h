// A last field for clusters, without data of its own, that names the type whose alignment the cluster keeps.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/TDCluster.h"

class TDAlignmentMarkerImp : public TDSingleContainerImp {
public:
    TDAlignmentMarkerImp() { SetMarkBit(true); }

    TDTypeCode GetTypeCode() const override { return kTCAlignmentMarker; }
    MgErr GetFlatSizeForSaving(SavedSizeSum* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;  // old versions know no markers
    TDImpPtr NewInstance() const override { return new TDAlignmentMarkerImp; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 0; }
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override { return 1; }
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override
    {
        return kNoErr;
    }
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const AnyTDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    bool IsAlignmentMarker() const override { return true; }
};

class TDWAlignmentMarker : public TDWOfKind<TDWSingleContainer, &TDImp::IsAlignmentMarker> {
public:
    using TDWOfKind::TDWOfKind;
    TDWAlignmentMarker(const TDR& elementOrNone,
                       OrNull<const char*> label) : TDWOfKind(TDContaining(new TDAlignmentMarkerImp, elementOrNone, label)) {}
};

class TDRAlignmentMarker : public TDROfKind<TDRSingleContainer, &TDImp::IsAlignmentMarker> {
public:
    using TDROfKind::TDROfKind;
};

// A copy of the cluster that ends in a marker for it; null when there is no memory for that.
OUTSIDE_API TDWCluster AppendAlignmentMarker(const TDR& cluster);

using TDAlignmentMarkerFactory = TDFactoryOf<TDAlignmentMarkerImp>;
inline constinit TDAlignmentMarkerFactory gAlignmentMarkerFactory;
