/*
 * Runs the C-style functions on paths, largely from tables that pair inputs with an error code and
 * the text of the resulting path. From turns a text into a path, where "(none)" is a path that is
 * not a path and "(null)" a null one, and Shown turns a path back into text. Functions that only
 * read or change a path get the address of a local PathRef, while paths that a function creates
 * must go to FDestroyPath. Several tables also check what a failed call leaves in its output.
 */
#include "core/memory/MemoryManager.h"
#include "files/paths/PathTesting.h"
#include "support/DebugLines.h"
#include "text/strings/LString.h"
#include "text/strings/StringFmtPrint.h"
#include <gtest/gtest.h>

namespace {

using namespace std::string_literals;

// These strings begin with a length byte and have no terminator.
constexpr uint8_t kNameA[] = {1, 'a'}, kNameB[] = {1, 'b'}, kEmptyName[] = {0};
std::string TextOf(ConstPStr name) { return {name + 1, name + 1 + *name}; }

TEST(PathFunctions, MakePaths)
{
    // A null first argument asks for a new path, and the list of names has to end with a null
    // pointer.
    Path made = FMakePath(nullptr, kRelPathCode, kNameA, kNameB, nullptr);
    EXPECT_EQ(Shown(made), "a/b");
    // An existing path is overwritten in place, and the same pointer comes back.
    EXPECT_EQ(FMakePath(made, kUNCPathCode, kNameA, nullptr), made);
    EXPECT_EQ(Shown(made), "(unc)/a");
    EXPECT_EQ(FMakePath(made, kAbsPathCode, nullptr), nullptr);  // a UNC path isn't overwritten
    EXPECT_EQ(FNotAPath(made), made);
    EXPECT_EQ(Shown(made), "(none)");
    EXPECT_EQ(FEmptyPath(made), made);
    EXPECT_EQ(Shown(made), "/");
    EXPECT_EQ(FMakePath(nullptr, PathCode(4), nullptr), nullptr);
    // A path that is not a path can't have names, so the call with one fails.
    EXPECT_EQ(FMakePath(nullptr, kNotAPathCode, kNameA, nullptr), nullptr);
    FDestroyPath(&made);
    EXPECT_EQ(made, nullptr);
    made = FMakePath(nullptr, PathCode(0x10000 | kNotAPathCode), nullptr);  // outside code may pass only 16 bits of the code
    EXPECT_EQ(Shown(made), "(none)");
    FDestroyPath(&made);
}

TEST(PathFunctions, CopyPaths)
{
    PathRef source = Unix("/a"), destination;
    Path copy = &source;
    // FPathToPath replaces the pointer with one to a new copy. The source is a local object and
    // must not be destroyed through it.
    EXPECT_EQ(FPathToPath(&copy), kNoErr);
    EXPECT_NE(copy, &source);
    EXPECT_EQ(Shown(copy), "/a");
    FDestroyPath(&copy);
    // FDestroyPath has set the pointer to null, which leaves nothing to copy.
    EXPECT_EQ(FPathToPath(&copy), kArgErr);
    EXPECT_EQ(FPathCpy(&destination, &source), kNoErr);
    EXPECT_EQ(Shown(destination), "/a");
    EXPECT_EQ(FPathCpy(nullptr, &source), kArgErr);
}

TEST(PathFunctions, TellKindsApart)
{
    // The functions disagree on purpose-built edge cases: a null path counts as a path and as
    // empty, yet has no type, and a UNC path has a code from PathTypeCode but is an error for
    // FGetPathType.
    const struct {
        const char* path;
        int32_t isAPath, isAPathOrNot, isAbs, isEmpty, depth, code;
        MgErr typeErr;
    } cases[] = {
        {"/a/b", 1, 1, 1, 0, 2, kAbsPathCode, kNoErr},
        {"/", 1, 1, 1, 1, 0, kAbsPathCode, kNoErr},
        {"a", 1, 1, 0, 0, 1, kRelPathCode, kNoErr},
        {"\\\\h\\s", 1, 0, 0, 0, -1, kUNCPathCode, kArgErr},
        {"(none)", 0, 1, 0, 0, -1, kNotAPathCode, kNoErr},
        {"(null)", 1, 0, 0, 1, -1, kNotAPathCode, kArgErr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        const PathRef path = From(c.path);
        // Starts with a value that is no code, so the check below proves that the type is set even
        // on an error.
        PathCode type = PathCode(-1);
        EXPECT_EQ(FIsAPath(&path), c.isAPath);
        EXPECT_EQ(FIsAPathOrNotAPath(&path), c.isAPathOrNot);
        EXPECT_EQ(FIsAbsPath(&path), c.isAbs);
        EXPECT_EQ(FIsEmptyPath(&path), c.isEmpty);
        EXPECT_EQ(FDepth(&path), c.depth);
        EXPECT_EQ(PathTypeCode(&path), c.code);
        EXPECT_EQ(FGetPathType(&path, &type), c.typeErr);
        EXPECT_EQ(type, c.typeErr ? int32_t(kNotAPathCode) : c.code);
        for (const PathCode code : {kAbsPathCode, kRelPathCode, kUNCPathCode})
            EXPECT_EQ(FIsAPathOfType(&path, code), code == c.code);
        // The code can't be compared here: a null path also reports kNotAPathCode but is not of
        // that type.
        EXPECT_EQ(FIsAPathOfType(&path, kNotAPathCode), c.path == "(none)"s);
    }
    EXPECT_FALSE(FIsAPath(nullptr) || FIsAPathOrNotAPath(nullptr) || FIsAbsPath(nullptr) || FIsEmptyPath(nullptr));
    EXPECT_EQ(FDepth(nullptr), -1);
    EXPECT_EQ(PathTypeCode(nullptr), int32_t(kNotAPathCode));
}

TEST(PathFunctions, ChangeTheRoot)
{
    // Only the root changes and the names stay, so "/" without its root is ".". A refused call
    // leaves the path alone, and a null path becomes an empty one of the new type.
    const struct { const char* path; PathCode type; MgErr err; const char* result; } cases[] = {
        {"/a/b", kRelPathCode, kNoErr, "a/b"},  {"a/b", kAbsPathCode, kNoErr, "/a/b"},
        {"../a", kAbsPathCode, kNoErr, "/../a"}, {"/", kRelPathCode, kNoErr, "."},
        {"/a", kUNCPathCode, kNoErr, "(unc)/a"}, {"/a", kNotAPathCode, kArgErr, "/a"},
        {"/a", PathCode(7), kArgErr, "/a"},                {"(none)", kAbsPathCode, kArgErr, "(none)"},
        {"(null)", kAbsPathCode, kNoErr, "/"},
    };
    for (const auto& c : cases) {
        PathRef path = From(c.path);
        EXPECT_EQ(FSetPathType(&path, c.type), c.err) << c.path;
        EXPECT_EQ(Shown(path), c.result) << c.path;
    }
}

TEST(PathFunctions, GiveAndSetNames)
{
    PathRef path = Unix("/a/b/" + std::string(300, 'x')), root = Unix("/");
    uint8_t name[256] = {1, '?'};
    EXPECT_EQ(FNamePtr(&path, name), kNoErr);
    // The 300 characters are cut to 255, the most that the length byte can express; with that byte
    // they fill the buffer of 256.
    EXPECT_EQ(TextOf(name), std::string(255, 'x'));
    // Components count from 0, so 1 is "b" in "/a/b/x...", and 3 lies just past the end.
    EXPECT_EQ(FGetPathComponent(&path, 1, name), kNoErr);
    EXPECT_EQ(TextOf(name), "b");
    EXPECT_EQ(FPathComponentToPStr(&path, 3, name), nullptr);
    // The failed call still clears the buffer instead of leaving "b" in it.
    EXPECT_EQ(TextOf(name), "");
    EXPECT_EQ(FNameToPStr(&root, name), name);
    EXPECT_EQ(TextOf(name), "");
    EXPECT_EQ(FNameToPStr(nullptr, name), nullptr);
    EXPECT_EQ(FNamePtr(&path, nullptr), kArgErr);

    // The index -1 means the last component.
    EXPECT_EQ(FSetPathComponent(&path, kNameA, -1), kNoErr);
    // The index just past the end is refused, so this function can't append a name.
    EXPECT_EQ(FSetPathComponent(&path, kNameB, 3), kArgErr);
    EXPECT_EQ(Shown(path), "/a/b/a");
    UHandle handle = DSNewHandle(0);
    EXPECT_EQ(FName(&path, handle), kNoErr);
    // The handle began with size 0 and is resized to the length byte and one character.
    EXPECT_EQ(DSGetHandleSize(handle), 2u);
    EXPECT_EQ(TextOf(*handle), "a");
    DSDisposeHandle(handle);
}

TEST(PathFunctions, AppendNames)
{
    // A null name removes the last name of a relative path, so "b/c" becomes "b", but is an error
    // for an absolute one. An empty name is refused.
    const struct { const char* path; ConstPStr name; MgErr err; const char* result; } cases[] = {
        {"/b", kNameA, kNoErr, "/b/a"}, {"/b", kEmptyName, kArgErr, "/b"}, {"/b", nullptr, kArgErr, "/b"},
        {"b/c", nullptr, kNoErr, "b"},  {"(none)", kNameA, kArgErr, "(none)"}, {"(null)", kNameA, kArgErr, "(null)"}};
    for (const auto& c : cases) {
        PathRef path = From(c.path);
        EXPECT_EQ(FAppendName(&path, c.name), c.err);
        EXPECT_EQ(Shown(path), c.result);
    }
}

TEST(PathFunctions, AddPaths)
{
    // Each leading ".." removes a name from the base: "/c/a" with "../../x" gives "/x". With one
    // more the names run out and the sum turns relative, "../x". An absolute second path is
    // accepted only when the base is the bare root.
    const struct { const char* base; const char* relative; MgErr err; const char* sum; } cases[] = {
        {"/c/a", "../x", kNoErr, "/c/x"},
        {"/c/a", "../../../x", kNoErr, "../x"},
        {"/c/a", "../../x", kNoErr, "/x"},
        {"..", "../../x", kNoErr, "../../../x"},
        {"/", "/b", kNoErr, "/b"},
        {"/a", "/b", kArgErr, "(none)"},
        {"/a", ".", kNoErr, "/a"},
        {"(none)", "a", kArgErr, "(none)"},
    };
    for (const auto& c : cases) {
        const PathRef base = From(c.base), relative = From(c.relative);
        PathRef sum;
        EXPECT_EQ(FAddPath(&base, &relative, &sum), c.err) << c.base << " " << c.relative;
        EXPECT_EQ(Shown(sum), c.sum) << c.base << " " << c.relative;
    }
    PathRef itself = Unix("a");
    // All three arguments are the same object, so both inputs must be read before the sum is
    // stored.
    EXPECT_EQ(FAddPath(&itself, &itself, &itself), kNoErr);
    EXPECT_EQ(Shown(itself), "a/a");
}

TEST(PathFunctions, FindFoldersWaysAndCommonParts)
{
    const struct { const char* path; MgErr err; const char* folder; } folders[] = {
        {"/a/b", kNoErr, "/a"}, {"/a", kNoErr, "/"}, {"/", kArgErr, "/"}, {"\\\\h\\s", kArgErr, "(unc)/\\\\h\\s"}};
    for (const auto& c : folders) {
        PathRef path = From(c.path);
        // Source and destination are the same object here, and a path without a folder above it
        // stays as it was.
        EXPECT_EQ(FDirName(&path, &path), c.err) << c.path;
        EXPECT_EQ(Shown(path), c.folder);
    }
    PathRef from = Unix("/a/b"), to = Unix("/A/c"), relative = Unix("x"), out = Unix("old");
    // There is no way from an absolute path to a relative one, and the output keeps its old value.
    EXPECT_EQ(FRelPath(&from, &relative, &out), kArgErr);
    EXPECT_EQ(Shown(out), "old");
    // Case is ignored, so "/a" and "/A" are the same folder, and the way from "/a/b" to "/A/c" is
    // one step up and then "c".
    EXPECT_EQ(FRelPath(&from, &to, &out), kNoErr);
    EXPECT_EQ(Shown(out), "../c");
    EXPECT_EQ(FCommonPath(&from, &to), kNoErr);
    EXPECT_EQ(Shown(from), "/a");
    // The two paths have different kinds and share no names; the result is the empty absolute
    // path, not an error.
    EXPECT_EQ(FCommonPath(&relative, &to), kNoErr);
    EXPECT_EQ(Shown(relative), "/");
}

TEST(PathFunctions, Compare)
{
    // The numbers tell the level of the first difference: "/a/b" and "/a/c" differ at level 2 from
    // the root, but at 1 from the end. FPathCmp doesn't tell which name is greater, whereas the
    // lexical and ordered results carry a sign. Only the ordered one lets case decide between
    // otherwise equal paths. For an absolute and a relative path, FPathCmp gives -1 in either
    // order, so it can't be used for sorting.
    const struct { const char* a; const char* b; int32_t equal, cmp, lexical, ordered, fromEnd; } cases[] = {
        {"/a/b", "/A/B", 1, 0, 0, 1, 1},
        {"/a/b", "/a/c", 0, 2, -2, -2, 1},
        {"/x/b", "/a/b", 0, 1, 1, 1, 2},
        {"/a/b", "/a/b", 1, 0, 0, 0, 0},
        {"/b", "/a/b", 0, 1, 1, 1, 2},
        {"/", "/", 1, 0, 0, 0, 0},
        {"/", "/a", 0, -1, -1, -1, 1},
        {"/a", "/", 0, 1, 1, 1, 1},
        {"/a", "a", 0, -1, -1, -1, -1},
        {"a", "/a", 0, -1, 1, 1, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.a) + " " + c.b);
        const PathRef a = From(c.a), b = From(c.b);
        EXPECT_EQ(FPathEqual(&a, &b), c.equal);
        EXPECT_EQ(FPathCmp(&a, &b), c.cmp);
        EXPECT_EQ(FPathCmpLexical(&a, &b), c.lexical);
        EXPECT_EQ(PathCompareOrdered(&a, &b), c.ordered);
        EXPECT_EQ(PathCompareFromEnd(&a, &b), c.fromEnd);
    }
    const PathRef a = Unix("/a");
    EXPECT_FALSE(FPathEqual(&a, nullptr));
    EXPECT_EQ(FPathCmp(&a, nullptr), -1);
    // A null pointer comes after every path in the lexical order, but before every path in
    // PathCompareOrdered.
    EXPECT_EQ(FPathCmpLexical(nullptr, &a), 1);
    EXPECT_EQ(FPathCmpLexical(&a, nullptr), -1);
    EXPECT_EQ(PathCompareOrdered(nullptr, &a), -1);
    EXPECT_EQ(PathCompareOrdered(&a, nullptr), 1);
    EXPECT_EQ(PathCompareFromEnd(&a, nullptr), -1);
}

// Both lengths are passed, so the matcher needs no terminator.
int32_t Fits(const std::string& pattern, const std::string& text)
{
    return FStrFitsPat(reinterpret_cast<const uint8_t*>(pattern.data()), reinterpret_cast<const uint8_t*>(text.data()),
                       int32_t(pattern.size()), int32_t(text.size()));
}

TEST(PathFunctions, MatchPatterns)
{
    // One star and "?" stop at a slash, while two or more stars cross it, and the pattern has to
    // cover the whole text. For "a**b*c" and "a/bb/bc" the first "b" is a wrong choice, since "*"
    // can't pass the next slash; "**" has to grow to "/bb/" before the rest fits.
    const struct { const char* pattern; const char* text; int32_t fits; } cases[] = {
        {"*.txt", "A.TXT", 1},    {"*.txt", "dir/a.txt", 0}, {"**.txt", "dir/a.txt", 1}, {"a?c", "abc", 1},
        {"a?c", "a/c", 0},        {"abc", "abcd", 0},        {"", "", 1},                {"", "a", 0},
        {"*", "", 1},             {"?", "", 0},              {"a*b*c", "a1b2b3c", 1},    {"a*b*c", "a1b2/b3c", 0},
        {"a*/b", "ax/b", 1},      {"**", "a/b/c", 1},        {"***x", "a/bx", 1},        {"a**b*c", "a/bb/bc", 1},
        {"dir/*", "dir/a/b", 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Fits(c.pattern, c.text), c.fits) << c.pattern << " " << c.text;
    // A hundred double stars over a thousand equal letters, with a "b" that never comes, would
    // keep a matcher busy practically forever if it tried every split.
    std::string manyStars;
    for (int32_t i = 0; i < 100; ++i)
        manyStars += "a**";
    EXPECT_FALSE(Fits(manyStars + "b", std::string(1000, 'a')));
}

TEST(PathFunctions, CutTheExtension)
{
    // The dot belongs to the result here, unlike with PathRef::GetExtension, and a dot at the very
    // start begins no extension.
    const struct { const char* name; const char* extension; } cases[] = {
        {"a.b.txt", ".txt"}, {".profile", ""}, {"abc", ""}, {"abc.", "."}, {"", ""}};
    for (const auto& c : cases) {
        // Old content shows that a name without an extension really yields an empty text.
        char extension[16] = "old";
        FGetFileExtension(c.name, extension);
        EXPECT_STREQ(extension, c.extension);
    }
}

TEST(PathFunctions, ReadAndWriteTexts)
{
    PathRef path = Unix("/c/a b");
    LStrHandle text = nullptr;
    // The first function creates the handle and the others reuse it. The string comparison needs a
    // zero behind the characters, which cnt doesn't include.
    for (auto* write : {FPathToDSString, FPathToAZString, FPathToFileSystemDSString, PathToUnixLStr}) {
        ASSERT_EQ(write(&path, &text), kNoErr);
        EXPECT_EQ((*text)->cnt, 6);
        EXPECT_STREQ(reinterpret_cast<const char*>((*text)->str), "/c/a b");
        EXPECT_EQ(write(&path, nullptr), kArgErr);
    }
    // The later calls store into the path that the first one made, so destroying it once at the
    // end is enough.
    Path read = nullptr;
    EXPECT_EQ(FStringToPath(text, &read), kNoErr);
    EXPECT_EQ(Shown(read), "/c/a b");
    // A null string is no error but stands for the empty absolute path.
    EXPECT_EQ(FStringToPath(nullptr, &read), kNoErr);
    EXPECT_EQ(Shown(read), "/");
    EXPECT_EQ(FStringToPath(text, nullptr), kArgErr);
    // Only 3 characters are read, so "a/bc" gives "a/b".
    EXPECT_EQ(FTextToPath("a/bc", 3, &read), kNoErr);
    EXPECT_EQ(Shown(read), "a/b");
    EXPECT_EQ(ConvertPlatformIndependentTextToPath(&read, "//h/s/x"), kNoErr);
    EXPECT_EQ(Shown(read), "(unc)/\\\\h\\s/x");
    EXPECT_EQ(ConvertPlatformIndependentTextToPath(&read, nullptr), kNoErr);
    EXPECT_EQ(Shown(read), "/");
    ASSERT_EQ(ConvertPathToPlatformIndependentText(&path, &text), kNoErr);
    // Here the handle holds just the 4-byte count and the 6 characters, with no zero behind them.
    EXPECT_EQ(DSGetHandleSize(text), 4u + 6);
    DSDisposeHandle(text);
    FDestroyPath(&read);

    char** string = PathToCString(&path);
    EXPECT_STREQ(*string, "/c/a b");
    // The C string comes in a handle that the caller disposes of; a null path gives no handle at
    // all.
    DSDisposeHandle(string);
    const PathRef null(PathRef::kNull);
    EXPECT_EQ(PathToCString(&null), nullptr);
}

TEST(PathFunctions, MeasureATextBeforeItIsWritten)
{
    const PathRef path = Unix("/c/a");
    // The first four bytes form the count -1, whatever the byte order, so the buffer claims no
    // room.
    alignas(LStr) uint8_t bytes[] = {0xFF, 0xFF, 0xFF, 0xFF, '1', '2', '3', '4', '5'};
    auto* buffer = reinterpret_cast<LStr*>(bytes);
    EXPECT_EQ(FPathToText(&path, buffer), kNoErr);
    // With too little room only the needed length is stored, and the characters stay untouched.
    EXPECT_EQ(buffer->cnt, 4);
    EXPECT_EQ(bytes[4], '1');
    // The count left by the first call now serves as the room. Exactly 4 characters are written,
    // and the '5' behind them shows that no terminator follows.
    EXPECT_EQ(FPathToText(&path, buffer), kNoErr);
    EXPECT_EQ(std::string(bytes + 4, bytes + 9), "/c/a5");
    EXPECT_EQ(FPathToText(&path, nullptr), kArgErr);
}

TEST(PathFunctions, NewCStringsEndAt1024Characters)
{
    // The slash and 1023 letters make exactly 1024 characters, the most that is accepted.
    PathRef path = Unix("/" + std::string(1023, 'a'));
    char* text = nullptr;
    ASSERT_EQ(FPathToNewCStr(&path, &text), kNoErr);
    EXPECT_EQ(std::string(text).size(), 1024u);
    DSDisposePtr(text);
    path = Unix("/" + std::string(1024, 'a'));
    EXPECT_EQ(FPathToNewCStr(&path, &text), kMemErr);
    // The pointer still held the disposed text, so the failing call has to set it to null.
    EXPECT_EQ(text, nullptr);
    EXPECT_EQ(FPathToNewCStr(&path, nullptr), kArgErr);
}

TEST(PathFunctions, MessagesShowPathsUpTo252Characters)
{
    PathRef::SetNotAPathText("<Not A Path>");
    // The slash and 251 letters make 252 characters; with one more, a fixed message replaces the
    // path.
    const std::string longest = "/" + std::string(251, 'a');
    const struct { PathRef path; std::string text; } cases[] = {
        {Unix(longest), longest}, {Unix(longest + "a"), "<path too long>"}, {PathRef(), "<Not A Path>"},
        {PathRef(PathRef::kNull), "<display path error=1 \"PathRef ToString\">"}};
    // SPrintf returns the length, which is used to build the string.
    const auto printed = [](ConstPath path) {
        char text[300];
        return std::string(text, size_t(SPrintf(text, "%z", path)));
    };
    for (const auto& c : cases) {
        DebugStream stream("file", 1, "", kDPrintf);
        EXPECT_EQ(DebugStreamPutPath(stream, &c.path).Text(), c.text);
        EXPECT_EQ(printed(&c.path), c.text);
    }
    DebugStream stream("file", 1, "", kDPrintf);
    // A null pointer prints NULL, unlike a null path, which is shown as an error text.
    EXPECT_STREQ(DebugStreamPutPath(stream, nullptr).Text(), "NULL");
    EXPECT_EQ(printed(nullptr), "NULL");
    EXPECT_EQ(TextOf(GetPathTooLongText()), "<path too long>");
}

TEST(PathFunctions, ReportMisuse)
{
    // Collects the messages from here on, and the final comparison demands exactly these three in
    // this order.
    DebugLines lines;
    FDestroyPath(nullptr);
    // Reported as deprecated only; the null argument adds no second message.
    FDisposePath(nullptr);
    Path path = nullptr;
    EXPECT_EQ(FFileSystemCStrToPath(nullptr, &path), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
        {kDWarnInternal, "This is a noop."},
        {kDWarnInternal, "FDisposePath is deprecated within JQ code; use FDestroyPath instead."},
        {kDWarn, "FFileSystemCStrToPath: don't pass NULL for text"}}));
}

}  // namespace
