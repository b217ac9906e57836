/*
 * Checks the functions that work on a pointer to a JqVariant, where a null pointer stands for an
 * empty variant. Values and attributes are set, converted, copied, swapped and compared, and then
 * written as records of hexadecimal digits and read back. Many of the tests feed in records that
 * are cut short, damaged, deeply nested or of huge types, and expect an error without much memory
 * being taken. Tests of records keep a StartedTypes object while they run, and those that install
 * procedures for old types remove them again. The last test repeats the calls while allocations
 * fail.
 */
#include "types/core/variants/JqVariantInterface.h"
#include "support/CallCosts.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include "text/strings/StringUtils.h"
#include "types/core/StartedTypes.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/flat/OldTypeForm.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/numbers/TDVoid.h"
#include <fstream>
#include <unistd.h>

namespace {

// A variable of a test that holds a variant.
struct Slot {
    // Null is an empty variant. The slot owns what this points to, and tests may swap it with
    // another slot.
    JqVariant* v = nullptr;
    Slot() = default;
    // Only the address of the value is passed on, so its C++ type must have exactly the size the
    // type descriptor expects, such as int16_t for GetiW().
    template <class Value> Slot(const TDR& type, Value value) { EXPECT_EQ(JqVariantSetContents(&v, &value, &type), kNoErr); }
    ~Slot() { JqVariantDestroy(v); }
    // A copied slot would destroy the same variant twice.
    Slot(const Slot&) = delete;
    Slot& operator=(const Slot&) = delete;
};

struct Text {
    // Owned by this object. A test that gives the handle away must set this to null, or it would
    // be disposed twice.
    LStrHandle h = nullptr;
    explicit Text(const std::string& text) { StdStringToLStr(text, &h); }
    ~Text() { DSDisposeHandle(h); }
    Text(const Text&) = delete;
    Text& operator=(const Text&) = delete;
};
std::string TextOf(LStrHandle h) { return h ? StdStringFromLStrPtr(*h) : ""; }

// Each name is followed by a space, in the order the variant keeps them. A null variant gives an
// empty text.
std::string NamesOf(const JqVariant* variant)
{
    std::string names;
    if (variant)
        for (const auto& [name, value] : variant->GetAttributes())
            names += name + " ";
    return names;
}

}  // namespace

TEST(JqVariant, ConvertsWhatItHolds)
{
    Slot number(GetiW(), int16_t(7));
    double asDouble = 0;
    TDR doubles = GetfD(), strings = GetStringTD(), variants = GetJqVariantTD();
    EXPECT_EQ(JqVariantGetContents(number.v, &asDouble, &doubles), kNoErr);
    EXPECT_EQ(asDouble, 7.0);

    Text text("old");
    EXPECT_EQ(JqVariantGetContents(number.v, &text.h, &strings), kMismatchedTypeErr);
    EXPECT_EQ(TextOf(text.h), "");  // after a failure, the text has its default value

    Slot nested;
    EXPECT_EQ(JqVariantAllocateIfNeeded(&nested.v), kNoErr);
    EXPECT_EQ(JqVariantSetVariant(&nested.v, number.v), kNoErr);
    // The conversion reaches through the nested variant to the number, so the caller needn't
    // unwrap it.
    EXPECT_EQ(JqVariantGetContents(nested.v, &asDouble, &doubles), kNoErr);
    EXPECT_EQ(asDouble, 7.0);
    JqVariant* inner = nullptr;
    // The inner pointer belongs to the nested variant and isn't destroyed here. It equals the
    // number but has another address, so the variant was copied.
    EXPECT_EQ(JqVariantGetDataPtrAsJqVariant(nested.v, &inner), kNoErr);
    EXPECT_EQ(JqVariantCompare(inner, number.v), 0);
    EXPECT_NE(inner, number.v);

    Slot copy;
    // Asking for the variant type gives a variant equal to the source, not one that contains the
    // source.
    EXPECT_EQ(JqVariantGetContents(number.v, &copy.v, &variants), kNoErr);
    EXPECT_EQ(JqVariantCompare(copy.v, number.v), 0);
}

TEST(JqVariant, AnEmptyOneIsNull)
{
    Slot variant;
    int32_t number = 5;
    TDR numbers = GetiL(), nothing = GetVoidTD();
    EXPECT_TRUE(JqVariantIsEmpty(variant.v));
    EXPECT_EQ(JqVariantGetContents(variant.v, nullptr, nullptr), kNoErr);
    // An empty variant gives kFailureErr, unlike a value of an unsuitable type, which gives
    // kMismatchedTypeErr.
    EXPECT_EQ(JqVariantGetContents(variant.v, &number, &numbers), kFailureErr);
    EXPECT_EQ(JqVariantSetContents(&variant.v, &number, &numbers), kNoErr);
    // Storing the void type empties the slot, and the pointer becomes null again.
    EXPECT_EQ(JqVariantSetContents(&variant.v, nullptr, &nothing), kNoErr);
    EXPECT_EQ(variant.v, nullptr);

    JqVariant none;
    // A null pointer and an existing variant without contents count as equal.
    EXPECT_EQ(JqVariantCompare(nullptr, &none), 0);
    EXPECT_EQ(JqVariantSetContents(nullptr, &number, &numbers), kArgErr);
}

