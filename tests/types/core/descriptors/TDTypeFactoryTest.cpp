/*
 * Checks that a factory builds a type for a code, and that a global table keeps the latest factory
 * registered for a code. The tests use two small leaf classes, and read the table and the debug
 * lines to see what a registration did.
 */
#include "types/core/descriptors/TDTypeFactory.h"
#include "support/DebugLines.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TestKinds.h"
#include <gtest/gtest.h>

namespace {
class Fixed : public TestLeaf {
public:
    Fixed() : TestLeaf(0x77) {}
};
class Read : public TestLeaf {
public:
    Read(TDDataReader*, int16_t code) : TestLeaf(code) {}
};
}  // namespace

TEST(TDTypeFactory, MakesTheKindOfTheCode)
{
    TDFactoryOf<Fixed> fixed;
    TDFactoryOf<Read, GNullTD> read;
    MgErr err = kNoErr;
    // Fixed has no constructor that takes a code, so the requested 0x70 has no effect on the type.
    EXPECT_EQ(fixed.CreateNewInstance(nullptr, 0x70, err)->GetTypeCode(), 0x77);
    EXPECT_EQ(read.CreateNewInstance(nullptr, 0x15, err)->GetTypeCode(), 0x15);
    EXPECT_FALSE(fixed.CreateUnflattenHandler(0x77));
}

TEST(TDTypeFactory, LastRegistrationOfACodeCounts)
{
    DebugLines lines;
    TDFactoryOf<Fixed> first, second;
    ClearTypeFactories();
    RegisterTypeFactory(255, &first);
    EXPECT_TRUE(lines.Take().empty());
    RegisterTypeFactory(255, &second);
    EXPECT_EQ(gTypeFactories[255], &second);
    RegisterTypeFactory(256, &first);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Reregistering a type factory"},
                                                    {kDWarn, "Registering an invalid type factory"}}));
    // The table holds bare pointers to the local factories, so it must be emptied before they go
    // out of scope.
    ClearTypeFactories();
    EXPECT_EQ(gTypeFactories[255], nullptr);
}
