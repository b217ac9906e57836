/*
 * Feeds flat records to UnflattenTD and checks the descriptors that come out. Records from the
 * table shared with the writer's tests must give the type that the row builds by hand, and damaged
 * or unsupported ones must give an empty TDR together with the expected report. Further tests
 * check where the context of a descriptor comes from and how deep types may be nested. Types have
 * to be started first, so the fixtures hold a StartedTypes and the plain tests create one.
 */
#include "types/flat/FlatReader.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/DataDepth.h"
#include "types/flat/FlatRecords.h"
#include "types/kinds/refnums/TDDotNet.h"

namespace {
// The bytes belong to this call and are gone when it returns, so the callers look at a descriptor
// whose record no longer exists. The context is null, which is why managed types are refused here.
TDR Read(const char* digits, uint32_t version = gJQAPIVersion)
{
    const std::string bytes = BytesOf(digits);
    return TDIterReadWrite::UnflattenTD(FlatTD(bytes.data(), bytes.size()), nullptr, version);
}
}  // namespace

class FlatReader : public testing::TestWithParam<FlatRecordCase> {
    // A fixture is made anew for each test, so this member is there before the body runs and
    // before the row's td() builds its type.
    StartedTypes m_types;
};

TEST_P(FlatReader, GivesTheSharedDescriptor)
{
    const FlatRecordCase& c = GetParam();
    const TDR td = Read(c.record, c.version), expected = c.td();
    // Stops the test on an empty result, since the next check calls a method of td.
    ASSERT_TRUE(td);
    EXPECT_EQ(td.CmpTD(expected, 0), 0u);
    EXPECT_EQ(td, expected);
}

INSTANTIATE_TEST_SUITE_P(Kinds, FlatReader, testing::ValuesIn(kFlatRecords), [](const auto& info) { return info.param.name; });

struct RefusedCase {
    const char* name;
    const char* record;
    // A part of the expected text is enough, as in "type code 17". The codes in reports are
    // decimal: 0065 in a record appears as 101.
    const char* report;
};
class FlatReaderRefuses : public testing::TestWithParam<RefusedCase> {
    StartedTypes m_types;
};

TEST_P(FlatReaderRefuses, WithoutADescriptor)
{
    // Must exist before Read() is called, or the reports of the refusal wouldn't be collected.
    DebugLines lines;
    EXPECT_FALSE(Read(GetParam().record));
    std::string reports;
    // The lines are joined so that one search covers them and a failure can print them together.
    // The line break keeps a text from matching across two reports.
    for (const DebugLine& line : lines.Take())
        reports += line.text + '\n';
    EXPECT_NE(reports.find(GetParam().report), std::string::npos) << reports;
}

// Several rows break the sizes instead of the codes. In LongerPart the cluster has 10 bytes and
// its part begins at byte 6, so 4 bytes are left for a part that claims 6. In MissingPart the
// count is 2, but the record ends after the first part.
INSTANTIATE_TEST_SUITE_P(Records, FlatReaderRefuses, testing::Values(
    RefusedCase{"Nothing", "", ""},
    RefusedCase{"AlignmentMarker", "0004 0065", "ConstructEltTD(): type code 101 is invalid."},
    RefusedCase{"AttributeOfInt8", "0006 0011 0000", "type code 17"},
    RefusedCase{"Flavor", "0006 0054 0004", "MDT flavor 4 is invalid."},
    RefusedCase{"RefnumKind", "0006 0070 000A", "refnum kind 10 is invalid."},
    RefusedCase{"ExtDataKind", "0006 0084 0004", "ExtData type kind 4 is invalid."},
    RefusedCase{"ManagedRefnum", "0008 0070 0018 1000", "Must supply a JQContext for a .NET refnum"},
    RefusedCase{"UnknownPart", "000E 0050 0002 0004 0003 0004 0065", "type code 101"},
    RefusedCase{"PartOfNoSize", "000A 0050 0001 0000 0003", ""},
    RefusedCase{"LongerPart", "000A 0050 0001 0006 0003", ""},
    RefusedCase{"MissingPart", "000A 0050 0002 0004 0003", ""},
    RefusedCase{"FixedPointFarFromItsPoint", "0024 005F 0351 0010 80000000 C020000000000000 401FFFC000000000 3F30000000000000", ""},
    RefusedCase{"TypeBlockOfNothing", "0004 0061", ""},
    RefusedCase{"VoidBlockOfNothing", "0004 0062", ""},
    RefusedCase{"RepeatedBlockOfNothing", "0006 0064 0004", ""},
    RefusedCase{"ClassWithoutName", "000E 0070 001E 0000 00000000 0000", "Failed to construct a TDUDClassInstDAZuImp.  Error 74"}),
    [](const auto& info) { return info.param.name; });

