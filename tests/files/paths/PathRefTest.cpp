/*
 * Checks how PathRef values are edited, compared and taken apart, with tables of cases that state
 * paths and results as text. Unix and UNC make the paths, Shown turns results back into text, and
 * ErrorOf turns an exception into its code and detail, so failures can be compared like results.
 * Edits work on a fresh path or a copy, so no case depends on the one before it. The debug mode in
 * the last test is a setting of the class, which the test switches off again before it ends.
 */
#include "files/paths/PathTesting.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

namespace {

TEST(PathRef, AppendsNames)
{
    // A ".." removes the last name, but where there is none to remove it stays as an element, as
    // in "/..". An empty name means the same as "..": "../a" first loses a and becomes "..", then
    // grows to "../..".
    const struct { const char* path; std::vector<std::string> names; const char* result; } cases[] = {
        {"/a/b", {".", ".."}, "/a"},
        {"/", {"a", "b", ".."}, "/a"},
        {"/", {".."}, "/.."},
        {".", {"..", "..", "a"}, "../../a"},
        {"../a", {"", ""}, "../.."},
    };
    for (const auto& c : cases) {
        PathRef path = Unix(c.path);
        for (const std::string& name : c.names)
            path.Append(name);
        EXPECT_EQ(Shown(path), c.result);
    }
}

TEST(PathRef, AppendsRelativePaths)
{
    // The elements are applied one after another. For "/a" and "../../../x" the first ".." removes
    // a, the other two stay because only the root is left, and x follows: "/../../x".
    const struct { const char* path; const char* relative; const char* result; } cases[] = {
        {"/a/b", "../x", "/a/x"}, {"/a", "../../../x", "/../../x"}, {"a", ".", "a"}, {"..", "../x", "../../x"}};
    for (const auto& c : cases) {
        PathRef path = Unix(c.path);
        path.Append(Unix(c.relative));
        EXPECT_EQ(Shown(path), c.result) << c.path << " and " << c.relative;
    }
    // Source and target are one object here, so Append must not run after the elements that it is
    // just adding.
    PathRef itself = Unix("a/b");
    itself.Append(itself);
    EXPECT_EQ(Shown(itself), "a/b/a/b");
}

TEST(PathRef, ReplacesOneName)
{
    // The names behind the replaced one have to survive. Negative indexes count from the end, so
    // -3 is index 0 in a path of three elements.
    const struct { int32_t index; const char* result; } cases[] = {
        {0, "/z/b/c"}, {1, "/a/z/c"}, {-1, "/a/b/z"}, {-3, "/z/b/c"}};
    for (const auto& c : cases) {
        PathRef path = Unix("/a/b/c");
        path.replace(c.index, "z");
        EXPECT_EQ(Shown(path), c.result) << c.index;
    }
}

TEST(PathRef, FailedEditsThrowAndLeaveNoPath)
{
    using Edit = void (*)(PathRef&);
    // The number at the start of each text is the error code of the exception, followed by its
    // detail.
    const struct { PathRef path; Edit edit; const char* error; } cases[] = {
        {PathRef(), [](PathRef& p) { p.Append("a"); }, "1 Append(PathRef::StringType)"},
        {PathRef(PathRef::kNull), [](PathRef& p) { p.AppendCStr("a"); }, "1 Append(PathRef::StringType)"},
        {Unix("/a"), [](PathRef& p) { p.Append(PathRef()); },
         "1 Append(relativePath): NULL or NotAPath cannot be used"},
        {Unix("/a"), [](PathRef& p) { p.Append(Unix("/b")); },
         "1 Append(relativePath): Must be appending a relative path"},
        {PathRef(), [](PathRef& p) { p.replace(0, "z"); }, "1 PathRef replace, NULL parameter"},
        {Unix("/a/b/c"), [](PathRef& p) { p.replace(3, "z"); }, "1 PathRef replace, invalid element index (element)"},
    };
    for (const auto& c : cases) {
        // The edit ruins the path it works on, so it gets a copy, and the table stays as it is.
        PathRef path = c.path;
        EXPECT_EQ(ErrorOf([&] { c.edit(path); }), c.error);
        // A failed edit does not bring the old path back: even /a/b/c ends without an element.
        // Whoever catches the exception can't go on with the path.
        EXPECT_EQ(path.Item(), nullptr) << c.error;
    }
}

TEST(PathRef, ParentDropsTheLastElementWhateverItIs)
{
    // Parent does not work out the folder above: the parent of ".." is ".", not "../..". A root
    // has no parent and gives a path of type kNotAPath, as does a path that has no elements at
    // all.
    const struct { PathRef path; const char* parent; } cases[] = {
        {Unix("/a/b"), "/a"}, {Unix("../a"), ".."}, {Unix(".."), "."}, {Unix("/"), "(none)"}, {PathRef(), "(none)"}};
    for (const auto& c : cases)
        EXPECT_EQ(Shown(c.path.Parent()), c.parent);
}

TEST(PathRef, Compares)
{
    const PathRef none, null(PathRef::kNull), unc = UNC("\\\\h\\s\\x");
    // The sign gives the order. If one path leads to the other, the number is the depth of the
    // longer one: "/" against "/a/b/c" gives -3. With kIgnoreCase paths of different kinds give -1
    // in either order, so only kIgnoreCaseOrderKinds can sort mixed kinds without regard to case.
    // A kNotAPath against "/a" gives -1 both ways in every mode.
    const struct { PathRef a, b; int32_t exact, ignoringCase, withKinds; } cases[] = {
        {Unix("/a/b"), Unix("/a/c"), -2, -2, -2},
        {Unix("/a/c"), Unix("/a/b"), 2, 2, 2},
        {Unix("/a"), Unix("/a/b"), -2, -2, -2},
        {Unix("/a/b"), Unix("/a"), 2, 2, 2},
        {Unix("/A"), Unix("/a"), -1, 0, 0},
        {Unix("/"), Unix("/a/b/c"), -3, -3, -3},
        {Unix("/a"), Unix("a"), -1, -1, -1},
        {Unix("a"), Unix("/a"), 1, -1, 1},
        {unc, Unix("/a"), -1, -1, -1},
        {Unix("/a"), unc, 1, -1, 1},
        {none, none, 0, 0, 0},
        {none, Unix("/a"), -1, -1, -1},
        {Unix("/a"), none, -1, -1, -1},
        {null, Unix("/a"), 1, -1, 1},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(PathRef::Compare(c.a, c.b, kExactCase), c.exact) << Shown(c.a) << " " << Shown(c.b);
        EXPECT_EQ(PathRef::Compare(c.a, c.b, kIgnoreCase), c.ignoringCase) << Shown(c.a) << " " << Shown(c.b);
        EXPECT_EQ(PathRef::Compare(c.a, c.b, kIgnoreCaseOrderKinds), c.withKinds) << Shown(c.a) << " " << Shown(c.b);
    }
}

TEST(PathRef, KnowsEqualAndLeadingPaths)
{
    // A path is within another one if that is equal to it or leads to it. The kinds must match, so
    // "/a" is not within "a", and kNotAPath is within itself only, not around everything.
    const struct { PathRef path, other; bool equal, equalIgnoringCase, within, withinIgnoringCase; } cases[] = {
        {Unix("/a/b"), Unix("/a/b"), true, true, true, true},
        {Unix("/A/b"), Unix("/a/B"), false, true, false, false},
        {Unix("/a/b"), Unix("/a"), false, false, true, true},
        {Unix("/a/b"), Unix("/A"), false, false, false, true},
        {Unix("/a/b"), Unix("/"), false, false, true, true},
        {Unix("/a"), Unix("/a/b"), false, false, false, false},
        {Unix("/a"), Unix("a"), false, false, false, false},
        {PathRef(), PathRef(), true, true, true, true},
        {Unix("/"), PathRef(), false, false, false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(Shown(c.path) + " " + Shown(c.other));
        EXPECT_EQ(c.path.IsEqual(c.other, kExactCase), c.equal);
        EXPECT_EQ(c.path.IsEqual(c.other, kIgnoreCase), c.equalIgnoringCase);
        EXPECT_EQ(c.path.IsWithin(c.other, kExactCase), c.within);
        EXPECT_EQ(c.path.IsWithin(c.other, kIgnoreCase), c.withinIgnoringCase);
    }
}

TEST(PathRef, FindsCommonPartAndRelativeWay)
{
    // The way has one ".." for each element of from below the common part, then the rest of to.
    // From "/a/b/c" to "/a/x" the common part is "/a", so b and c give "../.." and x follows.
    // Without a common root there is no way and an exception results.
    const struct { PathRef from, to; const char* common; const char* way; } cases[] = {
        {Unix("/a/b/c"), Unix("/a/x"), "/a", "../../x"},
        {Unix("/a"), Unix("/a/b/c"), "/a", "b/c"},
        {Unix("/a/b/c"), Unix("/a"), "/a", "../.."},
        {Unix("/a/b"), Unix("/a/b"), "/a/b", "."},
        {Unix("/a"), Unix("/b"), "/", "../b"},
        {Unix("/A/b"), Unix("/a/c"), "/", "../../a/c"},
        {Unix("/a"), Unix("b"), "(none)", "1 PathRef GetRelativePathFromThisToThat"},
        {PathRef(), Unix("b"), "(none)", "1 PathRef GetRelativePathFromThisToThat: this is NotAPath"},
        {Unix("b"), PathRef(), "(none)", "1 PathRef GetRelativePathFromThisToThat: that is NotAPath"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Shown(PathRef(c.from, c.to, kExactCase)), c.common);
        // Stays empty if the call throws, while the error is empty if it doesn't. Joined together,
        // they fit one column of the table.
        std::string way;
        const std::string error =
            ErrorOf([&] { way = Shown(c.from.GetRelativePathFromThisToThat(c.to, kExactCase)); });
        EXPECT_EQ(way + error, c.way) << Shown(c.from) << " " << Shown(c.to);
    }
}

TEST(PathRef, KnowsWhatIsSane)
{
    DebugLines lines;
    // Valid and sane are different things: a kNotAPath and a UNC path are not valid, yet nothing
    // is wrong with them. Only the null path fails the check, and only if it is called with false.
    const struct { PathRef path; bool valid, sane; const char* report; } cases[] = {
        {PathRef(), false, true, ""},
        {Unix("/a"), true, true, ""},
        {UNC("\\\\h\\s\\x"), false, true, ""},
        {PathRef(PathRef::kNull), false, false, "PathRef is not valid"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.path.IsValid(), c.valid);
        EXPECT_TRUE(c.path.IsSane(true));
        EXPECT_EQ(c.path.IsSane(false), c.sane);
        const auto reported = lines.Take();
        EXPECT_EQ(reported.empty() ? "" : reported[0].text, c.report);
    }
}

TEST(PathRef, GivesNamesByIndex)
{
    const PathRef path = Unix("/a/b");
    // The marker shows that GetElementName leaves the text alone when it fails, whereas ItemAt
    // throws for the same index.
    std::string name = "kept";
    EXPECT_EQ(path.ItemAt(-2), "a");
    EXPECT_EQ(ErrorOf([&] { (void)path.ItemAt(2); }), "74 PathRef ItemAt, invalid index");
    EXPECT_EQ(path.GetElementName(2, &name), kArgErr);
    EXPECT_EQ(name, "kept");
    EXPECT_EQ(path.GetElementName(1, &name), kNoErr);
    EXPECT_EQ(name, "b");
    EXPECT_EQ(Unix("/").Name(), "");
}

TEST(PathRef, DebugModeKeepsTheTextFresh)
{
    PathRef path = Unix("/a");
    // The reference leads to the text that the path itself keeps, so the later checks see changes
    // of it without calling ToString again.
    const std::string& text = path.ToString(PathRef::kStringDisplay);
    PathRef::SetDebugMode("debug");
    path.Append("b");
    EXPECT_EQ(text, "/a/b");
    path = PathRef(PathRef::kNull);  // a null path has no text, which is no error
    // The capital N makes this an unknown word, so the debug mode stays on and the next assignment
    // still renews the text.
    PathRef::SetDebugMode("Nodebug");
    path = Unix("/c");
    EXPECT_EQ(text, "/c");
    PathRef::SetDebugMode("nodebug");
    path = Unix("/d");
    // Without the debug mode an assignment does not renew the text, so it still names the path
    // from before.
    EXPECT_EQ(text, "/c");
}

}  // namespace
