/*
 * Checks the routines that build paths, take them apart, tell their kind and answer file dialogs.
 * TextOf turns a resulting path into one string, so a table or a single comparison can tell an
 * ordinary path, a network path and an unset one apart. At and Put come from the fixture and name
 * or create files in its folder. Several tests hand the result of one call to the next, so the
 * order of the calls inside a test matters.
 */
#include "services/files/PathPrimitives.h"
#include "files/manager/SystemDirs.h"
#include "services/files/FileDialogs.h"
#include "services/files/FilesFixture.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDSubString.h"

using PathPrimitivesTest = FilesFixture;

static std::string TextOf(const PathRef& path)
{
    // The network check has to come first, because such a path gets its own marked text before
    // ToString is tried.
    if (path.IsOfType(PathRef::kUNC))  // paths of networks have no text here
        return "network: " + path.Name();
    return FIsAPath(&path) ? path.ToString(PathRef::kStringUnix) : "none";
}

TEST_F(PathPrimitivesTest, TheTemporaryFolderIsThatOfTheSettings)
{
    PathRef path;
    SetTmpDir("/c/scratch");
    EXPECT_EQ(FPTmpDir(&path), kNoErr);
    EXPECT_EQ(TextOf(path), "/c/scratch");
    SetTmpDir("");
}

struct ArrayCase {
    std::vector<std::string> names;
    // Of the values used here just 1 makes the path relative: -1 turns "a", "b" into /a/b, an
    // absolute path as with 0.
    int32_t relative;
    MgErr err;
    const char* path;
};

TEST_F(PathPrimitivesTest, NamesBecomePathsAndBack)
{
    // An empty name goes up one level. "a", "", "b" enters a, leaves it and ends at /b. "a", "",
    // "", "x" goes up once more than it went down, which gives ../x if relative and kArgErr if
    // absolute.
    const ArrayCase cases[] = {
        {{"a", "", "b"}, 0, kNoErr, "/b"},         {{"", "x"}, 1, kNoErr, "../x"},       {{"", "x"}, 0, kArgErr, "none"},
        {{"a", "", "", "x"}, 1, kNoErr, "../x"},   {{"a", "", "", "x"}, 0, kArgErr, "none"}, {{"", "", "x"}, 1, kNoErr, "../../x"},
        {{"\\\\host\\share", "x"}, 0, kNoErr, "network: x"}, {{}, 0, kNoErr, "/"},
        {{"a", "b"}, -1, kNoErr, "/a/b"},
    };
    for (const ArrayCase& c : cases) {
        LStrArrayHandle names = nullptr;
        ASSERT_EQ(LStrArrayResize(&names, int32_t(c.names.size())), kNoErr);
        for (size_t i = 0; i < c.names.size(); i++)
            ASSERT_EQ(CToLHStr(c.names[i].c_str(), &(*names)->elements[i]), kNoErr);
        PathRef path;
        EXPECT_EQ(FPArrToPath(names, c.relative, &path), c.err) << c.path;
        EXPECT_EQ(TextOf(path), c.path);
        // 7 is neither 0 nor 1, so the check below notices if a failing call writes the flag.
        uint8_t relative = 7;
        // The array that was the input is reused as the output. After a failure the path is unset,
        // and no names may be left in it.
        EXPECT_EQ(FPPathToArr(&path, &relative, &names), c.err ? kMemErr : kNoErr);
        EXPECT_EQ(names ? (*names)->count : 0, c.err ? 0 : path.Depth());
        EXPECT_EQ(relative, c.err ? 7 : c.relative > 0);
        PathRef again;
        if (!c.err) {
            // The flag that came back is used here, not the one from the table, so names and flag
            // together must restore the path.
            EXPECT_EQ(FPArrToPath(names, relative, &again), kNoErr);
            EXPECT_TRUE(again.IsEqual(path, kExactCase)) << c.path;
        }
        EXPECT_EQ(LStrArrayResize(&names, 0), kNoErr);
    }
}

TEST_F(PathPrimitivesTest, AreBuiltAndStripped)
{
    // The position of a type in the map matches the position of its value in names, so one index
    // selects both.
    SomeMap map{GetPathTD(), GetStringTD(), TDRSubString(""), GetiL()};
    const PathRef base = At("a"), relative("b/c", PathRef::kStringUnix);
    const LText text("b/c");
    // The length of 3 ends the text at "b/c"; reading on to the terminator would give b/cde.
    const SString view{reinterpret_cast<const uint8_t*>("b/cde"), 3, 1};
    PathRef path;
    const void* const names[] = {&relative, text.h, &view};
    for (int32_t type = 0; type < 3; type++) {
        EXPECT_EQ(FPBuildPath(&base, names[type], &map, type, &path), kNoErr);
        EXPECT_EQ(TextOf(path), "/c/a/b/c") << type;
    }
    LText name;
    // The same path is input and output, so the name must be taken before the path is shortened.
    EXPECT_EQ(FPStripPath(&path, &path, &name.h), kNoErr);
    EXPECT_EQ(TextOf(path) + " " + name.Str(), "/c/a/b c");
    // An absolute path can't be appended to another, and the failure also clears the result.
    EXPECT_NE(FPBuildPath(&base, &base, &map, 0, &path), kNoErr);
    EXPECT_EQ(TextOf(path), "none");
    // The path is unset by now. The "c" left in name by the earlier call must be gone as well.
    EXPECT_EQ(FPStripPath(&path, &path, &name.h), kArgErr);
    EXPECT_EQ(name.h, nullptr);
    EXPECT_EQ(FPBuildPath(&base, &base, &map, 3, &path), kArgErr);
    PathCode type = PathCode(9);
    const PathRef network("//host/share", PathRef::kStringPlatformIndependent);
    EXPECT_EQ(FPPathType(&network, &type), kNoErr);
    EXPECT_EQ(type, kAbsPathCode);
    EXPECT_EQ(FPPathType(&relative, &type), kNoErr);
    EXPECT_EQ(type, kRelPathCode);
}

TEST_F(PathPrimitivesTest, DialogsAnswerAtOnce)
{
    Put("there", "");
    PathRef there = At("there"), fresh = At("new");
    const struct {
        int32_t mode;
        Path start;
        MgErr result;
    } cases[] = {{0, &there, kNoErr}, {kDialogNewFile, &there, kExistsErr}, {kDialogNewFile, &fresh, kNoErr}, {kDialogNewFileHere, &there, kCancelledErr},
                 {kDialogExisting, &there, kCancelledErr}, {kDialogExisting, &fresh, kNoErr}, {0, nullptr, kCancelledErr}};
    for (const auto& c : cases) {
        PathRef out;
        FileDialogPB pb{};
        pb.mode = FileDialogMode(c.mode);
        pb.startPath = c.start;
        pb.outPath = &out;
        // This isn't 0, so a success has to be written by the call.
        pb.result = 99;
        // The procedure itself returns 0 even if the dialog fails; the error is found in
        // pb.result.
        EXPECT_EQ(FPFilePathUseDialogEventProc(&pb), 0);
        EXPECT_EQ(pb.result, c.result) << c.mode;
        EXPECT_EQ(TextOf(out), c.result ? "none" : TextOf(*c.start));
    }
}