TEST(JqVariant, HandsTextsOverAndBack)
{
    JqVariant variant;
    Text first("first");
    // The variant takes over the handle. The exchange leaves null behind, so that the destructor
    // of first doesn't dispose it too.
    ASSERT_EQ(JqVariantSetLStr(&variant, std::exchange(first.h, nullptr)), kNoErr);
    Text second("second");
    const TDR strings = GetStringTD();
    Slot slot;
    ASSERT_EQ(JqVariantCopy(&variant, &slot.v), kNoErr);
    // The swap puts the new text into the slot and gives the old one back in the same handle
    // variable. The variant the slot was copied from must still hold its own text.
    ASSERT_EQ(JqVariantSwapContents(&slot.v, &second.h, &strings), kNoErr);
    EXPECT_EQ(TextOf(second.h), "first");
    EXPECT_EQ(TextOf(*static_cast<LStrHandle*>(slot.v->GetData())), "second");
    EXPECT_EQ(TextOf(*static_cast<LStrHandle*>(variant.GetData())), "first");

    const TDR booleans = GetBoolTD();
    EXPECT_EQ(JqVariantSetRefNum(&variant, &booleans, 9), kArgErr);  // this isn't the type of a refnum
}

TEST(JqVariant, KeepsAttributesInTheOrderOfTheirBytes)
{
    Slot variant;
    // The names are added out of order. Capitals come before small letters, as A is 65 and a is
    // 97, and a name comes before longer ones that begin with it.
    for (const char* name : {"a", "abc", "ab", "A"})
        EXPECT_EQ(JqVariantCStrSetI32Attr(&variant.v, name, name[0]), kNoErr);
    EXPECT_EQ(NamesOf(variant.v), "A a ab abc ");
    bool replaced = false;
    const int32_t other = 70000;
    EXPECT_EQ(JqVariantSetAttributeByName(&variant.v, "ab", &other, GetiL(), &replaced), kNoErr);
    EXPECT_TRUE(replaced);

    double value = 0;
    EXPECT_EQ(JqVariantCStrGetDoubleAttr(&variant.v, "ab", &value), kNoErr);
    EXPECT_EQ(value, 70000);
    // With a null destination, the call only tells whether the attribute exists and can be
    // converted. The integer passes as a double but not as a string.
    EXPECT_EQ(JqVariantCStrGetDoubleAttr(&variant.v, "ab", nullptr), kNoErr);
    EXPECT_EQ(JqVariantCStrGetStringAttr(&variant.v, "ab", nullptr), kMismatchedTypeErr);
    EXPECT_EQ(JqVariantCStrGetDoubleAttr(&variant.v, "none", nullptr), kNoAttributeErr);
    EXPECT_EQ(JqVariantCStrSetI32Attr(&variant.v, "", 1), kArgErr);

    _LStrArray** names = nullptr;
    JqVariantArray** values = nullptr;
    // Names and values are parallel arrays. In the order A, a, ab, abc, index 3 is the last name
    // and index 2 is the replaced value 70000.
    ASSERT_EQ(JqVariantGetAllAttributes(variant.v, &names, &values), kNoErr);
    EXPECT_EQ((*names)->count, 4);
    EXPECT_EQ(TextOf((*names)->elements[3]), "abc");
    EXPECT_EQ(*static_cast<int32_t*>((*values)->elements[2]->GetData()), 70000);
    // The arrays of the call before are passed in again. A null variant has no attributes, so they
    // must come back empty or null.
    EXPECT_EQ(JqVariantGetAllAttributes(nullptr, &names, &values), kNoErr);
    EXPECT_TRUE(!names || (*names)->count == 0);
    DisposeJqVariantAttrNameArrHdl(names);
    DisposeJqVariantAttrValueArrHdl(values);

    bool found = false;
    Text name("A");
    EXPECT_EQ(JqVariantAttributeDestroy(&variant.v, name.h, &found), kNoErr);
    EXPECT_TRUE(found);
    EXPECT_EQ(JqVariantAttributeDestroy(&variant.v, name.h, &found), kNoAttributeErr);
    // A null name removes all attributes. This variant has no value of its own, so nothing remains
    // and the pointer becomes null.
    EXPECT_EQ(JqVariantAttributeDestroy(&variant.v, nullptr, nullptr), kNoErr);
    EXPECT_EQ(variant.v, nullptr);
}

