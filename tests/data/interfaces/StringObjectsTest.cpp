/*
 * Checks string objects that refer to a string handle kept by the test, so that each edit made
 * through the object can be read back from the handle itself. The fixture binds one object to one
 * handle, which starts as null. The tests fill the handle, call the object through numbered table
 * slots or through its C++ methods, and compare the text afterwards. They cover edits at good and
 * bad positions, text taken from the string being edited, parts and copies, growth by single
 * bytes, and failing allocations.
 */
#include "data/interfaces/StringObjects.h"
#include "core/memory/MemoryManager.h"
#include "data/interfaces/ObjectSlots.h"
#include "support/FailingMemory.h"
#include "text/strings/LString.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/texts/TDString.h"
#include <optional>
#include <string>

namespace {
class StringObjectsTest : public testing::Test {
protected:
    // The object gets the address of m_string and not its value, so it keeps seeing the right
    // string when Store or an edit puts another handle there.
    StringObjectsTest() { m_object.emplace(GetStringTD(), &m_string); }
    ~StringObjectsTest()
    {
        // The object has to go before the handle, because it refers to m_string. Resetting it also
        // runs the check that its last Release gives 0, which is why it sits in an optional.
        m_object.reset();
        DSDisposeHandle(m_string);
    }
    IJQString* Object() { return *m_object; }
    void Store(const char* text) { ASSERT_EQ(CToLHStr(text, &m_string), kNoErr); }
    // Takes the length from the string, since a zero byte is ordinary content here and must not
    // end the text.
    std::string Text() { return std::string(reinterpret_cast<char*>(LHStrBuf(m_string)), LHStrLen(m_string)); }

    // Declared first, so it is built before the constructor asks for GetStringTD and destroyed
    // after the other members.
    AlignedTypes m_types;
    LStrHandle m_string = nullptr;
    std::optional<TestObject<IJQString>> m_object;
};
const uint8_t* Bytes(const char* text) { return reinterpret_cast<const uint8_t*>(text); }
}

TEST_F(StringObjectsTest, EditTheStringInItsSlot)
{
    // Slots of the table: 8 Set, 10 Append, 12 Insert, 14 Replace, 16 Erase.
    const struct { const char* before; int slot; uint32_t position; const char* text; uint32_t length; MgErr err; const char* after; } cases[] = {
        {"", 8, 0, "abc", 3, 0, "abc"},        {"abc", 8, 0, "xy", 0, 0, ""},          {"abc", 8, 0, nullptr, 5, 0, ""},
        {"abc", 8, 0, "x", 0x7FFFFFFC, 1, "abc"}, {"abc", 10, 0, "xy", 2, 0, "abcxy"}, {"abc", 10, 0, nullptr, 5, 0, "abc"},
        {"abc", 10, 0, "x", 0x80000000, 1, "abc"}, {"abc", 10, 0, "x", 0x7FFFFFFB, 1, "abc"}, {"", 12, 0, "xy", 2, 0, "xy"},
        {"", 12, 1, "xy", 2, 1, ""},           {"abc", 12, 3, "xy", 2, 0, "abcxy"},    {"abc", 12, 1, "xy", 2, 0, "axybc"},
        {"abc", 12, 4, "xy", 2, 1, "abc"},     {"abc", 12, 1, "xy", 0, 1, "abc"},      {"abc", 12, 1, nullptr, 1, 1, "abc"},
        {"abc", 14, 1, "XYZ", 3, 0, "aXY"},    {"abc", 14, 3, "X", 1, 1, "abc"},       {"", 14, 0, "X", 1, 1, ""},
        {"abcd", 16, 1, nullptr, 10, 0, "a"},  {"abcd", 16, 1, nullptr, 2, 0, "ad"},   {"abcd", 16, 4, nullptr, 1, 1, "abcd"},
        {"abcd", 16, 0, nullptr, 0, 1, "abcd"},
    };
    // The rows differ in how they treat odd input. Null text empties the string in slot 8, changes
    // nothing in slot 10 and is an error in slot 12. Replace does not lengthen the string: "XYZ"
    // at position 1 of "abc" gives "aXY". Erase stops at the end, so 10 bytes from position 1 of
    // "abcd" leave "a". A refused call leaves the old text in place.
    for (const auto& c : cases) {
        Store(c.before);
        // The argument list has to match the slot exactly, as a call through the table converts
        // nothing. Slots 8 and 10 take no position, slot 16 takes no text, and slots 12 and 14
        // take all three.
        const MgErr err = c.slot < 12    ? CallSlot(Object(), c.slot, c.text, c.length)
                          : c.slot == 16 ? CallSlot(Object(), c.slot, c.position, c.length)
                                         : CallSlot(Object(), c.slot, c.position, c.text, c.length);
        EXPECT_EQ(err, c.err) << c.before << ' ' << c.slot;
        EXPECT_EQ(Text(), c.after) << c.before << ' ' << c.slot;
    }
}

