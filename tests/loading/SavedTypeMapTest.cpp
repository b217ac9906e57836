/*
 * Tests how a saved type map is read from a resource into a DSTM, which gives each entry its type,
 * flags and offset in the data space. Maps are written as hex text or flattened from type lists,
 * put into a MemResFile and loaded with LoadDSTMFromResource. The tests check the layout, the
 * refusal or repair of maps with a wrong header, the changes made for older versions, and the
 * digests by which maps are compared.
 */
#include "loading/SavedTypeMap.h"
#include "loading/SmallestUnit.h"
#include "loading/TypeListResources.h"
#include "support/MemResFile.h"
#include "types/core/CallTypeMap.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/NumericArrayTDs.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"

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
    // The types have to be read first, because the map refers to them and finds them through the
    // options passed below.
    ASSERT_EQ(ReadConsolidatedSrcTypes(file.Refnum(), 0, JQDataOptions(kThisVersion), nullptr, &types), kNoErr);
    DSTM map;
    int32_t headerRepaired = 0;
    ASSERT_EQ(LoadDSTMFromResource(&map, file.Refnum(), 0, JQDataOptions(&types, nullptr, kThisVersion, false, false), &headerRepaired), kNoErr);
    EXPECT_EQ(headerRepaired, 0);

    // Equal neighbours mean entries that take no room: entries 9 and 10 share offset 1068 with
    // entry 11, which takes 116 bytes. The last entry starts at 1184, the total size, so it takes
    // none either.
    const int32_t offsets[] = {0, 516, 732, 884, 896, 920, 944, 952, 1004, 1068, 1068, 1068, 1184};
    ASSERT_EQ(map.GetSize(), std::size(offsets));
    for (uint32_t i = 0; i < map.GetSize(); i++)
        EXPECT_EQ(map.GetDSOffset(i), offsets[i]) << i;
    EXPECT_EQ(map.GetDSSize(), 1184);
    EXPECT_EQ(map.GetTME(4).GetFlags(), uint32_t(kTMEOperateData));
    EXPECT_EQ(map.GetFlags(), 0u);
}

struct MapCase {
    const char* name;
    const char* map;  // uncompressed: the types, then the type and the flags of each entry
    MgErr err;
    uint32_t version = kThisVersion;
    int32_t headerRepaired = 0;
    // Left empty for maps that don't load, as their flags aren't looked at.
    std::vector<uint32_t> flags = {};  // the flags of the entries, and then of the map
};

// 516 bytes, a byte, an int, void.
#define KINDS "0005 0001 00 0005 0003 00 0004 0000"
// The size 0x204 is 516 bytes, so the entry after the header starts at offset 516.
#define HEADER "0008 0060 00000204 "

TEST_F(SavedTypeMap, TakesOnlyMapsWithAHeader)
{
    // After the types comes a count, then pairs of a type, counted from 0, and its flags. In the
    // first case 0003 is followed by type 0 with 1, type 2 with 8 and type 3 with 0x800. The last
    // pair is on void and gives the flags of the map itself. The second case has a header of
    // 0x200, or 512 bytes, which is repaired to 516 and reported.
    const MapCase cases[] = {
        {"two data", "00000004" HEADER KINDS "0003 0000 0001 0002 0008 0003 0800", kNoErr, kThisVersion, 0, {1, 8, 0x800}},
        {"a header of other code", "00000004 0008 0060 00000200" KINDS "0003 0000 0000 0002 0080 0003 0000", kNoErr, kThisVersion, 1, {0, 0x80, 0}},
        {"no header", "00000003" KINDS "0002 0001 0000 0002 0000", kCorruptErr},
        {"only the map's word", "00000003" KINDS "0001 0002 0000", kCorruptErr},
        {"nothing", "00000003" KINDS "0000", kCorruptErr},
        {"cut off", "00000003" KINDS "0002 0000", kCorruptErr},
        {"from before there were maps", "00000004" HEADER KINDS "0002 0000 0000 0003 0000", kFailureErr, 0x08002128},
    };
    for (const MapCase& c : cases) {
        SCOPED_TRACE(c.name);
        MemResFile file;
        file.AddZ(kTypeMapResource, c.map);
        DSTM map;
        int32_t headerRepaired = 0;
        EXPECT_EQ(LoadDSTMFromResource(&map, file.Refnum(), 0, JQDataOptions(c.version), &headerRepaired), c.err);
        EXPECT_EQ(headerRepaired, c.headerRepaired);
        if (c.err)
            continue;
        std::vector<uint32_t> flags;
        for (uint32_t i = 0; i < map.GetSize(); i++)
            flags.push_back(map.GetTME(i).GetFlags());
        flags.push_back(map.GetFlags());
        EXPECT_EQ(flags, c.flags);
        EXPECT_EQ(map.GetDSOffset(1), 516);
    }
    DSTM map;
    int32_t headerRepaired;
    // The temporary file lives until the end of the whole expression, so the call sees an open
    // file that has no map in it.
    EXPECT_EQ(LoadDSTMFromResource(&map, MemResFile().Refnum(), 0, JQDataOptions(kThisVersion), &headerRepaired), kResourceNotFoundErr);
}

