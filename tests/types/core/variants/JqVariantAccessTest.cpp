/*
 * Checks typed access to a JqVariant through its own methods, then through its table of functions.
 * The tests give a variant a type with SetContents, write a value, and read it back in other
 * forms, so they show which conversions are allowed and which end in an error code. The last test
 * treats variants as an outside module would, by index into the table, and also lets a variant be
 * filled by an object that is no JqVariant.
 */
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "support/Texts.h"
#include "text/strings/StringUtils.h"
#include "types/core/CFQLStr.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/numbers/TDVoid.h"
#include <gtest/gtest.h>

// SetI32 converts the 7 to the type in place instead of changing that type. The imaginary part
// starts at 1, so a result of 0 proves that GetC64 wrote it. Numbers can't be read as booleans.
TEST(JqVariantAccess, ConvertsNumbersAndKeepsTheirType)
{
    for (const TDR& type : {GetiW(), GetuQ(), GetfS(), GetfD(), GetcD()}) {
        JqVariant variant;
        ASSERT_EQ(variant.SetContents(nullptr, type), kNoErr);
        EXPECT_EQ(variant.SetI32(7), kNoErr);
        EXPECT_TRUE(variant.GetType() == type);
        double real = 0, re = 0, im = 1;
        uint64_t integer = 0;
        EXPECT_EQ(variant.GetF64(&real), kNoErr);
        EXPECT_EQ(variant.GetUI64(&integer), kNoErr);
        EXPECT_EQ(variant.GetC64(&re, &im), kNoErr);
        EXPECT_EQ(std::tuple(real, integer, re, im), std::tuple(7.0, 7u, 7.0, 0.0)) << type.GetTypeCode();
        int32_t truth = 0;
        EXPECT_EQ(variant.GetBool(&truth), kNoTypedAccessErr);
    }
}

TEST(JqVariantAccess, ReachesIntoAVariantInTheVariant)
{
    JqVariant variant;
    ASSERT_EQ(variant.SetContents(nullptr, GetJqVariantTD()), kNoErr);
    int32_t number = 0, truth = 0;
    EXPECT_EQ(variant.GetI32(&number), kMismatchedTypeErr);  // the variant contains nothing yet
    // Writing fills the inner variant, which a read doesn't do. 70000 doesn't fit into 16 bits, so
    // a shortened value would be noticed.
    EXPECT_EQ(variant.SetI32(70000), kNoErr);
    EXPECT_EQ(variant.GetI32(&number), kNoErr);
    EXPECT_EQ(number, 70000);
    // A nonzero truth value is stored as 1, so the 9 comes back as 1.
    EXPECT_EQ(variant.SetBool(9), kNoErr);
    EXPECT_EQ(variant.GetBool(&truth), kNoErr);
    EXPECT_EQ(truth, 1);
    EXPECT_TRUE(variant.GetType().IsJqVariant());
}

TEST(JqVariantAccess, ExchangesTexts)
{
    const LStrHandle source = NewLStrFromStdString("text");
    CFQLStr text(source), out(nullptr);
    // The text is used after this, so the CFQLStr must not depend on the source handle.
    DSDisposeHandle(source);
    JqVariant variant;
    // Without a type, the variant refuses the text. It has to be given the string type first.
    EXPECT_EQ(variant.SetFQStr(&text), kNoTypedAccessErr);
    ASSERT_EQ(variant.SetContents(nullptr, GetStringTD()), kNoErr);
    EXPECT_EQ(variant.SetI32(1), kNoTypedAccessErr);
    EXPECT_EQ(variant.SetFQStr(&text), kNoErr);
    EXPECT_EQ(variant.GetFQStr(&out), kNoErr);
    EXPECT_EQ(std::string(out.GetReadPtr(), size_t(out.GetSize())), "text");
    // An empty text must replace the four characters in the variant, and then those in out.
    EXPECT_EQ(text.SetSize(0, true), kNoErr);
    EXPECT_EQ(variant.SetFQStr(&text), kNoErr);
    EXPECT_EQ(variant.GetFQStr(&out), kNoErr);
    EXPECT_EQ(out.GetSize(), 0);
}