TEST_F(StringObjectsTest, TakeTextsFromStringsAndFromThemselves)
{
    Store("ab");
    EXPECT_EQ(CallSlot(Object(), 11, Object()), kNoErr);
    EXPECT_EQ(Text(), "abab");
    // The string goes into itself at position 1: "a", then the old "abab", then the remaining
    // "bab".
    EXPECT_EQ(CallSlot(Object(), 13, 1, Object()), kNoErr);
    EXPECT_EQ(Text(), "aababbab");
    // The source lies inside the string that is being overwritten. Four bytes from offset 1 of
    // "aababbab" are "abab".
    EXPECT_EQ(Object()->Set((*m_string)->str + 1, 4), kNoErr);
    EXPECT_EQ(Text(), "abab");

    LStrHandle none = nullptr;
    TestObject<IJQString> empty(GetStringTD(), &none);
    // An object on a null handle counts as empty text: appending it changes nothing and setting it
    // clears the string, but inserting it or replacing with it is an error.
    EXPECT_EQ(Object()->AppendIJQString(empty), kNoErr);
    EXPECT_EQ(Object()->InsertIJQString(0, empty), kArgErr);
    EXPECT_EQ(CallSlot(Object(), 15, 0, static_cast<IJQString*>(empty)), kArgErr);
    EXPECT_EQ(Text(), "abab");
    EXPECT_EQ(CallSlot(Object(), 9, static_cast<IJQString*>(empty)), kNoErr);
    EXPECT_EQ(Text(), "");
    EXPECT_EQ(Object()->SetIJQString(nullptr), kArgErr);
}

