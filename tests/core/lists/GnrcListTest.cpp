/*
 * Checks two kinds of list that live in a resizable handle: one of fixed-size elements, where the
 * caller states the element size again on each access, and one of object pointers. Keys and
 * Objects read a list back so that a test can compare its order. On insert, a position outside the
 * list means its front or its end. Misuse such as a null list or a wrong element size is refused
 * and reported as a debug message.
 */
#include "core/lists/GnrcList.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

namespace {

struct Pair { int16_t key, value; };

std::vector<int16_t> Keys(GnrcList list)
{
    std::vector<int16_t> keys;
    for (int32_t i = 0; i < GenericListNElts(list, sizeof(Pair)); i++)
        keys.push_back(static_cast<Pair*>(GenericListEltPtr(list, sizeof(Pair), i))->key);
    return keys;
}

int32_t SameKey(const void* element, const void* key) { return static_cast<const Pair*>(element)->key - *static_cast<const int16_t*>(key); }

TEST(GnrcList, KeepsOrderAcrossInsertsAndDeletes)
{
    GnrcList list = GenericListNew(0, sizeof(Pair));
    // INT32_MAX and 99 lie past the end and append, and -5 goes to the front. The fourth argument
    // of the insert is the number of places to grow by when the list is full.
    struct { int16_t key; int32_t index; } inserts[] = {{1, INT32_MAX}, {2, INT32_MAX}, {3, -5}, {4, 1}, {2, 99}};
    for (const auto& i : inserts) {
        Pair pair{i.key, 0};
        ASSERT_EQ(GenericListInsert(list, &pair, sizeof pair, 2, i.index), kNoErr);
    }
    EXPECT_EQ(Keys(list), (std::vector<int16_t>{3, 4, 1, 2, 2}));

    Pair two{2, 0}, out{9, 9};
    int16_t key = 2;
    // The element is at 3 and at 4, and the search gives the last one.
    EXPECT_EQ(GenericListSearch(list, &two, sizeof two), 4);
    EXPECT_EQ(GenericListSearchEx(list, &key, sizeof(Pair), SameKey), 4);
    // The element is there already, so nothing is added, and the two deletes below bring five
    // elements down to three.
    EXPECT_EQ(GenericListSearchInsert(list, &two, sizeof two, 2), kNoErr);
    EXPECT_EQ(GenericListSearchDelete(list, &two, sizeof two), 1);
    EXPECT_EQ(GenericListDelete(list, &out, sizeof out, 1), 1);
    EXPECT_EQ(out.key, 4);
    EXPECT_EQ(Keys(list), (std::vector<int16_t>{3, 1, 2}));

    EXPECT_EQ(GenericListRetrieveElt(list, &out, sizeof out, 2), 1);
    EXPECT_EQ(out.key, 2);
    // A failed call clears out, so the element read before doesn't stay in it.
    EXPECT_EQ(GenericListRetrieveElt(list, &out, sizeof out, 3), 0);
    EXPECT_EQ(out.key, 0);
    while (GenericListDelete(list, nullptr, sizeof(Pair), 0))
        ;
    out.key = 9;
    EXPECT_EQ(GenericListDelete(list, &out, sizeof out, 0), 0);
    EXPECT_EQ(out.key, 0);
    EXPECT_EQ(GenericListSearch(list, &two, sizeof two), -1);
    GenericListDispose(list);
}

TEST(GnrcList, TakesCopiesOfItsOwnElements)
{
    GnrcList list = GenericListNew(0, sizeof(Pair));
    for (int16_t key = 0; key < 2000; key++) {
        const Pair pair{key, 0};
        ASSERT_EQ(GenericListInsert(list, &pair, sizeof pair, 1, INT32_MAX), kNoErr);
    }
    auto copyToFront = [&](int32_t index) {
        // own points into the list's block, which the insert may move and whose elements it
        // shifts, so the element must be saved before either happens. After the first copy the
        // keys are 1999, 0, 1 and so on, which is why index 1 then gives 0.
        const void* own = GenericListEltPtr(list, sizeof(Pair), index);
        UHandle inTheWay = DSNewHandle(100);  // keeps the list from growing in its place
        EXPECT_EQ(GenericListInsert(list, own, sizeof(Pair), 100'000, 0), kNoErr);
        DSDisposeHandle(inTheWay);
        return Keys(list)[0];
    };
    EXPECT_EQ(copyToFront(1999), 1999);
    EXPECT_EQ(copyToFront(1), 0);
    EXPECT_EQ(copyToFront(0), 0);
    GenericListDispose(list);
}

TEST(GnrcList, FullListsRefuse)
{
    int32_t value = 1;
    GnrcList list = GenericListNew(1, 4);
    ASSERT_EQ(GenericListInsert(list, &value, 4, 0, 0), kNoErr);
    // Growth by 0 keeps the list at its one place. The fixed form below gets the block and not the
    // handle, so it has no means to grow it.
    EXPECT_EQ(GenericListInsert(list, &value, 4, 0, 0), kMemErr);
    EXPECT_EQ(FixedGenericListInsert(*list, &value, 4, 0), kMemErr);
    EXPECT_EQ(GenericListInsert(list, &value, 4, 0x7FFFFFFF, 0), kMemErr);
    EXPECT_EQ(GenericListNElts(list, 4), 1);
    GenericListDispose(list);
    // 2^30 elements of 16 bytes are 2^34 bytes, whose low 32 bits are 0, so a 32-bit product would
    // ask for no room at all.
    EXPECT_EQ(GenericListNew(0x40000000, 16), nullptr);
}

TEST(GnrcList, ReportsMisuse)
{
    DebugLines lines;
    GnrcList list = GenericListNew(4, 4);
    int32_t value = 1;
    EXPECT_EQ(GenericListInsert(list, &value, 8, 1, 0), kArgErr);
    EXPECT_EQ(GenericListSearch(list, nullptr, 4), -1);
    EXPECT_EQ(GenericListRetrieveElt(nullptr, &value, 4, 0), 0);
    EXPECT_EQ(value, 0);
    EXPECT_EQ(GenericListSearchDelete(nullptr, &value, 4), 0);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
        {kDWarnInternal, "NULL or bogus GnrcList in GenericListInsert()"},
        {kDWarnInternal, "NULL or bogus GnrcList or ep in GenericListSearch()"},
        {kDWarnInternal, "NULL or bogus GnrcList in GenericListRetrieveElt()"},
        {kDWarnInternal, "NULL GnrcList in GenericListSearchDelete()"}}));
    GenericListDispose(list);
}