TEST_F(SavedTypeMap, BringsOldMapsUpToDate)
{
    const TDW flags = TDWCluster("udf") << TDWUInt32("flg") << TDWUInt32("oRt") << TDWUInt32("eof");
    const TDR operateData(TDWCluster(nullptr) << flags << TDWFloat64("val") << TDWFloat64("dfd") << TDWFloat64("txd") << TDWFloat64("old")
                                                << TDWFloat64("ext"));
    const TDR span(TDWCluster(nullptr) << GetiL() << GetiL() << GetiL() << GetLong1DTD());
    const TDR history(TDWCluster(nullptr) << span << GetiL() << GetiW() << GetiW() << GetuL() << span);
    // The loader can only treat these types specially if it recognizes them, so a mistake in
    // building them should show here and not as wrong flags later.
    ASSERT_TRUE(operateData.IsFPDCOOpData());
    ASSERT_TRUE(history.IsChartHistTD());
    // No flags are saved for any of the four types, so those found after loading were added by the
    // loader.
    const int32_t words[] = {0, 0, 0, 0};
    // The first two versions lie on either side of a limit: 0x08006014 gets the added flags and a
    // pointer in the cluster, while 0x08006015 is loaded as it was saved.
    for (const auto& [version, operateFlags, historyFlags, isPointer] :
         {std::tuple(0x08006014, 0x4, 0x10, true), {0x08006015, 0, 0, false}, {0x10006051, 0, 0, false}}) {
        MemResFile file;
        JQDataOptions options(version);
        TMTypeList types;
        // The header has to come first, or the map would be refused, and void comes last to carry
        // the flags of the map.
        for (const TDR& td : {GetRepeatedBlockDSHeaderTD(), operateData, history, GetVoidTD()})
            ASSERT_EQ(types.AddTD(td.GetTDImpPtr()), kNoErr);
        ASSERT_EQ(FlattenTypeListToResource(&options, 0, file.Refnum(), kTypeMapResource, &types, words, false), kNoErr);
        DSTM map;
        int32_t headerRepaired = 0;
        ASSERT_EQ(LoadDSTMFromResource(&map, file.Refnum(), 0, options, &headerRepaired), kNoErr);
        EXPECT_EQ(map.GetTME(1).GetFlags(), uint32_t(operateFlags));
        EXPECT_EQ(map.GetTME(2).GetFlags(), uint32_t(historyFlags));
        const TDRCluster loadedFlags(TDRCluster(map.GetTME(1).GetTD()).GetEltTD(0));
        // Element 1 was saved as a plain 32-bit number. In the old map it has to come back as a
        // pointer.
        EXPECT_EQ(loadedFlags.GetEltTD(1).IsPtr(), isPointer);
    }
}

static MD5Digest DigestOf(const TDR& td, uint32_t flags, bool withoutTypedefs = false)
{
    // A map built in memory needs no header entry, unlike one that is loaded from a resource.
    DSTM map;
    EXPECT_EQ(map.AddEntry(TypeMapEntry(td, flags)), kNoErr);
    MD5Digest digest;
    EXPECT_EQ(ComputeDSTMDigest(&digest, map, withoutTypedefs), kNoErr);
    return digest;
}

TEST_F(SavedTypeMap, DigestsTellMapsApart)
{
    const MD5Digest number = DigestOf(GetiL(), 0);
    // The flags in 0x5800 don't count for the digest, but kTMENoStorage on the next line does.
    EXPECT_TRUE(number == DigestOf(GetiL(), 0x5800));
    EXPECT_FALSE(number == DigestOf(GetiL(), kTMENoStorage));
    EXPECT_FALSE(number == DigestOf(GetuL(), 0));
    EXPECT_FALSE(number == DigestOf(TDRInt32("x"), 0));
    // The name "x" tells the two types apart above. With withoutTypedefs it is left out, and the
    // digests agree.
    EXPECT_TRUE(number == DigestOf(TDRInt32("x"), 0, true));

    // Built by hand: one type, then void, each with its flags.
    const std::string flat = BytesOf("00000002 0005 0003 00 0004 0000 0002 0000 0004 0001 0000");
    MD5Digest byHand;
    ComputeScrambledMD5(&byHand, flat.data(), flat.size());
    EXPECT_TRUE(DigestOf(GetiL(), 4) == byHand);
}

TEST_F(SavedTypeMap, AMapThatCantBeFlattenedHasAClearDigest)
{
    DSTM map;
    // Starts as a real digest, so that the last check can tell a cleared result from one that was
    // never touched.
    MD5Digest digest = DigestOf(GetiL(), 0);
    // An empty TDR can be added to a map, and the failure comes only when the map is flattened for
    // the digest.
    ASSERT_EQ(map.AddEntry(TypeMapEntry(TDR(), 0)), kNoErr);
    EXPECT_NE(ComputeDSTMDigest(&digest, map, false), kNoErr);
    EXPECT_TRUE(digest == MD5Digest());
}
