/*
 * Checks three ordered lists against exact sequences: a plain list of values, a holder on which
 * Create is called before it is filled, and a list of raw pointers that keeps the reference counts
 * itself. Values copies a list into a vector for comparison, and DebugLines collects the messages
 * that bad indexes cause. Counted doesn't delete itself at zero, so a test can read the count
 * after the last release.
 */
#include "core/memory/CountedPtr.h"
#include "core/lists/GenericList.h"
#include "core/lists/OMRefList.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>
#include <random>

namespace {

struct Counted {
    int32_t refs = 0;
    int32_t AddRef() { return ++refs; }
    int32_t Release() { return --refs; }
};

std::vector<int32_t> Values(GenericList<int32_t>& list)
{
    std::vector<int32_t> values;
    for (int32_t i = 0; i < list.Count(); i++)
        values.push_back(list.At(i));
    return values;
}

TEST(GenericList, KeepsOrder)
{
    GenericList<int32_t> list;
    EXPECT_EQ(list.Insert(1, kListEnd), kNoErr);
    EXPECT_EQ(list.Insert(2, 1), kNoErr);
    EXPECT_EQ(list.Insert(3, 0), kNoErr);
    EXPECT_EQ(list.Insert(4, 1), kNoErr);
    EXPECT_EQ(Values(list), (std::vector{3, 4, 1, 2}));
    EXPECT_EQ(list.Delete(1), 1);
    EXPECT_EQ(list.Remove(2), 1);
    EXPECT_EQ(list.Remove(2), 0);
    EXPECT_EQ(Values(list), (std::vector{3, 1}));
    EXPECT_EQ(list.Find(1), 1);
    // The callback gets the element, the searched value and the extra argument, and 0 means a
    // match: 3 + 7 - 10 = 0 for the element at index 0.
    EXPECT_EQ(list.FindIf(10, [](int32_t slot, int32_t value, int32_t extra) { return slot + extra - value; }, 7), 0);
}

// Compares the list with a vector while elements are inserted and deleted at both ends and in the middle.
TEST(GenericList, StaysInOrderWhereverElementsGo)
{
    std::minstd_rand random(3);
    GenericList<int32_t> list;
    std::vector<int32_t> expected;
    for (int32_t step = 0; step < 5000; step++) {
        const auto count = int32_t(expected.size());
        // Phases of 500 steps alternate between about 70% and 20% inserts. A growing phase adds
        // some 200 elements and a shrinking one could take away 300, so the list also runs empty.
        const bool grows = step / 500 % 2 == 0;
        // An empty list must get an insert, as the deletes below use count - 1 and a remainder by
        // count.
        if (!count || int32_t(random() % 10) < (grows ? 7 : 2)) {
            const int32_t place = random() % 3 ? count : int32_t(random() % uint32_t(count + 1));
            ASSERT_EQ(list.Insert(step, place), kNoErr);
            expected.insert(expected.begin() + place, step);
            continue;
        }
        const int32_t places[] = {0, count - 1, int32_t(random() % uint32_t(count))};
        const int32_t place = places[random() % 3], value = expected[place];
        // Each step inserts its own number, so a value is in the list at most once and its place
        // is certain.
        ASSERT_EQ(list.PlaceOf(value), place);
        ASSERT_EQ(random() % 2 ? list.Remove(value) : list.Delete(place), 1);
        expected.erase(expected.begin() + place);
        ASSERT_EQ(Values(list), expected);
        ASSERT_EQ(list.PlaceOf(value), -1);
    }

    list.Clear();
    for (int32_t value = 0; value < 5; value++)
        ASSERT_EQ(list.Insert(value, kListEnd), kNoErr);
    for (int32_t i = 0; i < 3; i++)
        ASSERT_EQ(list.Delete(0), 1);
    // At returns a reference into the list's storage, which the insert may move before it has
    // copied the value.
    ASSERT_EQ(list.Insert(list.At(0), kListEnd), kNoErr);  // inserts one of the list's own elements
    EXPECT_EQ(Values(list), (std::vector{3, 4, 3}));
}

TEST(GenericList, FindsWhereAKeyBelongs)
{
    const auto compare = [](const auto* a, const int32_t* b, int32_t sign) { return sign * (*a - *b); };
    GenericList<int32_t> list;
    int32_t key = 5;
    EXPECT_EQ(list.BinarySearch(&key, compare, 1), -1);
    for (int32_t value : {30, 10, 20})
        ASSERT_EQ(list.Insert(value, kListEnd), kNoErr);
    list.Sort(compare, -1);
    EXPECT_EQ(Values(list), (std::vector{30, 20, 10}));
    list.Sort(compare, 1);
    // A missing key gives -1 - i, where i is the index it belongs at: 15 belongs at 1 and gives
    // -2. The extra 1 keeps a key that belongs at 0 apart from one found at 0. The list must be
    // sorted by the same comparison first.
    const std::pair<int32_t, int32_t> cases[] = {{5, -1}, {10, 0}, {15, -2}, {20, 1}, {25, -3}, {30, 2}, {35, -4}};
    for (auto [searched, place] : cases)
        EXPECT_EQ(list.BinarySearch(&searched, compare, 1), place) << searched;
}

TEST(GenericList, ReportsBadIndexes)
{
    DebugLines lines;
    GenericList<int32_t> list;
    // With no element to refer to, At still gives something that can be written to, but the value
    // isn't kept.
    list.At(0) = 5;
    EXPECT_EQ(list.At(0), 0);
    for (int32_t value : {7, 8, 9})
        ASSERT_EQ(list.Insert(value, kListEnd), kNoErr);
    lines.Take();
    EXPECT_EQ(list.At(-1), 7);
    EXPECT_EQ(list.Delete(3), 0);
    EXPECT_EQ(list.Insert(1, 4), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
        {kDWarnInternal, "GenericList indexed -1 but 3 elts"},
        {kDWarnInternal, "GenericList delete 3 but 3 elts"},
        {kDWarn, "GenericList::Insert tried to insert at 4 but valid range is zero to 3 "}}));
    EXPECT_EQ(Values(list), (std::vector{7, 8, 9}));
}

