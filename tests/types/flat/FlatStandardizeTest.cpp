#include "types/flat/FlatStandardize.h"
#include "support/DebugLines.h"
#include "types/core/TDHooks.h"
#include "types/core/saved/FlatBytes.h"
#include "types/kinds/refnums/RefnumServices.h"
#include <gtest/gtest.h>

struct StandardizeCase {
    const char* name;
    // Passed on as it is: 0 converts a record that was read, 1 one that is about to be written.
    int32_t toStandard;
    uint32_t version;
    const char* before;
    const char* after;  // null if the record is refused
};
class FlatStandardize : public testing::TestWithParam<StandardizeCase> {
    struct : IJQObjectManagerForTDCore {
        // The same answer for every class number, so the results don't depend on a real list of
        // classes.
        bool JQClassHasSubType(int32_t) override { return true; }
    } m_classes;

protected:
    void SetUp() override { SetJQObjectManagerForTDCore(&m_classes); }
    // The manager is a member of the fixture and ends with it. Without this reset the registered
    // pointer would outlive its object.
    void TearDown() override { SetJQObjectManagerForTDCore(nullptr); }
};

TEST_P(FlatStandardize, ChangesTheWordsThatVersionsDifferIn)
{
    DebugLines lines;
    const StandardizeCase& c = GetParam();
    // Not const, because the conversion works on these bytes. It gets a pointer and a size and
    // can't make the record longer, so before and after have the same length in each row.
    std::string record = BytesOf(c.before);
    const MgErr err = TDStandardize(reinterpret_cast<uint8_t*>(record.data()), record.size(), c.toStandard, c.version);
    EXPECT_EQ(err, c.after ? kNoErr : kFlattenedDataErr);
    // For a refused record just the error is checked. Its bytes may have been changed up to the
    // place of the damage, and nothing here relies on them.
    if (c.after) {
        EXPECT_EQ(record, BytesOf(c.after));
    }
}

constexpr int32_t kRead = 0, kWrite = 1;
// Rows in pairs hold the boundaries. Writing for 0x08206013 turns class 007A into 4055, and for
// 0x08206014 it stays 007A. Reading at 0x08006038 clears the flags 1234 of a class instance, while
// 0x08006039 keeps its 0001. In ExchangedFlagsRead the two bytes of the flags word change places,
// so 0100 becomes 0001 and the type behind it can be recognized.
INSTANTIATE_TEST_SUITE_P(Records, FlatStandardize, testing::Values(
    StandardizeCase{"OddSize", kRead, gJQAPIVersion, "0007 0003 000000", nullptr},
    StandardizeCase{"OddPart", kRead, gJQAPIVersion, "000C 0050 0001 0005 0003 00 00", nullptr},
    StandardizeCase{"MissingPart", kRead, gJQAPIVersion, "000A 0050 0002 0004 0003", nullptr},
    StandardizeCase{"ClassOfOldVersionsWritten", kWrite, 0x08206013, "000A 0070 0008 007A 0000", "000A 0070 0008 4055 0000"},
    StandardizeCase{"ClassOfNewVersionsWritten", kWrite, 0x08206014, "000A 0070 0008 007A 0000", "000A 0070 0008 007A 0000"},
    StandardizeCase{"ClassRead", kRead, 0x08206013, "000A 0070 0008 4055 0000", "000A 0070 0008 007A 0000"},
    StandardizeCase{"ExchangedFlagsRead", kRead, 0x08002130, "000E 0070 0008 0005 0100 0004 0003", "000E 0070 0008 0005 0001 0004 0003"},
    StandardizeCase{"IdentityFlagsOfOldVersions", kRead, 0x08006038, "0010 0070 001E 1234 00000000 0163 0000", "0010 0070 001E 0000 00000000 0163 0000"},
    StandardizeCase{"IdentityFlagsOfNewVersions", kRead, 0x08006039, "0010 0070 001E 0001 00000000 0163 0000", "0010 0070 001E 0001 00000000 0163 0000"},
    // Types inside of others are converted, too.
    StandardizeCase{"InACluster", kRead, gJQAPIVersion, "0010 0050 0001 000A 0070 0008 4055 0000", "0010 0050 0001 000A 0070 0008 007A 0000"},
    StandardizeCase{"InAFifo", kRead, gJQAPIVersion, "0010 0070 0021 000A 0070 0008 4055 0000", "0010 0070 0021 000A 0070 0008 007A 0000"},
    StandardizeCase{"InAnEvent", kRead, gJQAPIVersion, "001C 0070 0017 0016 0001 0008 0000 00000000 000A 0070 0008 4055 0000",
                    "001C 0070 0017 0016 0001 0008 0000 00000000 000A 0070 0008 007A 0000"},
    StandardizeCase{"InAStrictObject", kWrite, 0x08206013, "0014 0070 0008 0005 0001 000A 0070 0008 007A 0000",
                    "0014 0070 0008 0005 0001 000A 0070 0008 4055 0000"},
    StandardizeCase{"InAnOldObject", kRead, 0x08002000, "0012 0070 0008 0005 000A 0070 0008 4055 0000", "0012 0070 0008 0005 000A 0070 0008 007A 0000"}),
    [](const auto& info) { return info.param.name; });