class HObjListTest : public testing::Test {
protected:
    // Four zero bytes make an empty list: a count of 0 and no pointers.
    HObjListTest() : m_list(DSNewHClr(4)) {}
    ~HObjListTest() { DSDisposeHandle(m_list); }

    std::string Objects()  // each object is the address of its letter
    {
        // The count is at the start of the block, and object i is in word i + 1.
        auto* words = reinterpret_cast<char***>(m_list)[0];
        std::string text;
        for (int32_t i = 0; i < *reinterpret_cast<int32_t*>(*m_list); i++)
            text += words[i + 1] ? *words[i + 1] : '-';
        return text;
    }
    void Fill(const char* letters)
    {
        // A failed ASSERT leaves only Fill, and the calling test goes on.
        for (; *letters; letters++)
            ASSERT_EQ(HObjListInsert(m_list, *letters == '-' ? nullptr : &s_letters[*letters - 'a'], INT32_MAX), kNoErr);
    }

    static inline char s_letters[] = "abcdefghijklmnopqrstuvwxyz";
    UHandle m_list;
};

TEST_F(HObjListTest, InsertsAndDeletesAnywhere)
{
    EXPECT_EQ(HObjListDelete(m_list, INT32_MAX), nullptr);
    Fill("abcdefghij");
    EXPECT_EQ(HObjListInsert(m_list, &s_letters[25], -1), kNoErr);
    EXPECT_EQ(HObjListInsert(m_list, &s_letters[24], 2), kNoErr);
    EXPECT_EQ(Objects(), "zaybcdefghij");
    EXPECT_EQ(HObjListDelete(m_list, INT32_MAX), &s_letters[9]);
    EXPECT_EQ(HObjListDelete(m_list, -3), &s_letters[25]);
    EXPECT_EQ(HObjListSearchDelete(m_list, &s_letters[3]), 1);
    EXPECT_EQ(HObjListSearchDelete(m_list, &s_letters[3]), 0);
    EXPECT_EQ(Objects(), "aybcefghi");
    while (HObjListDelete(m_list, 0))
        EXPECT_GE(DSGetHandleSize(m_list), 4 * (Objects().size() + 1));
    EXPECT_LE(DSGetHandleSize(m_list), 32u);
}

TEST_F(HObjListTest, Reorders)
{
    Fill("abcab");
    // The last of two equal objects is moved: with the a from index 3 in front, abcab becomes
    // aabcb, while moving the first a would change nothing.
    EXPECT_EQ(HObjListBringToFront(m_list, &s_letters[0]), 1);
    EXPECT_EQ(Objects(), "aabcb");
    EXPECT_EQ(*static_cast<char**>(HObjListSwap(m_list, 0, 4)), &s_letters[1]);
    EXPECT_EQ(Objects(), "babca");
    DebugLines lines;
    EXPECT_EQ(HObjListBringToFront(m_list, nullptr), 0);
    HObjListSwap(m_list, 0, 5);
    EXPECT_EQ(HObjListInsert(nullptr, nullptr, 0), kArgErr);
    auto reported = lines.Take();
    ASSERT_EQ(reported.size(), 3u);
    EXPECT_EQ(reported[0], (DebugLine{kDPrintf, "HObjListBringToFront: object not found!!!"}));
    EXPECT_EQ(reported[1], (DebugLine{kDAbort, "HObjListSwap: pos out of range"}));
    EXPECT_EQ(reported[2].severity, kDAbort);
}

TEST_F(HObjListTest, CompactsHoles)
{
    // Each dash is a null entry. Eleven of the fifteen entries go, the rest keep their order, and
    // the block shrinks too.
    Fill("a-b--c-d-------");
    HCompactObjList(m_list);
    EXPECT_EQ(Objects(), "abcd");
    EXPECT_EQ(DSGetHandleSize(m_list), 32u);
}

}  // namespace
