/*
 * Checks the way from a path to text and back for the string types that PathRef knows. Writing
 * goes through ToString and ToStringCore, or straight to a writer with ToStringNoThrowCore, which
 * also takes a mask for abbreviations. Reading goes through the text constructor, and its results
 * are compared in the form of Shown, so one notation serves all the formats.
 */
#include "files/paths/PathItem.h"
#include "files/paths/PathTesting.h"
#include "files/paths/PathTextFormat.h"
#include <gtest/gtest.h>

namespace {

TEST(PathText, WritesEachForm)
{
    // Sets a text that is easy to recognize. It appears for kNotAPath and also for a UNC path,
    // which none of these string types writes.
    PathRef::SetNotAPathText("<none>");
    // In the DOS form the first element of an absolute path becomes the drive, "/c" giving "c:\",
    // and the bare root has no drive to name, so its text is empty.
    const struct { PathRef path; const char* unix_; const char* dos; const char* independent; } cases[] = {
        {Unix("/"), "/", "", ""},
        {Unix("/c"), "/c", "c:\\", "/c"},
        {Unix("/c/a b/d"), "/c/a b/d", "c:\\a b\\d", "/c/a b/d"},
        {Unix("."), ".", ".", ""},
        {Unix("a/b"), "a/b", "a\\b", "a/b"},
        {Unix("../../a"), "../../a", "..\\..\\a", "../../a"},
        {UNC("\\\\h\\s\\x"), "<none>", "<none>", "<none>"},
        {PathRef(), "<none>", "<none>", "<none>"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.path.ToString(PathRef::kStringUnix), c.unix_);
        EXPECT_EQ(c.path.ToString(PathRef::kStringDisplay), c.unix_);
        EXPECT_EQ(c.path.ToString(PathRef::kStringCommandLine), c.unix_);
        EXPECT_EQ(c.path.ToString(PathRef::kStringDOS), c.dos);
        EXPECT_EQ(c.path.ToString(PathRef::kStringPlatformIndependent), c.independent);
        EXPECT_EQ(c.path.ToString(PathRef::kStringPlatformAgnostic), c.independent);
    }
}

TEST(PathText, RefusesWhatItCannotWrite)
{
    // An unknown string type leaves the text as it was, but the null path further down empties it
    // although both calls fail.
    std::string text = "kept";
    EXPECT_EQ(Unix("/a").ToStringCore(&text, "pathref_Unix"), kNotSupportedErr);
    EXPECT_EQ(text, "kept");
    EXPECT_EQ(Unix("/a").ToStringCore(nullptr, PathRef::kStringUnix), kArgErr);
    EXPECT_EQ(PathRef(PathRef::kNull).ToStringCore(&text, PathRef::kStringUnix), kArgErr);
    EXPECT_EQ(text, "");
    EXPECT_EQ(ErrorOf([] { (void)PathRef(PathRef::kNull).ToString(PathRef::kStringUnix); }), "1 PathRef ToString");
}

TEST(PathText, AbbreviatesRunsOfElements)
{
    // True hides an element, and a run of hidden ones gives a single "...": hiding b and c of
    // "/a/b/c/d" leaves "/a/.../d".
    const struct { std::vector<bool> mask; const char* text; } cases[] = {
        {{false, true, true, false}, "/a/.../d"},
        {{true, false, false, true}, "/.../b/c/..."},
        {{false, false, true, true}, "/a/b/..."},
        {{true}, "/a/b/c/d"},  // the mask has another length than the path
    };
    for (const auto& c : cases) {
        PathTextFormatUNIX writer;
        std::string text;
        EXPECT_EQ(ToStringNoThrowCore(Unix("/a/b/c/d").Item(), &writer, &text, &c.mask), kNoErr);
        EXPECT_EQ(text, c.text);
    }
}

TEST(PathText, WritesHostAndShareForTheWriterThatKnowsThem)
{
    PathTextFormatPlatformIndependent writer;
    std::string text;
    // ToString gives only the placeholder for this path. The writer itself can express host and
    // share, so it is called directly.
    EXPECT_EQ(ToStringNoThrowCore(UNC("\\\\h\\s\\x").Item(), &writer, &text), kNoErr);
    EXPECT_EQ(text, "//h/s/x");
}

struct ReadCase {
    const char* text;
    const char* path;  // in the form that Shown gives
};

void ExpectReads(PathRef::StringType format, std::initializer_list<ReadCase> cases)
{
    for (const ReadCase& c : cases)
        EXPECT_EQ(Shown(PathRef(c.text, format)), c.path) << format << " " << c.text;
}

TEST(PathText, ReadsUnixForm)
{
    for (const PathRef::StringType format :
         {PathRef::kStringUnix, PathRef::kStringDisplay, PathRef::kStringCommandLine}) {
        // Empty elements and "." vanish, and ".." removes the name before it, but stays in "../a",
        // where there is none. An empty text is the root, not ".".
        ExpectReads(format, {{"", "/"}, {"/", "/"}, {"a//b/./c", "a/b/c"}, {"/a/../b", "/b"}, {"../a", "../a"},
                             {"/c/", "/c"}, {"//c/x", "/c/x"}, {"/./x", "/x"}, {"//", "/"}, {".", "."},
                             {"a\\b", "a\\b"}, {"a~", "a~"}});
    }
}

TEST(PathText, ReadsTheDefaultFolderForATilde)
{
    // The name after the tilde is skipped and selects no other folder, so "~ann/x" and "~/x" are
    // the same. In "~$list.txt" the tilde is part of an ordinary name.
    ExpectReads(PathRef::kStringUnix, {{"~", "/c"}, {"~/x", "/c/x"}, {"~ann/x", "/c/x"}, {"~$list.txt", "~$list.txt"}});
    ExpectReads(PathRef::kStringPlatformIndependent, {{"~/x", "~/x"}});
}

TEST(PathText, ReadsPlatformIndependentForm)
{
    // Two slashes need both a host and a share to make a UNC path, whose first element then holds
    // the two together. "//host" has no share and becomes "/host", while in "//c//x" the share is
    // there but empty.
    ExpectReads(PathRef::kStringPlatformIndependent,
                {{"", "/"}, {"/", "."}, {"/a", "/a"}, {"a/b", "a/b"}, {"../a", "../a"}, {"//h", "/h"},
                 {"//h/s/x", "(unc)/\\\\h\\s/x"}, {"//h/s", "(unc)/\\\\h\\s"}, {"//h/x/", "(unc)/\\\\h\\x"},
                 {"//host", "/host"}, {"//c//x", "(unc)/\\\\c\\/x"}});
}

TEST(PathText, ReadsDosForm)
{
    ExpectReads(PathRef::kStringDOS,
                {{"C:\\a\\b", "/C/a/b"}, {"C:", "/C"}, {"C:\\", "/C"}, {"C:x", "/C/x"}, {"C::x", "/C/x"},
                 {"C::\\x", "/C/x"}, {"\\a", "/C/a"}, {"\\", "/C"}, {"\\a:b", "/C/a:b"}, {"a\\b", "a/b"},
                 {"..\\a", "../a"}, {"a/b", "a/b"}, {"", "/"}, {"\\\\h\\s\\x", "(unc)/\\\\h\\s/x"},
                 {"\\\\h", "(unc)/\\\\h\\"}});
    // A slash does not separate names in the DOS form. Shown prints "a/b" for one element as well
    // as for two, so only the depth tells them apart.
    EXPECT_EQ(PathRef("a/b", PathRef::kStringDOS).Depth(), 1);
}

TEST(PathText, ReadsWhicheverFormFindsMost)
{
    // The text is read in the form that yields more elements: "a\b" is one name in the Unix form
    // but two in the DOS form, so the latter wins.
    ExpectReads(PathRef::kStringPlatformAgnostic,
                {{"/a/b", "/a/b"}, {"C:\\x", "/C/x"}, {"C:/x/y", "C:/x/y"}, {"a/b/c", "a/b/c"}, {"a\\b", "a/b"},
                 {"a/b:\\c", "/a/b/c"}, {"a/b/c:\\d", "a/b/c:\\d"}, {":a:b:c", "a/b/c"}, {"Disk:a:b", "/Disk/a/b"},
                 {"x:a::b:c:d", "/x/b/c/d"}, {":a:b", "/C/a:b"}});
    EXPECT_EQ(ErrorOf([] { PathRef("a", "pathref_mac"); }), "53 PathRef text constructor");
}

}  // namespace