TEST(JqVariant, AttributesAreVariantsOfTheirOwn)
{
    Slot variant(GetfD(), 1.5), inner(GetBoolTD(), uint8_t(1)), out;
    EXPECT_EQ(JqVariantCStrSetI32Attr(&inner.v, "deep", 3), kNoErr);
    // These names begin with a length byte, so \5 stands before the five letters of inner.
    EXPECT_EQ(JqVariantPStrSetJqVariantAttr(&variant.v, reinterpret_cast<ConstPStr>("\5inner"), inner.v), kNoErr);
    EXPECT_EQ(JqVariantPStrSetJqVariantAttr(&variant.v, reinterpret_cast<ConstPStr>("\4none"), nullptr), kNoErr);
    EXPECT_EQ(JqVariantPStrGetJqVariantAttr(&variant.v, reinterpret_cast<ConstPStr>("\5inner"), &out.v), kNoErr);
    EXPECT_EQ(JqVariantCompare(out.v, inner.v), 0);
    // A null variant is a valid attribute value. Reading it succeeds and replaces what out held
    // with null.
    EXPECT_EQ(JqVariantPStrGetJqVariantAttr(&variant.v, reinterpret_cast<ConstPStr>("\4none"), &out.v), kNoErr);
    EXPECT_EQ(out.v, nullptr);

    Slot copy;
    ASSERT_EQ(JqVariantCopy(variant.v, &copy.v), kNoErr);
    EXPECT_EQ(JqVariantCompare(copy.v, variant.v), 0);
    EXPECT_EQ(copy.v->Hash(), variant.v->Hash());
    ASSERT_EQ(copy.v->DeleteAttributeNamed("none"), kNoErr);
    // The copy now has one attribute fewer, and so it sorts before the original.
    EXPECT_LT(JqVariantCompare(copy.v, variant.v), 0);
    // Copies into one of the variant's own attributes, and out of one.
    JqVariant* const attribute = variant.v->GetAttributes().at("inner").get();
    // The source belongs to an attribute of the target. If the old attributes were released before
    // the copy was complete, the source would be gone.
    EXPECT_EQ(variant.v->CopyFrom(*attribute), kNoErr);
    EXPECT_EQ(JqVariantCompare(variant.v, inner.v), 0);
}

TEST(JqVariant, RecordsHaveTheseBytes)
{
    const StartedTypes types;
    Slot none, truth(GetBoolTD(), uint8_t(1)), named(GetBoolTD(), uint8_t(1));
    EXPECT_EQ(JqVariantCStrSetUI8Attr(&named.v, "n", 5), kNoErr);
    const std::string nothing = FlatData(GetJqVariantTD(), &none.v, 1), yes = FlatData(GetJqVariantTD(), &truth.v, 1);
    // A record holds the version, the types, the value, here the byte 01, and at the end the
    // number of attributes.
    EXPECT_EQ(yes, "10008000" "00000001" "00040021" "0001" "0000" "01" "00000000");
    EXPECT_EQ(nothing.substr(0, 8), "10008000");
    EXPECT_EQ(nothing.substr(nothing.size() - 8), "00000000");
    // For this older version, the value and its attribute are dropped and 16 zero bytes are
    // written.
    EXPECT_EQ(FlatData(GetJqVariantTD(), &named.v, 1, 0x06002054), std::string(32, '0'));

    for (const JqVariant* variant : {none.v, truth.v, named.v}) {
        const std::string digits = FlatData(GetJqVariantTD(), &variant, 1);
        HandleOutputBuf unused(0);
        JQDataWriter writer(&unused, kThisVersion, GetNonSwappingEndianizer());
        EXPECT_EQ(GetJqVariantTD().FlatDataSize(&writer, &variant), int32_t(digits.size() / 2));
        // The slot starts with a number, so a read that stores nothing is noticed even for the
        // empty variant, which must come back as null.
        Slot read(GetiL(), 1);
        EXPECT_EQ(ReadFlatData(GetJqVariantTD(), digits.c_str(), &read.v, 1), kNoErr);
        EXPECT_EQ(JqVariantCompare(read.v, variant), 0);
        EXPECT_EQ(!read.v, !variant);
        // Two digits are one byte. The record of the boolean has 42 digits, so it is cut at each
        // length from 0 to 20 bytes.
        for (size_t length = 0; length < digits.size(); length += 2) {  // a record that ends too early leaves the variant unchanged
            Slot kept(GetiL(), 1);
            EXPECT_NE(ReadFlatData(GetJqVariantTD(), digits.substr(0, length).c_str(), &kept.v, 1), kNoErr);
            EXPECT_TRUE(kept.v && kept.v->GetType() == GetiL());
        }
    }
}

