#include "loading/SavedTypeMap.h"
#include "loading/MemResFile.h"
#include "loading/SmallestUnit.h"
#include "loading/TypeListResources.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/kinds/TestDatum.h"

namespace {
class SavedTypeMap : public testing::Test {
protected:
    SavedTypeMap() { EXPECT_EQ(ResourceManagerService()->Init(), kNoErr); }
    ~SavedTypeMap() { EXPECT_EQ(ResourceManagerService()->Uninit(), kNoErr); }

    AlignedTypes m_types;
};
}  // namespace

TEST_F(SavedTypeMap, LaysOutTheSmallestUnit)
{
    MemResFile file;
    file.AddZ(kSrcTypesResource, kSmallestUnitTypes);
    file.AddZ(kTypeMapResource, kSmallestUnitMap);
    TMTypeList types;
    ASSERT_EQ(ReadConsolidatedSrcTypes(file.Refnum(), 0, nullptr, kThisVersion, nullptr, &types), kNoErr);
    DSTM map;
    int32_t headerRepaired = 0;
    ASSERT_EQ(LoadDSTMFromResource(&map, file.Refnum(), 0, JQDataOptions(&types, nullptr, kThisVersion, false, false), &headerRepaired), kNoErr);
    EXPECT_EQ(headerRepaired, 0);

    const int32_t offsets[] = {0, 516, 732, 884, 888, 912, 936, 944, 996};
    ASSERT_EQ(map.GetSize(), std::size(offsets));
    for (uint32_t i = 0; i < map.GetSize(); i++)
        EXPECT_EQ(map.GetDSOffset(i), offsets[i]) << i;
    EXPECT_EQ(map.GetDSSize(), 1060);
    EXPECT_EQ(map.GetTME(4).GetFlags(), uint32_t(kTMEOperateData));
    EXPECT_EQ(map.GetFlags(), 0u);
}
