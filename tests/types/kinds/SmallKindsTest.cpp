// The common properties of all kinds without elements, one line for each kind.
#include "support/DebugLines.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/numbers/NumericArrayTDs.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDCStr.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDPict.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/refnums/TDTag.h"
#include "types/kinds/texts/TDSubString.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/VisitedKind.h"
#include <gmock/gmock.h>

namespace {
struct Wide : ITargetPlatformAlignment {
    int32_t GetCacheAlignment() const override { return 8; }
    int32_t GetAlignment() const override { return 8; }
    int32_t GetCurrentSpecialClusterRules() const override { return 0; }
    int32_t GetPtrSize() const override { return 8; }
    QuadChar GetCodeID() const override { return 0; }
    int32_t GetNumSize(TDTypeCode) const override { return 0; }
};

struct KindCase {
    const char* kind;  // the name of the visitor's function
    TDR td;            // labelled "a"
    const char* record;
    int32_t size, wideSize;
    TDR shared;        // the built-in type
};

std::vector<KindCase> Kinds()
{
    return {
        {"Boolean", TDRBoolean("a"), "0006 4021 0161", 1, 1, GetBoolTD()},
        {"BooleanU16", TDRBooleanU16("a"), "0006 4020 0161", 2, 2, {}},
        {"Void", TDRVoid("a"), "0006 4000 0161", 0, 0, GetVoidTD()},
        {"Ptr", TDRPtr("a"), "0006 4080 0161", 4, 8, {}},
        {"CStr", TDRCStr("a"), "0006 4034 0161", 4, 4, {}},
        {"PStr", TDRPStr("a"), "0006 4035 0161", 4, 4, {}},
        {"String", TDRString("a"), "000A 4030 FFFFFFFF 0161", 4, 8, GetStringTD()},
        {"SubString", TDRSubString("a"), "000A 403F FFFFFFFF 0161", 12, 24, GetSubStringTD()},
        {"Path", TDRPath("a"), "000A 4032 FFFFFFFF 0161", 4, 4, GetPathTD()},
        {"Pict", TDRPict("a"), "000A 4033 FFFFFFFF 0161", 4, 8, GetPictTD()},
    };
}
}  // namespace

TEST(SmallKinds, AreBuiltSharedSavedAndVisited)
{
    const StartedTypes types;
    Wide wide;
    for (const KindCase& c : Kinds()) {
        SCOPED_TRACE(c.kind);
        EXPECT_EQ(DigitsOf(BytesOf(c.record).data(), BytesOf(c.record).size()), FlatRecord(c.td));
        EXPECT_EQ(ReadRecord(c.record), c.td);
        EXPECT_EQ(c.td.DataSize(), c.size);
        EXPECT_EQ(c.td.DataSize(&wide), c.wideSize);
        EXPECT_EQ(VisitedKind::Of(c.td), c.kind);

        TDW writable = c.td.CloneOrCheckOut();
        EXPECT_EQ(VisitedKind::Of(writable), c.kind + std::string(" writable"));
        EXPECT_EQ(writable.CheckIn(), c.td);
        writable.ClearName();
        if (c.shared) {
            EXPECT_EQ(writable.CheckIn(), c.shared);
        }
    }
}

TEST(SmallKinds, AreEqualToNoOther)
{
    const StartedTypes types;
    const std::vector<KindCase> kinds = Kinds();
    for (const KindCase& a : kinds)
        for (const KindCase& b : kinds) {
            TDW unnamed = b.td.CloneOrCheckOut();
            unnamed.ClearName();
            EXPECT_EQ(a.td.CmpTD(unnamed.View(), 0) == 0, a.td == b.td) << a.kind << " " << b.kind;
        }
}

TEST(TDCStr, CopiesTheWord)
{
    DebugLines lines;
    uint32_t from = 0x12345678, to = 0;
    EXPECT_EQ(TDRCStr("a").CopyData(&from, &to, nullptr, 0), kNoErr);
    EXPECT_EQ(to, from);
    EXPECT_EQ(TDRCStr("a").CopyDataConvert(TDRPStr("a"), &from, &to, 0), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "CopyDataConvert tcDst=0x00000035, tcSrc=0x00000034"}}));
}