TEST(JqVariant, DamagedRecordsAreErrors)
{
    const StartedTypes types;
    static constexpr struct {
        const char* digits;
        MgErr err;
    } cases[] = {
        {"00000003" "00000001" "00040021" "0001" "0000" "01" "00000000", kCorruptErr},
        {"10008000" "00000001" "00040021" "0001" "0000" "01" "FFFFFFFF", kCorruptErr},
        {"10008000" "00000001" "00040021" "0001" "0000" "01" "7FFFFFFF", kCorruptErr},
    };
    // The first record has an unknown version. The others have a number of attributes that is
    // negative as a signed number, or far beyond what the record can contain.
    for (const auto& c : cases) {
        Slot read;
        EXPECT_EQ(ReadFlatData(GetJqVariantTD(), c.digits, &read.v, 1), c.err) << c.digits;
        EXPECT_EQ(read.v, nullptr);
    }
    // Variants are nested without end.
    std::string endless;
    // Each level adds 16 bytes, so the record has 80000 bytes and no innermost value. Reading must
    // end with an error instead of using up the stack.
    for (int32_t depth = 0; depth < 5000; depth++)
        endless += "10008000" "00000001" "00040053" "0001" "0000";
    Slot read;
    EXPECT_NE(ReadFlatData(GetJqVariantTD(), endless.c_str(), &read.v, 1), kNoErr);
}

TEST(JqVariant, IsADatumLikeOthers)
{
    const TDR& variants = GetJqVariantTD();
    Text text("text");
    Slot wrapped;
    ASSERT_EQ(GetStringTD().CopyDataConvert(variants, &text.h, &wrapped.v, 0), kNoErr);
    Text back("");
    ASSERT_EQ(variants.CopyDataConvert(GetStringTD(), &wrapped.v, &back.h, 0), kNoErr);
    EXPECT_EQ(TextOf(back.h), "text");
    EXPECT_EQ(variants.VerifyData(&wrapped.v, nullptr), 0);
    EXPECT_EQ(variants.CmpTD(GetiL(), 0x2000), 0x10u);
    EXPECT_EQ(variants.CmpTD(GetiL(), 0), 0x100u);
    // Deflating frees the variant and sets the pointer to null, so the second call finds nothing
    // to free and returns 0.
    EXPECT_GT(variants.DeflateDatum(&wrapped.v, 1), 0);
    EXPECT_EQ(wrapped.v, nullptr);
    EXPECT_EQ(variants.DeflateDatum(&wrapped.v, 1), 0);

    const TDR rows = TDRArray(1, variants);
    Slot array;
    // A null handle is an array without elements. The variant still keeps the array type, so it
    // isn't empty.
    UHandle handle = nullptr;
    ASSERT_EQ(JqVariantSetContents(&array.v, &handle, &rows), kNoErr);
    EXPECT_TRUE(array.v->GetType().IsArray());
}

// The flags of conversions and copies have different meanings, so they must not be passed on.
TEST(JqVariant, HoldsABooleanWhateverIsConvertedWithIt)
{
    const uint8_t given = 1;
    for (const ConvertFlags flags : {0, kConvertNoArraysOfMDT, kConvertNoArrays, kConvertTrusted}) {
        Slot wrapped;
        ASSERT_EQ(GetBoolTD().CopyDataConvert(GetJqVariantTD(), &given, &wrapped.v, flags), kNoErr);
        EXPECT_EQ(*static_cast<const uint8_t*>(wrapped.v->GetData()), given) << flags;
    }
}

// Nesting variants again and again reaches a limit. Whatever can be stored can also be written and read.
TEST(JqVariant, DepthHasOneLimit)
{
    const StartedTypes types;
    const TDR& variants = GetJqVariantTD();
    const struct {
        const char* name;
        // Puts the inner variant into the outer one in one particular way. On an error, the inner
        // variant must stay as it was, because the test still writes it afterwards.
        MgErr (*wrap)(JqVariant** outer, JqVariant** inner);
    } ways[] = {
        {"copied", [](JqVariant** outer, JqVariant** inner) { return JqVariantSetContents(outer, inner, &GetJqVariantTD()); }},
        {"handed over", [](JqVariant** outer, JqVariant** inner) { return JqVariantSwapContents(outer, inner, &GetJqVariantTD()); }},
        {"as attribute", [](JqVariant** outer, JqVariant** inner) { return JqVariantSetAttributeByName(outer, "a", inner, GetJqVariantTD()); }},
        {"in an array", [](JqVariant** outer, JqVariant** inner) {
            static const TDR rows = TDRArray(1, GetJqVariantTD());
            UHandle array = nullptr;
            EXPECT_EQ(Set1DArraySizeFromTDR(GetJqVariantTD(), &array, 1), kNoErr);
            // The elements begin after the four bytes of the array's count, so this is the address
            // of element 0.
            EXPECT_EQ(JqVariantCopy(*inner, reinterpret_cast<JqVariant**>(*array + 4)), kNoErr);
            const MgErr err = JqVariantSetContents(outer, &array, &rows);
            // The outer variant has its own copy of the array by now, so the local one is released
            // whether storing succeeded or not.
            rows.DeflateDatum(&array, 1);
            return err;
        }},
        {"in clusters", [](JqVariant** outer, JqVariant** inner) {
            static const TDR clusters = [] {
                TDR type = GetJqVariantTD();
                // Each cluster has a single element, so the data of all 40 together are just the
                // pointer to the inner variant, and its address can be passed as it is.
                for (int32_t i = 0; i < 40; i++)
                    type = TDRCluster(TDWCluster(nullptr) << type);
                return type;
            }();
            return JqVariantSetContents(outer, inner, &clusters);
        }},
    };
    // Nesting costs stack in the thread that walks through it, so the limit is tried on an
    // EngineThread and not on the thread of the test.
    const EngineThread withSmallStack([&] {
        for (const auto& way : ways) {
            SCOPED_TRACE(way.name);
            Slot deepest(GetiL(), 1);
            MgErr err = kNoErr;
            // The bound of 500 only ends the loop if no limit is ever reported. In that case err
            // is still kNoErr and the check below fails.
            for (int32_t i = 0; i < 500 && !err; i++) {
                Slot outer;
                // After a success, the new variant becomes the deepest and the former one is
                // destroyed with outer. After an error, deepest keeps the last variant that was
                // accepted.
                if (!(err = way.wrap(&outer.v, &deepest.v)))
                    std::swap(outer.v, deepest.v);
            }
            EXPECT_EQ(err, kArgErr);
            Slot read;
            EXPECT_EQ(ReadFlatData(variants, FlatData(variants, &deepest.v, 1).c_str(), &read.v, 1), kNoErr);
            EXPECT_EQ(JqVariantCompare(read.v, deepest.v), 0);
        }
    });
}

