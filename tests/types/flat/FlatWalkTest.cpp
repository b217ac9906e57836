/*
 * Tests how flat records are walked without building descriptors from them. TDNameLocation must
 * step over the fields of a kind to find the label at the end, NthTD must find the parts of a
 * cluster, also through a typedef, and SkipTypedefs must get to the type inside. FlatTD and
 * FlatFields are the base of this: the one accepts bytes only if the entire record is there, the
 * other reads field after field and remembers a failure. Damaged records must end in an empty
 * result and not in a read past the bytes.
 */
#include "types/flat/FlatIdentity.h"
#include "support/DebugLines.h"
#include "types/core/saved/FlatBytes.h"
#include <gtest/gtest.h>

namespace {
struct Bytes {
    explicit Bytes(const char* digits) : bytes(BytesOf(digits)) {}
    // The FlatTD points into the string and doesn't copy it, so the Bytes object must live as long
    // as the FlatTD or a pointer found through it is used. A temporary is enough within one
    // expression.
    operator FlatTD() const { return FlatTD(bytes.data(), bytes.size()); }
    std::string bytes;
};

std::string LabelOf(const FlatTD& record, uint32_t version = 0)
{
    const ConstPStr label = TDNameLocation(record, version);
    // The label is a Pascal string: its first byte is the length and the text starts behind it,
    // without a zero at the end.
    return label ? std::string(reinterpret_cast<const char*>(label + 1), label[0]) : "none";
}
}  // namespace

struct LabelCase {
    const char* name;
    const char* record;
    const char* label;
    // With 0 a record is taken in its present form. UserTag thus has a class name before its
    // label, whereas OldUserTag needs its version to be read without one.
    uint32_t version = 0;
};
class FlatWalkLabel : public testing::TestWithParam<LabelCase> {};

TEST_P(FlatWalkLabel, ComesLast) { EXPECT_EQ(LabelOf(Bytes(GetParam().record), GetParam().version), GetParam().label); }

// A label is found just when the fields before it are measured correctly. In the Enum row the head
// and the count take 6 bytes, the names "a" and "bc" 5 and the pad byte 1, so the label starts at
// byte 12 of 14. In LongerThanTheRecord the label claims 9 characters where one is left, which
// counts as no label.
INSTANTIATE_TEST_SUITE_P(Kinds, FlatWalkLabel, testing::Values(
    LabelCase{"None", "0004 0003", "none"},
    LabelCase{"Int32", "0008 4003 026162 00", "ab"},
    LabelCase{"Enum", "000E 4015 0002 0161 026263 00 0178", "x"},
    LabelCase{"Units", "000C 401A 0001 0002 0001 0178", "x"},
    LabelCase{"String", "000A 4030 FFFFFFFF 0178", "x"},
    LabelCase{"UserTag", "000E 4037 FFFFFFFF 0005 0163 0178", "x"},
    LabelCase{"OldUserTag", "000C 4037 FFFFFFFF 0005 0178", "x", 0x08101FFF},
    LabelCase{"Array", "0010 4040 0001 FFFFFFFF 0004 0003 0178", "x"},
    LabelCase{"Cluster", "0010 4050 0002 0004 0002 0004 0002 0178", "x"},
    LabelCase{"Typedef", "0010 40F1 00000000 0154 0004 0003 0178", "x"},
    LabelCase{"FunctionWords", "001A 48F0 0000 0000 0008 00F2 00000001 0008 00F2 00000002 0178", "x"},
    LabelCase{"PolyKQ", "000A 40F2 00000001 0178", "x"},
    LabelCase{"WaveformWithoutData", "0008 4054 0003 0178", "x"},
    LabelCase{"Queue", "000C 4070 0012 0004 0003 0178", "x"},
    LabelCase{"QueueOfAnything", "0008 4070 0012 0178", "x"},
    LabelCase{"Fifo", "000C 4070 0021 0004 0003 0178", "x"},
    LabelCase{"Visa", "000E 4070 000E 05496E737472 0178", "x"},
    LabelCase{"VisaWithoutClass", "0008 4070 000E 0178", "x"},
    LabelCase{"Instrument", "000E 4070 000F 05 03495649 00 0178", "x"},
    LabelCase{"InstrumentWithEvenName", "0010 4070 000F 05 0449564900 0000 0178", "x"},
    LabelCase{"UserDefined", "000C 4070 0014 0161 0162 0178", "x"},
    LabelCase{"UserDefinedWithOneName", "000A 4070 0014 0161 0178", "x"},
    LabelCase{"Events", "000A 4070 0017 0004 0000 0178", "none"},
    LabelCase{"ObjectWithType", "0010 4070 0008 0005 0001 0004 0003 0178", "x"},
    LabelCase{"ObjectOfOutsideClass", "0018 4070 0008 0005 0002 00000002 04514D5254 026162 0178", "x"},
    LabelCase{"ObjectWithExchangedFlags", "0010 4070 0008 0005 0100 0004 0003 0178", "x", 0x08002130},
    LabelCase{"ObjectWithoutFlags", "000C 4070 0008 0005 0000 0178", "x", 0x08002126},
    LabelCase{"ClassInstance", "0010 4070 001E 0000 00000000 0163 0178", "x"},
    LabelCase{"NotThere", "0004 4003", "none"},
    LabelCase{"LongerThanTheRecord", "0006 4003 0961", "none"},
    LabelCase{"Unknown", "0006 4099 0161", "none"}),
    [](const auto& info) { return info.param.name; });

