#include "types/kinds/texts/TDString.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TestKinds.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDPict.h"
#include "types/kinds/texts/TDSubString.h"
#include <gmock/gmock.h>

using std::string_literals::operator""s;

static uint32_t RoomOf(const LText& text) { return text.h ? DSGetHandleSize(text.h) - kLStrHeader : 0; }

// -- Flattened data

TEST(TDString, ReadsIntoItsDeclaredSize)
{
    const struct {
        int32_t size;
        const char* digits;
        std::string text;
        uint32_t room;
    } cases[] = {
        {kVariableSize, "00000003 616263", "abc", 3},
        {5, "00000008 6162636465666768", "abcde", 5},
        {5, "00000002 6162", "ab", 5},
        {FixedSize(4), "00000002 6162", "ab\0\0"s, 4},
        {FixedSize(4), "00000005 6162636465", "abcd", 4},
        {FixedSize(4), "00000000", "\0\0\0\0"s, 4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.digits);
        const TDRString td(nullptr, c.size);
        const int32_t all = BytesOf(c.digits).size();
        LText fresh;
        int32_t used = 0;
        EXPECT_EQ(ReadFlatData(td, c.digits, &fresh.h, 1, GetNonSwappingEndianizer(), &used), kNoErr);
        EXPECT_EQ(used, all);
        EXPECT_EQ(fresh.Str(), c.text);
        EXPECT_EQ(RoomOf(fresh), c.room);
        EXPECT_EQ(ReadFlatData(td, c.digits, nullptr, 1, GetNonSwappingEndianizer(), &used), kNoErr);
        EXPECT_EQ(used, all);
    }
}

TEST(TDString, ReadsTheEmptyText)
{
    LText none, some("abc");
    LStrHandle texts[] = {none.h, some.h};
    EXPECT_EQ(ReadFlatData(GetStringTD(), "00000000 00000000", texts, 2), kNoErr);
    EXPECT_EQ(texts[0], nullptr);
    EXPECT_EQ(texts[1], some.h);
    EXPECT_TRUE(some.IsTight());
    EXPECT_EQ(some.Str(), "");
}

TEST(TDString, RefusesLengthsBeyondTheData)
{
    const struct {
        const char* digits;
        MgErr err;
    } cases[] = {{"FFFFFFFF 61", kFlattenedDataErr}, {"00200001 61", kFlattenedDataErr}, {"00000002 61", kCorruptErr}, {"0000", kCorruptErr}};
    for (const auto& c : cases) {
        DebugLines lines;
        LText texts[2];
        LStrHandle data[2] = {};
        EXPECT_EQ(ReadFlatData(GetStringTD(), c.digits, data, 2), c.err) << c.digits;
        EXPECT_EQ(data[1], nullptr);
        DSDisposeHandle(data[0]);
    }

    const uint32_t length = 0x200001;
    std::string digits = "00200001";
    digits.resize(8 + 2 * length, '3');
    LText text;
    EXPECT_EQ(ReadFlatData(GetStringTD(), digits.c_str(), &text.h, 1), kNoErr);
    EXPECT_EQ(text.Str(), std::string(length, '3'));
}

TEST(TDString, ReadsWithoutMemory)
{
    const TDR td = TDRString(nullptr, 5);
    const std::string bytes = BytesOf("00000002 6162");
    ForEachFailingAllocation([&] {
        MemInputBuf buffer(bytes.data(), bytes.size());
        JQDataReader reader(&buffer, kThisVersion, nullptr, GetNonSwappingEndianizer(), 0);
        LText text;
        MgErr err = kNoErr;
        td.ReadData(&reader, &text.h, 1, &err);
        EXPECT_TRUE(err == kNoErr || (err == 1156 && !text.h)) << err;
        return err == kNoErr;
    });
}