TEST(JqVariant, AShortRecordCannotAskForMuchMemory)
{
    const StartedTypes types;
    // Both types ask for about a gigabyte. 0x0FFFFFF0 integers of 4 bytes make 0x3FFFFFC0 bytes,
    // close to the 0x3FFFFFF0 of the block.
    TDWArrayInterface numbers(1, GetiL());
    ASSERT_EQ(numbers.SetDimSize(0, FixedSize(0x0FFFFFF0)), kNoErr);
    for (const TDR& type : {TDR(TDRBlock(TDWBlock(0x3FFFFFF0, nullptr))), numbers.CheckIn()})
        EXPECT_GT(RoomOfDefaultValue(*type.GetTDImpPtr()), RoomForData::kUnchecked);
    for (const char* size : {"BFFFFFF0", "3FFFFFF0"}) {  // a fixed size, and a maximum size
        Slot read;
        // The text in the record is empty, so only the size in its type asks for memory.
        const std::string digits = std::string("10008000" "00000001" "00080030") + size + "0001" "0000" "00000000" "00000000";
        EXPECT_EQ(ReadFlatData(GetJqVariantTD(), digits.c_str(), &read.v, 1), kCorruptErr) << size;
    }
}

// Returns the record of a value of that type, without attributes.
static std::string RecordOf(const TDR& type, const std::string& dataDigits)
{
    // The version and type come from the real writer. The digits of the value are appended
    // unchecked, so that callers can give too few of them or wrong ones.
    HandleOutputBuf buffer(0);
    JQDataWriter writer(&buffer, kThisVersion, GetNonSwappingEndianizer());
    writer.WriteU32(kThisVersion);
    writer.WriteTD(type);
    return DigitsOf(*buffer.GetHandle(false), buffer.GetBytesWritten()) + dataDigits + "00000000";
}

TEST(JqVariant, TypesWithoutDataArePassedOver)
{
    const StartedTypes types;
    const std::string digits = RecordOf(TDRFunction(""), "");
    int32_t used = 0;
    // Without a destination, the record is only skipped. The number of bytes used must still cover
    // all of it, or the next datum would be read from the wrong place.
    EXPECT_EQ(ReadFlatData(GetJqVariantTD(), digits.c_str(), nullptr, 1, GetNonSwappingEndianizer(), &used), kNoErr);
    EXPECT_EQ(used, int32_t(digits.size() / 2));
}

TEST(JqVariant, ManyShortValuesCannotAskForMuchMemoryEither)
{
    const StartedTypes types;
    const TDR megabyte = TDRRepeatedBlock(TDWRepeatedBlock(0x100000, GetiB(), nullptr)), text = TDRString(nullptr, 0x100000);
    std::string texts;
    for (int32_t i = 0; i < 40; i++)
        texts += "00000000";
    // The room is counted over the whole record, not for each array. One array of 40 texts of up
    // to 0x100000 bytes asks for 40 megabytes and is accepted below, but two of them in one record
    // ask for 80 and are refused.
    const struct {
        const char* name;
        TDR type;
        std::string digits;
    } cases[] = {
        {"numbers", TDRRepeatedBlock(TDWRepeatedBlock(0x3FFFFFF0, GetiB(), nullptr)), ""},
        {"few large elements", TDRArray(1, megabyte), "000003E8"},
        {"arrays in turn", TDRArray(1, TDRArray(1, text)), "00000002" "00000028" + texts + "00000028" + texts},
    };
    for (const auto& c : cases) {
        Slot read;
        EXPECT_NE(ReadFlatData(GetJqVariantTD(), RecordOf(c.type, c.digits).c_str(), &read.v, 1), kNoErr) << c.name;
        EXPECT_EQ(read.v, nullptr) << c.name;
    }
    Slot one;
    EXPECT_EQ(ReadFlatData(GetJqVariantTD(), RecordOf(TDRArray(1, text), "00000028" + texts).c_str(), &one.v, 1), kNoErr);
}