TEST(FlatWalk, FindsElements)
{
    const Bytes cluster("0010 0050 0003 0004 0002 0004 0003 0004 0004 0000");  // the cluster is longer than its record
    const FlatTD record = cluster;
    // The size comes from the first word, 0010, and not from the 20 bytes that are there. One byte
    // less than those 16 makes the FlatTD empty.
    EXPECT_EQ(record.Size(), 16u);
    EXPECT_FALSE(FlatTD(cluster.bytes.data(), 15));

    const Bytes wrapped("001C 00F1 00000000 0154 0012 0050 0003 0004 0002 0004 0003 0004 0004");
    // The typedef's head takes 10 bytes: size, type word, flags and the name "T" with its length.
    // The cluster inside starts right after it.
    const uint8_t* start = FlatTD(wrapped).Start() + 10;
    EXPECT_EQ(NthTD(wrapped, 0), start + 6);
    // Parts have 4 bytes each after a head of 6, so part 0 is at 6. Index 3 equals the number of
    // parts and is still allowed: it gives the end of the last part, 6 + 3 * 4 = 18.
    EXPECT_EQ(NthTD(wrapped, 3), start + 18);
    // Created after the calls that succeed, so the count below belongs to the three failing ones:
    // an index past the end, a negative one, and a type that isn't a cluster.
    DebugLines lines;
    EXPECT_EQ(NthTD(wrapped, 4), nullptr);
    EXPECT_EQ(NthTD(wrapped, -1), nullptr);
    EXPECT_EQ(NthTD(Bytes("0004 0003"), 0), nullptr);
    EXPECT_EQ(lines.Take().size(), 3u);
}

TEST(FlatWalk, EndsInsideDamagedRecords)
{
    // A record can't be shorter than its size word and type word, which take 4 bytes.
    EXPECT_FALSE(FlatTD(Bytes("0002 0003")));
    // The typedef's name claims 9 characters, but the record ends after its length and one more
    // byte.
    EXPECT_FALSE(SkipTypedefs(Bytes("000A 00F1 00000000 0900")));
    EXPECT_EQ(NthTD(Bytes("000A 0050 FFFF 0000 0003"), 1), nullptr);  // one part has a size of 0xFFFF
    EXPECT_FALSE(FlatTD(nullptr));

    std::string nested;
    for (int i = 0; i < 200; ++i) {
        const uint16_t size = nested.size() + 10;
        // Each round adds a typedef head of 10 bytes with flags of 0 and an empty, padded name.
        // The innermost one has no type behind it, so after 200 levels there is nothing to return.
        // The braces build the string from single characters, which keeps the zero bytes.
        nested = std::string{char(size >> 8), char(size), 0, char(kTCTypedef), 0, 0, 0, 0, 0, 0} + nested;
    }
    EXPECT_FALSE(SkipTypedefs(FlatTD(nested.data(), nested.size())));
}

TEST(FlatWalk, FieldsAreThereOrFail)
{
    const Bytes bytes("000C 0003 0001 0161 0203");
    EXPECT_FALSE(FlatTD(bytes));  // the bytes end before the record does
    const Bytes whole("000C 0003 0001 0161 0203 6162");
    // Reading starts behind the size word and the type word, so the first field is 0001.
    FlatFields fields(whole);
    EXPECT_EQ(fields.U16(), 1);
    EXPECT_NE(fields.PaddedPStr(), nullptr);
    EXPECT_EQ(fields.U8(), 2);
    // After the number, the string and one byte, 3 of the 12 bytes are left, too few for 32 bits.
    // The call gives 0 and sets the failure, which stays set even though the next U8() would have
    // had a byte to read.
    EXPECT_EQ(fields.U32(), 0u);
    EXPECT_TRUE(fields.Failed());
    EXPECT_EQ(fields.U8(), 0);  // returns 0 after an error, not the next byte
}
