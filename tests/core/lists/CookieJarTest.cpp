/*
 * Checks the jars that hand out 32-bit cookies for stored values. A cookie joins a slot index in
 * its low 20 bits with a generation in the upper 12, so an old cookie doesn't resolve to the next
 * value in its slot, and zero stands for no cookie. The fixture creates a jar before each of its
 * tests and disposes it afterwards, while the tests of the record jar and the reference-counted
 * jar do this themselves.
 */
#include "core/lists/CookieJar.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

namespace {

constexpr uint32_t kIndexMask = 0xFFFFF;

class CookieJarTest : public testing::Test {
protected:
    // An ASSERT macro can't be used in a constructor, so a failed Create is only noted and the
    // test still runs.
    CookieJarTest() { EXPECT_EQ(m_jar.Create(), kNoErr); }
    ~CookieJarTest() { m_jar.Dispose(); }

    std::vector<uint32_t> Cookies()
    {
        CookieList list;
        EXPECT_EQ(m_jar.GetCookieList(list), kNoErr);
        std::vector<uint32_t> cookies;
        for (int32_t i = 0; i < list.Count(); i++)
            cookies.push_back(list.At(i));
        return cookies;
    }

    CookieJar<uint32_t> m_jar;
};

TEST_F(CookieJarTest, CookiesResolveUntilTheyAreDisposed)
{
    uint32_t a = m_jar.NewCookie(11), b = m_jar.NewCookie(22), info = 0;
    EXPECT_EQ(a & kIndexMask, 0u);
    EXPECT_EQ(b & kIndexMask, 1u);
    EXPECT_EQ(m_jar.GetCookieInfo(b, &info), kNoErr);
    EXPECT_EQ(info, 22u);
    EXPECT_EQ(m_jar.SetCookieInfo(b, 33), kNoErr);
    EXPECT_EQ(m_jar.GetCookieForInfo(33), b);
    EXPECT_EQ(m_jar.GetCookieForInfo(22), 0u);
    EXPECT_EQ(m_jar.DisposeCookie(a, &info), kNoErr);
    EXPECT_EQ(info, 11u);

    uint32_t again = m_jar.NewCookie(44);
    EXPECT_EQ(again & kIndexMask, 0u);
    EXPECT_NE(again, a);
    // In turn: the old generation of a reused slot, no cookie, slot 1 with generation 0 (twice, as
    // b & kIndexMask is also 1), an unused slot, and all bits set. The failed calls must not touch
    // info, which still holds 11.
    for (uint32_t stale : {a, 0u, 1u, b & kIndexMask, b + 1, 0xFFFFFFFFu}) {
        EXPECT_FALSE(m_jar.IsACookie(stale));
        EXPECT_EQ(m_jar.GetCookieInfo(stale, &info), kArgErr);
        EXPECT_EQ(m_jar.SetCookieInfo(stale, 1), kArgErr);
        EXPECT_EQ(m_jar.DisposeCookie(stale), kArgErr);
    }
    EXPECT_EQ(info, 11u);
    EXPECT_EQ(m_jar.Size(), 2);
}

TEST_F(CookieJarTest, GenerationsWrapWithoutZero)
{
    uint32_t before = 0;
    // Each cookie is disposed before the next is made, so one slot can serve them all. 4,200
    // rounds take its generation past 4095, from where it goes to 1: generation 0 at index 0 would
    // be the cookie 0.
    for (int i = 0; i < 4200; i++) {
        uint32_t cookie = m_jar.NewCookie(1), generation = cookie >> 20;
        ASSERT_GT(generation, 0u);
        if (before) {
            ASSERT_EQ(generation, before == 4095 ? 1 : before + 1);
        }
        before = generation;
        ASSERT_EQ(m_jar.DisposeCookie(cookie), kNoErr);
    }
}

TEST_F(CookieJarTest, ListsAcrossPagesInIndexOrder)
{
    EXPECT_TRUE(Cookies().empty());
    std::vector<uint32_t> cookies;
    for (uint32_t i = 0; i < 3000; i++)
        cookies.push_back(m_jar.NewCookie(i));
    for (uint32_t i = 0; i < 3000; i++) {
        uint32_t info;
        ASSERT_EQ(cookies[i] & kIndexMask, i);
        ASSERT_EQ(m_jar.GetCookieInfo(cookies[i], &info), kNoErr);
        ASSERT_EQ(info, i);
    }
    // Going from the highest index down keeps the lower positions in the vector equal to their
    // cookie index.
    for (uint32_t gone : {2999, 1024, 0}) {
        EXPECT_EQ(m_jar.DisposeCookie(cookies[gone]), kNoErr);
        cookies.erase(cookies.begin() + gone);
    }
    EXPECT_EQ(Cookies(), cookies);
}

TEST_F(CookieJarTest, RefusesOneMoreThanItHolds)
{
    std::vector<uint32_t> cookies(kMaxCookies);
    for (uint32_t& cookie : cookies)
        cookie = m_jar.NewCookie(7);
    EXPECT_EQ(m_jar.Size(), kMaxCookies);
    EXPECT_TRUE(m_jar.IsACookie(cookies.back()));
    EXPECT_EQ(m_jar.NewCookie(8), 0u);
    EXPECT_EQ(m_jar.DisposeCookie(cookies[5]), kNoErr);
    // Slot 5 is the only free one, so it must be taken, and the jar is then full again.
    EXPECT_EQ(m_jar.NewCookie(9) & kIndexMask, 5u);
    EXPECT_EQ(m_jar.NewCookie(10), 0u);
}

TEST_F(CookieJarTest, DisposingReportsWhatIsLeft)
{
    DebugLines lines;
    for (int i = 0; i < 3; i++)
        m_jar.NewCookie(i);
    // The fixture's destructor disposes the jar a second time, so Dispose must accept that.
    m_jar.Dispose();
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "Disposing jar with 3 cookies remaining"}}));
    EXPECT_FALSE(m_jar.IsValid());
    uint32_t info;
    EXPECT_EQ(m_jar.NewCookie(1), 0u);
    // 0x100000 is well formed, generation 1 at index 0, but the jar holds nothing any more.
    EXPECT_EQ(m_jar.GetCookieInfo(0x100000, &info), kArgErr);
    EXPECT_EQ(m_jar.Size(), 0);
}

