/*
 * Checks the image of a unit that is sent to a remote panel: the blocks in its packet, the bytes
 * of the unit's file and the cases in which there is no image. Blocks packs the unit and splits
 * the result again, so the tests can look at blocks by their place. The other tests ask GetKQImage
 * directly, after changing the unit's file, flags, signature or identity. Such changes decide the
 * result, so their order within a test matters.
 */
#include "panels/units/KQImage.h"
#include "context/ContextImports.h"
#include "core/Temporarily.h"
#include "host/HostUnits.h"
#include "net/PacketBlocks.h"
#include "panels/units/UnitImages.h"
#include "support/ZBlock.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/variants/TagDataTable.h"
#include <fstream>

class KQImage : public HostUnitTest {
protected:
    // Returns the contents of the image's blocks.
    std::vector<std::string> Blocks(bool withPaths, KQImageRecord* record)
    {
        const AutoDSHandle<UHandle> packet(DSNewHandle(0));
        uint32_t size = 0;
        // The packet starts out empty and is grown by the call. The blocks begin after the first
        // 52 + 592 bytes and fill the rest, which is what the size check relies on.
        EXPECT_EQ(PackageKQForRemotePanel(packet, &size, m_unit, 52, 592, record, withPaths), kNoErr);
        EXPECT_EQ(size, 52 + 592 + record->blockSize);
        std::vector<std::string> blocks;
        for (PacketReader reader{*packet.Get() + 52 + 592, record->blockSize}; reader.room;) {
            MgErr err = kNoErr;
            const AutoDSHandle<UHandle> block(ExtractHandle(&reader, &err));
            // A null block is kept as an empty string, so that the blocks after it stay at their
            // places.
            blocks.push_back(block ? std::string(*block.Get(), *block.Get() + DSGetHandleSize(block)) : "");
        }
        return blocks;
    }
};

TEST_F(KQImage, HasTheFileTheValuesAndThePaths)
{
    std::ifstream file(std::string(UNIT_FILES) + "/panel.kq", std::ios::binary);
    const std::string image((std::istreambuf_iterator<char>(file)), {});
    KQImageRecord record;
    const auto plain = Blocks(false, &record);
    ASSERT_EQ(plain.size(), 6u);
    EXPECT_EQ(plain[0], image);
    EXPECT_EQ(plain[2], "");
    EXPECT_EQ(record.kind, kStandardKQ);
    // The name starts with its length, and "panel.kq" has 8 characters.
    EXPECT_EQ(record.name[0], 8);

    Header()->fpHeapStatus = 1;
    // 5 differs from the default 0, so there is a value worth sending.
    Operate<int32_t>(2) = 5;
    const auto full = Blocks(true, &record);
    // Asking for paths adds three blocks to the six. The third block, empty before, now holds a
    // path.
    ASSERT_EQ(full.size(), 9u);
    EXPECT_EQ(full[2].substr(0, 4), "PTH0");
    EXPECT_FALSE(full[4].empty());
}

