#include "context/FileTypes.h"
#include "support/DebugLines.h"
#include <gmock/gmock.h>

static MgErr OpenUnit(const PathRef&, JQContext*, int16_t) { return kNoErr; }
static MgErr OpenOther(const PathRef&, JQContext*, int16_t) { return kNoErr; }

TEST(FileTypes, HaveOneHandlerEach)
{
    DebugLines lines;
    constexpr QuadChar kType = MakeQuadChar("JQAR");
    EXPECT_EQ(RegisterFileTypeHandler(kType, OpenUnit), kNoErr);
    EXPECT_EQ(RegisterFileTypeHandler(kType, OpenOther), kArgErr);
    EXPECT_THAT(lines.Take(), testing::ElementsAre(DebugLine{kDWarn, "JQAR already registered"}));
    EXPECT_EQ(UnregisterFileTypeHandler(kType, OpenOther), kArgErr);
    EXPECT_EQ(FindFileTypeHandler(kType), OpenUnit);
    EXPECT_EQ(UnregisterFileTypeHandler(kType, OpenUnit), kNoErr);
    EXPECT_EQ(FindFileTypeHandler(kType), nullptr);
}