// A type may ask for much memory. Only the parts whose data are in the record get it.
TEST(JqVariant, MakesNoRoomForWhatIsMissing)
{
    const StartedTypes types;
    const TDR block = TDRBlock(TDWBlock(40000000, nullptr)), text = TDRString(nullptr, 30000000), exactText = TDRString(nullptr, FixedSize(30000000));
    TDWArray exact(1, GetStringTD());
    ASSERT_EQ(exact.SetDimSize(0, FixedSize(10000000)), kNoErr);
    // In most cases the data end long before the type is satisfied. For the blocks, 0xFFFF
    // elements of 1000 bytes would take 65535000 bytes, though only two bytes of data are given.
    // In the last case the text is complete, and the number of attributes after it is wrong.
    const struct {
        const char* name;
        TDR type;
        std::string digits;
    } cases[] = {
        {"a block", block, "0102"},
        {"blocks", TDRArray(1, TDRBlock(TDWBlock(1000, nullptr))), "0000FFFF" "0102"},
        {"numbers", TDRRepeatedBlock(TDWRepeatedBlock(5000000, GetfD(), nullptr)), "0102"},
        {"a bounded text", TDRCluster(TDWCluster(nullptr) << text << GetiL()), "00000001" "41"},
        {"exact texts", TDRArray(1, exactText), "00000003" "00000001" "41"},
        {"an exact array", TDRCluster(TDWCluster(nullptr) << exact.CheckIn() << GetfD()), "00000000"},
        {"a text", GetStringTD(), "001FFFFF" "41"},
        {"variants", TDRArray(1, GetJqVariantTD()), "0001FFFF"},
        {"before damaged attributes", text, "00000001" "41" "80000000"},
    };
    for (const auto& c : cases) {
        Slot read;
        const std::string digits = RecordOf(c.type, c.digits);
        MgErr err = kNoErr;
        // The bytes allocated are measured, not just the error, since a reader could make all the
        // room first and fail afterwards.
        const CallCosts costs = CostsOf([&] { err = ReadFlatData(GetJqVariantTD(), digits.c_str(), &read.v, 1); });
        EXPECT_NE(err, kNoErr) << c.name;
        EXPECT_LT(costs.bytes, 100000u) << c.name;
    }
}

// The second number in statm counts the pages that are resident in memory, so room that was
// allocated but not yet touched isn't included.
static size_t BytesTouched()
{
    size_t all = 0, used = 0;
    std::ifstream("/proc/self/statm") >> all >> used;
    return used * size_t(getpagesize());
}

// Bounded types may have much more room than they use. Memory that is never written to isn't taken from the machine.
TEST(JqVariant, TakesNothingForRoomThatStaysEmpty)
{
    const StartedTypes types;
    // Makes an array type of one dimension. A plain size is a maximum, and one from FixedSize is
    // exact. The size must be set before CheckIn turns the description into a type.
    const auto bounded = [](const TDR& element, int32_t size) {
        TDWArray array(1, element);
        EXPECT_EQ(array.SetDimSize(0, size), kNoErr);
        return TDR(array.CheckIn());
    };
    const struct {
        const char* name;
        TDR type;
        std::string digits;
    } cases[] = {
        {"numbers", bounded(GetfD(), 7000000), "00000001" "3FF0000000000000"},
        {"exactly so many", bounded(GetfD(), FixedSize(7000000)), "00000001" "3FF0000000000000"},
        {"texts", bounded(GetStringTD(), 14000000), "00000001" "00000001" "41"},
        {"a text", TDRString(nullptr, 56000000), "00000001" "41"},
    };
    // This is the room of 7000000 doubles of 8 bytes, and also of the longest text. A reader that
    // cleared all of it would touch four times what the check allows.
    constexpr size_t kRoom = 56000000;
    for (const auto& c : cases) {
        Slot read;
        const std::string digits = RecordOf(c.type, c.digits);
        const size_t before = BytesTouched();
        EXPECT_EQ(ReadFlatData(GetJqVariantTD(), digits.c_str(), &read.v, 1), kNoErr) << c.name;
        // Measured while the slot still holds the value, because its memory may be returned once
        // it is destroyed.
        EXPECT_LT(BytesTouched(), before + kRoom / 4) << c.name;
    }
}

