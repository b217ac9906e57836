/*
 * Exercises the cache in which a path's item keeps named entries, each with a lifetime and a flag
 * for whether a purge may leave it. Entries go in through Store, and Finds looks them up at the
 * item itself, among its parents or among its children. Items form one shared tree in which a
 * child holds its parent, so a cached path can keep other items alive, and the retain counts
 * checked at the end depend on no other path being left over. Where a test calls FindCache or the
 * static PurgeCache directly, it holds the element mutex first.
 */
#include "files/paths/PathCache.h"
#include "files/paths/PathItem.h"
#include "files/paths/PathTesting.h"
#include "support/HeldClock.h"
#include <gtest/gtest.h>
#include <map>
#include <random>

namespace {

constexpr uint32_t kLong = INT32_MAX;

// Stores an entry, which the path's cache has to accept.
void Store(const PathRef& path, const char* key, std::unique_ptr<PathRef::CachedItem> entry)
{
    // release() gives up the entry before the call, so the unique_ptr doesn't delete it as well. A
    // failing ASSERT leaves only Store, not the calling test.
    ASSERT_EQ(path.SetCache(key, entry.release()), kNoErr);
}

bool Finds(const PathRef& path, const char* key, int32_t scope = kCacheItemOnly, PathRef* holder = nullptr)
{
    // Starts as true, so a miss shows only if the lookup really clears the flag. The cached value
    // itself is ignored.
    bool found = true;
    PathRef::GetCachedBool(path, key, &found, PathCacheScope(scope), holder);
    return found;
}

TEST(PathCache, GivesWhatWasStored)
{
    const PathRef path = Unix("/a");
    Store(path, "bool", std::make_unique<CachedBool>(kLong, true, true));
    Store(path, "path", std::make_unique<CachedPath>(kLong, Unix("/x/y"), true));
    bool found = false;
    EXPECT_TRUE(PathRef::GetCachedBool(path, "bool", &found, kCacheItemOnly));
    EXPECT_TRUE(found);
    EXPECT_EQ(Shown(PathRef::GetCachedPath(path, "path", nullptr, kCacheItemOnly)), "/x/y");
    EXPECT_EQ(Shown(PathRef::GetCachedPath(path, "bool", &found, kCacheItemOnly)), "(none)");  // the entry has another class
    EXPECT_FALSE(found);
    ThMutexHolder lock(*PathRef::ElementMutex());
    EXPECT_NE(path.FindCache("bool", PathRef::CachedItem::MclassName, kCacheItemOnly, nullptr), nullptr);
}

TEST(PathCache, ExpiresByTheClock)
{
    HeldClock clock;
    const PathRef path = Unix("/a");
    // The lifetime's end is exclusive: the entry is still found at 399 and is gone at exactly 400.
    Store(path, "key", std::make_unique<CachedBool>(400, true, true));
    AdvanceClock(399);
    EXPECT_TRUE(Finds(path, "key"));
    AdvanceClock(1);
    EXPECT_FALSE(Finds(path, "key"));

    CachedBool entry(0, true, true);
    // A lifetime of 0 has expired at once, although the entry is overdue by 0.
    EXPECT_TRUE(entry.Expired());
    EXPECT_EQ(entry.Rotten(), 0);
    entry.ResetBool(kLong, false);
    EXPECT_FALSE(entry.Expired());
    entry.Reset(1000);
    // The lifetime was 1000, so after 2000 the entry is overdue by 1000.
    AdvanceClock(2000);
    EXPECT_EQ(entry.Rotten(), 1000);
    // 2,592,000,000 fits into 32 unsigned bits but exceeds INT32_MAX. An entry overdue by that
    // much must still count as expired, even though a signed difference would have turned
    // negative.
    constexpr uint32_t kMonth = 30 * 86400 * 1000u;
    AdvanceClock(kMonth);
    EXPECT_TRUE(entry.Expired());
}

TEST(PathCache, SearchesItsScope)
{
    const PathRef parent = Unix("/a"), path = Unix("/a/b"), other = Unix("/a/c/d");
    Store(parent, "up", std::make_unique<CachedBool>(kLong, true, true));
    Store(other, "down", std::make_unique<CachedBool>(kLong, true, true));
    // Holds an old path so that the failed search below proves that a miss resets the holder.
    PathRef holder = Unix("/old");
    EXPECT_FALSE(Finds(path, "up", kCacheItemOnly, &holder));
    EXPECT_EQ(Shown(holder), "(none)");
    EXPECT_TRUE(Finds(path, "up", kCacheParentsToo, &holder));
    EXPECT_EQ(Shown(holder), "/a");
    EXPECT_TRUE(Finds(parent, "down", kCacheChildrenToo, &holder));
    EXPECT_EQ(Shown(holder), "/a/c/d");
    // "/a/c/d" lies beside "/a/b", not below it, so a search of the children must not reach it.
    EXPECT_FALSE(Finds(path, "down", kCacheChildrenToo));
    EXPECT_FALSE(Finds(PathRef(), "up", kCacheParentsToo));
}

// Compares the cache with a map in the order of the names' hashes, which equals the order of these numbers.
TEST(PathCache, SearchesAFolderWhoseNamesComeAndGo)
{
    // The fixed seed makes a failing turn repeatable.
    std::mt19937 random(7);
    const PathRef folder = Unix("/a");
    std::map<uint32_t, PathRef> held;
    for (int32_t turn = 0; turn < 500; ++turn) {
        const uint32_t name = random() % 60;
        // Each turn toggles a name. Erasing it drops the only reference to "/a/<name>/x", so its
        // item and cached entries must vanish with it.
        if (held.erase(name) == 0) {
            const PathRef path = held[name] = Unix("/a/" + std::to_string(name) + "/x");
            Store(path, "any", std::make_unique<CachedBool>(kLong, true, true));
            Store(path, std::to_string(name).c_str(), std::make_unique<CachedBool>(kLong, true, true));
        }
        PathRef first;
        ASSERT_EQ(Finds(folder, "any", kCacheChildrenToo, &first), !held.empty());
        ASSERT_TRUE(held.empty() || first.Item() == held.begin()->second.Item()) << turn;
        // Checks six names a turn, for example 3, 13, 23, 33, 43 and 53 in turn 3, so ten turns
        // cover all 60.
        for (uint32_t each = turn % 10; each < 60; each += 10) {
            ASSERT_EQ(Finds(folder, std::to_string(each).c_str(), kCacheChildrenToo), held.contains(each)) << turn;
        }
    }
    EXPECT_TRUE(folder.IsSane(false));
}

TEST(PathCache, NullRemovesAKey)
{
    const PathRef path = Unix("/a");
    // Removing a key that isn't there is no error, but a path without an item gives kArgErr.
    EXPECT_EQ(path.SetCache("key", nullptr), kNoErr);
    Store(path, "key", std::make_unique<CachedBool>(kLong, true, true));
    EXPECT_EQ(path.SetCache("key", nullptr), kNoErr);
    EXPECT_FALSE(Finds(path, "key"));
    EXPECT_EQ(PathRef().SetCache("key", nullptr), kArgErr);
}

TEST(PathCache, PurgesWhatTheFileSystemMayHaveChanged)
{
    const PathRef path = Unix("/a");
    EXPECT_EQ(path.PurgeCache(), 0);
    Store(path, "keep", std::make_unique<CachedBool>(kLong, true, true));
    Store(path, "drop", std::make_unique<CachedBool>(kLong, true, false));
    Store(path, "old", std::make_unique<CachedBool>(0, true, true));
    EXPECT_GT(path.PurgeCache(), 0);
    EXPECT_TRUE(Finds(path, "keep"));
    EXPECT_FALSE(Finds(path, "drop"));
    EXPECT_EQ(path.PurgeCache(), 0);
    ThMutexHolder lock(*PathRef::ElementMutex());
    EXPECT_GT(PathItemElement::PurgeCache(path.Item(), kPurgeAll), 0);
}

// Each cached path is the only owner of the next item.
TEST(PathCache, FreesItemsThatOnlyCachesHold)
{
    PathItemElement* root = PathItemStorage::mStandard[PathRef::kAbsolute];
    const PathRef first = Unix("/a");
    {
        const PathRef second = Unix("/a/b"), third = Unix("/c");
        // After this block, "/a/b" lives only through the cache of "/a", and "/c" only through the
        // cache of "/a/b".
        Store(first, "next", std::make_unique<CachedPath>(kLong, second, true));
        Store(second, "next", std::make_unique<CachedPath>(kLong, third, true));
    }
    EXPECT_EQ(Shown(PathRef::GetCachedPath(first, "next", nullptr, kCacheItemOnly)), "/a/b");
    // The children "/a" and "/c" each hold the root, on top of one lasting reference; "/a/b" holds
    // "/a" instead.
    EXPECT_EQ(root->RetainCount(), 3);
    ThMutexHolder lock(*PathRef::ElementMutex());
    // Purging "/a" frees "/a/b" and with it the cache that held "/c", so items disappear while the
    // subtree is being walked.
    EXPECT_GT(PathItemElement::PurgeCache(root, kPurgeSubtree), 0);
    EXPECT_EQ(root->RetainCount(), 2);
    EXPECT_EQ(first.Item()->RetainCount(), 1);
}

}  // namespace
