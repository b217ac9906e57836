/*
 * Tests sorting and binary search over raw memory, where the caller gives element size, count and
 * comparison. The sort runs on generated keys in several sizes, strides and orders, and its result
 * is compared byte by byte with one built from keys that std::sort has ordered. Two smaller tests
 * cover a comparison with a context and the results of a search.
 */
#include "core/lists/Sorting.h"
#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace {

// Bytes are widened to int first, so the difference lies between -255 and 255 and can't overflow.
int32_t CompareFirstBytes(const void* a, const void* b) { return *(const uint8_t*)a - *(const uint8_t*)b; }
int32_t CompareBackwards(const void* a, const void* b, void* calls)
{
    ++*static_cast<int32_t*>(calls);
    return CompareInt32s(b, a);
}

// `count` elements of `size` bytes, `distance` bytes apart. Each element is its key repeated, so that a torn exchange shows.
struct SortCase { int32_t size, distance, count; const char* order; };
class QSortSizes : public testing::TestWithParam<SortCase> {};

TEST_P(QSortSizes, SortsWholeElementsInPlace)
{
    const SortCase& c = GetParam();
    // The fixed seed gives the same keys in each run.
    std::mt19937 random(1);
    std::vector<uint8_t> keys(c.count);
    // Halving makes pairs of equal keys and keeps them in a byte: the last of 500 gets 499 / 2 =
    // 249, or 255 - 249 = 6 when reversed.
    for (int32_t i = 0; i < c.count; i++)
        keys[i] = c.order == std::string("sorted") ? i / 2 : c.order == std::string("reversed") ? 255 - i / 2 : c.order == std::string("equal") ? 7 : random();
    // The filler shows writes between elements: with size 4 and distance 12, the 8 bytes behind
    // each element must still be 0xEE.
    std::vector<uint8_t> data(c.count * c.distance, 0xEE);
    for (int32_t i = 0; i < c.count; i++)
        memset(&data[i * c.distance], keys[i], c.size);

    QSort2(data.data(), c.count, c.size, c.distance, CompareFirstBytes);

    std::sort(keys.begin(), keys.end());
    std::vector<uint8_t> expected(data.size(), 0xEE);
    for (int32_t i = 0; i < c.count; i++)
        memset(&expected[i * c.distance], keys[i], c.size);
    EXPECT_EQ(data, expected);
}

INSTANTIATE_TEST_SUITE_P(All, QSortSizes, testing::Values(
    SortCase{1, 1, 500, "sorted"}, SortCase{2, 2, 500, "reversed"}, SortCase{3, 3, 500, "random"},
    SortCase{4, 4, 500, "equal"}, SortCase{12, 12, 500, "random"}, SortCase{4, 12, 500, "random"},
    SortCase{6, 6, 4, "random"}, SortCase{6, 6, 3, "reversed"}, SortCase{6, 6, 2, "reversed"}, SortCase{6, 6, 1, "random"}));

TEST(Sorting, HandsTheContextToTheComparison)
{
    int32_t values[] = {3, INT32_MIN, 9, INT32_MAX, -4}, calls = 0;
    QSortEx(values, 5, 4, CompareBackwards, &calls);
    EXPECT_TRUE(std::is_sorted(std::begin(values), std::end(values), std::greater<>()));
    EXPECT_GT(calls, 0);
    QSort(values, 0, 4, CompareInt32s);
}

TEST(BinSearch, FindsElementsAndPlaces)
{
    const int32_t values[] = {INT32_MIN, 20, INT32_MAX};
    // A missing key gives the complement of the place where it would go: 25 belongs before index
    // 2, so the result is ~2, or -3. With no elements that is ~0, or -1.
    struct { int32_t key, count, result; } cases[] = {
        {20, 3, 1}, {INT32_MAX, 3, 2}, {INT32_MIN, 3, 0}, {25, 3, ~2}, {5, 3, ~1}, {25, 2, ~2}, {20, 0, ~0}};
    for (const auto& c : cases)
        EXPECT_EQ(BinSearch(values, c.count, 4, &c.key, CompareInt32s), c.result) << c.key << " in " << c.count;
}

}  // namespace
