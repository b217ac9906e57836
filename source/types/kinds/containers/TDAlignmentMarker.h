// The last field of a cluster that has a type's alignment without having its data. The marker itself has no data; its
// element is that type.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/TDCluster.h"

class TDAlignmentMarkerImp : public TDSingleContainerImp {
public:
    TDAlignmentMarkerImp() { SetMarkBit(true); }

    TDTypeCode GetTypeCode() const override { return kTCAlignmentMarker; }
    // Returns kFailureErr for old versions, which have no markers.
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    TDImpPtr NewInstance() const override { return new TDAlignmentMarkerImp; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 0; }
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override { return 1; }
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override
    {
        return kNoErr;
    }
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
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

// Returns a copy of the cluster with an alignment marker for the cluster at its end. Returns null if memory is short.
CPP_API TDWCluster AppendAlignmentMarker(const TDR& cluster);

using TDAlignmentMarkerFactory = TDFactoryOf<TDAlignmentMarkerImp>;
inline constinit TDAlignmentMarkerFactory gAlignmentMarkerFactory;
