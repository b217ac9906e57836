#include "loading/TypeListResources.h"
#include "loading/MemResFile.h"
#include "support/DebugLines.h"
#include "types/core/saved/TMTypeList.h"
#include "types/kinds/TestDatum.h"

static constexpr char kOneType[] = "00000001 0005 0003 00 0001 0000";
static constexpr uint32_t kOldVersion = 0x08602038;

TEST(TypeListResources, GivesAFilesListOrItsFault)
{
    const AlignedTypes types;
    ASSERT_EQ(ResourceManagerService()->Init(), kNoErr);
    DebugLines lines;
    const struct {
        const char* name;
        std::string resource;  // empty: none
        uint32_t version;
        MgErr err;
        int32_t count;
    } cases[] = {
        {"sound", ZBlock(BytesOf(kOneType)), kThisVersion, kNoErr, 1},
        {"missing", "", kThisVersion, kResourceNotFoundErr, 0},
        {"missing in an old file", "", kOldVersion, kNoErr, 0},
        {"not compressed", BytesOf(kOneType), kThisVersion, kCorruptErr, 0},
        {"cut off", ZBlock(BytesOf("00000002 0005 0003 00")), kThisVersion, kCorruptErr, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        MemResFile file;
        if (!c.resource.empty())
            file.Add(kObjTypesResource, c.resource);
        TMTypeList list;
        EXPECT_EQ(ReadConsolidatedObjTypes(file.Refnum(), 0, JQDataOptions(c.version), &list), c.err);
        EXPECT_EQ(list.GetNumTypes(), c.count);
    }
    EXPECT_EQ(ResourceManagerService()->Uninit(), kNoErr);
}

TEST(TypeListResources, ReadsAUnitsOwnTypesOnce)
{
    const AlignedTypes types;
    ASSERT_EQ(ResourceManagerService()->Init(), kNoErr);
    {
        MemResFile file;
        file.AddZ(kSrcTypesResource, kOneType);
        TMTypeList none, own;
        for (int32_t pass = 0; pass < 2; pass++) {
            EXPECT_EQ(ReadConsolidatedSrcTypes(file.Refnum(), 0, JQDataOptions(kThisVersion), &none, &own), kNoErr);
            EXPECT_EQ(own.GetNumTypes(), 1);
        }
        TMTypeList ofMember;
        EXPECT_EQ(ReadConsolidatedSrcTypes(file.Refnum(), 0, JQDataOptions(kThisVersion), &own, &ofMember), kNoErr);
        EXPECT_EQ(ofMember.GetNumTypes(), 0) << "the library's types count";
    }
    EXPECT_EQ(ResourceManagerService()->Uninit(), kNoErr);
}
