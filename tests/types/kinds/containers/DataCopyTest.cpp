/*
 * Checks how strings, paths and numbers are copied into destinations that already hold something
 * or are still null. A TestString owns each string handle; its address goes to a copy function,
 * and afterwards the error, the text and the size of the handle are compared. Two of the string
 * tests run each case twice, from a handle and from an SString view of the same characters,
 * because both ways must give the same text.
 */
#include "types/kinds/containers/DataCopy.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/containers/DeclaredSize.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <optional>

// A string handle, which is null if there is no text.
struct TestString {
    LStrHandle h = nullptr;
    explicit TestString(std::optional<std::string> text)
    {
        // Without text the handle stays null, while an empty text gets a handle that holds the
        // header alone, so the tests can tell the two apart.
        if (text) {
            h = reinterpret_cast<LStrHandle>(DSNewHClr(kLStrHeader + text->size()));
            (*h)->cnt = text->size();
            MoveBlock(text->data(), (*h)->str, text->size());
        }
    }
    ~TestString() { DSDisposeHandle(h); }
    std::optional<std::string> Text() const
    {
        return h ? std::optional(std::string(reinterpret_cast<char*>((*h)->str), (*h)->cnt)) : std::nullopt;
    }
    // The handle must have no spare bytes: "abc" needs exactly kLStrHeader + 3. Null counts as
    // tight.
    bool IsTight() const { return !h || DSGetHandleSize(h) == kLStrHeader + (*h)->cnt; }
};

TEST(DataCopy, StringsTakeTheSizeOfTheirText)
{
    // A missing source empties an existing destination but keeps its handle, hence "" rather than
    // null. An empty source doesn't create a handle for a null destination.
    const std::optional<std::string> cases[][3] = {
        // The values are: source, destination, result.
        {std::nullopt, std::nullopt, std::nullopt}, {"", std::nullopt, std::nullopt}, {"abc", std::nullopt, "abc"},
        {std::nullopt, "abc", ""},                  {"ab", "abcd", "ab"},             {"xyz", "abc", "xyz"},
    };
    for (const auto& c : cases) {
        const TestString source(c[0]);
        TestString copy(c[1]), viewCopy(c[1]);
        EXPECT_EQ(CopyLStr(source.h, &copy.h), kNoErr);
        EXPECT_EQ(copy.Text(), c[2]);
        EXPECT_TRUE(copy.IsTight());
        const SString view = source.h ? SString{(*source.h)->str, (*source.h)->cnt, 1} : SString{nullptr, 0, 0};
        EXPECT_EQ(CopySString(&view, &viewCopy.h), kNoErr);
        EXPECT_EQ(viewCopy.Text(), c[2]);
    }
    const TestString source("abc");
    TestString copy(std::nullopt);
    EXPECT_EQ(CopyLStr(source.h, nullptr), kArgErr);
    for (const SString& bad : {SString{(*source.h)->str, 2, 2}, SString{nullptr, 2, 1}, SString{(*source.h)->str, -1, 1}})
        EXPECT_EQ(CopySString(&bad, &copy.h), kArgErr);
    EXPECT_EQ(copy.h, nullptr);
}

// The view points into the destination itself. The characters have to reach the front before the
// handle shrinks: with start 5 and length 1, cutting first would lose the "f".
TEST(DataCopy, AStringMayBeCutToAPartOfItself)
{
    for (const auto& [start, length, result] : {std::tuple(2, 3, "cde"), std::tuple(0, 2, "ab"), std::tuple(5, 1, "f"), std::tuple(3, 0, "")}) {
        TestString text("abcdef");
        const SString view{(*text.h)->str + start, length, 1};
        EXPECT_EQ(CopySString(&view, &text.h), kNoErr);
        EXPECT_EQ(text.Text(), result);
        EXPECT_TRUE(text.IsTight());
    }
}

TEST(DataCopy, BoundedAndFixedStringsKeepTheirRoom)
{
    // A plain number in declared is an upper limit, FixedSize an exact length that is filled up
    // with zeros. In the last case the copy reports an error, yet "ab" has already replaced the
    // first two characters, so the text reads "abz".
    const struct {
        const char* source;
        int32_t declared, room, length;  // of the destination, whose text consists of "z"
        std::string result;
        MgErr err, viewErr;
    } cases[] = {
        {"abcdef", 4, 4, 0, "abcd", kNoErr, kNoErr},
        {"ab", 4, 4, 4, "ab", kNoErr, kNoErr},
        {"abcdef", FixedSize(8), 8, 8, std::string("abcdef\0\0", 8), kNoErr, kNoErr},
        {"abcdef", FixedSize(4), 4, 4, "abcd", kNoErr, kNoErr},
        {"abcdef", 4, 10, 4, "zzzz", kArgErr, kMemErr},
        {"ab", FixedSize(4), 4, 3, "abz", kArgErr, kArgErr},
    };
    for (const auto& c : cases) {
        DebugLines lines;
        const TestString source(c.source);
        const SString view{(*source.h)->str, (*source.h)->cnt, 1};
        for (const bool fromView : {false, true}) {
            // The handle gets its full room first; lowering cnt afterwards leaves that room as it
            // is.
            TestString copy(std::string(c.room, 'z'));
            (*copy.h)->cnt = c.length;
            EXPECT_EQ(fromView ? CopySBndFixString(&view, &copy.h, c.declared) : CopyBndFixString(source.h, &copy.h, c.declared),
                      fromView ? c.viewErr : c.err);
            EXPECT_EQ(copy.Text(), c.result);
            EXPECT_EQ(DSGetHandleSize(copy.h), kLStrHeader + c.room);
        }
    }
    DebugLines lines;
    TestString copy("zzzz");
    const SString everySecond{(*copy.h)->str, 2, 2};
    EXPECT_EQ(CopySBndFixString(&everySecond, &copy.h, 4), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "substring stride=2?"}}));
    LStrHandle none = nullptr;
    // A limit of 0 needs no room, so a null destination will do. A limit of 4 does need it.
    EXPECT_EQ(CopyBndFixString(copy.h, &none, 0), kNoErr);
    EXPECT_EQ(CopyBndFixString(copy.h, &none, 4), kArgErr);
}

TEST(DataCopy, PathsAndNumbers)
{
    const StartedTypes types;
    ASSERT_EQ(PathManager_Service::Instance()->Init(), kNoErr);
    Path path = nullptr;
    const PathRef source("/c/speeds", PathRef::kStringUnix), empty(PathRef::kAbsolute);
    EXPECT_EQ(CopyPath(&source, &path), kNoErr);
    EXPECT_EQ(path->Item(), source.Item());
    EXPECT_EQ(CopyPath(nullptr, &path), kNoErr);
    EXPECT_EQ(path->Item(), empty.Item());
    EXPECT_EQ(CopyPath(&source, nullptr), kArgErr);
    PathRef::DisposePath(&path);

    const int16_t from = -3;
    double to = 0;
    ConvertNumericData(GetiW(), &from, GetfD(), &to, 0);
    EXPECT_EQ(to, -3);
    // A string type is no numeric destination, so the -3 from the conversion before stays.
    ConvertNumericData(GetiW(), &from, GetStringTD(), &to, 0);
    EXPECT_EQ(to, -3);
}
