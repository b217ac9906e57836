// Thousands of objects with random references are loaded, renamed, broken, repaired and removed again.
#include "linker/TestGraph.h"
#include "support/Sequences.h"
#include <cstdlib>
#include <random>
#include <set>

namespace {

// Draws the names of objects and of references from one small pool. Names therefore collide often,
// references wait for objects that come later, and circles arise by chance.
class RandomGraph : public LinkGraphTest {
protected:
    uint32_t Random(uint32_t below) { return m_random() % below; }
    LinkIdentity AnyIdentity() { return Ident("Unit " + std::to_string(Random(m_names))); }
    // Returns null if no object has the name that was drawn.
    TestObj* AnyObject()
    {
        LinkObj* const object = LinkObjFindByName(AnyIdentity(), kTestObj);
        return static_cast<TestObj*>(object);
    }

    // Loads an object like a part of a program: its callees exist already, or follow later.
    void Load()
    {
        const LinkIdentity identity = AnyIdentity();
        // A taken name is left alone, so that a name stands for at most one object.
        if (LinkObjFindByName(identity, kTestObj))
            return;
        TestObj* const object = TestObj::Make(identity);
        // Makes 0 to 3 references. They may repeat a name or lead back to the object itself.
        for (int32_t i = Random(4); i > 0; i--)
            TestRef::Make(object, AnyIdentity());
    }
    void Rename(TestObj* object)
    {
        const LinkIdentity identity = AnyIdentity();
        // Renames only to a free name. If the object's own name is drawn, it counts as taken and
        // nothing happens.
        if (!LinkObjFindByName(identity, kTestObj)) {
            EXPECT_EQ(object->UpdateName(identity, LinkObj::kRefsFollow), kNoErr);
        }
    }
    void ChangeOne()
    {
        TestObj* const object = AnyObject();
        if (!object)
            return Load();
        switch (Random(8)) {
        case 0: return Rename(object);
        // A broken object is repaired here without fail, while a good one breaks in one of 50
        // cases, so bad objects stay rare.
        case 1: return object->Break(!object->broken && Random(50) == 0);
        case 2: EXPECT_EQ(object->RemoveRecurse(), kNoErr); return;
        case 3: EXPECT_EQ(object->RemoveNoRecurse(), kNoErr); return;
        // Half of the numbers, 4 to 7, end here, so that loading makes up for the removals.
        default: return Load();
        }
    }

    // Checks that an object is bad exactly if a path of references leads from it to a broken one.
    void ExpectThatBadNewsHaveArrived()
    {
        std::vector<LinkObj*> bad;
        std::set<LinkObj*> seen;
        for (const LinkObjWatcher& watcher : WatchLinkObjs(kTestObj))
            if (static_cast<TestObj*>(watcher.Get())->broken && seen.insert(watcher.Get()).second)
                bad.push_back(watcher.Get());
        // The list grows while it is walked, so it is indexed: push_back could invalidate
        // iterators. An object enters only when it is new in seen, which also ends the walk on
        // circles.
        for (size_t i = 0; i < bad.size(); i++)
            for (LinkRef* ref : bad[i]->GetRefdBy())
                if (seen.insert(ref->GetRefer()).second)
                    bad.push_back(ref->GetRefer());
        for (const LinkObjWatcher& watcher : WatchLinkObjs(kTestObj))
            EXPECT_EQ(watcher.Get()->IsBad(), seen.contains(watcher.Get())) << watcher.Get()->Identity().GetDelimitedName();
    }

    uint32_t m_names = 300;

private:
    // One seed gives one sequence, so a failing run can be repeated with the same random seed of
    // the test program.
    std::mt19937 m_random{uint32_t(19 + testing::UnitTest::GetInstance()->random_seed())};
};

}  // namespace

TEST_F(RandomGraph, TellsAllBadNewsAndEndsEmpty)
{
    // 900 attempts at 300 names leave about 95 percent of the names taken.
    for (uint32_t i = 0; i < 3 * m_names; i++)
        Load();
    for (Rounds rounds(10); rounds.GoOn();) {
        for (uint32_t i = 0; i < m_names / 2; i++)
            ChangeOne();
        ExpectThatBadNewsHaveArrived();
    }
    while (TestObj::Count() > 0)
        for (const LinkObjWatcher& watcher : WatchLinkObjs(kTestObj))
            if (watcher.Get()) {
                EXPECT_EQ(watcher.Get()->RemoveRecurse(), kNoErr);
            }
    // With the objects gone, a reference left in a bucket would belong to nobody.
    for (int32_t i = 0; i < kLinkBuckets; i++)
        EXPECT_EQ(gBuckets[i].objects.Count() + gBuckets[i].refs.Count(), 0);
}