TEST(TDString, WritesNullAsEmpty)
{
    LText a("ab"), b("c");
    const LStrHandle texts[] = {a.h, nullptr, b.h};
    EXPECT_EQ(FlatData(GetStringTD(), texts, 3), "00000002" "6162" "00000000" "00000001" "63");
    EXPECT_EQ(GetStringTD().FlatDataSize(nullptr, &texts[0]), 6);
    EXPECT_EQ(GetStringTD().FlatDataSize(nullptr, nullptr), 0);
    EXPECT_EQ(TDRString(nullptr, FixedSize(4)).FlatDataSize(nullptr, nullptr), 8);
    EXPECT_TRUE(TDRString(nullptr, FixedSize(4)).IsFlatDataFixedSize());
    EXPECT_FALSE(TDRString(nullptr, 4).IsFlatDataFixedSize());
}

// -- Data in memory

TEST(TDString, HasRoomFromTheStart)
{
    const struct {
        int32_t size;
        std::string byDefault, reset;  // reset: the text that "abc" becomes
        uint32_t room;
        int32_t released;              // bytes that are released when the text is emptied
    } cases[] = {
        {kVariableSize, "", "", 0, 3},
        {3, "", "", 3, 0},
        {FixedSize(3), "\0\0\0"s, "\0\0\0"s, 3, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.size);
        const TDRString td(nullptr, c.size);
        LText fresh;
        EXPECT_EQ(td.InflateDefData(&fresh.h, kForNewDatum, kClearsFirst), kNoErr);
        EXPECT_EQ(fresh.Str(), c.byDefault);
        EXPECT_EQ(RoomOf(fresh), c.room);

        LText full("abc");
        const LStrHandle before = full.h;
        EXPECT_EQ(td.InflateDefData(&full.h, kKeepsContent, kIsClear), kNoErr);
        EXPECT_EQ(full.h, before);
        EXPECT_EQ(td.ResetToDefaultData(&full.h), kNoErr);
        EXPECT_EQ(full.Str(), c.reset);
        EXPECT_EQ(RoomOf(full), c.room);

        LText emptied("abc");
        EXPECT_EQ(td.DeflateDatum(&emptied.h, 0), c.released);
        EXPECT_EQ(emptied.Str(), c.released || c.size == 3 ? "" : "abc");
        EXPECT_EQ(td.DeflateDatum(&emptied.h, 1), int32_t(c.room + kLStrHeader));
        EXPECT_EQ(emptied.h, nullptr);
        EXPECT_EQ(td.DeflateDatum(&emptied.h, 1), 0);
    }
}

TEST(TDString, ShrinksOnlyVariableTexts)
{
    LText text("abc"), bounded("abc");
    EXPECT_EQ(GetStringTD().ShrinkData(&text.h, &text.h + 1, 1), 0);
    EXPECT_EQ(TDRString(nullptr, 3).ShrinkData(&bounded.h, &bounded.h + 1, 0), 0);
    EXPECT_EQ(bounded.Str(), "abc");
    EXPECT_EQ(GetStringTD().ShrinkData(&text.h, &text.h + 1, 0), 7);
    EXPECT_EQ(text.h, nullptr);
}

TEST(TDString, FindsDamagedData)
{
    DebugLines lines;
    LText text("abc");
    EXPECT_EQ(GetStringTD().VerifyData(&text.h, nullptr), 0);
    for (int32_t count : {-1, 4}) {
        (*text.h)->cnt = count;
        EXPECT_EQ(GetStringTD().VerifyData(&text.h, nullptr), 0x400) << count;
    }
    const LStrHandle none = nullptr, wild = reinterpret_cast<LStrHandle>(&text);
    EXPECT_EQ(GetStringTD().VerifyData(&none, nullptr), 0);
    lines.Take();
    EXPECT_EQ(GetStringTD().VerifyData(&wild, nullptr), 0x400);
    EXPECT_THAT(lines.Take().at(0).text, testing::StartsWith("##VerifyData err 0x00000400 at type=0x0030, data=0x"));
}

// -- Copies and conversions

