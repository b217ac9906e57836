/*
 * Checks the attributes that descriptors carry: labels, typedefs, enum items and units. Flat
 * records are compared as hex digits and read back from such digits, including broken ones. The
 * other tests cover the limits on length, the comparisons and what happens when building a list
 * fails. Label, Enum and Qualified build the values to compare with.
 */
#include "types/core/descriptors/TDAttributes.h"
#include "support/DebugLines.h"
#include "types/core/descriptors/AttributeBytes.h"
#include "types/core/descriptors/Dictionary.h"
#include "types/core/descriptors/TDValueAttributes.h"
#include <gtest/gtest.h>

static TDNameImp Label(const std::string& text) { return TDNameImp(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size())); }

static TDWEnum Enum(std::initializer_list<const char*> items)
{
    TDWEnum result;
    for (const char* item : items)
        result << item;
    return result;
}

static QualifiedName Qualified(const char* text)
{
    QualifiedName name;
    EXPECT_EQ(name.FromString(std::string(text)), kNoErr);
    return name;
}

TEST(TDAttributes, RecordsHoldTheseBytes)
{
    const auto label = [](const char* text) { return TDRName(text).GetImpPtr(); };
    TDWUnits units;
    // The units are added as 2, then 0, but the record lists them by ascending unit. FFFE is the
    // exponent -2 in 16 bits.
    units << std::pair(2, -2) << std::pair(0, 1);
    // Strings are a length byte and the text. A zero byte evens out labels and enum lists: "abcd"
    // takes 5 bytes and gets one, "abcde" takes 6 and gets none. A typedef holds flags, a count of
    // parts and the parts, and its 17 bytes stay odd.
    const struct {
        TDAttributeImpPtr attribute;
        const char* digits;
        int32_t sizeBeforeParts;  // the size of the type code word, and of a typedef's inner size
    } cases[] = {
        {label("abcd"), "046162636400", 0},
        {label("abcde"), "056162636465", 0},
        {new TDNameImp, "0000", 0},
        {TDWTypedef(Qualified("lib:item"), 0x102).GetImpPtr(), "00000102" "00000002" "036C6962" "046974656D", 4},
        {Enum({"Off", "On"}).GetImpPtr(), "0002" "034F6666" "024F6E" "00", 0},
        {Enum({"Off", "Low"}).GetImpPtr(), "0002" "034F6666" "034C6F77", 0},
        {TDWEnum().GetImpPtr(), "0000", 0},
        {units.GetImpPtr(), "0002" "00000001" "0002FFFE", 0},
    };
    for (const auto& c : cases) {
        const std::string digits = AttributeDigits(*c.attribute);
        EXPECT_EQ(digits, c.digits);
        // Two digits make a byte. The typedef has 34 digits, so its flat size is 17 + 4 = 21.
        EXPECT_EQ(FlatSizeOf(*c.attribute), int32_t(digits.size() / 2) + c.sizeBeforeParts) << digits;
    }
}

TEST(TDAttributes, RecordsReadBackEqual)
{
    TDNameImp label;
    EXPECT_EQ(ReadAttribute(label, "04 61626364 00"), kNoErr);
    EXPECT_TRUE(label.IsSameAs(Label("abcd")));

    TDTypedefImp typedefAttr(0), old(0);
    EXPECT_EQ(ReadAttribute(typedefAttr, "00000102 00000002 036C6962 046974656D"), kNoErr);
    EXPECT_TRUE(typedefAttr.GetQualifiedName().EqualsExact(Qualified("lib:item")));
    EXPECT_EQ(typedefAttr.GetFlags(), 0x102);
    EXPECT_EQ(ReadAttribute(old, "00000000 03613A62", 0x08006015), kNoErr);  // in old versions, a name was a single part that could contain colons
    EXPECT_EQ(old.GetQualifiedName().GetNumParts(), 1);
    EXPECT_EQ(old.GetQualifiedName().GetPart(0), "a:b");

    TDEnumImp items;
    EXPECT_EQ(ReadAttribute(items, "0002 034F6666 024F6E 00"), kNoErr);
    EXPECT_TRUE(items.IsSameAs(*Enum({"Off", "On"}).GetImpPtr()));
    TDUnitsImp units;
    // Three pairs of unit and exponent. FFFD is unit -3, and the pair with exponent 0 is dropped,
    // so two units remain.
    EXPECT_EQ(ReadAttribute(units, "0003 0000 0001  FFFD 0004  0002 0000"), kNoErr);
    EXPECT_EQ(units.GetUnitsCount(), 2);
    EXPECT_EQ(units.GetExponent(-3), 4);
}

TEST(TDAttributes, BrokenRecordsAreErrors)
{
    TDTypedefImp typedefAttr(7);
    ASSERT_EQ(typedefAttr.SetQualifiedName(Qualified("kept")), kNoErr);
    // The record claims 7FFFFFFF parts but holds one. The name is replaced only after a complete
    // read, so the earlier one survives.
    EXPECT_NE(ReadAttribute(typedefAttr, "00000102 7FFFFFFF 036C6962"), kNoErr);
    EXPECT_EQ(typedefAttr.GetQualifiedName().GetPart(0), "kept");
    TDEnumImp items;
    // Unlike the name of a typedef, a list keeps the items that were read before the data ran out.
    EXPECT_NE(ReadAttribute(items, "FFFF 034F6666"), kNoErr);
    EXPECT_EQ(items.GetNumStrings(), 1);
    TDUnitsImp units;
    // 000C is not a valid unit. The pair before it stays.
    EXPECT_EQ(ReadAttribute(units, "0002 0001 0001  000C 0001"), kArgErr);
    EXPECT_EQ(units.GetUnitsCount(), 1);
}