TEST_F(StringObjectsTest, HandOutTextsAndParts)
{
    // Both start with wrong values, so the checks show that the call really writes null and 0 for
    // a string without a handle.
    const uint8_t* text = Bytes("?");
    uint32_t length = 9, capacity;
    uint8_t byte;
    EXPECT_EQ(CallSlot(Object(), 6, &text, &length), kNoErr);
    EXPECT_EQ(text, nullptr);
    EXPECT_EQ(length, 0u);
    EXPECT_EQ(CallSlot(Object(), 7, &text), kNoErr);
    EXPECT_EQ(text, nullptr);
    EXPECT_EQ(CallSlot(Object(), 20), 1);

    Store("abcd");
    EXPECT_EQ(CallSlot(Object(), 7, &text), kNoErr);
    EXPECT_STREQ(reinterpret_cast<const char*>(text), "abcd");
    EXPECT_EQ(CallSlot(Object(), 22, &length), kNoErr);
    EXPECT_EQ(length, 4u);
    EXPECT_EQ(CallSlot(Object(), 23, 3, &byte), kNoErr);
    EXPECT_EQ(byte, 'd');
    EXPECT_EQ(CallSlot(Object(), 23, 4, &byte), kArgErr);

    TestObject<IJQString> part, copy;
    EXPECT_EQ(CallSlot(Object(), 21, 4, 1, part.Out()), kArgErr);
    // A length beyond the end is cut: 100 bytes from position 1 of "abcd" give "bcd". A start at
    // position 4, just past the last byte, was refused above.
    ASSERT_EQ(CallSlot(Object(), 21, 1, 100, part.Out()), kNoErr);
    ASSERT_EQ(Object()->Copy(copy.OutData()), kNoErr);
    ASSERT_EQ(part->GetCStr(&text), kNoErr);
    EXPECT_STREQ(reinterpret_cast<const char*>(text), "bcd");
    EXPECT_EQ(Object()->SubString(0, 1, part.Out()), kNoErr) << "the result can't be stored in an existing object";
    ASSERT_EQ(part->GetCStr(&text), kNoErr);
    EXPECT_STREQ(reinterpret_cast<const char*>(text), "a");

    int32_t equal;
    EXPECT_EQ(Object()->Equals(copy, &equal), kNoErr);
    EXPECT_EQ(equal, 1);
    // Changing the copy must make the two unequal and leave the original at "abcd", so they can't
    // share their bytes.
    copy->Append(Bytes("e"), 1);
    EXPECT_EQ(Object()->Equals(copy, &equal), kNoErr);
    EXPECT_EQ(equal, 0);
    EXPECT_EQ(Text(), "abcd");

    // Neither the smaller request for 10 nor the emptying in slot 17 may give back the room for
    // 100.
    EXPECT_EQ(CallSlot(Object(), 19, 100), kNoErr);
    EXPECT_EQ(CallSlot(Object(), 19, 10), kNoErr);
    EXPECT_EQ(CallSlot(Object(), 17), kNoErr);
    EXPECT_EQ(CallSlot(Object(), 18, &capacity), kNoErr);
    EXPECT_GE(capacity, 100u);
    EXPECT_EQ(Text(), "");
    EXPECT_EQ(CallSlot(Object(), 19, 0x7FFFFFFC), kArgErr);
}

TEST_F(StringObjectsTest, GrowByteByByte)
{
    std::string expected;
    for (int i = 0; i < 1000; i++) {
        const auto byte = uint8_t(i);
        ASSERT_EQ(Object()->Append(&byte, 1), kNoErr);
        expected += char(byte);
    }
    const uint8_t* own = nullptr;
    uint32_t length = 0;
    for (int i = 0; i < 1000; i++) {  // appends the string's own bytes, which may move meanwhile
        // Asked again on each turn, because the Append before it may have moved the bytes that own
        // points to.
        ASSERT_EQ(Object()->Get(&own, &length), kNoErr);
        ASSERT_EQ(Object()->Append(own + i, 1), kNoErr);
        expected += expected[size_t(i)];
    }
    EXPECT_EQ(Text(), expected);
    EXPECT_EQ(Object()->Append(nullptr, 1), kNoErr);
    EXPECT_EQ(Object()->Append(own, 0), kNoErr);
    EXPECT_EQ(Text(), expected);
}

TEST_F(StringObjectsTest, KeepTheStringWhenMemoryIsShort)
{
    Store("abcdefgh");
    ForEachFailingAllocation([&] {
        EXPECT_EQ(Object()->Set(Bytes("abcdefgh"), 8), kNoErr);
        const MgErr err = Object()->InsertIJQString(3, Object());
        // The length tells whether the insertion happened: 8 means that it didn't and the error
        // must be kMemErr, while a success gives 16.
        EXPECT_EQ(err, LHStrLen(m_string) == 8 ? kMemErr : kNoErr);
        return !err;
    });
    EXPECT_EQ(Text(), "abcabcdefghdefgh");
    LStrHandle none = nullptr;
    EXPECT_EQ(ReserveLStrCapacity(&none, 0), kNoErr);
    EXPECT_EQ((*none)->cnt, 0) << "an empty string must have memory for its length";
    DSDisposeHandle(none);
}