TEST(TDString, ConvertsToStringsOfAnySize)
{
    const LText from("hello");
    const struct {
        int32_t size;
        std::string text;
        uint32_t room;
    } cases[] = {{kVariableSize, "hello", 5}, {3, "hel", 3}, {8, "hello", 8}, {FixedSize(7), "hello\0\0"s, 7}};
    for (const auto& c : cases) {
        const TDRString td(nullptr, c.size);
        LText converted, copied;
        EXPECT_EQ(GetStringTD().CopyDataConvert(td, &from.h, &converted.h, 0), kNoErr);
        EXPECT_EQ(converted.Str(), c.text);
        EXPECT_EQ(RoomOf(converted), c.room);
        EXPECT_EQ(td.CopyData(&from.h, &copied.h, nullptr, 0), kNoErr);
        EXPECT_EQ(copied.Str(), c.text);
    }
}

TEST(TDString, ConvertsToNoPicture)
{
    DebugLines lines;
    const LText from("hello");
    LText to;
    EXPECT_EQ(GetStringTD().CopyDataConvert(GetPictTD(), &from.h, &to.h, 0), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "CopyDataConvert tcDst=0x00000033, tcSrc=0x00000030"}}));
    EXPECT_EQ(GetPictTD().CopyDataConvert(GetPictTD(), &from.h, &to.h, 0), kNoErr);
    EXPECT_EQ(to.Str(), "hello");
}

namespace {
class SomeRefnum : public TestLeaf {
public:
    SomeRefnum() : TestLeaf(kTCRefnum) {}
    TDImpPtr NewInstance() const override { return new SomeRefnum; }
    bool IsRefnum() const override { return true; }
    bool IsQueueRef() const override { return true; }
};
}  // namespace

TEST(TDString, NamesARefnum)
{
    DebugLines lines;
    const TDR refnum(new SomeRefnum);
    const LText name("dev1"), none;
    uint32_t found = 0;
    EXPECT_EQ(GetStringTD().CopyDataConvert(refnum, &name.h, &found, 0), kNotSupportedErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDAbort, "No callback to find ref obj"}}));

    SetFindRefObjTDRProc([](const LStr* name, void* refnum, const TDR& type) -> MgErr {
        *static_cast<uint32_t*>(refnum) = name->cnt;
        return type.IsRefnum() ? 77 : 0;
    });
    EXPECT_EQ(GetStringTD().CopyDataConvert(refnum, &none.h, &found, 0), kNoErr);
    EXPECT_EQ(found, 0u);
    EXPECT_EQ(GetStringTD().CopyDataConvert(refnum, &name.h, &found, 0), 77);
    EXPECT_EQ(found, 4u);
    SetFindRefObjTDRProc(nullptr);
}

TEST(TDString, ComparesWithWhatItCanStandFor)
{
    const TDR string = GetStringTD(), view = GetSubStringTD(), four = TDRString(nullptr, FixedSize(4)),
              six = TDRString(nullptr, FixedSize(6)), bounded = TDRString(nullptr, 4), queue(new SomeRefnum);
    const struct {
        const TDR& a;
        const TDR& b;
        int32_t flags;
        uint32_t differences;
    } cases[] = {
        {string, TDRString("other"), 0, 0},
        {string, view, 0, 8},
        {view, string, kCmpAnySizes, 0},
        {string, bounded, 0, 8},
        {string, bounded, kCmpAnySizes, 0},
        {four, six, kCmpAnySizes, 8},
        {string, GetBoolTD(), 0, kDiffType},
        {string, queue, 0, kDiffType},
        {string, queue, kCmpForRefnum, 0},
        {GetPictTD(), TDRPict(nullptr, 4), 0, 8},
        {GetPictTD(), string, 0, kDiffType},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.a.CmpTD(c.b, c.flags), c.differences) << &c - cases;
}

TEST(TDString, SizeIsPartOfTheType)
{
    TDWString td("a");
    td.SetSize(7);
    const TDRString seven(td);
    EXPECT_EQ(seven, TDRString("a", 7));
    EXPECT_NE(seven, TDRString("a", 8));
    EXPECT_EQ(seven.GetSize(), 7);
    EXPECT_EQ(TDWString(seven.CloneOrCheckOut()).GetTDImpPtr()->IsSameAs(*seven.GetTDImpPtr()), true);
    EXPECT_GT(seven.CompareForSorting(TDRString("a")), 0);
    EXPECT_EQ(TDRString().GetSize(), 0);
}