// Newer files also contain a second file, in packed form, from which the unit is read.
TEST_F(KQImage, IsTheWholeFileWhateverItContains)
{
    const auto bytesOf = [](const std::string& path) {
        std::ifstream file(path, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    // The same file has two names: packed includes the root folder for the standard library, while
    // the unit's own functions take "/c/packed.kq".
    const std::string plain = std::string(UNIT_FILES) + "/panel.kq", packed = std::string(RootFolder()) + "/c/packed.kq";
    std::filesystem::copy_file(plain, packed);
    const PathRef path("/c/packed.kq", PathRef::kStringUnix);
    const std::string inner = ZBlock(bytesOf(plain));
    int32_t refnum = 0;
    UHandle resource = nullptr;
    ASSERT_EQ(DSCopyBlockToHandle(&resource, inner.data(), inner.size()), kNoErr);
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &refnum, nullptr, nullptr), kNoErr);
    // The packed copy goes into the file beside what is already there, so the file now differs
    // from both the plain file and the inner one.
    ASSERT_EQ(RAdd(resource, refnum, MakeQuadChar("CGRS"), 0, nullptr), kNoErr);
    // The file is closed before it is loaded and before its bytes are read for comparison.
    ASSERT_EQ(RCloseFile(refnum), kNoErr);

    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitAt("/c/packed.kq", m_context, &err);
    ASSERT_TRUE(unit) << err;
    const auto takeBytes = [](UHandle image) {
        const AutoDSHandle<UHandle> bytes(image);
        return image ? std::string(*image, *image + DSGetHandleSize(image)) : "";
    };
    UHandle image = nullptr;
    EXPECT_EQ(GetKQImage(unit, kThisPlatform, false, &image), kNoErr);
    // The image must equal the outer file as it is on disk, not the inner file that the unit was
    // read from.
    EXPECT_EQ(takeBytes(image), bytesOf(packed));
    LoadInstrumentSource* source = nullptr;
    ASSERT_EQ(OpenKQFileSourceAtPath(&source, unit->m_identity, true), kNoErr);
    const Temporarily mayBeDebugged(&gAppFacts.boundAppWantsRemoteDebug, true);
    // The second way to an image, through an open source, must give the same bytes.
    EXPECT_EQ(takeBytes(CopyKQImage(unit->m_identity, source)), bytesOf(packed));
    EXPECT_EQ(source->Close(nullptr), kNoErr);
}

TEST_F(KQImage, NeedsCodeWhereThereIsNoDiagram)
{
    UHandle image = nullptr;
    // The unit starts without a diagram, so asking for i386 fails for want of code.
    EXPECT_EQ(GetKQImage(m_unit, MakeQuadChar("i386"), true, &image), kNoCodeForPlatformErr);
    m_unit->m_persistFlags1 &= ~kKQNoDiagram;  // now the unit has a diagram
    EXPECT_EQ(GetKQImage(m_unit, MakeQuadChar("i386"), false, &image), kArgErr);
    EXPECT_EQ(GetKQImage(m_unit, MakeQuadChar("i386"), true, &image), kNoErr);
    // Success does not promise an image: with a diagram the same request ends without an error and
    // leaves the handle null.
    EXPECT_EQ(image, nullptr);
}

TEST_F(KQImage, IsThatOfTheUnitInMemory)
{
    UHandle image = nullptr;
    const JQGuidType signature = GetKQSignature(m_unit, 0);
    // With another signature in memory the file no longer counts as the unit's, although its path
    // is still right. The error must leave the handle null.
    UnsafeSetKQSignature(m_unit, {}, 0);
    EXPECT_EQ(GetKQImage(m_unit, kThisPlatform, false, &image), kNotFoundErr);
    EXPECT_EQ(image, nullptr);

    UnsafeSetKQSignature(m_unit, signature, 0);
    // Kept to be put back at the end, as the test takes the path out of the unit's identity.
    const LinkIdentity identity = m_unit->m_identity;
    JqVariant value;
    const ConstPath path = identity.GetPath();
    ASSERT_EQ(value.SetContents(&path, GetPathTD()), kNoErr);
    m_unit->m_tagData = new TagDataTable;
    // The tag names the template's file, which is the only way left to the image once the unit has
    // no path of its own.
    ASSERT_EQ(m_unit->m_tagData->Set("SourceTemplateKQPath", nullptr, &value), kNoErr);
    // Name and context stay the same and only the path becomes null, which makes the unit look
    // like an instance of a template.
    m_unit->m_identity = LinkIdentity(identity.GetName(), identity.GetContext(), nullptr);
    EXPECT_EQ(GetKQImage(m_unit, kThisPlatform, false, &image), kNoErr);
    EXPECT_EQ(DSDisposeHandle(image), kNoErr);
    KQImageRecord record;
    const auto blocks = Blocks(true, &record);
    ASSERT_EQ(blocks.size(), 9u);
    EXPECT_EQ(blocks[2].find("panel.kq"), std::string::npos) << "an instance has no file, so its own path must be empty";
    EXPECT_NE(blocks[3].find("panel.kq"), std::string::npos) << "the template's path is missing";
    m_unit->m_identity = identity;
}
