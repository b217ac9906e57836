#include "types/kinds/texts/TDSubString.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/texts/TDPict.h"
#include "types/kinds/texts/TDString.h"

static const uint8_t kHello[] = {'h', 'e', 'l', 'l', 'o'};
static constexpr SString kView = {kHello, 5, 1};

TEST(TDSubString, IsWrittenAsAString)
{
    DebugLines lines;
    const SString views[] = {kView, {}};
    EXPECT_EQ(FlatData(GetSubStringTD(), views, 2), "00000005" "68656C6C6F" "00000000");
    EXPECT_EQ(GetSubStringTD().FlatDataSize(nullptr, &kView), 9);
    EXPECT_TRUE(lines.Take().empty());

    SString read = kView;
    int32_t used = 0;
    EXPECT_EQ(ReadFlatData(GetSubStringTD(), "0000000161", &read, 1, GetNonSwappingEndianizer(), &used), kArgErr);
    EXPECT_EQ(used, 0);
    EXPECT_EQ(lines.Take().at(0), (DebugLine{kDWarn, "ReadData does not handle subStrings!"}));
}

TEST(TDSubString, ViewsNoMoreThanItsTypeAllows)
{
    const LText text("hello");
    const struct {
        int32_t size, length;
    } cases[] = {{kVariableSize, 5}, {3, 3}, {8, 5}, {FixedSize(3), 3}, {FixedSize(8), 5}};
    for (const auto& c : cases) {
        SString ofView{}, ofString{};
        EXPECT_EQ(GetSubStringTD().CopyDataConvert(TDRSubString(nullptr, c.size), &kView, &ofView, 0), kNoErr);
        EXPECT_EQ(ofView.text, kHello);
        EXPECT_EQ(ofView.length, c.length);
        EXPECT_EQ(GetStringTD().CopyDataConvert(TDRSubString(nullptr, c.size), &text.h, &ofString, 0), kNoErr);
        EXPECT_EQ(ofString.text, (*text.h)->str);
        EXPECT_EQ(ofString.length, c.length);
        EXPECT_EQ(ofString.stride, 1);
    }
    const LStrHandle none = nullptr;
    SString view = kView;
    EXPECT_EQ(GetStringTD().CopyDataConvert(GetSubStringTD(), &none, &view, 0), kNoErr);
    EXPECT_EQ(view.length, 0);
}

TEST(TDSubString, ConvertsToStrings)
{
    DebugLines lines;
    LText copy, none, bounded("abc");
    EXPECT_EQ(GetSubStringTD().CopyDataConvert(GetStringTD(), &kView, &copy.h, 0), kNoErr);
    EXPECT_EQ(copy.Str(), "hello");
    EXPECT_EQ(GetSubStringTD().CopyDataConvert(TDRString(nullptr, 3), &kView, &bounded.h, 0), kNoErr);
    EXPECT_EQ(bounded.Str(), "hel");
    EXPECT_EQ(GetSubStringTD().CopyDataConvert(TDRString(nullptr, 3), &kView, &none.h, 0), kMemErr);
    EXPECT_EQ(none.h, nullptr);
    EXPECT_EQ(GetSubStringTD().CopyDataConvert(GetPictTD(), &kView, &none.h, 0), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "CopyDataConvert tcDst=0x0033, tcSrc=0x003f"}}));
}

TEST(TDSubString, FindsDamagedViews)
{
    DebugLines lines;
    const struct {
        SString view;
        int32_t problems;
    } cases[] = {{kView, 0}, {{}, 0}, {{kHello, 0, 1}, 0}, {{kHello, 0, 2}, 0x400}, {{kHello, -1, 1}, 0x400}, {{nullptr, 1, 1}, 0x400}, {{kHello, 2, 2}, 0x400}};
    for (const auto& c : cases)
        EXPECT_EQ(GetSubStringTD().VerifyData(&c.view, nullptr), c.problems) << &c - cases;
}

TEST(TDSubString, HasAStringForEachView)
{
    const TDRString string("text", 7);
    const TDRSubString view(string);
    EXPECT_EQ(view, TDRSubString("text", 7));
    EXPECT_EQ(TDRString(view), string);
    EXPECT_FALSE(TDRSubString(TDRString()));
}

TEST(TDSubString, RecordIsACluster)
{
    const TDRCluster record(GetSubStringRecTD());
    EXPECT_EQ(record.GetNumElts(), 3u);
    EXPECT_EQ(record.DataSize(), int32_t(sizeof(SString)));
    EXPECT_EQ(record.GetEltOffsetByName("length"), int32_t(offsetof(SString, length)));
    EXPECT_EQ(record.GetEltOffsetByName("stride"), int32_t(offsetof(SString, stride)));
}

TEST(TDSubString, IsWrittenByItsStride)
{
    const uint8_t text[] = "a-b-c";
    const SString view = {text, 3, 2};
    EXPECT_EQ(FlatData(GetSubStringTD(), &view, 1), "00000003616263");
}
