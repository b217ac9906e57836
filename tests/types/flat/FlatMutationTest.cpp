/*
 * Runs handmade hex records through TypeMutationCoreBefore80 and compares the result with the
 * expected digits. Converted() turns digits into bytes, converts them for a given version and
 * returns digits again, or the word "refused" on an error. The parameterized test takes its rows
 * from one table and runs a row at the last version with the old form and, where the row asks for
 * it, at the version after that, so both sides of a version boundary are held. Two further tests
 * cover a table inside a digital waveform and a cluster that outgrows its size word.
 */
#include "types/flat/FlatMutation.h"
#include "support/DebugLines.h"
#include "types/core/saved/FlatBytes.h"
#include <gtest/gtest.h>

namespace {
// Returns the record in the layout of today, or "refused".
std::string Converted(const char* digits, uint32_t version)
{
    // The second string is a copy taken ahead of the call. Comparing the two afterwards shows that
    // the conversion writes its result to the vector and leaves the bytes of its input as they
    // were.
    const std::string old = BytesOf(digits), before = old;
    std::vector<uint8_t> converted;
    const MgErr err = TypeMutationCoreBefore80(FlatTD(old.data(), old.size()), version, &converted);
    EXPECT_EQ(old, before);
    // An error wins over whatever the vector holds, so a partly filled result can't pass for a
    // converted record.
    return err ? "refused" : DigitsOf(converted.data(), converted.size());
}
}  // namespace

struct MutationCase {
    const char* name;
    uint32_t version;  // the last version with this form
    const char* old;
    const char* now;   // null if the record is refused
    const char* next;  // the same record in the next version's form; null if it doesn't change
};
class FlatMutation : public testing::TestWithParam<MutationCase> {};

TEST_P(FlatMutation, BringsARecordToTheNewLayout)
{
    DebugLines lines;
    const MutationCase& c = GetParam();
    // The rows are written with spaces between the words, but Converted() returns digits without
    // them. Going through BytesOf() and DigitsOf() gives both sides the same form.
    const auto digits = [](const char* text) {
        const std::string bytes = BytesOf(text);
        return DigitsOf(bytes.data(), bytes.size());
    };
    EXPECT_EQ(Converted(c.old, c.version), c.now ? digits(c.now) : "refused");
    // Adding 1 crosses the boundary. The Boolean row has 0x04502003, where type code 20 becomes
    // 21. At 0x04502004 the same record has to come out with 20 unchanged.
    if (c.next) {
        EXPECT_EQ(Converted(c.old, c.version + 1), digits(c.next));
    }
}

