/*
 * Checks how Vector grows, shifts its elements and refuses impossible indexes and sizes. The first
 * test fixes the growth rule. Of pushes one text after another, so the capacity of its lists
 * follows that rule, and the test that inserts a list's own elements depends on it.
 */
#include "hyx/Vector.h"
#include <gmock/gmock.h>

using namespace fq::hyx;
using testing::ElementsAre;

static Vector<String> Of(std::initializer_list<const char*> texts)
{
    Vector<String> list;
    for (const char* text : texts)
        list.push_back(text);
    return list;
}

TEST(Vector, GrowsToTwiceItsSizePlusOne)
{
    Vector<uint32_t> list;
    std::vector<size_t> capacities;
    for (uint32_t i = 0; i < 8; ++i) {
        list.push_back(i);
        capacities.push_back(list.capacity());
    }
    // Full storage of n becomes 2n + 1: 0, 1, 3, 7, 15.
    EXPECT_THAT(capacities, ElementsAre(1, 3, 3, 7, 7, 7, 7, 15));
    EXPECT_THAT(list, ElementsAre(0, 1, 2, 3, 4, 5, 6, 7));
    EXPECT_EQ(Vector<uint32_t>(list).capacity(), 8u);
}

TEST(Vector, InsertsAndErasesInPlace)
{
    Vector<String> list = Of({"a", "b", "c"});
    EXPECT_EQ(list.insert(list.begin() + 1, "x"), list.begin() + 1);
    EXPECT_EQ(list.insert(list.end(), "z"), list.end() - 1);
    EXPECT_THAT(list, ElementsAre("a", "x", "b", "c", "z"));
    EXPECT_EQ(list.erase(list.begin() + 1, list.begin() + 3), list.begin() + 1);
    EXPECT_EQ(list.erase(list.begin()), list.begin());
    EXPECT_THAT(list, ElementsAre("c", "z"));
    EXPECT_EQ(list.erase(list.begin(), list.end()), list.end());
    EXPECT_TRUE(list.empty());
}

TEST(Vector, TakesItsOwnElementsAsValues)
{
    Vector<String> list = Of({"first", "last"});  // has room for one more element
    // Shifting moves the element that the argument refers to, so its value has to be taken first.
    list.insert(list.begin(), list.back());
    EXPECT_THAT(list, ElementsAre("last", "first", "last"));
    // All 3 places are taken now, so the argument lies in storage that is about to be replaced.
    list.insert(list.begin(), list.at(1));  // has to grow
    list.push_back(list.at(0));
    EXPECT_THAT(list, ElementsAre("first", "last", "first", "last", "first"));
}

TEST(Vector, RefusesWhatDoesNotExistOrFit)
{
    Vector<String> list = Of({"a"});
    EXPECT_EQ(list.at(0), "a");
    // With four-byte elements and 32-bit sizes, index 0x40000000 would give byte offset 0, so the
    // index itself must be checked.
    for (size_t index : {size_t(1), size_t(0x40000000), size_t(0xFFFFFFFF)})
        EXPECT_THROW(list.at(index), exception::OutOfRange) << index;
    EXPECT_THROW(list.reserve(0x40000000), exception::OutOfRange);
    EXPECT_THAT(list, ElementsAre("a"));
}
