/*
 * Checks how lists of types and single types are read from resource files of different versions.
 * The first two tests put resources into a file in memory and look at the error and at the number
 * of types in the list. The last one reads through a source made from such a file's image, where
 * the version given in the options decides which resource is looked for. The tests start the
 * resource manager before they make a file and stop it after the file is gone.
 */
#include "loading/TypeListResources.h"
#include "loading/LoadSources.h"
#include "loading/TypeResources.h"
#include "support/DebugLines.h"
#include "support/MemResFile.h"
#include "types/core/saved/TMTypeList.h"
#include "types/kinds/TestDatum.h"
#include "units/LoadInstrumentSource.h"

// Read as a list, these digits must give one type.
static constexpr char kOneType[] = "00000001 0005 0003 00 0001 0000";
// A missing list is no error for this version, while it is one for kThisVersion.
static constexpr uint32_t kOldVersion = 0x08602038;

// An error must leave the list empty, so the expected count is 0 wherever an error is expected.
TEST(TypeListResources, GivesAFilesListOrItsFault)
{
    const AlignedTypes types;
    ASSERT_EQ(ResourceManagerService()->Init(), kNoErr);
    DebugLines lines;
    const struct {
        const char* name;
        std::string resource;  // empty if there is none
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
        // A new list for each case, so that no count is left from the case before.
        TMTypeList list;
        EXPECT_EQ(ReadConsolidatedObjTypes(file.Refnum(), 0, JQDataOptions(c.version), &list), c.err);
        EXPECT_EQ(list.GetNumTypes(), c.count);
    }
    EXPECT_EQ(ResourceManagerService()->Uninit(), kNoErr);
}

// The second pass gets the list that the first one filled. It must still hold one type then, not
// two.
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
        // Now the filled list is passed as the library's, and the member's list must stay empty
        // although the file has the resource.
        EXPECT_EQ(ReadConsolidatedSrcTypes(file.Refnum(), 0, JQDataOptions(kThisVersion), &own, &ofMember), kNoErr);
        EXPECT_EQ(ofMember.GetNumTypes(), 0) << "the library's list must be used instead of the member's";
    }
    EXPECT_EQ(ResourceManagerService()->Uninit(), kNoErr);
}

// Asks for CPC2 while the file has only CPCT. Up to version 0x08002170 the older resource is used
// instead; with 0x08002171, one higher, the same request ends with kResourceNotFoundErr.
TEST(TypeResources, AreFlatRecordsInOldFiles)
{
    const AlignedTypes types;
    ASSERT_EQ(ResourceManagerService()->Init(), kNoErr);
    {
        constexpr QuadChar kControlPane = MakeQuadChar("CPC2"), kOldControlPane = MakeQuadChar("CPCT");
        constexpr uint32_t kLastOld = 0x08002170;
        MemResFile file;
        file.Add(MakeQuadChar("JQSR"), BytesOf("08002170"));
        file.Add(kOldControlPane, BytesOf("0004 0003"));
        // The record above starts with 4 and is four bytes long. This one starts with 8 but has
        // two bytes, so reading it must fail.
        file.Add(kOldControlPane, BytesOf("0008"), 1);
        UHandle image = nullptr;
        ASSERT_EQ(RGetResFile(file.Refnum())->RGetMemFileHandle(&image), kNoErr);
        LoadInstrumentSource* source = nullptr;
        // The source takes over the image, so the test doesn't dispose of it.
        ASSERT_EQ(OpenKQSourceFromHandle(&source, image, kTakesHandle), kNoErr);
        TDR type;
        const JQDataOptions options(nullptr, nullptr, kLastOld, false, false);
        EXPECT_EQ(ReadTypeResourceFromSource(options, &type, source, kControlPane, 0), kNoErr);
        EXPECT_EQ(type.GetTypeCode(), int32_t(kTCInt32));
        EXPECT_EQ(ReadTypeResourceFromSource(options, &type, source, kControlPane, 1), kCorruptErr);
        EXPECT_EQ(ReadTypeResourceFromSource(JQDataOptions(nullptr, nullptr, kLastOld + 1, false, false), &type, source, kControlPane, 0), kResourceNotFoundErr);
        EXPECT_EQ(source->Close(nullptr), kNoErr);
    }
    EXPECT_EQ(ResourceManagerService()->Uninit(), kNoErr);
}
