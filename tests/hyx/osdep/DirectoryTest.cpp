/*
 * Checks the rules for joining and naming paths, and the calls that create and remove folders. The
 * path tests compare text; the folder tests work below "/c" and look at the result through
 * IsDirectory. Failures must come as exceptions of the expected kind, except from MakeDirectory,
 * which returns -1.
 */
#include "hyx/Exception.h"
#include "hyx/osdep/Directory.h"
#include <gtest/gtest.h>

using namespace fq::hyx;
using namespace fq::hyx::osdep;

TEST(Directory, TellsAndJoinsPaths)
{
    struct Case { const char *path; bool absolute; const char* behindBase; };
    // A device name makes a path absolute if a slash follows it: "dev:/x" replaces the base, while
    // "dev:x" is added to it.
    for (auto [path, absolute, behindBase] : {Case{"c", false, "/a/b/c"}, Case{"/x", true, "/x"}, Case{"dev:/x", true, "dev:/x"},
                                              Case{"dev:x", false, "/a/b/dev:x"}, Case{"", false, "/a/b/"}, Case{"dev:", false, "/a/b/dev:"}}) {
        EXPECT_EQ(IsAbsolutePath(String(path)), absolute) << path;
        EXPECT_EQ(IsAbsolutePath(WString(path)), absolute) << path;
        EXPECT_EQ(JoinPaths(String("/a/b"), path).view(), behindBase);
        EXPECT_EQ(String(JoinPaths(WString("/a/b/"), path)).view(), behindBase);
    }
    EXPECT_EQ(JoinPaths(String(), "c").view(), "c");

    WString path(u"a");
    AppendSeparator(path);
    AppendSeparator(path);
    EXPECT_EQ(path.view(), u"a/");
    path = u"";
    // A separator added to the empty path would turn it into the root.
    EXPECT_THROW(AppendSeparator(path), exception::InvalidArgument);

    // The dot in "/a.b" belongs to a folder, so the file name still gets its ending.
    EXPECT_EQ(SharedLibraryFileName(u"/a.b/lib").view(), u"/a.b/lib.out");
    EXPECT_EQ(SharedLibraryFileName(u"lib.so").view(), u"lib.so");
    EXPECT_EQ(SharedLibraryFileName(u"/a/").view(), u"/a/");
    EXPECT_EQ(FileNamePart(u"/a/b").view(), u"b");
    EXPECT_EQ(FileNamePart(u"b").view(), u"b");
}

TEST(Directory, CreatesWhatIsMissingAboveAFile)
{
    CreateParentDirectories(u"/c/a/b/file.txt");
    // The upper folders exist since the first call, which must not count as an error; "d" alone is
    // new.
    CreateParentDirectories(u"/c/a/b/d/file.txt");
    EXPECT_TRUE(IsDirectory(u"/c/a/b/d"));
    EXPECT_FALSE(IsDirectory(u"/c/a/b/file.txt"));
    EXPECT_FALSE(IsDirectory(u"a"));  // refused, although relative paths start at "/c"
    EXPECT_THROW(CreateParentDirectories(u"a/file.txt"), exception::InvalidArgument);
    EXPECT_THROW(CreateParentDirectories(u""), exception::InvalidArgument);
}

TEST(Directory, SaysWhyAFolderCannotBeMadeOrRemoved)
{
    CreateDirectoryOrThrow(u"/c/new");
    EXPECT_THROW(CreateDirectoryOrThrow(u"/c/new"), exception::ObjectAlreadyExists);
    EXPECT_EQ(MakeDirectory("/c/new"), -1);
    try {
        // One call makes one level. "/c/x" is missing, and this is reported as denied access.
        CreateDirectoryOrThrow(u"/c/x/y");
        ADD_FAILURE();
    } catch (const exception::AccessDenied& caught) {
        EXPECT_STREQ(caught.what(), "Access denied: /c/x/y");
    }
    RemoveDirectoryOrThrow(u"/c/new");
    EXPECT_FALSE(IsDirectory(u"/c/new"));
    EXPECT_THROW(RemoveDirectoryOrThrow(u"/c/new"), exception::AccessDenied);
}