struct Record { double value; char name[5]; };

TEST(BigCookieJar, HoldsRecordsOfAnySize)
{
    MCJar jar = MCNewBigJar(sizeof(Record));
    Record first{1.5, "one"}, second{2.5, "two"}, out{};
    uint32_t a = MCNewCookie(jar, &first), b = MCNewCookie(jar, &second);
    EXPECT_EQ(MCGetCookieInfo(jar, b, &out), kNoErr);
    EXPECT_EQ(out.value, 2.5);
    void* info;
    EXPECT_EQ(MCGetCookieInfoPtr(jar, a, &info), kNoErr);
    EXPECT_EQ(static_cast<Record*>(info)->value, 1.5);
    EXPECT_EQ(MCGetCookieForInfo(jar, &second), b);
    EXPECT_EQ(MCDisposeCookie(jar, a, nullptr), kNoErr);
    EXPECT_EQ(MCGetCookieInfoPtr(jar, a, &info), kArgErr);
    EXPECT_EQ(info, nullptr);
    EXPECT_EQ(MCDisposeCookie(jar, b, &out), kNoErr);
    EXPECT_EQ(MCDisposeJar(jar), kNoErr);
    EXPECT_EQ(MCNewBigJar(0xFFFFFFF0), nullptr);
}

TEST(RefCountedCookieJar, TheLastReleaseDisposes)
{
    RefCountedCookieJar<int*> jar;
    ASSERT_EQ(jar.Create(), kNoErr);
    int object = 0, *found;
    uint32_t cookie = jar.NewCookie(&object);
    ASSERT_EQ(jar.AcquireCookieInfo(cookie, &found), 1);
    EXPECT_EQ(found, &object);
    // NewCookie gives the first reference and the acquire a second. Releasing one of the two
    // returns 2, releasing the last returns 1 and disposes the cookie, and a dead cookie returns
    // 0.
    EXPECT_EQ(jar.ReleaseCookie(cookie), 2);
    EXPECT_TRUE(jar.IsACookie(cookie));
    EXPECT_EQ(jar.ReleaseCookie(cookie), 1);
    EXPECT_EQ(jar.ReleaseCookie(cookie), 0);
    EXPECT_EQ(jar.AcquireCookieInfo(cookie, &found), 0);
    EXPECT_EQ(found, nullptr);
    EXPECT_EQ(jar.Size(), 0);
    jar.Dispose();
}

TEST(CookieList, ResizesAndChecksIndexes)
{
    CookieList list;
    EXPECT_EQ(list.Resize(2), kNoErr);
    EXPECT_EQ(list.Set(1, 5), kNoErr);
    EXPECT_EQ(list.Set(2, 5), kArgErr);
    EXPECT_EQ(list.Resize(3), kNoErr);
    EXPECT_EQ(list.At(1), 5u);
    // Growing fills new entries with 0, which is also what an index out of range gives.
    EXPECT_EQ(list.At(2), 0u);
    EXPECT_EQ(list.At(-1), 0u);
    EXPECT_EQ(list.Resize(-1), kArgErr);
    EXPECT_EQ(list.Count(), 3);
    EXPECT_EQ(list.Resize(0), kNoErr);
    EXPECT_EQ(list.At(0), 0u);
}

}  // namespace
