/*
 * Checks the tree of shared elements beneath PathRef: equal names under one parent lead to one
 * element, an element holds its parent, and it goes when its last reference goes. The tests see
 * this from outside, by comparing item pointers and by reading the retain count of the absolute
 * root before and after the work. The PathLayerStop tests shut the path layer down with Uninit and
 * start it again with Init, so that they leave it running as they found it.
 */
#include "core/memory/MemoryManager.h"
#include "files/paths/PathItem.h"
#include "files/paths/PathTesting.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include <gtest/gtest.h>
#include <thread>

namespace {

// Reads the table slot itself and takes no reference, so looking at the count does not change it.
PathItemElement* Root() { return PathItemStorage::mStandard[PathRef::kAbsolute]; }

TEST(PathItem, SameNamesLeadToTheSameItem)
{
    const PathRef a = Unix("/c/A/x"), again = Unix("/c/A/x"), lower = Unix("/c/a/x");
    EXPECT_EQ(a.Item(), again.Item());
    EXPECT_NE(a.Item(), lower.Item());
    // Two steps up from x lie A and a, then their shared parent /c. Only the part below the
    // differing name is separate.
    EXPECT_EQ(a.Parent().Parent().Item(), lower.Parent().Parent().Item());
}

TEST(PathItem, FindsBothOfTwoNamesWithOneHash)
{
    // 'a' * 16 + 'q' == 'b' * 16 + 'a'
    const PathRef first = Unix("/aq"), second = Unix("/ba");
    // Both sums are 97 * 16 + 113 = 98 * 16 + 97 = 1665. Equal hashes must not merge the elements,
    // and a second lookup must still find the right one of the two.
    EXPECT_NE(first.Item(), second.Item());
    EXPECT_EQ(first.Item(), Unix("/aq").Item());
    EXPECT_EQ(second.Item(), Unix("/ba").Item());
}

TEST(PathItem, GoesWithItsLastReference)
{
    const int32_t before = Root()->RetainCount();
    PathRef long_ = Unix("/a/b/c");
    const PathRef sibling = Unix("/a/x");
    // c and b are plain pointers without a reference of their own, so they do not keep the
    // elements alive.
    PathItemElement* c = long_.Item();
    PathItemElement* b = c->Parent();
    long_ = PathRef();
    EXPECT_FALSE(c->InUse());
    EXPECT_FALSE(b->InUse());
    EXPECT_EQ(Shown(sibling), "/a/x");
    // Of the new elements only a hangs directly from the root, and sibling keeps it, so the root
    // gains one reference however many paths run through a.
    EXPECT_EQ(Root()->RetainCount(), before + 1);
}

TEST(PathItem, TakesAndGivesBackBlocks)
{
    const uint32_t nothingToFree = PathItemStorage::GarbageCollect(1);
    EXPECT_EQ(nothingToFree, 0u);  // the roots hold the only block
    std::vector<PathRef> paths;
    for (int32_t i = 0; i < 2000; ++i)
        paths.push_back(Unix("/f/" + std::to_string(i)));
    for (const PathRef& path : paths)
        ASSERT_TRUE(path.IsSane(false));
    // Keeps /f/0 alone, and with it the element f. The elements of the other 1999 paths are
    // released, but their blocks are not given back yet.
    paths.resize(1);
    // With 0 nothing is freed although empty blocks are there; the call with 1 then frees them.
    // The result counts bytes, in whole blocks.
    EXPECT_EQ(PathItemStorage::GarbageCollect(0), 0u);
    const uint32_t freed = PathItemStorage::GarbageCollect(1);
    EXPECT_GT(freed, 0u);
    EXPECT_EQ(freed % sizeof(PathItemStorage), 0u);
    EXPECT_EQ(Shown(paths[0]), "/f/0");
}

// Releasing thousands of elements must not use more stack than releasing one.
TEST(PathItem, FreesVeryLongPaths)
{
    std::string text;
    for (int32_t i = 0; i < 200'000; ++i)
        text += "/a";
    PathRef path = Unix(text);
    EXPECT_EQ(path.Depth(), 200'000);
    EXPECT_EQ(path.ToString(PathRef::kStringUnix), text);
    path = PathRef();
    // The one reference is that of the temporary path. Had the long chain left its second element
    // behind, that child would still hold /a and the count would be higher.
    EXPECT_EQ(Unix("/a").Item()->RetainCount(), 1);
}

TEST(PathItem, ReportsAReleaseTooMany)
{
    DebugLines lines;
    // Nobody has retained this element, so a single Release is already one too many.
    PathItemElement item;
    PathItemElement::Release(&item, kTakesLock);
    const auto reported = lines.Take();
    ASSERT_EQ(reported.size(), 3u);
    EXPECT_EQ(reported[0], (DebugLine{kDTrace, "name= "}));
    EXPECT_EQ(reported[2].text, "Release of PathItemElement, but we did not have enough retains");
}

TEST(PathItem, CountsElementsFromEitherEnd)
{
    const PathRef path = Unix("/a/b/c");
    // A negative index counts from the end: with three elements -3 becomes 0, which is a, and -4
    // falls before the start. INT32_MIN has no positive counterpart in 32 bits, so negating it
    // would overflow.
    const struct { int32_t index; const char* name; } cases[] = {
        {0, "a"}, {2, "c"}, {3, nullptr}, {-1, "c"}, {-3, "a"}, {-4, nullptr}, {INT32_MIN, nullptr}};
    for (const auto& c : cases) {
        const PathItemElement* item = PathItemAncestor(path.Item(), c.index);
        EXPECT_EQ(item ? item->Name().c_str() : std::string("none"), c.name ? c.name : "none") << c.index;
    }
    EXPECT_EQ(PathItemAncestor(nullptr, 0), nullptr);
}

TEST(PathItem, GivesTheRootsWithAReference)
{
    const int32_t before = Root()->RetainCount();
    PathItemElement* slot = nullptr;
    // Each call gives back what the slot held before it fills it again, so three calls add one
    // reference and not three.
    for (int32_t i = 0; i < 3; ++i)
        EXPECT_EQ(GetStandardPathItem(&slot, PathRef::kAbsolute), kNoErr);
    EXPECT_EQ(Root()->RetainCount(), before + 1);
    EXPECT_EQ(GetStandardPathItem(&slot, PathRef::PathType(5)), kArgErr);
    EXPECT_EQ(GetStandardPathItem(nullptr, PathRef::kAbsolute), kArgErr);
    // There is no element for kNotAPath. This is no error: the slot is emptied and its reference
    // to the root goes back.
    EXPECT_EQ(GetStandardPathItem(&slot, PathRef::kNotAPath), kNoErr);
    EXPECT_EQ(slot, nullptr);
    EXPECT_EQ(Root()->RetainCount(), before);
}

TEST(PathItem, TheFirstToRegisterANameKeepsIt)
{
    const PathRef first = Unix("/a"), second = Unix("/b");
    EXPECT_EQ(PathRef().RegisterNamedPath(PathRef::kTempDir), kArgErr);
    EXPECT_EQ(first.RegisterNamedPath(PathRef::kTempDir), kNoErr);
    EXPECT_EQ(second.RegisterNamedPath(PathRef::kTempDir), kArgErr);
    // One reference is that of the variable and one that of the table of names. The refused
    // registration of second must not retain anything.
    EXPECT_EQ(first.Item()->RetainCount(), 2);
    EXPECT_EQ(second.Item()->RetainCount(), 1);
}

TEST(PathItem, ThreadsShareItemsSafely)
{
    std::vector<std::thread> threads;
    for (int32_t thread = 0; thread < 4; ++thread) {
        threads.emplace_back([thread] {
            // With only three names below /shared the four threads keep finding, making and
            // dropping the same elements at the same time.
            for (int32_t i = 0; i < 2000; ++i) {
                PathRef path = Unix("/shared/" + std::to_string(i % 3));
                path.Append(std::to_string(thread));
                const PathRef copy(path);
                path = path.Parent();
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(Root()->RetainCount(), 1);  // held by the table of roots
    EXPECT_TRUE(Unix("/shared").IsSane(false));
}

// The names are long, the elements don't fit on the stack, and no slot is free.
TEST(PathItem, LosesNothingWhenMemoryIsExhausted)
{
    // These paths stay alive throughout the test. A slot given back would spare the new path the
    // allocation that is meant to fail.
    std::vector<PathRef> others;
    for (int32_t i = 0; i < 505; ++i)
        others.push_back(Unix("/" + std::to_string(i)));
    std::string text;
    for (int32_t i = 0; i < 20; ++i)
        text += "/a name that needs memory";
    const int32_t before = Root()->RetainCount();
    ForEachFailingAllocation([&] {
        Path path = nullptr;
        LStrHandle printed = nullptr;
        MgErr err = FTextToPath(text.data(), int32_t(text.size()), &path);
        EXPECT_EQ(path != nullptr, err == kNoErr);
        if (!err)
            err = FPathToDSString(path, &printed);
        // FFlattenPath returns a size and no error code, so a size of 0 is counted as lack of
        // memory.
        if (!err && FFlattenPath(path, nullptr) == 0)
            err = kMemErr;
        EXPECT_TRUE(err == kNoErr || err == kMemErr) << err;
        // Both are disposed of in every round, also when a step failed and left them null, so a
        // root count that has grown afterwards comes from the calls under test.
        DSDisposeHandle(printed);
        FDestroyPath(&path);
        return err == kNoErr;
    });
    EXPECT_EQ(Root()->RetainCount(), before);
    EXPECT_TRUE(others[0].IsSane(false));
}

// Stops the path layer and returns what it reported above the severity kDPrintf. The caller has to
// call Init before it makes further paths.
std::vector<std::string> ReportsOfUninit()
{
    DebugLines lines;
    EXPECT_EQ(PathRef::Uninit(), kNoErr);
    std::vector<std::string> texts;
    for (const DebugLine& line : lines.Take()) {
        if (line.severity > kDPrintf)
            texts.push_back(line.text);
    }
    return texts;
}

TEST(PathLayerStop, IsSilentWhenNothingIsLeft)
{
    (void)Unix("/a/b").RegisterNamedPath("somewhere");
    // By now only the registered name holds /a/b, so silence shows that Uninit lets go of the
    // named paths too.
    EXPECT_EQ(ReportsOfUninit(), std::vector<std::string>());
    EXPECT_EQ(PathRef::Init(), kNoErr);
}

TEST(PathLayerStop, ReportsAndKeepsWhatIsStillHeld)
{
    // Pointers let the test choose when the references end, which here is after the restart.
    auto bareRoot = std::make_unique<PathRef>(PathRef::kAbsolute);
    auto relative = std::make_unique<PathRef>(Unix("x/y"));
    const auto reports = ReportsOfUninit();
    EXPECT_EQ(reports.at(0), "Possible path leak, unable to purge elements of base #0");
    EXPECT_EQ(reports.at(1), "Possible path leak, unable to purge elements of base #1");
    // The four are the absolute root, held by bareRoot, and the relative root, x and y, held by
    // relative.
    EXPECT_EQ(reports.back(), "Killing a storage buffer with 4 live object(s)");

    ASSERT_EQ(PathRef::Init(), kNoErr);
    EXPECT_EQ(relative->Name(), "y");
    EXPECT_FALSE(relative->IsOfType(PathRef::kRelative));  // its root was made before the path layer was started again
    EXPECT_NE(relative->Item(), Unix("x/y").Item());
    // These elements belong to the time before the restart. Releasing them now must leave the new
    // roots alone, so the next Uninit is silent.
    bareRoot.reset();
    relative.reset();
    EXPECT_EQ(ReportsOfUninit(), std::vector<std::string>());
    EXPECT_EQ(PathRef::Init(), kNoErr);
}

}  // namespace