TEST(TDVoid, ConvertsToNothingElse)
{
    DebugLines lines;
    uint8_t to = 5;
    EXPECT_EQ(GetVoidTD().CopyDataConvert(TDRVoid("other"), &to, &to, 0), kNoErr);
    EXPECT_TRUE(lines.Take().empty());
    EXPECT_EQ(GetVoidTD().CopyDataConvert(GetBoolTD(), &to, &to, 0), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "CopyDataConvert:  cannot convert void type to non void type"}}));
    EXPECT_EQ(to, 5);
    EXPECT_EQ(GetVoidTD().DefinedType(1), 0);
}

TEST(TDPtr, NeverTravels)
{
    const uint32_t pointers[3] = {1, 2, 3};
    const TDR td = TDRPtr(nullptr);
    EXPECT_EQ(FlatData(td, pointers, 3), "");
    EXPECT_EQ(FlatData(td, pointers, 3, 0x08602025), "000000000000000000000000");

    const struct {
        uint32_t version;
        int32_t used;
    } cases[] = {{0x08602025, 12}, {0x08602026, 0}};
    for (const auto& c : cases) {
        PreflightOutputBuf counter;
        JQDataWriter writer(&counter, c.version, GetNonSwappingEndianizer());
        EXPECT_EQ(td.FlatDataSize(&writer, pointers), c.used / 3);
        uint32_t read[4] = {7, 7, 7, 7};
        int32_t used = -1;
        EXPECT_EQ(ReadFlatData(td, "000000010000000200000003", read, 3, GetNonSwappingEndianizer(), &used, c.version), kNoErr);
        EXPECT_EQ(used, c.used);
        EXPECT_THAT(read, testing::ElementsAre(0, 0, 0, 7));
    }
}

TEST(TDPtrTo, HoldsAnElement)
{
    const StartedTypes types;
    const TDRPtrTo td = TDRPtrTo(TDWPtrTo(GetBoolTD(), "a"));
    EXPECT_EQ(td.GetEltTD(), GetBoolTD());
    EXPECT_EQ(VisitedKind::Of(td), "PtrTo");
    EXPECT_EQ(td.DataSize(), 4);
    EXPECT_EQ(td.CmpTD(TDRPtrTo("a"), 0), 0u);
    EXPECT_FALSE(TDRPtrTo(GetPtrToTD()).GetEltTD());
}

TEST(NumericArrayTDs, HaveOneVariableDimension)
{
    const struct {
        const TDR& array;
        const TDR& element;
    } cases[] = {{GetIbyt1DTD(), GetiB()}, {GetInt1DTD(), GetiW()}, {GetLong1DTD(), GetiL()}, {GetQuad1DTD(), GetiQ()},
                 {GetUbyt1DTD(), GetuB()}, {GetUWord1DTD(), GetuW()}, {GetULong1DTD(), GetuL()}, {GetUQuad1DTD(), GetuQ()},
                 {GetSingle1DTD(), GetfS()}, {GetDbl1DTD(), GetfD()}};
    for (const auto& c : cases) {
        const TDRArray array(c.array);
        EXPECT_EQ(array.GetEltTD(), c.element);
        EXPECT_EQ(array.GetNumDims(), 1u);
        EXPECT_EQ(array.GetDimSize(0), kVariableSize);
    }
    EXPECT_EQ(&GetDbl1DTD(), &GetDbl1DTD());
}

TEST(GetErrorIOCTD, IsAnErrorCluster)
{
    EXPECT_TRUE(GetErrorIOCTD().IsErrorCluster(0));
}

TEST(MakeDefault, KnowsThePlainTypes)
{
    DebugLines lines;
    const struct {
        int32_t code;
        const TDR& td;
    } cases[] = {{kTCVoid, GetVoidTD()}, {kTCBoolean, GetBoolTD()}, {kTCString, GetStringTD()}, {kTCPath, GetPathTD()},
                 {kTCPict, GetPictTD()}, {kTCTag, GetTagTD()}, {kTCSubString, GetSubStringTD()}, {kTCUnitFloat32, GetfS()}};
    for (const auto& c : cases)
        EXPECT_EQ(MakeDefault(TDTypeCode(c.code)), c.td.GetTDImpPtr()) << c.code;
    EXPECT_TRUE(lines.Take().empty());
    EXPECT_FALSE(MakeDefault(kTCBooleanU16));
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "MakeDefault for type 0x00000020 not supported yet"}}));
}