TEST(TDAttributes, LongLabelsAndItemsAreCut)
{
    const std::string text(300, 'x');
    // The length must fit into one byte, so 300 characters become 255.
    EXPECT_EQ(Label(text).GetLabel()[0], 255);
    TDNameImp label = Label("old");
    label.SetLabel(reinterpret_cast<const uint8_t*>(text.data()), 300);
    EXPECT_TRUE(label.IsSameAs(Label(text)));
    EXPECT_EQ(Enum({text.c_str()}).GetImpPtr()->GetString(0)[0], 255);
}

TEST(TDAttributes, TypedefsCompareByNameAndFlags)
{
    TDTypedefImp a(1), b(2);
    ASSERT_EQ(a.SetQualifiedName(Qualified("Lib:Type")), kNoErr);
    ASSERT_EQ(b.SetQualifiedName(Qualified("lib:type")), kNoErr);
    // The names differ only in case, which CmpTD ignores, so the flags 1 and 2 cause this
    // difference. With 0x8000 they do not count.
    EXPECT_EQ(a.CmpTD(&b, 0), 0x100u);
    EXPECT_EQ(a.CmpTD(&b, 0x8000), 0u);
    b.SetFlags(1);
    EXPECT_EQ(a.CmpTD(&b, 0), 0u);
    // IsSameAs and the sorting order do see the case of the name.
    EXPECT_FALSE(a.IsSameAs(b));
    EXPECT_NE(a.CompareForSorting(&b), 0);

    ASSERT_EQ(b.SetQualifiedName(Qualified("Lib:Type")), kNoErr);
    EXPECT_TRUE(a.IsSameAs(b));
    EXPECT_EQ(a.GetHashValue(), b.GetHashValue());
    const PathRef path(PathRef::kAbsolute);
    // A path matters to IsSameAs but not to CmpTD.
    b.SetPath(&path);
    EXPECT_FALSE(a.IsSameAs(b));
    EXPECT_EQ(a.CmpTD(&b, 0), 0u);
    b.SetFlags(INT32_MAX);
    EXPECT_TRUE(b.IsSameAs(*b.CloneOrCheckOut()));
    EXPECT_EQ(b.GetHashValue(), b.CloneOrCheckOut()->GetHashValue());
}

TEST(TDAttributes, ValuesOfEnumsAreFoundByText)
{
    const TDEnumImpPtr items = Enum({"Off", "On", "On"}).GetImpPtr();
    // These are Pascal strings: "\2" is the length byte. Of two equal items the first is found,
    // and case counts.
    EXPECT_EQ(items->FindString(reinterpret_cast<ConstPStr>("\2On")), 1);
    EXPECT_EQ(items->FindString(reinterpret_cast<ConstPStr>("\2on")), -1);
    EXPECT_EQ(items->GetString(3), nullptr);
    EXPECT_TRUE(items->ItemsDiffer(Enum({"Off", "Open"}).GetImpPtr().Get()));
    // This is not the opposite of equality: the lists differ in length and in their first item,
    // yet the answer is false.
    EXPECT_FALSE(items->ItemsDiffer(Enum({"Closed", "On"}).GetImpPtr().Get()));
    EXPECT_TRUE(items->ItemsDiffer(nullptr));
}

TEST(TDAttributes, UnitsAddUp)
{
    TDUnitsImp units;
    EXPECT_EQ(units.SetUnit(10, 1), kArgErr);
    // Unit -13 is stored as -3. Lookups do not convert, so asking for -13 finds nothing.
    EXPECT_EQ(units.SetUnit(-13, 2), kNoErr);
    EXPECT_EQ(units.GetExponent(-3), 2);
    EXPECT_EQ(units.GetExponent(-13), 0);
    EXPECT_TRUE(units.HasNegativeUnits());
    // An exponent of 0 removes the unit, whether it is set directly or reached by adding 1 + 1 -
    // 2. The result must equal units that were never filled.
    EXPECT_EQ(units.SetUnit(-3, 0), kNoErr);
    for (int32_t delta : {1, 1, -2})
        EXPECT_EQ(units.AddToUnit(2, delta), kNoErr);
    EXPECT_TRUE(units.IsSameAs(*TDWUnits().GetImpPtr()));
    EXPECT_TRUE(TDRUnits().IsSameAs(TDRUnits()));
}

TEST(TDAttributes, AFailedItemEndsTheList)
{
    DebugLines lines;
    TDWEnum items;
    // The null item fails with 1. After that the list refuses everything, so "two" fails with 42
    // although it is valid, and "one" stays.
    items << "one" << nullptr << "two";
    EXPECT_EQ(items.GetImpPtr()->GetNumStrings(), 1);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "TDWEnum::operator<<: AppendString failed (1)"},
                                                    {2, "TDWEnum::operator<<: AppendString failed (42)"}}));
}
