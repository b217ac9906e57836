/*
 * Writes and reads typed data in files, and moves the position and the end of files.
 * BinaryStreamsTest names types by their index in m_map: Write sends a datum given in hexadecimal
 * digits to a file and returns the file's bytes, and Read goes the other way. Both of them work by
 * path, while tests that need several calls on one stream open a refnum and close it before they
 * look at the file again. FilePositionsTest opens a file of ten bytes for each test and checks
 * FPSeek, FPEOF and the position that reading and writing share.
 */
#include "services/files/ByteStreams.h"
#include "services/files/FilePositions.h"
#include "services/files/FilesFixture.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/texts/TDPath.h"
#include <algorithm>
#include <array>
#include <random>
#include <thread>

static TDR Pair() { return TDRCluster(TDWCluster("pair") << TDWInt16("a") << TDWInt32("b")); }

class BinaryStreamsTest : public FilesFixture {
protected:
    // These are indexes into m_map, so both lists must keep the same order.
    enum { kString, kStrings, kInt16, kInt16s, kInt16Grid, kTwoSizes, kPair, kPairs, kBools, kInt32, kFlags, kPath };
    SomeMap m_map{GetStringTD(), TDRArray(1, GetStringTD()), GetiW(),  TDRArray(1, GetiW()), TDRArray(2, GetiW()),
                  TDRCluster(TDWCluster("") << TDWInt32("") << TDWInt32("")), Pair(), TDRArray(1, Pair()), TDRArray(1, GetBoolTD()), GetiL(),
                  TDRArray(1, TDRCluster(TDWCluster("") << TDWBoolean("a") << TDWBoolean("b"))), GetPathTD()};

    // Writes the datum to a file, and returns the file's bytes.
    std::string Write(int32_t type, const char* digits, int32_t flags = 0, int32_t order = 0)
    {
        TestDatum datum(m_map.GetTME(type).GetTD(), digits);
        const PathRef path = At("a");
        // Order 0 writes the high byte first, and 2 the low byte first.
        EXPECT_EQ(FPWriteBinary(AsFile(path), true, datum.Data(), &m_map, type, nullptr, WriteBinaryFlags(flags), order), kNoErr) << digits;
        const std::string bytes = Contents("a");
        return DigitsOf(bytes.data(), bytes.size());
    }
    // Writes the bytes to a file and reads them. Returns the datum, after the error if there is one.
    std::string Read(const char* digits, int32_t type, int32_t* count = nullptr, int32_t countType = kInt32, int32_t order = 0, int32_t flags = 0)
    {
        Put("b", BytesOf(digits));
        const PathRef path = At("b");
        const TDR& td = m_map.GetTME(type).GetTD();
        TestDatum datum(td);
        // The count goes in as the number of elements wanted and comes out as the number read.
        // With null, one datum is read whose sizes stand in the file.
        const MgErr err = FPReadBinary(AsFile(path), true, nullptr, count, datum.Data(), &m_map, countType, type, type, order, flags, nullptr);
        return (err ? std::to_string(err) + ": " : "") + datum.Digits();
    }
};

TEST_F(BinaryStreamsTest, WritesFlattenedData)
{
    EXPECT_EQ(Write(kString, "00000003 616263"), Compact("616263"));
    EXPECT_EQ(Write(kString, "00000003 616263", kWriteSizes), Compact("00000003 616263"));
    // The byte order applies to the sizes as well as to the elements.
    EXPECT_EQ(Write(kString, "00000003 616263", kWriteSizes, 2), Compact("03000000 616263"));
    EXPECT_EQ(Write(kString, "00000000", kWriteSizes), Compact("00000000"));
    EXPECT_EQ(Write(kString, "00000000"), "");
    EXPECT_EQ(Write(kInt16s, "00000002 0001 0203"), Compact("0001 0203"));
    EXPECT_EQ(Write(kInt16s, "00000002 0001 0203", kWriteSizes), Compact("00000002 0001 0203"));
    EXPECT_EQ(Write(kInt16s, "00000002 0001 0203", 0, 2), Compact("0100 0302"));
    EXPECT_EQ(Write(kInt16Grid, "00000001 00000002 0001 0203", kWriteSizes), Compact("00000001 00000002 0001 0203"));
    EXPECT_EQ(Write(kInt16Grid, "00000000 00000000", kWriteSizes), Compact("00000000 00000000"));
    EXPECT_EQ(Write(kPair, "0001 00000002"), Compact("0001 00000002"));
    EXPECT_EQ(Write(kPairs, "00000001 0001 00000002"), Compact("0001 00000002"));
    // Only the outermost size is left out without kWriteSizes. The length of an inner string is
    // still written, as nothing else tells where the string ends.
    EXPECT_EQ(Write(kStrings, "00000001 00000001 61"), Compact("00000001 61"));
    EXPECT_EQ(Write(kBools, "00000003 01 00 01"), Compact("01 00 01"));
    // The old format packs an array of booleans into 16-bit words from the highest bit down: 1, 0,
    // 1 are the bits 101, so A000. Booleans in a cluster take a whole word each, which gives 8000
    // 0000 for kFlags below.
    EXPECT_EQ(Write(kBools, "00000003 01 00 01", kWriteOldFormat), Compact("A000"));
    EXPECT_EQ(Write(kFlags, "00000001 01 00"), Compact("01 00"));
    EXPECT_EQ(Write(kFlags, "00000001 01 00", kWriteOldFormat), Compact("8000 0000"));
}