TEST(JqVariantAccess, HandsOutCopiesOfPaths)
{
    ASSERT_EQ(PathManager_Service::Instance()->Init(), kNoErr);
    {
        // This block ends before Uninit, so that both variants and their paths are gone while the
        // path manager still runs.
        Path path = FMakePath(nullptr, kAbsPathCode, static_cast<PStr>(PText("a")), nullptr);
        JqVariant inner, outer;
        ASSERT_EQ(inner.SetContents(&path, GetPathTD()), kNoErr);
        // The datum of a variant type is a pointer to a variant, so SetContents gets the address
        // of that pointer.
        const JqVariant* const nested = &inner;
        ASSERT_EQ(outer.SetContents(&nested, GetJqVariantTD()), kNoErr);
        for (const JqVariant* variant : {&inner, &outer}) {
            Path copy = nullptr;
            EXPECT_EQ(variant->GetPath(&copy), kNoErr);
            EXPECT_TRUE(FPathEqual(copy, path));
            FDestroyPath(&copy);
        }
        FDestroyPath(&path);
    }
    EXPECT_EQ(PathManager_Service::Instance()->Uninit(), kNoErr);
}

TEST(JqVariantAccess, TellsKindAndShape)
{
    const struct {
        TDR type;
        uint16_t topType;
    } cases[] = {{GetuW(), 0x0201}, {GetfD(), 0x0402}, {GetBoolTD(), 0x0102}, {GetStringTD(), 0x0900}, {GetJqVariantTD(), 0x0902}, {GetVoidTD(), 0}};
    for (const auto& c : cases) {
        JqVariant variant;
        ASSERT_EQ(variant.SetContents(nullptr, c.type), kNoErr);
        EXPECT_EQ(variant.GetTopType(), c.topType);
        EXPECT_EQ(variant.GetNumDims(), 0);
        EXPECT_EQ(variant.GetDimSize(0), -1);
    }

    JqVariant variant;
    ASSERT_EQ(variant.SetContents(nullptr, TDRArray(1, GetiL())), kNoErr);
    EXPECT_EQ(variant.GetDimSize(0), 0);
    // Resizes the array inside the variant through its data. The variant must report the new size
    // of 3 afterwards, so it can't rely on a size noted earlier.
    ASSERT_EQ(Set1DArraySizeFromTDR(GetiL(), static_cast<UHandle*>(variant.GetData()), 3), kNoErr);
    EXPECT_EQ(variant.GetNumDims(), 1);
    EXPECT_EQ(variant.GetTotalEltCount(), 3);
    EXPECT_EQ(variant.GetDimSize(0), 3);
    EXPECT_EQ(variant.GetDimSize(1), -1);
}

// Plays a variant of an outside module: it knows only the table of functions, and calls back.
struct ForeignValue {
    // Must stay the first field, because callers find the table through the first pointer of an
    // object.
    const void* const* table;
    int32_t asked;
};

TEST(JqVariantAccess, IsReadAndFilledByItsTable)
{
    JqVariant source, copy;
    double pi = 3.25;
    ASSERT_EQ(source.SetContents(&pi, GetfD()), kNoErr);
    const int32_t unit = 5;
    ASSERT_EQ(source.SetAttribute("unit", &unit, GetiL()), kNoErr);
    EXPECT_EQ(copy.SetFlexData(&source), 0);
    EXPECT_TRUE(copy.HasAttributeNamed("unit"));
    JqVariant other;
    EXPECT_EQ(copy.GetFlexData(&other), 0);
    // Copying a variant onto itself must keep its value and attributes, which the comparison with
    // the source confirms.
    EXPECT_EQ(other.SetFlexData(&other), 0);
    EXPECT_EQ(JqVariantCompare(&source, &other), 0);

    // Places in the table: 3 functions of IUnknown, 16 GetF64, 27 SetFlexData, 58 the deleting destructor.
    auto table = [](JqVariant& variant) { return *reinterpret_cast<void** const*>(&variant); };
    double value = 0;
    reinterpret_cast<int32_t (*)(JqVariant*, double*)>(table(source)[16])(&source, &value);
    EXPECT_EQ(value, 3.25);

    // All places but 28 stay null, so a call of any other function of the foreign object would
    // crash the test.
    void* places[59] = {};
    places[28] = reinterpret_cast<void*>(+[](ForeignValue* self, IFlexData* destination) {
        self->asked++;
        return destination->SetF64(1.5);
    });
    ForeignValue foreign = {places, 0};
    // The copy can't read the foreign object directly. It passes itself as the destination, and
    // the function at place 28 calls back to store 1.5 over the old 3.25.
    EXPECT_EQ(copy.SetFlexData(reinterpret_cast<IFlexData*>(&foreign)), 0);
    EXPECT_EQ(foreign.asked, 1);
    EXPECT_EQ(copy.GetF64(&value), kNoErr);
    EXPECT_EQ(value, 1.5);

    auto* const kept = new JqVariant;
    kept->AddRef();
    // The variant is used again below, so this pair of calls must leave it alive. The destructor
    // in the table then frees it.
    kept->Release();
    EXPECT_TRUE(kept->IsEmpty());
    reinterpret_cast<void (*)(JqVariant*)>(table(*kept)[58])(kept);
}
