/*
 * Checks the types of tags, which hold a tag type, an optional class name for user-defined ones,
 * and optional user data. A tag is built or changed through a writable wrapper and then compared,
 * saved or read as a shared read-only one. The expected records show which of these parts a given
 * version knows. Further tests cover repaired input, the closeness of tags to strings and refnums,
 * and conversion to and from text.
 */
#include "types/kinds/refnums/TDTag.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TestKinds.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/SomeVariant.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/texts/TDSubString.h"
#include "types/kinds/VisitedKind.h"

namespace {
// A flattened variant without a value.
const std::string kNothing = "10008000" "00000001" "00040000" "0001" "0000" "00000000";

// A leaf with the refnum type code that says yes to IsSampraRef, which is all the comparison with
// a tag of type 15 needs to see.
class SampraRefnum : public TestLeaf {
public:
    SampraRefnum() : TestLeaf(kTCRefnum) {}
    bool IsSampraRef() const override { return true; }
};
}  // namespace

TEST(TDTag, IsSavedWithItsKindAndClass)
{
    const StartedTypes types;
    // Ten bytes come first: length, type code, FFFFFFFF and the tag type, which is 5 for
    // user-defined tags. The variant adds 20, making 30 or 0x1E. A user-defined tag then adds its
    // class name, padded to an even size. A missing name still takes two zero bytes.
    const struct {
        const char* kind;
        TDR td;
        std::string record;
    } cases[] = {
        {"Tag", TDRTag(12), "001E0037" "FFFFFFFF" "000C" + kNothing},
        {"UserDefinedTag", TDRUserDefinedTag(nullptr), "00200037" "FFFFFFFF" "0005" + kNothing + "0000"},
        {"UserDefinedTag", TDRUserDefinedTag(PText("a")), "00200037" "FFFFFFFF" "0005" + kNothing + "0161"},
        {"UserDefinedTag", TDRUserDefinedTag(PText("ab")), "00220037" "FFFFFFFF" "0005" + kNothing + "02616200"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.record);
        EXPECT_EQ(FlatRecord(c.td), c.record);
        EXPECT_EQ(ReadRecord(c.record), c.td);
        EXPECT_EQ(VisitedKind::Of(c.td), c.kind);
        EXPECT_EQ(c.td.CloneOrCheckOut().CheckIn(), c.td);
    }
}

TEST(TDTag, UserDataCameLaterToSomeVersions)
{
    // Support comes and goes: it is there at 0x08211FFF, gone at 0x08212000 and back at
    // 0x08502031. The limit of 20 below counts digits, as a record without user data has ten
    // bytes.
    const struct {
        uint32_t version;
        bool hasUserData;
    } cases[] = {{0x08208002, false}, {0x08208003, true}, {0x08211FFF, true}, {0x08212000, false}, {0x08502030, false}, {0x08502031, true}};
    for (const auto& c : cases)
        EXPECT_EQ(FlatRecord(TDRTag(12), c.version).size() > 20, c.hasUserData) << std::hex << c.version;
    // The class name is saved from 0x08102000 on. Its two bytes raise the length from 0x0A to
    // 0x0C, and neither version gets user data.
    EXPECT_EQ(FlatRecord(TDRUserDefinedTag(PText("a")), 0x08101FFF), "000A0037" "FFFFFFFF" "0005");
    EXPECT_EQ(FlatRecord(TDRUserDefinedTag(PText("a")), 0x08102000), "000C0037" "FFFFFFFF" "0005" "0161");
}

TEST(TDTag, ReadsKindsInEitherByteOrder)
{
    const StartedTypes types;
    DebugLines lines;
    // 0C00 is 3072 and no valid tag type, but with its bytes swapped it is 12, which is taken
    // instead. Both steps are reported.
    EXPECT_EQ(TDRTag(ReadRecord("001E0037" "FFFFFFFF" "0C00" + kNothing)).GetTagType(), 12);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "invalid tag type:3072"},
                                                    {kDPrintf, "replacing invalid tag type:3072 with:12"}}));
    // Swapping doesn't help a 0, so there is one report and the result is the general tag.
    EXPECT_EQ(ReadRecord("001E0037" "FFFFFFFF" "0000" + kNothing), GetTagTD());
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "invalid tag type:0"}}));
}