TEST(FlatReaderContext, ComesFromARecordOfThisProcessOnly)
{
    StartedTypes types;
    // The address is just compared, never read through, so no object is needed there. It is static
    // because the lambda below must have no capture to become a function pointer.
    static const JQContext* const kContext = reinterpret_cast<const JQContext*>(0x1000);
    SetContextFromCookieProc([](uint32_t cookie) { return cookie == 7 ? kContext : nullptr; });
    const std::string bytes = BytesOf("000E 0070 001E 0000 00000007 0163");
    const FlatTD record(bytes.data(), bytes.size());
    // The same bytes go through two overloads. The one for an int16_t pointer turns the cookie 7
    // into the context, while the one for a FlatTD must leave the context null although the hook
    // would know the cookie.
    EXPECT_EQ(TDIterReadWrite::UnflattenTD(reinterpret_cast<const int16_t*>(bytes.data()), nullptr, gJQAPIVersion).GetContext(), kContext);
    EXPECT_EQ(TDIterReadWrite::UnflattenTD(record, nullptr, gJQAPIVersion).GetContext(), nullptr);
    // The hook outlives the test unless it is taken back, and later tests would then find a
    // context for cookie 7.
    SetContextFromCookieProc(nullptr);
}

TEST(FlatReaderContext, IsNeededForManagedCode)
{
    StartedTypes types;
    static const JQContext* const kContext = reinterpret_cast<const JQContext*>(0x1000);
    const std::string bytes = BytesOf("0010 0070 0018 0103 02416200 03582E59");
    const FlatTD record(bytes.data(), bytes.size());
    // In contrast to cookies, the context is handed over by the caller here. The assembly name
    // "Ab" with its pad byte comes first in the record, then the type name "X.Y".
    const TDRDotNetRefnum td(TDIterReadWrite::UnflattenTD(record, kContext, gJQAPIVersion));
    EXPECT_EQ(td.GetContext(), kContext);
    // GetTypeName() is dereferenced below, so the test must end here if there is no name.
    ASSERT_TRUE(td.HasTypeName());
    EXPECT_EQ(td.GetDAZu().GetTypeName()->typeName, "X.Y");
    EXPECT_EQ(td.GetDAZu().GetTypeName()->assembly.name, "Ab");
}

TEST(FlatReaderNesting, HasALimit)
{
    StartedTypes types;
    std::string record = BytesOf("0004 0003");
    // Each round puts a pointer head of 4 bytes before the record, so level 0 is a pointer to an
    // Int32. After 2000 rounds the record has 8004 bytes, far below the limit of the size word, so
    // it's the depth that makes the reader refuse it.
    for (int32_t level = 0; level < 2000; level++) {
        const uint32_t size = record.size() + 4;
        record.insert(0, {char(size >> 8), char(size), 0, char(kTCPtrTo)});
        const TDR td = TDIterReadWrite::UnflattenTD(FlatTD(record.data(), record.size()), nullptr, gJQAPIVersion);
        ASSERT_EQ(td.IsValid(), level < kMaxTypeLevels) << level;
    }
}