TEST_F(BinaryStreamsTest, ReadsSingleData)
{
    EXPECT_EQ(Read("0102", kInt16), Compact("0102"));
    EXPECT_EQ(Read("0102", kInt16, nullptr, kInt32, 2), Compact("0201"));
    EXPECT_EQ(Read("00000002 6162 63", kString), Compact("00000002 6162"));
    EXPECT_EQ(Read("0001 00000002", kPair), Compact("0001 00000002"));
    EXPECT_EQ(Read("00000001 00000001 61", kStrings), Compact("00000001 00000001 61"));
    EXPECT_EQ(Read("01", kInt16), "4: " + Compact("0000"));
    EXPECT_EQ(Read("01", kInt16, nullptr, kInt32, 2), "4: " + Compact("0000"));
    // The first member could be read, but is cleared too when the second is cut short.
    EXPECT_EQ(Read("0001 0000", kPair), "4: " + Compact("0000 00000000"));
    EXPECT_EQ(Read("00000002 61", kString), "4: " + Compact("00000000"));
    // The length claims far more than the file holds. This must be reported as the end of the
    // file, not as a lack of memory.
    EXPECT_EQ(Read("7FFFFFFF 61", kString), "4: " + Compact("00000000"));
    EXPECT_EQ(Read("", kPath).substr(0, 3), "4: ");
    EXPECT_EQ(Read("50544830 00000006 0000 0001 01", kPath).substr(0, 3), "4: ");
    EXPECT_EQ(Read("50544830 7FFFFFFF 0000 0001 01 61", kPath).substr(0, 3), "4: ");
    EXPECT_EQ(Read("FFFFFFFF 61", kString), "116: " + Compact("00000000"));
    // Leaves open which error is reported, but the array must come back empty.
    EXPECT_NE(Read("7FFFFFFF 00000001 61", kStrings).find(": 00000000"), std::string::npos);
}

TEST_F(BinaryStreamsTest, ReadsNumbersOneByOne)
{
    constexpr int32_t kNumbers = 3000;  // more than a stream reads in advance
    std::string bytes;
    // Each number takes 6 bytes, first as a short and then as a 32-bit number, high byte first. So
    // 3000 of them make 18,000 bytes.
    for (int32_t i = 0; i < kNumbers; i++)
        bytes += {char(i >> 8), char(i), 0, 0, char(i >> 8), char(i)};
    Put("b", bytes + "x");
    const uint32_t refnum = Open("b", kOpenFile);
    int32_t number = -1;
    for (int32_t i = 0; i < kNumbers; i++) {
        // The byte order changes from call to call on one stream: 7 is stored as 0007 and must
        // come back as 0x0700.
        const bool isReversed = i % 7 == 0;
        uint32_t out = 0;
        int16_t shortOne = -1;
        ASSERT_EQ(FPReadBinary(refnum, false, &out, nullptr, &shortOne, &m_map, -1, kInt16, -1, isReversed ? 2 : 0, 0, nullptr), kNoErr);
        ASSERT_EQ(uint16_t(shortOne), isReversed ? __builtin_bswap16(uint16_t(i)) : i);
        ASSERT_EQ(out, refnum);
        ASSERT_EQ(FPReadBinary(refnum, false, nullptr, nullptr, &number, &m_map, -1, kInt32, -1, 0, 0, nullptr), kNoErr);
        ASSERT_EQ(number, i);
    }
    EXPECT_EQ(FPReadBinary(refnum, false, nullptr, nullptr, &number, &m_map, -1, kInt32, -1, 0, 0, nullptr), kEndOfFileErr) << "one byte is no whole number";
    // The failed read clears the number, so the last good value, 2999, isn't left behind.
    EXPECT_EQ(number, 0);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    EXPECT_EQ(FPReadBinary(refnum, false, nullptr, nullptr, &number, &m_map, -1, kInt32, -1, 0, 0, nullptr), kArgErr);
}