TEST(TDTag, StaysUserDefined)
{
    DebugLines lines;
    TDWTag tag(2);
    // The two classes can't turn into each other: a plain tag refuses the user-defined type, and a
    // user-defined one refuses the rest, here 3. Changing a plain tag to 3 afterwards works.
    tag.SetTagType(kUserDefinedTag);
    TDWUserDefinedTag userDefined(nullptr);
    userDefined.SetTagType(3);
    const DebugLine told{kDWarnInternal, "Illegal SetTagType setting!"};
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{told, told}));
    tag.SetTagType(3);
    EXPECT_EQ(TDRTag(tag), TDRTag(3));

    EXPECT_EQ(userDefined.SetTagClass("abc"), kNoErr);
    EXPECT_EQ(TDRUserDefinedTag(userDefined), TDRUserDefinedTag(PText("abc")));
    // An empty name removes the class, so the tag equals one that was made without a name in this
    // respect.
    EXPECT_EQ(userDefined.SetTagClass(""), kNoErr);
    EXPECT_FALSE(TDRUserDefinedTag(userDefined).HasTagClass());
    EXPECT_EQ(TDRUserDefinedTag().GetTagClass(), nullptr);
    EXPECT_EQ(TDWUserDefinedTag().SetTagClass("a"), kArgErr);
}

TEST(TDTag, ComparesByKind)
{
    const TDR one = TDRTag(1), two = TDRTag(2), three = TDRTag(3), sampra = TDRTag(15), refnum(new SampraRefnum),
              none = TDRUserDefinedTag(nullptr), a = TDRUserDefinedTag(PText("a")), b = TDRUserDefinedTag(PText("b"));
    TDWTag bounded(3);
    // The size makes this tag differ from an unbounded one of the same type. It goes through a
    // writable tag, as the constructor takes just the type.
    bounded.SetSize(4);
    const TDR boundedTag = bounded.CheckIn();
    // Types 1 and 2 are close to each other, 1 and 3 are not. A string is 0x2 away from a tag on
    // either side, a substring 0xA. Among refnums the Sampra one is near to type 15 but not to
    // type 1. A missing class name doesn't match every class: it equals another missing one.
    const struct {
        const TDR& a;
        const TDR& b;
        uint32_t differences;
    } cases[] = {
        {one, two, 0x10},          {two, one, 0x10},      {one, three, kDiffType}, {one, boundedTag, 0x108},
        {one, GetStringTD(), 0x2}, {GetStringTD(), one, 0x2}, {one, GetSubStringTD(), 0xA}, {GetSubStringTD(), one, 0xA},
        {sampra, refnum, 0x10},    {one, refnum, kDiffType},  {one, GetBoolTD(), kDiffType},
        {a, b, kDiffType},         {a, none, kDiffType},  {none, TDRUserDefinedTag(nullptr), 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.a.CmpTD(c.b, 0), c.differences) << &c - cases;
    EXPECT_LT(one.CompareForSorting(two), 0);
    // A tag without a class name sorts before one with a name, and names sort alphabetically.
    EXPECT_LT(none.CompareForSorting(a), 0);
    EXPECT_LT(a.CompareForSorting(b), 0);
}

TEST(TDTag, CarriesUserData)
{
    const StartedTypes types;
    const SomeVariant data;
    TDWTag writable(12);
    EXPECT_EQ(writable.SetUserData(data.v), kNoErr);
    const TDRTag tag(writable), plain(12);
    // User data are part of the identity, so a tag with them isn't equal to a plain one. A copy
    // must bring them along to remain equal.
    EXPECT_NE(tag, plain);
    EXPECT_EQ(TDRTag(TDWTag(tag.CloneOrCheckOut())), tag);
    EXPECT_EQ(JqVariantCompare(tag.GetUserData(), data.v), 0);

    // The length 0x1F is 31: ten bytes and a variant of 21. Unlike a class name, the variant isn't
    // padded to an even size.
    const std::string record = "001F0037" "FFFFFFFF" "000C" + std::string(SomeVariant::kDigits);
    EXPECT_EQ(FlatRecord(tag), record);
    EXPECT_EQ(ReadRecord(record), tag);

    // Data on one side alone give 0x10, whichever side it is. A different tag type outweighs that
    // and gives kDiffType.
    EXPECT_EQ(tag.CmpTD(plain, 0), 0x10u);
    EXPECT_EQ(plain.CmpTD(tag, kCmpLabels), 0x10u);
    EXPECT_EQ(tag.CmpTD(TDRTag(1), 0), kDiffType);
    EXPECT_EQ(TDWTag().SetUserData(data.v), kArgErr);
}

TEST(TDTag, IsAStringInMemory)
{
    const LText text("dev1");
    LText copy, back;
    // The text goes into a tag and from there into a string type limited to three characters,
    // which is where "dev1" loses its last one.
    EXPECT_EQ(GetStringTD().CopyDataConvert(GetTagTD(), &text.h, &copy.h, 0), kNoErr);
    EXPECT_EQ(GetTagTD().CopyDataConvert(TDRString(nullptr, 3), &copy.h, &back.h, 0), kNoErr);
    EXPECT_EQ(back.Str(), "dev");
}
