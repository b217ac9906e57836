/*
 * Checks how a Boolean is flattened, copied, converted and described. A value is one byte in
 * memory, but data before version 0x04502004 hold it as a 16-bit word. The tests turn known bytes
 * into hex digits, or parse such digits back, and compare both the values and the number of bytes
 * used. The last ones switch a descriptor between its byte and word forms and send a mark through
 * a type record.
 */
#include "types/kinds/numbers/TDBoolean.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDVoid.h"

TEST(TDBoolean, TookAWordInOldData)
{
    // 0x02 counts as true: the old form normalizes it to 8000, while the newer form writes the
    // byte unchanged as 02.
    const uint8_t data[] = {0x02, 0x00};
    EXPECT_EQ(FlatData(GetBoolTD(), &data[0], 1, 0x04502003), "8000");
    EXPECT_EQ(FlatData(GetBoolTD(), &data[1], 1, 0x04502003), "0000");
    EXPECT_EQ(FlatData(GetBoolTD(), data, 2, 0x04502004), "0200");

    const struct {
        const char* digits;
        uint32_t version;
        int32_t used;
        uint8_t value;
    } cases[] = {{"8000", 0x04502003, 2, 1}, {"7FFF", 0x04502003, 2, 0}, {"0100", 0x04502004, 1, 1}};
    for (const auto& c : cases) {
        uint8_t value = 9;
        int32_t used = 0;
        EXPECT_EQ(ReadFlatData(GetBoolTD(), c.digits, &value, 1, GetNonSwappingEndianizer(), &used, c.version), kNoErr);
        EXPECT_EQ(value, c.value) << c.digits;
        EXPECT_EQ(used, c.used);
        // A null destination skips the value but must still report its size, or whatever follows
        // it would be read from the wrong place.
        EXPECT_EQ(ReadFlatData(GetBoolTD(), c.digits, nullptr, 1, GetNonSwappingEndianizer(), &used, c.version), kNoErr);
        EXPECT_EQ(used, c.used);
    }
}

TEST(TDBoolean, OldDataTakeAWordEach)
{
    uint8_t data[3] = {1, 0, 7};
    const TDR row = TDRRepeatedBlock(TDWRepeatedBlock(3, GetBoolTD(), nullptr)), cluster = TDRCluster(TDWCluster(nullptr) << row);
    for (const TDR& td : {row, cluster}) {
        // Three bytes in memory become six in old data, so neither the row nor the cluster around
        // it may be copied as one block.
        EXPECT_EQ(FlatData(td, data, 1, 0x04502003), "800000008000");
        uint8_t read[3] = {9, 9, 9};
        EXPECT_EQ(ReadFlatData(td, "0000 8000 8000", read, 1, GetNonSwappingEndianizer(), nullptr, 0x04502003), kNoErr);
        EXPECT_EQ(DigitsOf(read, 3), "000101");
    }
}

TEST(TDBoolean, CopiesBetweenOldAndNew)
{
    const struct {
        uint8_t now;
        uint16_t old;
    } toOld[] = {{2, 0x8000}, {0, 0}};
    for (const auto& c : toOld) {
        uint16_t copy = 0x1234;
        EXPECT_EQ(GetBoolTD().CopyData(&c.now, &copy, nullptr, kCopyToBooleanU16), kNoErr);
        EXPECT_EQ(copy, c.old);
    }
    const struct {
        uint16_t old;
        uint8_t now;
    } toNew[] = {{0x8000, 1}, {0xFFFF, 1}, {0x7FFF, 0}};
    for (const auto& c : toNew) {
        uint8_t copy[2] = {9, 9};
        EXPECT_EQ(TDRBooleanU16(nullptr).CopyData(&c.old, copy, nullptr, 0), kNoErr);
        EXPECT_EQ(copy[0], c.now);
        // The second byte is a guard: going from word to byte must write one byte only.
        EXPECT_EQ(copy[1], 9);
    }
}

TEST(TDBoolean, ConvertsToBooleansOnly)
{
    DebugLines lines;
    const uint8_t from = 3;
    uint8_t to = 0;
    EXPECT_EQ(GetBoolTD().CopyDataConvert(TDRBoolean("b"), &from, &to, 0), kNoErr);
    // Conversion between Booleans keeps the raw byte 3 and does not normalize it to 1.
    EXPECT_EQ(to, 3);
    EXPECT_EQ(GetBoolTD().CopyDataConvert(GetVoidTD(), &from, &to, 0), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "CopyDataConvert tcDst=0x0000, tcSrc=0x0021"}}));
}

TEST(TDBoolean, MutatesWithItsLabel)
{
    TDW td = TDWBoolean("on");
    td.SetTypedef(TDRTypedef(TDTypedefImpPtr(new TDTypedefImp(0))));
    // The result tells whether the type changed: asking for the form it already has gives 0. The
    // label "on" must survive both changes.
    EXPECT_EQ(MutateBooleanTDR(td, false), 0);
    EXPECT_EQ(MutateBooleanTDR(td, true), 1);
    EXPECT_EQ(td.CheckIn(), TDRBooleanU16("on"));
    EXPECT_EQ(MutateBooleanTDR(td, true), 0);
    EXPECT_EQ(MutateBooleanTDR(td, false), 1);
    EXPECT_EQ(td.CheckIn(), TDRBoolean("on"));
}

TEST(TDBoolean, MarkTravels)
{
    const StartedTypes types;
    TDWBoolean td(nullptr);
    EXPECT_EQ(td.SetBooleanMark(true), kNoErr);
    // The mark sits in the flag byte 01, in front of the type code 21.
    EXPECT_EQ(FlatRecord(td.View()), "00040121");
    EXPECT_TRUE(TDRBoolean(ReadRecord("00040121")).HasBooleanMark());
    EXPECT_FALSE(TDRBoolean(GetBoolTD()).HasBooleanMark());
    EXPECT_EQ(TDWBoolean().SetBooleanMark(true), kFailureErr);
    EXPECT_FALSE(TDRBoolean().HasBooleanMark());
}
