/*
 * Checks how a file name's extension leads to a four-character type and back. A built-in rule
 * recognizes shared libraries, and two lists in handles supply the other types. SetExtensionLists
 * stores the lists for the whole class, so what a test sees depends on the calls made before it in
 * the same process.
 */
#include "core/memory/MemoryManager.h"
#include "files/paths/PathRef.h"
#include "support/DebugLines.h"
#include <cstring>
#include <gtest/gtest.h>

namespace {

constexpr QuadChar kShared = MakeQuadChar("shlb"), kZip = MakeQuadChar("ZIPF"), kOther = MakeQuadChar("OTHR");

struct Record {
    QuadChar type;
    // One byte longer than the eight that NewList writes, to hold the terminator of a literal such
    // as "longname".
    char extension[9];
};

// Builds a 4-byte count followed by 12-byte records, with the type at 4 + 12 * i and the extension
// at 8 + 12 * i. The count is passed separately so that it can contradict the records.
UHandle NewList(int32_t count, const std::vector<Record>& records)
{
    UHandle list = DSNewHandle(uint32_t(4 + 12 * records.size()));
    std::memcpy(*list, &count, 4);
    for (size_t i = 0; i < records.size(); ++i) {
        std::memcpy(*list + 4 + 12 * i, &records[i].type, 4);
        std::memcpy(*list + 8 + 12 * i, records[i].extension, 8);
    }
    return list;
}

TEST(PathFileTypes, KnowsSharedLibrariesWithoutLists)
{
    // ".so" may be followed by numbers, each a dot and at least one digit, hence "a.so.1.22" but
    // neither "a.so." nor "a.so..1". Case matters here, unlike in the lists.
    const struct { const char* name; bool isLibrary; } cases[] = {
        {"a.so", true}, {"a.so.1.22", true}, {".so", true}, {"a.SO", false}, {"a.so.1a", false}, {"a.so.", false},
        {"so", false}, {"", false}, {"a.1", false}, {"a.so..1", false}};
    for (const auto& c : cases) {
        EXPECT_EQ(PathRef::IsSharedLibraryName(c.name), c.isLibrary) << c.name;
        EXPECT_EQ(PathRef::GetTypeFromExtension(c.name), c.isLibrary ? kShared : 0) << c.name;
        EXPECT_FALSE(PathRef::HasExtensionOfType(c.name, kShared)) << c.name;
    }
}

TEST(PathFileTypes, CutsTheExtension)
{
    const struct { const char* name; const char* extension; } cases[] = {
        {"a.b.c", "c"}, {"abc", ""}, {"", ""}, {"abc.", ""}, {".c", "c"}};
    for (const auto& c : cases)
        EXPECT_EQ(PathRef::GetExtension(c.name), c.extension);
}

TEST(PathFileTypes, SearchesTheGeneralListFirst)
{
    // "zir" is in both lists with different types, so the result kZip shows that the first list
    // wins.
    PathRef::SetExtensionLists(NewList(2, {{kZip, "zir"}, {kShared, "out"}}),
                               NewList(3, {{kOther, "zir"}, {kZip, "zip"}, {kOther, "oth"}}));
    const struct { const char* name; QuadChar type; } cases[] = {
        {"X.ZIR", kZip}, {"x.zip", kZip}, {"x.oth", kOther}, {"x.so", kShared}, {"x.", 0}, {"zir", 0}};
    for (const auto& c : cases)
        EXPECT_EQ(PathRef::GetTypeFromExtension(c.name), c.type) << c.name;
    EXPECT_TRUE(PathRef::HasExtensionOfType("x.ZIR", kZip));
    // "x.zip" does have the type kZip, but this check compares with the extension listed first for
    // the type, which is "zir".
    EXPECT_FALSE(PathRef::HasExtensionOfType("x.zip", kZip));
    EXPECT_TRUE(PathRef::HasExtensionOfType("x.so", kShared));
    std::string text = "X";
    PathRef::AppendExtensionOfType(text, kZip);
    // A type in neither list appends nothing, not even a dot.
    PathRef::AppendExtensionOfType(text, MakeQuadChar("????"));
    EXPECT_EQ(text, "X.zir");
}

TEST(PathFileTypes, BelievesNoDamagedList)
{
    DebugLines lines;
    // The count claims 1000 records where one exists, and the other handle is too short for a
    // count, so reading must stop at the handle's size. "longname" fills all eight bytes and has
    // no terminator.
    PathRef::SetExtensionLists(NewList(1000, {{kZip, "longname"}}), DSNewHandle(2));
    EXPECT_EQ(PathRef::GetTypeFromExtension("a.longname"), kZip);
    EXPECT_EQ(PathRef::GetTypeFromExtension("a.b"), 0u);
    PathRef::SetExtensionLists(NewList(-1, {{kZip, "zir"}}), nullptr);
    EXPECT_EQ(PathRef::GetTypeFromExtension("a.zir"), 0u);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "The extension lists should only be set once"}}));
}

}  // namespace