// Where bytes are inserted, the size word of the record and those of the records around it must
// grow too. In the String row four bytes FFFFFFFF go in ahead of the label, so 0006 becomes 000A
// and the label 0173 moves back. In PartsOfACluster the string grows from 0004 to 0008 and the
// cluster from 0012 to 0016, while the Int32 beside it and the labels at the end are copied.
INSTANTIATE_TEST_SUITE_P(Versions, FlatMutation, testing::Values(
    MutationCase{"Boolean", 0x04502003, "0004 0020", "0004 0021", "0004 0020"},
    MutationCase{"NamedBoolean", 0x04502003, "0006 4020 0162", "0006 4021 0162", "0006 4020 0162"},
    MutationCase{"String", 0x04502004, "0006 4030 0173", "000A 4030 FFFFFFFF 0173", "0006 4030 0173"},
    MutationCase{"OldestTag", 0x04502004, "0004 0037", "000A 0037 FFFFFFFF 0001", nullptr},
    MutationCase{"TagWithoutKind", 0x06006011, "0008 0037 FFFFFFFF", "000A 0037 FFFFFFFF 0001", nullptr},
    MutationCase{"TagWithExchangedKind", 0x07006053, "000A 0037 FFFFFFFF 0D00", "000A 0037 FFFFFFFF 000D", "000A 0037 FFFFFFFF 0D00"},
    MutationCase{"TagOfTheSideBranch", 0x07002012, "000A 0037 FFFFFFFF 1100", "000A 0037 FFFFFFFF 0011", nullptr},
    MutationCase{"TagOfTheNewBranch", 0x08002046, "000A 0037 FFFFFFFF 0200", "000A 0037 FFFFFFFF 0002", "000A 0037 FFFFFFFF 0200"},
    MutationCase{"TagOfUnknownKind", 0x07006053, "000A 0037 FFFFFFFF 0300", "000A 0037 FFFFFFFF 0300", nullptr},
    MutationCase{"OldString", 0x08002088, "0008 4031 0001 0173", "0008 0030 FFFFFFFF", "0008 4031 0001 0173"},
    MutationCase{"Variant", 0x06002054, "0008 4053 0001 0176", "0006 4053 0176", "0008 4053 0001 0176"},
    MutationCase{"OutsideVariant", 0x06002054, "0006 0084 0001", "0004 0053", "0006 0084 0001"},
    MutationCase{"Array", 0x04502007, "000E 0040 0001 00000005 0004 0003", "000E 0040 0001 80000005 0004 0003", "000E 0040 0001 00000005 0004 0003"},
    MutationCase{"PartsOfACluster", 0x04502004, "0012 4050 0002 0004 0030 0004 0003 01632020", "0016 4050 0002 0008 0030 FFFFFFFF 0004 0003 01632020", nullptr},
    MutationCase{"ElementInATypedef", 0x04502004, "000E 00F1 00000000 0154 0004 0030", "0012 00F1 00000000 0154 0008 0030 FFFFFFFF", nullptr},
    MutationCase{"FunctionTail", 0x06102007, "0012 00F0 0001 0000 0100 0004 0003 00000001", "000E 00F0 0001 0000 0100 0004 0003",
                 "0012 00F0 0001 0000 0100 0004 0003 00000001"},
    MutationCase{"PadByte", 0x06002068, "0008 4003 02616258", "0008 4003 02616200", "0008 4003 02616258"},
    MutationCase{"Task", 0x06502041, "0010 0070 0016 0653414D50524100 0000", "000E 0070 0015 054651444151 0000", "0010 0070 0016 0653414D50524100 0000"},
    MutationCase{"UserDefinedWithoutKindName", 0x08002034, "0008 0170 0014 0163", "000A 0070 0014 0000 0163", "0008 0170 0014 0163"},
    MutationCase{"Visa", 0x06001FFF, "0006 0070 0006", "0006 0070 000E", "0006 0070 0006"},
    MutationCase{"Instrument", 0x06102024, "000C 4070 000A 03495649 0178", "000E 4070 000F 0503495649 00 0178", "000C 4070 000A 03495649 0178"},
    MutationCase{"InstrumentOfEvenName", 0x06102024, "000A 0070 000F 02616200", "000C 0070 000F 0402616200 00", "000A 0070 000F 02616200"},
    MutationCase{"ElementOfAQueue", 0x04502004, "000A 0070 0012 0004 0030", "000E 0070 0012 0008 0030 FFFFFFFF", nullptr},
    MutationCase{"ObjectClass", 0x08002125, "000A 0070 0008 002D 0000", "000A 0070 0008 0029 0000", nullptr},
    MutationCase{"UnitWithTerminals", 0x04502004, "0016 0070 0008 0002 000E 00F0 0001 0000 0100 0004 0030",
                 "001A 0070 0008 0002 0012 00F0 0001 0000 0100 0008 0030 FFFFFFFF", nullptr},
    MutationCase{"NewRefnumKind", 0x06000000, "0006 0070 0028", nullptr, nullptr},
    MutationCase{"Waveform", 0x07004033, "002E 0054 0001 0028 0050 0006 0004 000A 0004 000A 0004 000A 0004 0021 000E 0040 0001 FFFFFFFF 0004 0003 0004 0053",
                 "0038 0054 0003 0032 0050 0005 001C 0054 0006 0016 0050 0004 0004 0003 0004 0003 0004 0003 0004 0003"
                 "0004 000A 0004 000A 0004 0021 0004 0053",
                 "002E 0054 0001 0028 0050 0006 0004 000A 0004 000A 0004 000A 0004 0021 000E 0040 0001 FFFFFFFF 0004 0003 0004 0053"},
    MutationCase{"WaveformWithTimestamp", 0x07004033, "0022 0054 0003 001C 0050 0005 0006 0054 0006 0004 000A 0004 000A 0004 0021 0004 0053", nullptr, nullptr},
    MutationCase{"DigitalTable", 0x07004033, "0018 0054 0007 0012 0050 0002 0006 4003 0174 0006 4003 0164",
                 "002C 0054 0007 0026 0050 0002 001A 4040 0001 FFFFFFFF 0004 0007 0B7472616E736974696F6E73 0006 4003 0164",
                 "0018 0054 0007 0012 0050 0002 0006 4003 0174 0006 4003 0164"},
    MutationCase{"PartOfNoSize", 0x04502004, "000A 0050 0001 0000 0030", nullptr, nullptr}),
    [](const auto& info) { return info.param.name; });

// Types inside of the waveform have old forms of their own. Only the table has its present form, with the transitions, already.
TEST(FlatMutationOfDigitalWaveforms, KeepsTheTable)
{
    // The sizes are nested: 0036 is 54 bytes, made of 6 for the head of the waveform and 48 (0030)
    // for the cluster of six parts. The third part, of 0012 bytes, is the table that has to
    // survive.
    const char kOld[] = "0036 0054 0008 0030 0050 0006 0008 400A 02743000 0004 000A"
                        "0012 0054 0007 000C 0050 0001 0006 4003 0174 0004 0021 0004 0003 0004 0053";
    const std::string now = Converted(kOld, 0x07004033);
    // The search text has no spaces because Converted() returns none. If the record were refused,
    // neither text would be found, and both checks would fail.
    EXPECT_NE(now.find("0008400A02647400"), std::string::npos);                  // the interval has got its name
    EXPECT_NE(now.find("0012005400070" "00C0050000100064003"), std::string::npos);  // the table hasn't changed
}

TEST(FlatMutationGrowth, StopsAtTheLongestRecord)
{
    // The size word is 0000 until the parts are there. A head of 6 bytes and 0x3000 strings of 4
    // bytes make 49158 bytes, which still fits into 16 bits. In the newer form a string takes 8
    // bytes, so the result would need 98310 bytes, more than a size word can hold.
    std::string cluster = BytesOf("0000 0050 3000");
    for (int32_t i = 0; i < 0x3000; i++)
        cluster += BytesOf("0004 0030");
    // The size is stored with its high byte first, here C0 and then 06. It must be set after the
    // loop, when the length is final.
    cluster[0] = char(cluster.size() >> 8);
    cluster[1] = char(cluster.size());
    std::vector<uint8_t> converted;
    // The version is the one of the String row, the last in which strings have no length field.
    // With the next version nothing would grow and the limit wouldn't be reached.
    EXPECT_EQ(TypeMutationCoreBefore80(FlatTD(cluster.data(), cluster.size()), 0x04502004, &converted), kArgErr);
}
