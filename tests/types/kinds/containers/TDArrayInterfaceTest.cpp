/*
 * Tests arrays that are reached through a reference-counted object instead of a plain handle. The
 * fixture installs a function that makes a StringsObject when the type needs a new object, and
 * each StringsObject counts itself in gObjects, so the fixture can tell at the end whether all
 * were released. The tests save, copy, convert, read and release such data, and try an object that
 * holds no array.
 */
#include "types/kinds/containers/TDArrayInterface.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/ArrayObject.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/VisitedKind.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDInterfaceToData.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"

namespace {
int32_t gObjects;

struct StringsObject final : ArrayObject {
    explicit StringsObject(UHandle array, bool hasArray = true) : ArrayObject(array, hasArray)
    {
        // The creator holds the first reference, so a single Release deletes the object.
        references = 1;
        gObjects++;
    }
    ~StringsObject()
    {
        // The element type is fixed to strings here, so these objects only suit types such as
        // m_td.
        TDRArray(1, GetStringTD()).DeflateDatum(&array, true);
        gObjects--;
    }
    uint32_t Release() override
    {
        // The count is kept in a local, because references is gone after the object deletes
        // itself.
        const uint32_t left = --references;
        if (!left)
            delete this;
        return left;
    }
};

class TDArrayInterfaceTest : public testing::Test {
protected:
    TDArrayInterfaceTest()
    {
        SetNewArrayObjectProc([](const TDR&, UHandle array, IUnknown** object) -> MgErr { return *object = new StringsObject(array), kNoErr; });
    }
    ~TDArrayInterfaceTest()
    {
        // The function is set globally, so it is taken back before the next test.
        SetNewArrayObjectProc(nullptr);
        EXPECT_EQ(gObjects, 0);
    }

    // This has to stand before m_td: members are made in the order of their declaration, and m_td
    // is created while m_types exists.
    AlignedTypes m_types;
    const TDR m_td = TDRArrayInterface(1, GetStringTD());
};
// These are the two texts "a" and "bb", in 4 + (4 + 1) + (4 + 2) = 15 bytes.
constexpr char kTexts[] = "00000002" "00000001" "61" "00000002" "6262";
}  // namespace

TEST_F(TDArrayInterfaceTest, KindsAreSavedSharedAndVisited)
{
    const struct {
        const char* kind;
        TDR td;
        const char* record;
    } cases[] = {
        {"ArrayInterface", TDRArrayInterface(2, GetVoidTD()), "00040000" "001000A0" "0002" "FFFFFFFF" "FFFFFFFF" "0000"},
        {"InterfaceToData", TDRInterfaceToData(true), "000500A1" "01"},
        {"InterfaceToData", TDRInterfaceToData(false), "000500A1" "00"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(FlatRecord(c.td), c.record);
        EXPECT_EQ(VisitedKind::Of(c.td), c.kind);
        EXPECT_EQ(c.td.CloneOrCheckOut().CheckIn(), c.td);
    }
    EXPECT_EQ(ReadRecord("000500A1" "00"), cases[2].td);
    // This record ends without the last byte; for version 0x10002236 that is read as true.
    EXPECT_EQ(ReadRecord("000400A1", 0x10002236), cases[1].td);
    EXPECT_EQ(cases[1].td.CmpTD(cases[2].td, 0), uint32_t(kDiffType));
}

TEST_F(TDArrayInterfaceTest, WorksOnTheArrayBehindTheObject)
{
    TestDatum datum(m_td, kTexts), copy(m_td, "00000001" "00000001" "63");
    EXPECT_EQ(gObjects, 2);
    EXPECT_EQ(datum.Digits(), kTexts);
    HandleOutputBuf unused(0);
    JQDataWriter writer(&unused, kThisVersion, GetNonSwappingEndianizer());
    EXPECT_EQ(m_td.FlatDataSize(&writer, datum.Data()), int32_t(strlen(kTexts) / 2));

    ASSERT_EQ(m_td.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
    EXPECT_EQ(copy.Digits(), kTexts);
    ASSERT_EQ(m_td.ResetToDefaultData(datum.Data()), kNoErr);
    EXPECT_EQ(datum.Digits(), "00000000");
    EXPECT_EQ(copy.Digits(), kTexts) << "the copy shares its strings with the original";

    void* none = nullptr;
    // A null object counts as an empty array. The destination keeps its own object, so there are
    // still two.
    ASSERT_EQ(m_td.CopyData(&none, copy.Data(), nullptr, 0), kNoErr);
    EXPECT_EQ(copy.Digits(), "00000000");
    EXPECT_EQ(gObjects, 2);
    int32_t used = 0;
    EXPECT_EQ(ReadFlatData(m_td, kTexts, nullptr, 1, GetNonSwappingEndianizer(), &used), kNoErr);
    EXPECT_EQ(used, int32_t(strlen(kTexts) / 2));
}

TEST_F(TDArrayInterfaceTest, ConvertsFromAndToPlainArrays)
{
    TestDatum plain(TDRArray(1, GetStringTD()), kTexts), interface(m_td), back(TDRArray(1, GetStringTD()));
    ASSERT_EQ(TDRArray(1, GetStringTD()).CopyDataConvert(m_td, plain.Data(), interface.Data(), 0), kNoErr);
    EXPECT_EQ(interface.Digits(), kTexts);
    ASSERT_EQ(m_td.CopyDataConvert(TDRArray(1, GetStringTD()), interface.Data(), back.Data(), 0), kNoErr);
    EXPECT_EQ(back.Digits(), kTexts);
    EXPECT_NE(GetiL().CopyDataConvert(m_td, "abcd", interface.Data(), 0), kNoErr);
}

TEST_F(TDArrayInterfaceTest, RefusesObjectsWithoutAnArray)
{
    DebugLines lines;
    // This object says that it has no array. The test owns its one reference until DeflateDatum
    // with true releases it.
    IUnknown* other = new StringsObject(nullptr, false);
    TestDatum datum(m_td, kTexts);
    EXPECT_EQ(m_td.CopyData(&other, datum.Data(), nullptr, 0), kFailureErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "TDArrayInterfaceImp::CopyData : pSrc was not a CJQArray"}}));
    EXPECT_EQ(m_td.ResetToDefaultData(&other), kFailureErr);
    EXPECT_EQ(ReadFlatData(m_td, kTexts, &other, 1), kFailureErr);
    EXPECT_EQ(datum.Digits(), kTexts);
    // Without disposal the object stays as it is; with it, the object is released and the pointer
    // cleared.
    EXPECT_EQ(m_td.DeflateDatum(&other, false), 0);
    EXPECT_EQ(m_td.DeflateDatum(&other, true), 4);
    EXPECT_EQ(other, nullptr);

    SetNewArrayObjectProc(nullptr);  // as in an engine without array objects
    void* none = nullptr;
    // The destination is null, so a new object would be needed to copy into.
    EXPECT_EQ(m_td.CopyData(datum.Data(), &none, nullptr, 0), kNotSupportedErr);
    EXPECT_EQ(none, nullptr);
}
