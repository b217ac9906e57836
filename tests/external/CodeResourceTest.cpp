/*
 * Links object files held in memory through PrepExternalCode and runs the result. Prepare passes
 * the bytes and a module name and receives a header, whose entry is called and which
 * ReleaseExternalCode takes back. An installed module of the given name is used instead of the
 * object. Further tests damage objects, on purpose with Replace or at random, and refuse
 * allocations, to see that failures end in an error code and leave a header that can still be
 * released.
 */
#include "external/CodeResource.h"
#include "core/memory/MemoryManager.h"
#include "external/ExtCode.h"
#include "external/ExtCodeRules.h"
#include "external/OutsideCode.h"
#include "external/Installed.h"
#include "external/ReadObject.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include <algorithm>
#include <random>
#include <stdexcept>

static bool gAddThrows;
// The code in node.o reaches this by its plain name, hence the C linkage. With gAddThrows set, the
// exception has to pass through code that was linked at run time.
extern "C" int TestAdd(int a, int b)
{
    if (gAddThrows)
        throw std::runtime_error("node");
    return a + b;
}

namespace {

MgErr Prepare(const std::vector<char>& object, EXT_CODE_HEADER** header, const char* name = "")
{
    return PrepExternalCode(object.data(), int32_t(object.size()), header, PText(name), GetAppRTTable(), 1);
}

// Overwrites the first occurrence in place. A longer text would run over the bytes behind it, so
// the callers pass texts of equal length, such as strlex for strlen.
void Replace(std::vector<char>* object, std::string_view name, std::string_view other)
{
    auto found = std::ranges::search(*object, name);
    ASSERT_FALSE(found.empty());
    std::ranges::copy(other, found.begin());
}

TEST(PrepExternalCode, LinksAnObject)
{
    for (int copy = 0; copy < 2; copy++) {  // each copy has its own variables
        EXT_CODE_HEADER* header;
        ASSERT_EQ(Prepare(ReadObject("node.o"), &header), kNoErr);
        EXPECT_EQ(header->kind, MakeQuadChar("CIN "));
        auto main = reinterpret_cast<int (*)(int)>(header->entry);
        EXPECT_EQ(main(0), 5 + 3);
        EXPECT_EQ(main(1), 5 + 6 + 5);
        // ReleaseExternalCode deletes the file named here. The path with its final zero takes 12
        // of the 16 bytes. It is a path of the target, which lies below RootFolder() on the host.
        header->temporaryFile = static_cast<char*>(DSNewPtr(16));
        strcpy(header->temporaryFile, "/c/tmp/code");
        std::ofstream(RootFolder() + "/c/tmp/code") << "code";
        ReleaseExternalCode(header);
        EXPECT_FALSE(std::filesystem::exists(RootFolder() + "/c/tmp/code"));
    }
    ReleaseExternalCode(nullptr);
}

TEST(GuardNode, EndsWhatCodeInMemoryThrows)
{
    EXT_CODE_HEADER* header;
    ASSERT_EQ(Prepare(ReadObject("node.o"), &header), kNoErr);
    ASSERT_EQ(GuardNode(header), kNoErr);
    const auto main = reinterpret_cast<int (*)(int)>(header->entry);
    // Alternating between throwing and normal calls shows that an exception leaves the guard and
    // the node fit for the next call.
    for (int i = 0; i < 3; i++) {
        gAddThrows = true;
        EXPECT_EQ(main(0), kExternalExceptionErr) << i;
        gAddThrows = false;
        EXPECT_GT(main(0), 0) << i;
    }
    UnguardNode(header);
    ReleaseExternalCode(header);
}

TEST(PrepExternalCode, TakesMuchData)
{
    EXT_CODE_HEADER* header;
    ASSERT_EQ(Prepare(ReadObject("large.o"), &header), kNoErr);
    EXPECT_EQ(reinterpret_cast<int (*)(int)>(header->entry)(7), 7);
    ReleaseExternalCode(header);
}

TEST(PrepExternalCode, RefusesWhatCannotBeLinked)
{
    const std::vector<char> node = ReadObject("node.o"), far = ReadObject("far.o");
    std::vector<char> undefined = node, noTable = ReadObject("driver.o"), noHeader = node;
    Replace(&undefined, "strlen", "strlex");
    Replace(&noTable, "gJQExtCode", "gJQNoCode_");
    Replace(&noHeader, "JQSBHead", "JQSBHeap");
    const struct {
        // The last two entries bind to temporary vectors, which live as long as kCases because it
        // is initialised with braces.
        const std::vector<char>& object;
        const char* report;
    } kCases[] = {{undefined, "PrepElfResource: undefined symbol strlex"},
                  {noTable, "PrepElfResource: missing JQSBMain or dispatch table"},
                  {noHeader, "PrepElfResource: it has no JQSBHead"},
                  {far, "PrepElfResource: BadLow24: upper 7 bits not all same"},
                  {far, "PrepElfResource: BadLow24: lower 2 bits not 0"},
                  {{node.begin(), node.begin() + 200}, "PrepElfResource: a table is cut short"},
                  {{'#', '!', '/'}, "PrepElfResource: it is cut short"}};
    DebugLines lines;
    for (auto& c : kCases) {
        // Starting from a value that isn't null shows that PrepExternalCode itself clears the
        // header when it fails.
        EXT_CODE_HEADER* header = reinterpret_cast<EXT_CODE_HEADER*>(1);
        EXPECT_EQ(Prepare(c.object, &header), kCodeLinkErr) << c.report;
        EXPECT_EQ(header, nullptr);
        // Counting a single line allows for objects that cause several reports: far.o is listed
        // twice, for two different faults.
        EXPECT_EQ(std::ranges::count(lines.Take(), DebugLine{kDPrintf, c.report}), 1) << c.report;
    }
    EXT_CODE_HEADER* header;
    EXPECT_EQ(Prepare({}, &header), kArgErr);

    gAllowUndefinedSymbols = 1;
    ASSERT_EQ(Prepare(undefined, &header), kNoErr);
    gAllowUndefinedSymbols = 0;
    ReleaseExternalCode(header);
    EXPECT_EQ(std::ranges::count(lines.Take(), DebugLine{kDPrintf, "PrepElfResource: undefined symbol strlex (ignored)"}), 1);
}

TEST(PrepExternalCode, PrefersTheModuleOfThatName)
{
    InstallModule("first.out");
    InstallModule("second.out");
    InstallModule("first.out", "/c/other");
    std::vector<char> object = ReadObject("node.o");
    EXT_CODE_HEADER *first, *second, *linked;
    DebugLines lines;
    ASSERT_EQ(Prepare(object, &second, "second"), kNoErr);
    ASSERT_EQ(Prepare(object, &first, "first"), kNoErr);
    EXPECT_EQ(*static_cast<int*>(first->entry), 1);
    EXPECT_EQ(*static_cast<int*>(second->entry), 2);
    // Without linked text, the entry must come from the module, and the object passed along was
    // not used.
    EXPECT_EQ(first->text, nullptr);
    EXPECT_TRUE(lines.Take().empty());
    // A name must not lead into another folder.
    ASSERT_EQ(Prepare(object, &linked, "../../other/first"), kNoErr);
    EXPECT_EQ(linked->version, 3);
    ReleaseExternalCode(linked);

    SetMayUnloadProc([] { return false; });
    lines.Take();
    // While unloading is refused, the header is released but its module stays loaded.
    ReleaseExternalCode(second);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "DLL unloading inhibited."}}));
    EXPECT_NE(moduleFindByName("second.out"), nullptr);
    SetMayUnloadProc(nullptr);
    ReleaseExternalCode(first);
    EXPECT_EQ(moduleFindByName("first.out"), nullptr);
}

