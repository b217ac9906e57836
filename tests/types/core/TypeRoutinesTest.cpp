/*
 * Checks the functions that work on types through pointers: taking a type out of a map, comparing
 * two for a copy, clearing one and resetting the type in a variant.
 */
#include "types/core/TypeRoutines.h"
#include "types/kinds/SomeVariant.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

TEST(TypeRoutines, ServeCompiledCode)
{
    const AlignedTypes types;
    DSTM map;
    ASSERT_EQ(map.AddEntry(TypeMapEntry(GetiL(), 0)), kNoErr);
    TDR td;
    MakeTDRFromDSTM(&map, 0, &td);
    EXPECT_EQ(td, GetiL());
    // A record with a single field matches the bare field, and 0 stands for a match.
    EXPECT_EQ(CompareTDRForCopy(td, TDRCluster(TDWCluster(nullptr) << GetiL())), 0u);
    EXPECT_NE(CompareTDRForCopy(td, TDRCluster(TDWCluster(nullptr) << GetiL() << GetiL())), 0u);
    ClearTDR(&td);
    EXPECT_FALSE(td);
    ClearTDR(nullptr);

    const SomeVariant variant;
    EXPECT_EQ(ResetTypeInJqVariant(variant.v), kNoErr);
    EXPECT_TRUE(variant.v->GetType().IsVoid());
    // Null is an error here, while ClearTDR accepts it.
    EXPECT_EQ(ResetTypeInJqVariant(nullptr), kArgErr);
}
