/*
 * Tests a type that marks an alignment: it takes its element along when it is saved and compared,
 * but adds no data of its own. The tests flatten it and read it back, compare it with other
 * markers, and append one to a cluster.
 */
#include "types/kinds/containers/TDAlignmentMarker.h"
#include "support/DebugLines.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDFlatten.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/VisitedKind.h"

TEST(TDAlignmentMarker, IsSavedWithItsElement)
{
    const AlignedTypes types;
    const TDR td = TDRAlignmentMarker(TDWAlignmentMarker(GetiQ(), "a"));
    EXPECT_EQ(TDRAlignmentMarker(td).GetEltTD(), GetiQ());
    EXPECT_EQ(VisitedKind::Of(td), "AlignmentMarker");
    EXPECT_EQ(td.DataSize(), 0);
    // With no data and an alignment of 1, a marker neither needs room nor moves what follows it.
    EXPECT_EQ(td.GetTDImpPtr()->GetAlignment(nullptr), 1);

    JQDataOptions options(0x08602000);
    FlatHandle flat, none;
    ASSERT_EQ(FlattenSingleTD(&options, td, &flat.h, nullptr), kNoErr);
    EXPECT_NE(flat.Digits().find("C065"), std::string::npos) << flat.Digits();
    TDR read;
    ASSERT_EQ(UnFlattenOneType(options, flat.h, &read, nullptr), kNoErr);
    EXPECT_EQ(read, td);

    DebugLines lines;
    // This is one below the 0x08602000 used above. The marker can't be written for it, which gives
    // an error and a warning.
    TDDataWriter old(nullptr, 0x08601FFF, GetNonSwappingEndianizer());
    int32_t size = 0;
    EXPECT_EQ(td.GetFlatSizeForSaving(&size, &old), kFailureErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Invalid type write"}}));
}

TEST(TDAlignmentMarker, IsComparedByItsElement)
{
    const AlignedTypes types;
    const TDR quad = TDRAlignmentMarker(TDWAlignmentMarker(GetiQ(), nullptr));
    // The name "x" of the element doesn't count, only its type.
    EXPECT_EQ(quad.CmpTD(TDRAlignmentMarker(TDWAlignmentMarker(TDRInt64("x"), nullptr)), 0), 0u);
    EXPECT_NE(quad.CmpTD(TDRAlignmentMarker(TDWAlignmentMarker(GetClust0TD(), nullptr)), 0), 0u);
    EXPECT_EQ(quad.CmpTD(TDRAlignmentMarker(TDWAlignmentMarker(TDR(), nullptr)), 0), kDiffType);
    EXPECT_EQ(quad.CmpTD(GetClust0TD(), 0), kDiffType);
    EXPECT_FALSE(TDRAlignmentMarker(GetClust0TD()));
}

TEST(AppendAlignmentMarker, EndsACopyOfTheCluster)
{
    const AlignedTypes types;
    const TDR cluster = TDRCluster(TDWCluster("a") << GetiQ() << GetiB());
    const TDRCluster marked(AppendAlignmentMarker(cluster));
    ASSERT_EQ(marked.GetNumElts(), 3u);
    // The marker refers to the unmarked cluster, which keeps its two elements because the marker
    // goes into a copy.
    EXPECT_EQ(TDRAlignmentMarker(marked.GetEltTD(2)).GetEltTD(), cluster);
    EXPECT_EQ(TDRCluster(cluster).GetNumElts(), 2u);
    EXPECT_EQ(marked.DataSize(), cluster.DataSize());
}