TEST(PrepExternalCode, LeavesNothingWithoutMemory)
{
    std::vector<char> object = ReadObject("node.o");
    DebugLines lines;
    ForEachFailingAllocation([&] {
        EXT_CODE_HEADER* header;
        MgErr err = Prepare(object, &header);
        EXPECT_TRUE(err == kNoErr || err == kMemErr) << err;
        // This runs after a failure too, so the header must then be null or fit for release.
        ReleaseExternalCode(header);
        return err == kNoErr;
    });
}

// Objects come from files. Whatever they contain, the linker returns a result, and writes only into its own memory.
TEST(PrepExternalCode, SurvivesBrokenObjects)
{
    // The fixed seed gives the same sequence in each run, so a failing round can be repeated.
    std::mt19937 random(1);
    DebugLines lines;
    gAllocRefuseProc = [](size_t size) { return size > 1 << 17; };  // larger blocks would only take time
    for (const char* name : {"node.o", "driver.o"}) {
        const std::vector<char> object = ReadObject(name);
        for (Rounds rounds(1000); rounds.GoOn();) {
            std::vector<char> broken = object;
            // Changes up to four bytes. About one in three becomes 0xFF, which can make sizes and
            // offsets very large or negative.
            for (uint32_t changes = 1 + random() % 4; changes; changes--)
                broken[random() % broken.size()] = char(random() % 3 ? random() : 0xFF);
            EXT_CODE_HEADER* header;
            MgErr err = Prepare(broken, &header);
            ASSERT_TRUE(err == kNoErr || err == kMemErr || err == kCodeLinkErr) << err;
            ReleaseExternalCode(header);
            lines.Take();
        }
    }
    // The hook is global and would go on refusing large blocks in later tests.
    gAllocRefuseProc = nullptr;
}

}  // namespace