TEST_F(BinaryStreamsTest, WritesNumbersOneByOne)
{
    std::string expected;
    const uint32_t refnum = Open("a");
    for (int32_t i = 0; i < 3000; i++) {  // more than a stream's buffer takes
        const int32_t order = i % 3;
        const auto shortOne = int16_t(i);
        uint32_t out = 0;
        // A single number has no size, so kWriteSizes must add nothing. Only order 2 reverses the
        // bytes; 0 and 1 both write the high byte first.
        ASSERT_EQ(FPWriteBinary(refnum, false, &shortOne, &m_map, kInt16, &out, i % 2 ? kWriteSizes : kWritePlain, order), kNoErr);
        ASSERT_EQ(out, refnum);
        ASSERT_EQ(FPWriteBinary(refnum, false, &i, &m_map, kInt32, nullptr, kWritePlain, 0), kNoErr);
        const char high = char(i >> 8), low = char(i);
        expected += order == 2 ? std::string{low, high} : std::string{high, low};
        expected += {0, 0, high, low};
    }
    EXPECT_EQ(FPClose(refnum), kNoErr);
    EXPECT_EQ(Contents("a"), expected);
}

TEST_F(BinaryStreamsTest, ReadsAsManyElementsAsThereAre)
{
    // Here left is the count that comes back, and fewer elements than asked for are error 4. With
    // count = -1 everything is read, and a rest that makes no whole element is no error: 5 bytes
    // give two shorts, and the last byte is ignored.
    const struct {
        const char* file;
        int32_t type, count, order, left;
        const char* result;
    } cases[] = {
        {"0001 0002 0003", kInt16s, 2, 0, 2, "00000002 0001 0002"},     {"0001 0002 0003", kInt16s, 2, 2, 2, "00000002 0100 0200"},
        {"0001 0002 00", kInt16s, -1, 0, 2, "00000002 0001 0002"},      {"0001 0002 00", kInt16s, 9, 0, 2, "00000002 0001 0002"},
        {"0001 0002", kInt16s, 0x3FFFFFFF, 0, 2, "00000002 0001 0002"}, {"", kInt16s, -1, 0, 0, "00000000"},
        {"0001", kInt16s, 0, 0, 0, "00000000"},                         {"0001 00000002 0003", kPairs, -1, 0, 1, "00000001 0001 00000002"},
        {"00000001 61 00000000 00000001 62", kStrings, 2, 0, 2, "00000002 00000001 61 00000000"},
        {"00000001 61 00000000 00000009 62", kStrings, 5, 0, 2, "00000002 00000001 61 00000000"},
        {"00000001 61 00000000", kStrings, -1, 0, 2, "00000002 00000001 61 00000000"},
    };
    for (const auto& c : cases) {
        int32_t count = c.count;
        const std::string error = c.count > c.left ? "4: " : "";
        EXPECT_EQ(Read(c.file, c.type, &count, kInt32, c.order), error + Compact(c.result)) << c.file;
        EXPECT_EQ(count, c.left) << c.file;
    }
    int32_t one = 1;
    // The flag 0x400000 makes reading take booleans in the form that kWriteOldFormat writes.
    EXPECT_EQ(Read("8000 0000", kFlags, &one, kInt32, 0, 0x400000), Compact("00000001 01 00"));
    int32_t count = -2;
    EXPECT_EQ(Read("0001", kInt16s, &count), "1: " + Compact("00000000"));
    count = 18;
    // 18 booleans take two words: 8001 sets the first and the sixteenth, C000 the seventeenth and
    // the eighteenth.
    EXPECT_EQ(Read("8001 C000", kBools, &count, kInt32, 0, 0x400000), Compact("00000012 01 000000000000 00000000 00000000 01 01 01"));
}

