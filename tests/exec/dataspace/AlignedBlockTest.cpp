/*
 * Takes aligned blocks through their life: a record is initialised, allocated once, resized with
 * its content kept, and freed. Requests that are refused have to leave the record as it was.
 * Records from NewAlignedBlock and NewCodeBlock are made and given back as a whole instead.
 */
#include "exec/dataspace/AlignedBlock.h"
#include <gtest/gtest.h>
#include <cstring>

TEST(AlignedBlock, RefusesWhatIsNoAlignmentAndASecondBlock)
{
    AlignedBlock record;
    AlignedBlockInit(&record);
    // An alignment has to be a positive power of two: 48 is 32 + 16, and -64 is negative. After
    // these refusals data is still null, so the same record can be allocated below.
    for (int32_t alignment : {0, 3, 48, -64})
        EXPECT_EQ(AlignedBlockAlloc(&record, alignment, 100), kArgErr) << alignment;
    EXPECT_EQ(record.data, nullptr);
    ASSERT_EQ(AlignedBlockAlloc(&record, 64, 100), kNoErr);
    EXPECT_EQ(uintptr_t(record.data) % 64, 0u);
    EXPECT_EQ(AlignedBlockAlloc(&record, 64, 100), kArgErr);
    AlignedBlockFree(&record);
}

TEST(AlignedBlock, KeepsItsDataWhenItGrowsAndShrinks)
{
    AlignedBlock record;
    AlignedBlockInit(&record);
    ASSERT_EQ(AlignedBlockAlloc(&record, 256, 8), kNoErr);
    // The 8 bytes are seven letters and the closing zero, so the text still fits when the block
    // shrinks from 100000 bytes back to 8.
    std::memcpy(record.data, "content", 8);
    for (int32_t size : {100000, 8}) {
        ASSERT_EQ(AlignedBlockResize(&record, size), kNoErr);
        EXPECT_EQ(uintptr_t(record.data) % 256, 0u);
        EXPECT_STREQ(reinterpret_cast<char*>(record.data), "content");
    }
    EXPECT_EQ(AlignedBlockResize(&record, -1), kArgErr);
    AlignedBlockFree(&record);
}

TEST(AlignedBlock, MakesRecordsForDataAndForCode)
{
    for (AlignedBlock* record : {NewAlignedBlock(40), NewCodeBlock(40)}) {
        ASSERT_NE(record, nullptr);
        EXPECT_EQ(AlignedBlockRecordSize(record), 40);
        EXPECT_EQ(*AlignedBlockHandle(record), record->data);
        EXPECT_EQ(DisposeAlignedBlock(record), 0);
    }
    // This record is zeroed and wasn't made by one of the two New functions, so it is refused with
    // 1, as null is.
    AlignedBlock other = {};
    EXPECT_EQ(DisposeAlignedBlock(&other), 1);
    EXPECT_EQ(DisposeAlignedBlock(nullptr), 1);
}