// Each text takes a handle of its own, and time. Memory is allowed only for as many texts as a record of that length can contain.
TEST(JqVariant, AShortRecordCannotAskForMillionsOfTexts)
{
    const StartedTypes types;
    const TDR text = TDRString(nullptr, 10);
    TDWArray bounded(1, text);
    ASSERT_EQ(bounded.SetDimSize(0, 1500000), kNoErr);
    Slot read;
    // The record contains no element, but the type allows 1500000 texts, and the default value
    // alone would need a handle for each.
    EXPECT_EQ(ReadFlatData(GetJqVariantTD(), RecordOf(bounded.CheckIn(), "00000000").c_str(), &read.v, 1), kCorruptErr);
    constexpr uint32_t kMany = 10000000, kEmptyText = 4;
    // The opposite case must pass. An empty text takes 4 bytes in a record, so 40000000 bytes may
    // really contain 10000000 texts, and the room for them is granted.
    EXPECT_TRUE(RoomForData(kMany * kEmptyText).Take(kMany * RoomOfDefaultValue(*text.GetTDImpPtr())));
}

TEST(JqVariant, HoldsHundredsOfThousandsOfShortTexts)
{
    const StartedTypes types;
    const TDR texts = TDRArray(1, TDRString(nullptr, 20));
    Slot written, read;
    UHandle array = nullptr;
    // Real data of this size must not be caught by the limits. 600000 texts need at least 2400000
    // bytes in the record, 4 for each length.
    ASSERT_EQ(Set1DArraySizeFromTDR(TDRArray(texts).GetEltTD(), &array, 600000), kNoErr);
    ASSERT_EQ(JqVariantSwapContents(&written.v, &array, &texts), kNoErr);
    // After the swap, the handle holds what the slot contained before, and that is released here.
    texts.DeflateDatum(&array, 1);
    EXPECT_EQ(ReadFlatData(GetJqVariantTD(), FlatData(GetJqVariantTD(), &written.v, 1).c_str(), &read.v, 1), kNoErr);
    EXPECT_TRUE(read.v);
}

TEST(JqVariant, OldRecordsAreWrittenOnceForEachLevel)
{
    // Static, because the procedure below can't capture anything and has to reach the counter. It
    // is reset for when the test runs again in the same process.
    static int32_t written;
    written = 0;
    SetWriteOldTDProc([](JQDataWriter* writer, const TDR&) { return written++, writer->WriteU32(0); });
    Slot deepest(GetiL(), 7);
    // Twenty levels around the number make 21 variants, and so 21 types to write. Writing each
    // level twice, once for its size and once for its bytes, would double the work with every
    // level.
    for (int32_t i = 0; i < 20; i++) {
        Slot outer;
        ASSERT_EQ(JqVariantSetContents(&outer.v, &deepest.v, &GetJqVariantTD()), kNoErr);
        std::swap(outer.v, deepest.v);
    }
    const std::string digits = FlatData(GetJqVariantTD(), &deepest.v, 1, 0x08002183);
    SetWriteOldTDProc(nullptr);
    EXPECT_EQ(written, 21);
    // Each record takes 12 bytes and the number 4, so 21 * 12 + 4 = 256 = 0x100. That includes the
    // length itself, as the 512 digits show.
    EXPECT_EQ(digits.substr(0, 8), "00000100");  // the size of 21 records, each of a length, a type and a count, and of one number
    EXPECT_EQ(digits.size(), 512u);
}

// Up to version 8.0, a record began with its length, and contained its types in place.
TEST(JqVariant, KeepsAttributesInTheOldestRecords)
{
    constexpr uint32_t kOldVersion = 0x07108001;
    const StartedTypes types;
    SetReadOldTDProc(DoReadOldTD);
    SetWriteOldTDProc(DoWriteOldTD);
    const Text unit("volts");
    Slot written(GetiL(), 7), inner(GetiL(), 10), read;
    ASSERT_EQ(JqVariantCStrSetStringAttr(&inner.v, "unit", unit.h), kNoErr);
    ASSERT_EQ(JqVariantCStrSetStringAttr(&written.v, "unit", unit.h), kNoErr);
    ASSERT_EQ(JqVariantSetAttributeByName(&written.v, "range", &inner.v, GetJqVariantTD()), kNoErr);
    // Appends four bytes of a following datum, to show that reading stops at the end of the
    // record.
    const std::string digits = FlatData(GetJqVariantTD(), &written.v, 1, kOldVersion) + "0000002A";
    int32_t used = 0;
    EXPECT_EQ(ReadFlatData(GetJqVariantTD(), digits.c_str(), &read.v, 1, GetNonSwappingEndianizer(), &used, kOldVersion), kNoErr);
    // The procedures are shared by the whole process, so they are removed before the checks, some
    // of which can leave the test early.
    SetReadOldTDProc(nullptr);
    SetWriteOldTDProc(nullptr);
    EXPECT_EQ(size_t(used), digits.size() / 2 - 4);  // the rest belongs to the next datum
    ASSERT_EQ(NamesOf(read.v), "range unit ");
    EXPECT_EQ(*static_cast<const int32_t*>(read.v->GetData()), 7);
    // The attribute was set from a variant, and it is that variant itself, not one wrapped around
    // it. Its data are the number 10 directly, and it has its own unit.
    const JqVariant& kept = *read.v->GetAttributes().at("range");
    EXPECT_EQ(*static_cast<const int32_t*>(kept.GetData()), 10);
    EXPECT_EQ(TextOf(*static_cast<const LStrHandle*>(kept.GetAttributes().at("unit")->GetData())), "volts");
}