TEST_F(BinaryStreamsTest, ReadsIntoTheArrayOfTheLastTime)
{
    Put("b", BytesOf("0001 0002 0003 0004 0005 0006 0007"));
    const uint32_t refnum = Open("b", kOpenFile);
    // One array takes all the results, so the last read must shrink it from two elements to one.
    TestDatum array(m_map.GetTME(kInt16s).GetTD());
    const struct {
        int32_t count, order, left;
        const char* result;
    } cases[] = {{2, 0, 2, "00000002 0001 0002"}, {2, 0, 2, "00000002 0003 0004"}, {2, 2, 2, "00000002 0500 0600"}, {2, 0, 1, "00000001 0007"}};
    for (const auto& c : cases) {
        int32_t count = c.count;
        const MgErr err = FPReadBinary(refnum, false, nullptr, &count, array.Data(), &m_map, kInt32, kInt16, kInt16s, c.order, 0, nullptr);
        EXPECT_EQ(err, c.left < c.count ? kEndOfFileErr : kNoErr);
        EXPECT_EQ(count, c.left);
        EXPECT_EQ(array.Digits(), Compact(c.result));
    }
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(BinaryStreamsTest, ReadsWholeRows)
{
    // Seven numbers fill one row of 4 and begin a second, which counts as read and is filled up
    // with a zero. So 2 of the 3 rows come back, with error 4.
    int32_t sizes[] = {3, 4};
    EXPECT_EQ(Read("0001 0002 0003 0004 0005 0006 0007", kInt16Grid, sizes, kTwoSizes),
              "4: " + Compact("00000002 00000004 0001 0002 0003 0004 0005 0006 0007 0000"));
    EXPECT_EQ(sizes[0], 2);
    // The last one asks for 0x10000 * 0x10000 = 2^32 elements, a product that would wrap to 0 in
    // 32 bits.
    int32_t full[] = {1, 2}, none[] = {0, 2}, huge[] = {0x10000, 0x10000};
    EXPECT_EQ(Read("0001 0002 0003", kInt16Grid, full, kTwoSizes), Compact("00000001 00000002 0001 0002"));
    EXPECT_EQ(Read("0001 0002 0003", kInt16Grid, none, kTwoSizes).substr(0, 3), "1: ");
    EXPECT_EQ(Read("0001 0002 0003", kInt16Grid, huge, kTwoSizes).substr(0, 3), "2: ");
}

TEST_F(BinaryStreamsTest, ReadsPlainCharactersWithoutAType)
{
    Put("b", "abcdef");
    const uint32_t refnum = Open("b");
    LText text("before");
    // Without a count one character is read. Each call goes on where the last one ended, and a
    // wrong count must not move the position: after "bc" the next text is "def".
    const auto read = [&](int32_t* count) {
        const MgErr err = FPReadBinary(refnum, false, nullptr, count, &text.h, &m_map, kInt32, -1, kString, 0, 0, nullptr);
        return std::to_string(err) + text.Str();
    };
    int32_t two = 2, many = 9, all = -1, wrong = -2;
    EXPECT_EQ(read(nullptr), "0a");
    EXPECT_EQ(read(&two), "0bc");
    EXPECT_EQ(read(&wrong), "1");
    EXPECT_EQ(read(&many), "4def");
    int64_t start = 1;
    ASSERT_EQ(FPSeek(refnum, nullptr, -1, kPositionFromStart, &start, nullptr, 0), kNoErr);
    EXPECT_EQ(read(&all), "0bcdef");
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(BinaryStreamsTest, ReadsGridsOfAnyElements)
{
    const SomeMap map{TDRArray(2, GetStringTD()), TDRArray(2, GetBoolTD()), TDRCluster(TDWCluster("") << TDWInt32("rows") << TDWInt32("columns"))};
    const PathRef path = At("b");
    const auto read = [&](const char* digits, int32_t type, std::array<int32_t, 2> counts) {
        Put("b", BytesOf(digits));
        TestDatum datum(map.GetTME(uint32_t(type)).GetTD(), type ? "00000001 00000001 01" : "00000001 00000001 00000001 78");
        const MgErr err = FPReadBinary(AsFile(path), true, nullptr, counts.data(), datum.Data(), &map, 2, type, type, 0, 0x400000, nullptr);
        return std::to_string(err) + ": " + datum.Digits();
    };
    const char* const strings = "00000001 61 00000001 62 00000000 00000001 64";
    EXPECT_EQ(read(strings, 0, {2, 2}), "0: " + Compact("00000002 00000002") + Compact(strings));
    // The fourth string begins a second row of 3, which is filled up with two empty strings. The
    // three rows that weren't begun are left out.
    EXPECT_EQ(read(strings, 0, {5, 3}), "4: " + Compact("00000002 00000003") + Compact(strings) + Compact("00000000 00000000"));
    // Each row starts with a new word: 8000 is 1, 0, 0 and A000 is 1, 0, 1.
    EXPECT_EQ(read("8000 A000", 1, {2, 3}), "0: " + Compact("00000002 00000003 01 00 00 01 00 01"));
    EXPECT_EQ(read("8000 A000", 1, {4, 3}), "4: " + Compact("00000002 00000003 01 00 00 01 00 01"));
    EXPECT_EQ(read("", 1, {4, 3}), "4: " + Compact("00000000 00000000"));
}

// Several threads write, and then read, through the same refnum. No number is torn, lost or read twice.
TEST_F(BinaryStreamsTest, KeepsSingleNumbersOfSeveralThreadsWhole)
{
    constexpr int32_t kThreads = 3, kNumbers = 2000;  // together more than a stream's buffer takes
    const auto together = [](auto work) {
        std::vector<std::thread> threads;
        for (int32_t i = 0; i < kThreads; i++)
            threads.emplace_back(work, i);
        for (std::thread& thread : threads)
            thread.join();
    };
    const uint32_t refnum = Open("a");
    together([=, this](int32_t thread) {
        for (int32_t i = 0; i < kNumbers; i++) {
            // Values can repeat: thread 1 with i = 0 and thread 0 with i = 257 both give
            // 0x02020202. The sorted lists still show a loss, as each value must occur equally
            // often in both.
            const int32_t number = (thread + 1) * 0x01010101 + i * 0x00010001;
            EXPECT_EQ(FPWriteBinary(refnum, false, &number, &m_map, kInt32, nullptr, kWritePlain, 0), kNoErr);
            if (i % 500 == thread) {
                EXPECT_EQ(FPFlush(refnum), kNoErr);
            }
        }
    });
    EXPECT_EQ(FPClose(refnum), kNoErr);

    const uint32_t again = Open("a", kOpenFile);
    std::array<std::vector<int32_t>, kThreads> read;
    together([&, again](int32_t thread) {
        // Any error ends the loop, not just the end of the file. Numbers missed that way show up
        // when the lists are compared.
        for (int32_t number; !FPReadBinary(again, false, nullptr, nullptr, &number, &m_map, -1, kInt32, -1, 0, 0, nullptr);)
            read[size_t(thread)].push_back(number);
    });
    EXPECT_EQ(FPClose(again), kNoErr);
    std::vector<int32_t> all, expected;
    for (const std::vector<int32_t>& part : read)
        all.insert(all.end(), part.begin(), part.end());
    for (int32_t thread = 0; thread < kThreads; thread++)
        for (int32_t i = 0; i < kNumbers; i++)
            expected.push_back((thread + 1) * 0x01010101 + i * 0x00010001);
    std::ranges::sort(all);
    std::ranges::sort(expected);
    EXPECT_EQ(all, expected);
}

TEST_F(BinaryStreamsTest, KeepsShortStringsOfSeveralThreadsApart)
{
    const uint32_t refnum = Open("a");
    const auto write = [&](const char* text) {
        const LText string(text);
        for (int i = 0; i < 3000; i++)
            ASSERT_EQ(FPWriteBinary(refnum, false, &string.h, &m_map, kString, nullptr, kWriteSizes, 0), kNoErr);
    };
    std::thread other(write, "one");
    write("and another");
    other.join();
    EXPECT_EQ(FPClose(refnum), kNoErr);
    const PathRef path = At("a");
    int32_t count = -1;
    TestDatum all(m_map.GetTME(kStrings).GetTD());
    // Reads the file back as strings that each begin with their length, so if two were mixed, the
    // next length would be taken from the wrong place. As a count of -1 reports no error for a
    // broken rest, the number of strings has to be compared too.
    EXPECT_EQ(FPReadBinary(AsFile(path), true, nullptr, &count, all.Data(), &m_map, kInt32, kStrings, kStrings, 0, 0, nullptr), kNoErr);
    EXPECT_EQ(count, 6000);
}

// Whatever the bytes say, reading ends at the end of the file, and takes no more memory than the file allows.
TEST_F(BinaryStreamsTest, ReadsAnyBytes)
{
    std::mt19937 random(3);
    const PathRef path = At("b");
    const SomeMap map{TDRArray(2, GetStringTD()), GetJqVariantTD(), TDRCluster(TDWCluster("") << TDWString("a") << TDWArray(1, GetStringTD(), "b")),
                      TDRArray(1, GetStringTD()), TDRArray(1, GetJqVariantTD()), TDRArray(1, Pair())};
    for (int round = 0; round < 2000; round++) {
        std::string bytes(random() % 200, '\0');
        for (char& byte : bytes)
            byte = random() % 3 ? char(random() % 4) : char(random());
        Put("b", bytes);
        const int32_t type = int32_t(random() % 6);
        // Counts run from -1 to 3, and about one in four is INT32_MAX. Only the types from 3 on,
        // which are arrays, get a count.
        int32_t count = random() % 4 ? int32_t(random() % 5) - 1 : INT32_MAX;
        // What is read isn't compared, and any error will do. What matters is that reading ends
        // and leaves a datum that can still be destroyed.
        TestDatum datum(map.GetTME(uint32_t(type)).GetTD());
        (void)FPReadBinary(AsFile(path), 1, nullptr, type >= 3 ? &count : nullptr, datum.Data(), &map, -1, type, type, int32_t(random() % 3),
                           random() % 2 ? 0x400000 : 0, nullptr);
        m_lines.Take();
    }
}

// -- Positions and sizes

class FilePositionsTest : public FilesFixture {
protected:
    void SetUp() override
    {
        Put("a", "0123456789");
        m_refnum = Open("a");
    }
    // The error is ignored because a test may have closed the refnum itself.
    void TearDown() override { (void)FPClose(m_refnum); }
    std::pair<MgErr, int64_t> SeekBy(int32_t mode, int64_t offset)
    {
        const MgErr err = FPSeek(m_refnum, nullptr, -1, FilePositionMode(mode), &offset, nullptr, 0);
        int64_t position = -1;
        // With 1 as its last argument FPSeek reports the position and doesn't move it.
        EXPECT_EQ(FPSeek(m_refnum, nullptr, -1, kPositionFromStart, nullptr, &position, 1), kNoErr);
        return {err, position};
    }
    uint32_t m_refnum = 0;
};

using ErrorAndPlace = std::pair<MgErr, int64_t>;

TEST_F(FilePositionsTest, MoveWithinTheFile)
{
    EXPECT_EQ(SeekBy(kPositionFromStart, 4), ErrorAndPlace(kNoErr, 4));
    EXPECT_EQ(SeekBy(kPositionFromCurrent, 3), ErrorAndPlace(kNoErr, 7));
    EXPECT_EQ(SeekBy(kPositionFromCurrent, 0), ErrorAndPlace(kNoErr, 7));
    EXPECT_EQ(SeekBy(kPositionFromEnd, -1), ErrorAndPlace(kNoErr, 9));
    // A move beyond the end fails and leaves the position, but one before the start fails and
    // leaves it at 0. The sum 9 + INT64_MAX doesn't fit into 64 bits and must still count as
    // beyond the end.
    EXPECT_EQ(SeekBy(kPositionFromEnd, 10), ErrorAndPlace(kEndOfFileErr, 9));
    EXPECT_EQ(SeekBy(kPositionFromCurrent, INT64_MAX), ErrorAndPlace(kEndOfFileErr, 9));
    EXPECT_EQ(SeekBy(kPositionFromStart, -10), ErrorAndPlace(kEndOfFileErr, 0));
    EXPECT_EQ(SeekBy(kPositionFromEnd, INT64_MIN), ErrorAndPlace(kEndOfFileErr, 0));
    EXPECT_EQ(SeekBy(3, 1), ErrorAndPlace(kArgErr, 0));
    int64_t position = 6;
    // With 0 as the last argument the same pointer gives the position to move to.
    EXPECT_EQ(FPSeek(m_refnum, nullptr, -1, kPositionFromStart, nullptr, &position, 0), kNoErr);
    EXPECT_EQ(SeekBy(kPositionFromCurrent, 0), ErrorAndPlace(kNoErr, 6));
}

TEST_F(FilePositionsTest, StayWhenAFileCannotGrow)
{
    // A second refnum for the same file, which may only read, so setting the size through it has
    // to fail.
    const uint32_t refnum = Open("a", kOpenFile, kFMReadOnly);
    int64_t size = 50, position = 2;
    ASSERT_EQ(FPSeek(refnum, nullptr, -1, kPositionFromStart, &position, nullptr, 0), kNoErr);
    EXPECT_NE(FPEOF(refnum, nullptr, -1, kPositionFromStart, 1, nullptr, &size), kNoErr);
    EXPECT_EQ(FPSeek(refnum, nullptr, -1, kPositionFromStart, nullptr, &position, 1), kNoErr);
    EXPECT_EQ(position, 2);
    char bytes[20];
    File file;
    ASSERT_EQ(FRefNumToFD(refnum, &file), kNoErr);
    // From position 2 the file has 8 bytes left. Had it grown to 50 there would be 48, and reading
    // 20 would succeed.
    EXPECT_EQ(FMRead(file, 20, nullptr, bytes), kEndOfFileErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

// Programs change between reading and writing without setting the position.
TEST_F(FilePositionsTest, AreTheSameForReadingAndWriting)
{
    File file;
    char bytes[4] = {};
    ASSERT_EQ(FRefNumToFD(m_refnum, &file), kNoErr);
    // Reading takes 01, xy replaces 23, reading takes 45 and z replaces 6. Bytes that a stream has
    // read in advance must not shift the place of the next write.
    EXPECT_EQ(FMRead(file, 2, nullptr, bytes), kNoErr);
    EXPECT_EQ(FMWrite(file, 2, nullptr, "xy"), kNoErr);
    EXPECT_EQ(FMRead(file, 2, nullptr, bytes), kNoErr);
    EXPECT_EQ(FMWrite(file, 1, nullptr, "z"), kNoErr);
    EXPECT_STREQ(bytes, "45");
    // Closed first, so nothing written is still held back when the contents are compared.
    EXPECT_EQ(FPClose(m_refnum), kNoErr);
    EXPECT_EQ(Contents("a"), "01xy45z789");
}

TEST_F(FilePositionsTest, SizesCanBeSet)
{
    // FPEOF sets the size when it gets a 1 here, and only reports it for the 0 in the next
    // function.
    const auto set = [&](int32_t mode, int64_t by) { return FPEOF(m_refnum, nullptr, -1, FilePositionMode(mode), 1, nullptr, &by); };
    const auto size = [&] {
        int32_t size = -1;
        EXPECT_EQ(FPEOF(m_refnum, nullptr, -1, kPositionFromStart, 0, &size, nullptr), kNoErr);
        return size;
    };
    EXPECT_EQ(SeekBy(kPositionFromStart, 4), ErrorAndPlace(kNoErr, 4));
    EXPECT_EQ(set(kPositionFromEnd, 10), kNoErr);
    EXPECT_EQ(size(), 20);
    EXPECT_EQ(SeekBy(kPositionFromCurrent, 0), ErrorAndPlace(kNoErr, 4));
    // From position 4, -2 makes a size of 2. The old position would now lie beyond the end, so it
    // moves to 2.
    EXPECT_EQ(set(kPositionFromCurrent, -2), kNoErr);
    EXPECT_EQ(size(), 2);
    EXPECT_EQ(SeekBy(kPositionFromCurrent, 0), ErrorAndPlace(kNoErr, 2));
    EXPECT_EQ(set(kPositionFromStart, -1), kArgErr);
    EXPECT_EQ(size(), 2);
    int64_t wide = 5;
    const PathRef path = At("a"), missing = At("none");
    EXPECT_EQ(FPGetOrSetFileSize(AsFile(path), true, nullptr, -1, kPositionFromStart, 1, &wide, nullptr), kNoErr);
    EXPECT_EQ(size(), 5);
    EXPECT_EQ(FPGetOrSetFileSize(AsFile(missing), true, nullptr, -1, kPositionFromStart, 0, &wide, nullptr), kNotFoundErr);
    // The failed call clears the size, so the 5 from before cannot be taken for its result.
    EXPECT_EQ(wide, 0);
}
