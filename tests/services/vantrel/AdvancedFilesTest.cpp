/*
 * Tests the calls that move raw values in and out of a file. Channels are declared first with
 * their type and count; after that, writes carry only values, and reads continue from a position
 * that is set once. The tests also check that these files and the simple file calls don't mix,
 * that a failed call keeps earlier work, and that random data fills its whole array.
 */
#include "services/vantrel/AdvancedFiles.h"
#include "services/vantrel/Properties.h"
#include "services/vantrel/VantrelFixture.h"

namespace {

class VantrelAdvanced : public VantrelFixture {
protected:
    uint32_t OpenAdvanced(int32_t operation = 0)
    {
        // `zero` starts at 5 to show that opening really sets it to 0.
        uint32_t refnum = 0, zero = 5;
        EXPECT_EQ(VNTAdvFileOpen(&m_path, &refnum, operation, &zero), kNoErr);
        EXPECT_EQ(zero, 0u);
        return refnum;
    }
    const PathRef m_path{"/c/a.vnt", PathRef::kStringUnix};
};

TEST_F(VantrelAdvanced, MoveRawValues)
{
    uint32_t refnum = OpenAdvanced();
    const Names names{"a", "b"};
    const Values<double> values({1, 2, 2}, {1, 2, 3, 4});
    const LText channel("a"), unknown("unknown");
    EXPECT_EQ(VNTSetChannelInfo(refnum, m_group.h, &names.h, kNames, &m_map, kNumber, 2, kVntOneScanAfterTheOther), kNoErr);
    EXPECT_EQ(VNTReserveFileSpace(refnum, 4, 0, &m_map, kTime), kNoErr);
    // 2^60 times of 16 bytes would be 2^64 bytes, which wraps to 0 in 64 bits. Such a count must
    // be refused.
    EXPECT_EQ(VNTReserveFileSpace(refnum, uint64_t(1) << 60, 0, &m_map, kTime), kArgErr);
    EXPECT_EQ(VNTAdvFileSyncWrite(refnum, &values.h, &m_map, kCube), kNoErr);
    EXPECT_EQ(VNTAdvFileSyncWrite(refnum, &names.h, &m_map, kNames), kVntChannelTypeErr) << "strings can't be written this way, as only their addresses would be stored";

    // Cut to 32 bits, `tooMany` would become 0 and look harmless, so it has to be refused at its
    // full width.
    const uint64_t two = 2, place = 2, tooMany = uint64_t(1) << 32;
    Values<double> back;
    EXPECT_EQ(VNTSetNextReadPos(refnum, &place, 1, channel.h, m_group.h), kNoErr) << "the position after two numbers of 4 bytes was refused";
    EXPECT_EQ(VNTSetNextReadPos(refnum, &place, 1, unknown.h, m_group.h), kVntNothingErr);
    EXPECT_EQ(VNTAdvFileSyncRead(refnum, &back.h, &m_map, kDoubles, &m_isEnd, &two), kNoErr);
    EXPECT_EQ(back.List(), (std::vector<double>{2, 3}));
    EXPECT_FALSE(m_isEnd);
    // Without a count, the read takes all that is left, here the single value 4, and reports the
    // end.
    EXPECT_EQ(VNTAdvFileSyncRead(refnum, &back.h, &m_map, kDoubles, &m_isEnd, nullptr), kNoErr);
    EXPECT_EQ(back.List(), std::vector<double>{4});
    EXPECT_TRUE(m_isEnd);
    EXPECT_EQ(VNTAdvFileSyncRead(refnum, &back.h, &m_map, kDoubles, &m_isEnd, &tooMany), kVntTooLargeErr);
    EXPECT_EQ(VNTAdvFileAsyncWrite(refnum), kVntNotAsyncErr);
    EXPECT_EQ(VNTStartAsyncRead(), kNoErr);

    // The simple calls refuse the number of such a file and leave the file open, so the right
    // close below still succeeds, and only once.
    EXPECT_EQ(VNTFileClose(refnum), kVntAdvancedErr);
    EXPECT_EQ(Read(refnum, &back.h, kDoubles, {"a"}), kVntAdvancedErr);
    const double seconds = 2.5;
    EXPECT_EQ(VNTAdvFileClose(refnum, &seconds, 0), kNoErr);
    EXPECT_EQ(VNTAdvFileClose(refnum, &seconds, 0), kVntBadRefnumErr);
    EXPECT_EQ(VNTAdvFileClose(OpenAdvanced(kVntOpenExisting), nullptr, 0), kNoErr);
}

TEST_F(VantrelAdvanced, KeepWhatWaitedWhenSomethingFailed)
{
    uint32_t refnum = OpenAdvanced();
    const Names names{"a"};
    const Values<int16_t> numbers{1, 2};
    LText label("first"), read;
    EXPECT_EQ(VNTSetChannelInfo(refnum, m_group.h, &names.h, kNames, &m_map, kWord, 2, 0), kNoErr);
    EXPECT_EQ(VNTAdvFileSyncWrite(refnum, &numbers.h, &m_map, kI16s), kNoErr);
    EXPECT_EQ(SetProperty(refnum, "a", "label", &label.h, kString), kNoErr);
    // This failure comes while the values and the label may still wait to be stored. Opening the
    // file again shows that the label wasn't lost with it.
    EXPECT_EQ(SetProperty(refnum, "a", kVntChannelLength, &label.h, kString), kVntReadOnlyErr);
    EXPECT_EQ(VNTAdvFileClose(refnum, nullptr, 0), kNoErr);
    refnum = OpenAdvanced(kVntOpenExisting);
    EXPECT_EQ(GetProperty(refnum, "a", "label", &read.h, kString), kNoErr);
    EXPECT_EQ(read.Str(), "first");
    EXPECT_EQ(VNTAdvFileClose(refnum, nullptr, 0), kNoErr);
}

TEST_F(VantrelAdvanced, GetRandomData)
{
    UHandle data = nullptr;
    ASSERT_EQ(VNTGenerateRandomData(&data, 100, 8), kNoErr);
    const UHandle same = data;
    // A length of 4 bytes and 100 values of 8 bytes make 804.
    EXPECT_EQ(DSGetHandleSize(data), 804u);
    EXPECT_EQ(*reinterpret_cast<int32_t*>(*data), 100);
    // 800 random bytes hit about 245 of the 256 possible values, so a limit of 100 leaves ample
    // room for chance.
    EXPECT_GT(std::set<uint8_t>(*data + 4, *data + 804).size(), 100u) << "the file contains old memory instead of values";
    EXPECT_EQ(VNTGenerateRandomData(&data, 100, 8), kNoErr);
    EXPECT_EQ(data, same);
    // 0x40000000 values of 8 bytes are 2^33 bytes, more than a 32-bit size can express. The handle
    // stays usable, as the next call shows by shrinking it to 4 + 3 bytes.
    EXPECT_EQ(VNTGenerateRandomData(&data, 0x40000000, 8), kArgErr);
    EXPECT_EQ(VNTGenerateRandomData(&data, 3, 1), kNoErr);
    EXPECT_EQ(DSGetHandleSize(data), 7u);
    DSDisposeHandle(data);
}

}  // namespace
