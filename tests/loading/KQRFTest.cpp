/*
 * Attaches files made in memory to a KQRF and checks which resource file it then gives access to,
 * and how it lets go of it. A unit's file may carry a packed second resource file, the
 * conglomerate, which is read in place of the outer one if version and settings allow. Both
 * contain a text, "file" outside and "packed" inside, so TextIn shows which one is in use. The
 * fixture starts the resource manager before each test and stops it afterwards.
 */
#include "loading/KQRF.h"
#include "components/IJQArchive.h"
#include "core/ByteOrder.h"
#include "loading/containers/Containers.h"
#include "support/DebugLines.h"
#include "support/MemResFile.h"
#include "support/TempRoot.h"

namespace {

// The highest byte comes first: 0x08604002 becomes 08 60 40 02.
std::string Word(uint32_t value)
{
    std::string bytes(4, '\0');
    WriteBE32(bytes.data(), value);
    return bytes;
}

constexpr QuadChar kHeader = MakeQuadChar("JQSR"), kText = MakeQuadChar("TEXT"), kPacked = MakeQuadChar("CGRS");

// Returns the image of a resource file that contains one text.
std::string ResourceFileWith(const std::string& text)
{
    MemResFile file;
    file.Add(kText, text);
    UHandle image = nullptr;
    EXPECT_EQ(RGetResFile(file.Refnum())->RGetMemFileHandle(&image), kNoErr);
    // Copied out first, because the handle is disposed of on the next line.
    const std::string bytes(reinterpret_cast<char*>(*image), DSGetHandleSize(image));
    DSDisposeHandle(image);
    return bytes;
}

std::string TextIn(int32_t refnum)
{
    UHandle text = nullptr;
    // A file without the text gives "none", which differs from all the texts used here.
    return RGet(refnum, kText, 0, &text) ? "none" : std::string(reinterpret_cast<char*>(*text), DSGetHandleSize(text));
}

// Makes a unit's file in memory. The record of open files closes it.
int32_t UnitFile(uint32_t version, const std::string& conglomerate = "")
{
    ResFile* file = nullptr;
    EXPECT_EQ(ResFileFactory::RCreateMemFile(&file, MakeQuadChar("JQIN"), MakeQuadChar("JQIN")), kNoErr);
    // The version is all that the header holds, and Attach reads it from there.
    const std::string header = Word(version);
    EXPECT_EQ(file->RAddPtr(header.data(), header.size(), kHeader, 0, nullptr), kNoErr);
    EXPECT_EQ(file->RAddPtr("file", 4, kText, 0, nullptr), kNoErr);
    // An empty argument adds no resource at all, which differs from adding an empty one.
    if (!conglomerate.empty()) {
        EXPECT_EQ(file->RAddPtr(conglomerate.data(), conglomerate.size(), kPacked, 0, nullptr), kNoErr);
    }
    return RMapResFile(file);
}

class KQRFTest : public testing::Test {
protected:
    KQRFTest() { EXPECT_EQ(ResourceManagerService()->Init(), kNoErr); }
    ~KQRFTest() { EXPECT_EQ(ResourceManagerService()->Uninit(), kNoErr); }
};

TEST_F(KQRFTest, ReadsTheConglomerateFirst)
{
    const std::string packed = ZBlock(ResourceFileWith("packed"));
    struct ConglomerateCase { const char* name; uint32_t version; std::string conglomerate; bool allowed; const char* text; };
    // The versions 0x08604001 and 0x08604002 lie on either side of the limit. The last two rows
    // fail at different stages, one at unpacking and one at opening what was unpacked; both fall
    // back to the outer file without an error.
    const ConglomerateCase cases[] = {
        {"new file", 0x10008000, packed, true, "packed"},
        {"first version that has one", 0x08604002, packed, true, "packed"},
        {"older file", 0x08604001, packed, true, "file"},
        {"not allowed", 0x10008000, packed, false, "file"},
        {"without one", 0x10008000, "", true, "file"},
        {"damaged", 0x10008000, "not packed at all", true, "file"},
        {"no resource file", 0x10008000, ZBlock("something else"), true, "file"},
    };
    for (const ConglomerateCase& c : cases) {
        SCOPED_TRACE(c.name);
        // Each case needs its own object, because one that already holds a file keeps it.
        KQRF files;
        if (!c.allowed)
            files.DisallowLoadingConglomerate();
        int32_t refnum = UnitFile(c.version, c.conglomerate);
        uint32_t version = 0;
        ASSERT_EQ(files.Attach(&refnum, 0, &version), kNoErr);
        EXPECT_EQ(version, c.version);
        // Attach may change the number it is given. After a conglomerate was opened, refnum stands
        // for that one and no longer for the outer file.
        EXPECT_EQ(refnum, files.GetRF());
        EXPECT_EQ(TextIn(refnum), c.text);
        EXPECT_EQ(files.Close(), kNoErr);
        EXPECT_FALSE(files.IsValid());
    }
}

TEST_F(KQRFTest, LeavesWhatItCannotAttach)
{
    // This file has no header resource, so Attach refuses it and the object stays empty.
    MemResFile noUnit;
    KQRF files;
    int32_t refnum = noUnit.Refnum();
    EXPECT_EQ(files.Attach(&refnum, 0, nullptr), kResourceNotFoundErr);
    EXPECT_FALSE(files.IsValid());

    int32_t first = UnitFile(0x10008000);
    ASSERT_EQ(files.Attach(&first, 0, nullptr), kNoErr);
    DebugLines lines;
    // The object keeps its first file. The call reports success, so the debug line is the one sign
    // that the second file wasn't taken.
    EXPECT_EQ(files.Attach(&refnum, 0, nullptr), kNoErr);
    EXPECT_EQ(files.GetRF(), first);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Unexpected"}}));

    EXPECT_EQ(files.Open(FilePlace()), kArgErr) << "a second file was opened, which would never be closed";
}

TEST_F(KQRFTest, GivesArchivesBack)
{
    struct Caching : IArcCaching {
        // Notes the number and then really closes the file, as no one else does so in this test.
        MgErr CloseArchive(int32_t refnum) override { return closed.push_back(refnum), RCloseFile(refnum); }
        std::vector<int32_t> closed;
    } caching;
    Component<IArcCaching>::Provide(&caching);
    int32_t archive = 0;
    {
        ResFile* file = nullptr;
        ASSERT_EQ(ResFileFactory::RCreateMemFile(&file, MakeQuadChar("JQAR"), MakeQuadChar("JQAR")), kNoErr);
        ASSERT_EQ(file->RAddPtr("", 0, MakeQuadChar("JQzp"), 0, nullptr), kNoErr);
        archive = RMapResFile(file);
        // Close isn't called. The destructor at the end of this block must give the archive back,
        // and must do it through the caching component.
        KQRF files;
        int32_t refnum = archive;
        EXPECT_EQ(files.Attach(&refnum, 0, nullptr), kNoErr);
    }
    // Comparing the whole list also catches an archive that is given back twice.
    EXPECT_EQ(caching.closed, std::vector{archive});
    // The component is a local object and must be withdrawn before it goes out of scope.
    Component<IArcCaching>::Provide(nullptr);
}

}  // namespace