TEST(JqVariant, AnswersWithoutMemory)
{
    // These are static so that the functions below can use them without capturing, as only such
    // lambdas convert to plain function pointers.
    static Text text("a text of some length"), name("name");
    static Slot source(GetStringTD(), text.h), filled(GetStringTD(), text.h);
    for (const char* attribute : {"a", "b"})
        ASSERT_EQ(JqVariantCStrSetStringAttr(&filled.v, attribute, text.h), kNoErr);
    static const TDR strings = GetStringTD(), variants = GetJqVariantTD();
    const struct {
        const char* what;
        // Returns kNoErr or kMemErr only. Calls with another expected result, such as the search
        // for an attribute that doesn't exist, turn it into kNoErr.
        MgErr (*call)(JqVariant** slot);
    } cases[] = {
        {"copy", [](JqVariant** slot) { return JqVariantCopy(filled.v, slot); }},
        {"set", [](JqVariant** slot) { return JqVariantSetContents(slot, &text.h, &strings); }},
        {"get", [](JqVariant**) { LText to; TDR type = strings; return JqVariantGetContents(filled.v, &to.h, &type); }},
        {"swap", [](JqVariant** slot) { LText to; return JqVariantSwapContents(slot, &to.h, &strings); }},
        {"variant", [](JqVariant** slot) { MgErr err = JqVariantAllocateIfNeeded(slot); return err ? err : JqVariantSetVariant(slot, filled.v); }},
        {"nested", [](JqVariant** slot) { return JqVariantSetContents(slot, &filled.v, &variants); }},
        {"number", [](JqVariant** slot) { MgErr err = JqVariantAllocateIfNeeded(slot); return err ? err : JqVariantSetDBL(*slot, 1); }},
        {"created", [](JqVariant** slot) { return JqVariantCreateJqVariantInVariant(slot); }},
        {"attribute", [](JqVariant** slot) { return JqVariantCStrSetStringAttr(slot, "name", text.h); }},
        {"number attribute", [](JqVariant** slot) { return JqVariantPStrSetUI32Attr(slot, reinterpret_cast<ConstPStr>("\4name"), 5); }},
        {"variant attribute", [](JqVariant** slot) { return JqVariantPStrSetJqVariantAttr(slot, reinterpret_cast<ConstPStr>("\4name"), filled.v); }},
        {"attribute read", [](JqVariant**) { LText to; return JqVariantCStrGetStringAttr(&filled.v, "a", &to.h); }},
        {"attribute by text", [](JqVariant** slot) { return JqVariantLStrSetAttribute(slot, name.h, &text.h, strings, nullptr); }},
        {"no attribute by text", [](JqVariant**) { bool found; MgErr err = JqVariantLStrGetAttribute(&filled.v, name.h, nullptr, strings, &found); return err == kMemErr ? err : kNoErr; }},
        {"all attributes", [](JqVariant**) {
            // Both start as null and are disposed after a failure too, because one may have been
            // made before memory ran out.
            _LStrArray** names = nullptr;
            JqVariantArray** values = nullptr;
            MgErr err = JqVariantGetAllAttributes(filled.v, &names, &values);
            DisposeJqVariantAttrNameArrHdl(names);
            DisposeJqVariantAttrValueArrHdl(values);
            return err;
        }},
        {"destroyed", [](JqVariant**) { Slot copy; MgErr err = JqVariantCopy(filled.v, &copy.v); return err ? err : JqVariantAttributeDestroy(&copy.v, nullptr, nullptr); }},
        {"compare", [](JqVariant**) { return JqVariantCompare(filled.v, filled.v) == 0 ? kNoErr : kMemErr; }},
    };
    DebugLines lines;
    for (const auto& c : cases)
        ForEachFailingAllocation([&] {
            Slot slot;
            // Starts as an error that isn't accepted below, so a call that throws can't be taken
            // for a success.
            MgErr err = kFailureErr;
            // Running out of memory must arrive as an error code, and an exception must not reach
            // the caller.
            EXPECT_NO_THROW(err = c.call(&slot.v)) << c.what;
            EXPECT_TRUE(err == kNoErr || err == kMemErr) << c.what << ' ' << err;
            // Tells the loop whether the call got through in spite of the failing allocation.
            return err == kNoErr;
        });
}
