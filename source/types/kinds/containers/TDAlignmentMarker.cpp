/*
 * Lets alignment markers be saved only in stream versions that know them, compares them by their
 * element, and appends them to clusters.
 */
#include "types/kinds/containers/TDAlignmentMarker.h"
#include "core/DebugStream.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataWriter.h"

static constexpr uint32_t kFirstMarkerVersion = 0x08602000;

MgErr TDAlignmentMarkerImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    if (writer->GetVersion() >= kFirstMarkerVersion)
        return TDSingleContainerImp::GetFlatSizeForSaving(size, writer, index);
    DBG_REPORT(kDWarn, "Invalid type write");
    return kFailureErr;
}

void TDAlignmentMarkerImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRAlignmentMarker, TDWAlignmentMarker>(this, visitor); }

uint32_t TDAlignmentMarkerImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const
{
    return other->IsAlignmentMarker() ? CmpElementTD(*other, flags) : kDiffType;
}

TDWCluster AppendAlignmentMarker(const TDR& cluster)
{
    // The marker goes onto a new TDWCluster, so the caller's cluster keeps its own fields.
    return TDWCluster(TDWCluster(cluster) << TDWAlignmentMarker(cluster, nullptr));
}
