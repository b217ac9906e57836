/*
 * Checks functions that measure and search records packed one after another, each starting with a
 * 16-bit header, low byte first. The header's upper bits choose how the size is found, and sized
 * records carry a tag in the lower ones. Walks go from record to record by these sizes, so a size
 * that is wrong or reaches past the end has to stop them.
 */
#include "text/streams/TaggedRecord.h"
#include <gtest/gtest.h>
#include <string>
#include <vector>

using Bytes = std::vector<uint8_t>;

TEST(TaggedRecord, HasTheSizeOfItsKind)
{
    // A sized record's length counts its own 4 bytes but not the header: 10 gives 2 + 10 = 12, and
    // 3 is too small. With 0xFFFFFFFF the sum would wrap around to 1. For two blocks the size is
    // header, count and the block lengths, 2 + 2 + 5 + 4 = 13; a count of 0xFFFF means no blocks.
    const struct {
        const char* name;
        Bytes record;  // the record and the bytes after it
        uint32_t size;  // 0: refused
    } cases[] = {
        {"sized", {0x05, 0x40, 10, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7}, 12},
        {"sized, shorter than its length field", {0x05, 0x40, 3, 0, 0, 0, 1}, 0},
        {"sized, beyond the end", {0x05, 0x40, 10, 0, 0, 0, 1, 2, 3, 4, 5}, 0},
        {"sized, with a length that wraps", {0x05, 0x40, 0xFF, 0xFF, 0xFF, 0xFF, 1, 2}, 0},
        {"bare", {0x05, 0x80, 9}, 2},
        {"plain", {0x23, 0x01}, 2},
        {"block", {0x00, 0x08, 9, 9, 5, 0, 0, 0, 1}, 9},
        {"two blocks", {0x01, 0x08, 2, 0, 5, 0, 0, 0, 1, 4, 0, 0, 0, 9}, 13},
        {"no blocks", {0x01, 0x08, 0xFF, 0xFF}, 4},
        {"a block too many", {0x01, 0x08, 2, 0, 5, 0, 0, 0, 1, 4, 0, 0}, 0},
        {"a block of length 0", {0x01, 0x08, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 0},
        {"wide", {0x02, 0x08, 1, 2, 3, 4, 5, 6, 7, 8, 9}, 10},
        {"wide, cut short", {0x02, 0x08, 1, 2, 3, 4, 5, 6, 7}, 0},
        {"unknown kinds", {0x00, 0x20}, 0},
        {"unknown kinds", {0x00, 0xE0}, 0},
        {"half a header", {0x05}, 0},
        {"nothing", {}, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(MdtRecordSize(c.record.data(), c.record.data() + c.record.size()), c.size) << c.name;
}

TEST(TaggedRecord, IsFoundByItsTag)
{
    //                   length        bare 7      sized 5, payload "xy"               plain 0x123
    const Bytes block = {18, 0, 0, 0, 0x07, 0x80, 0x05, 0x40, 6, 0, 0, 0, 'x', 'y', 0x23, 0x01, 1, 2};
    const uint8_t* start = block.data();
    const uint8_t* end = start + block.size();
    // The walk skips the 4-byte length, the bare record and the sized one, then stops at the first
    // record that is neither, at 4 + 2 + 8 = 14.
    EXPECT_EQ(MdtSkipTaggedRecords(start, end), start + 14);
    EXPECT_EQ(MdtFindTaggedRecord(start + 4, end, 5), start + 6);
    // The payload pointer is just behind the header, so it points at the record's length field and
    // not yet at 'x'.
    EXPECT_EQ(MdtFindTaggedPayload(start + 4, end, 5), start + 8);
    EXPECT_EQ(MdtFindTaggedPayload(start + 4, end, 7), nullptr);  // only sized records have a payload
    EXPECT_EQ(MdtFindTaggedPayload(start + 14, end, 5), nullptr);
    uint16_t header;
    EXPECT_EQ(MdtNextRecord(start + 4, end, &header), start + 6);
    EXPECT_EQ(header, 0x4005);
    // The plain record ends exactly at the given end, so no header follows and 0 is stored instead
    // of reading beyond it.
    EXPECT_EQ(MdtNextRecord(start + 14, start + 16, &header), start + 16);
    EXPECT_EQ(header, 0);
}

TEST(TaggedRecord, WalksNeverPassTheEnd)
{
    const Bytes block = {18, 0, 0, 0, 0x07, 0x80, 0x05, 0x40, 6, 0, 0, 0, 'x', 'y', 0x23, 0x01};
    for (size_t size = 0; size < block.size(); ++size) {
        const Bytes cut(block.begin(), block.begin() + long(size));  // a copy that ends there, so that the sanitizer notices a read beyond the end
        EXPECT_EQ(MdtSkipTaggedRecords(cut.data(), cut.data() + size), nullptr) << size;
        // Below 4 bytes the search would start behind the end. From 14 bytes on the sized record
        // is complete, at 6 + 8, and can be found.
        if (size >= 4) {
            EXPECT_EQ(MdtFindTaggedRecord(cut.data() + 4, cut.data() + size, 5) != nullptr, size >= 14) << size;
        }
    }
}

TEST(MdtUnitCount, DoublesFromEightBytesOn)
{
    // Bytes are counted in units of 8 and the count is rounded up to a power of two: 17 bytes need
    // 3 units, which becomes 4, and 32769 need 4097, which becomes 8192.
    const std::pair<uint32_t, uint32_t> cases[] = {{0, 1}, {8, 1}, {9, 2}, {17, 4}, {32768, 4096}, {32769, 8192}};
    for (const auto& [bytes, units] : cases)
        EXPECT_EQ(MdtUnitCount(bytes), units) << bytes;
}