TEST(GenericList, HoldsOneReferenceAnElement)
{
    Counted objects[3];
    {
        GenericListHolder<CountedPtr<Counted>> holder;
        EXPECT_EQ(holder.Size(), 0);
        holder.Create();
        for (Counted& object : objects)
            ASSERT_EQ(holder.Insert(&object, 0), kNoErr);
        // Inserting at 0 reversed the order, so objects[2] is already here, and assigning it again
        // must leave its count at 1.
        holder.At(0) = &objects[2];
        EXPECT_EQ(holder.Delete(1), 1);
        EXPECT_EQ(holder.Size(), 2);
        EXPECT_EQ(objects[0].refs, 1);
        EXPECT_EQ(objects[1].refs, 0);
        EXPECT_EQ(objects[2].refs, 1);
    }
    EXPECT_EQ(objects[0].refs, 0);
    EXPECT_EQ(objects[2].refs, 0);
}

TEST(OMRefList, CountsItsEntries)
{
    Counted a, b;
    OMRefList<Counted*> list;
    EXPECT_EQ(list.Count(), 0);
    EXPECT_EQ(list.At(0), nullptr);
    EXPECT_EQ(list.RemoveAt(OMRefList<Counted*>::kEnd), kArgErr);
    EXPECT_EQ(list.Append(&a), kNoErr);
    EXPECT_EQ(list.Insert(&b, 0), kNoErr);
    // A null entry is allowed and takes a place: the list is now b, a, null. At also returns null
    // outside the list, so its result alone can't tell the two apart.
    EXPECT_EQ(list.Insert(nullptr, 2), kNoErr);
    EXPECT_EQ(list.Insert(&b, -1), kArgErr);
    EXPECT_EQ(list.At(0), &b);
    EXPECT_EQ(list.At(1), &a);
    EXPECT_EQ(list.At(-1), nullptr);
    EXPECT_EQ(list.At(3), nullptr);
    EXPECT_EQ(list.Remove(&b), kNoErr);
    EXPECT_EQ(list.Remove(&b), kArgErr);
    EXPECT_EQ(b.refs, 0);
    EXPECT_EQ(list.RemoveAt(OMRefList<Counted*>::kEnd), kNoErr);
    EXPECT_EQ(a.refs, 1);
    list.Clear();
    EXPECT_EQ(a.refs, 0);
}

}  // namespace
