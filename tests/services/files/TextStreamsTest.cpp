/*
 * Checks writing and reading of text through FPWriteText and FPReadText, by path and by refnum.
 * ReadLines opens a file by its path and collects an array of lines, while the tests with a refnum
 * make several calls on one open file. Those calls share one position, so each has to go on
 * exactly where the one before ended, whether that was a read, a write or a seek. Expected texts
 * are compared with the file's contents after closing or with the strings read.
 */
#include "services/files/ByteStreams.h"
#include "services/files/FilePositions.h"
#include "services/files/FilesFixture.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/texts/TDSubString.h"
#include <set>
#include <thread>

class TextStreamsTest : public FilesFixture {
protected:
    // These index m_map, which lists its types in the same order.
    enum { kString, kStrings, kNumber, kView };
    SomeMap m_map{GetStringTD(), TDRArray(1, GetStringTD()), GetiL(), TDRSubString("")};

    // Returns the error of the read but still fills lines with what was delivered, because a read
    // that meets the end of the file gives both.
    MgErr ReadLines(const std::string& name, int32_t count, std::vector<std::string>* lines)
    {
        LStrArrayHandle array = nullptr;
        const PathRef path = At(name);
        const MgErr err = FPReadText(AsFile(path), true, &count, true, true, &array, &m_map, kStrings, kNumber, nullptr, nullptr);
        lines->clear();
        // The array may be null after a failed read, and then lines stays empty.
        for (int32_t i = 0; array && i < (*array)->count; i++) {
            const LStrHandle text = (*array)->elements[i];
            lines->emplace_back(reinterpret_cast<const char*>(LHStrBuf(text)), LHStrLen(text));
        }
        EXPECT_EQ(LStrArrayResize(&array, 0), kNoErr);
        return err;
    }
};

TEST_F(TextStreamsTest, WritesStringsAndLines)
{
    const PathRef path = At("a");
    const LText text("one\r\ntwo\rthree\n");
    EXPECT_EQ(FPWriteText(AsFile(path), true, &text.h, &m_map, kString, nullptr, 0), kNoErr);
    EXPECT_EQ(Contents("a"), "one\r\ntwo\rthree\n");
    uint32_t refnum = 0;
    // Opening by path starts the file anew, since its old contents are gone at the end. The refnum
    // given back keeps it open for the writes that follow.
    EXPECT_EQ(FPWriteText(AsFile(path), true, &text.h, &m_map, kString, &refnum, kConvertLineEnds), kNoErr);
    const SString view{reinterpret_cast<const uint8_t*>("view"), 4, 1};
    EXPECT_EQ(FPWriteText(refnum, false, &view, &m_map, kView, nullptr, 0), kNoErr);
    LStrArrayHandle lines = nullptr;
    ASSERT_EQ(LStrArrayResize(&lines, 3), kNoErr);
    ASSERT_EQ(CToLHStr("x", &(*lines)->elements[0]), kNoErr);
    // Element 1 is left unset on purpose and has to come out as an empty line.
    ASSERT_EQ(CToLHStr("y", &(*lines)->elements[2]), kNoErr);
    EXPECT_EQ(FPWriteText(refnum, false, &lines, &m_map, kStrings, nullptr, 0), kNoErr);
    // A number is no text; the contents checked below show that nothing was written for it.
    EXPECT_EQ(FPWriteText(refnum, false, &refnum, &m_map, kNumber, nullptr, 0), kArgErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    // Elements of an array get a line end each, single strings don't. That is why "view" and "x"
    // share a line.
    EXPECT_EQ(Contents("a"), "one\ntwo\nthree\nviewx\n\ny\n");
    EXPECT_EQ(FPWriteText(refnum, false, &text.h, &m_map, kString, nullptr, 0), kArgErr);
    EXPECT_EQ(LStrArrayResize(&lines, 0), kNoErr);
}

TEST_F(TextStreamsTest, WritesOneTextAfterTheOther)
{
    const LText plain("plain\n"), mixed("a\rb\r\nc\n\rd"), empty(""), longOne(std::string(5000, 'x') + "\r");
    std::string expected;
    const uint32_t refnum = Open("a");
    for (int i = 0; i < 2000; i++) {
        // The first condition that fits wins: 0 takes the long text, 3 and also 33 the mixed one,
        // 11 the empty one and 1 the plain one.
        const LText& text = i % 500 == 0 ? longOne : i % 3 == 0 ? mixed : i % 11 == 0 ? empty : plain;
        // Odd rounds convert, so mixed is written both ways: converted at 3 and unchanged at 6.
        const bool converts = i % 2;
        uint32_t out = 0;
        ASSERT_EQ(FPWriteText(refnum, false, &text.h, &m_map, kString, &out, converts ? kConvertLineEnds : 0), kNoErr);
        // Writing through a refnum must hand back that same refnum, not a new one.
        ASSERT_EQ(out, refnum);
        // CR, CR LF and LF CR each become a single LF, so the mixed text shrinks to four lines.
        expected += converts && &text == &mixed ? "a\nb\nc\nd" : converts && &text == &longOne ? std::string(5000, 'x') + "\n" : text.Str();
    }
    EXPECT_EQ(FPClose(refnum), kNoErr);
    EXPECT_EQ(Contents("a"), expected);
}

TEST_F(TextStreamsTest, ReadsLines)
{
    const std::string longLine(4095, 'x');  // the CR at its end is the last character of a block
    // Lines end with CR LF, LF or CR here. The last one has no line end and still counts.
    Put("a", "one\r\n\ntwo\r" + longLine + "\r\nlast");
    const std::vector<std::string> all{"one", "", "two", longLine, "last"};
    std::vector<std::string> lines;
    EXPECT_EQ(ReadLines("a", -1, &lines), kNoErr);
    EXPECT_EQ(lines, all);
    // Asking for more lines than there are reports the end of the file but still delivers the five
    // that exist; -1 takes all without an error.
    EXPECT_EQ(ReadLines("a", 9, &lines), kEndOfFileErr);
    EXPECT_EQ(lines, all);
    EXPECT_EQ(ReadLines("a", 2, &lines), kNoErr);
    EXPECT_EQ(lines, (std::vector<std::string>{"one", ""}));
    EXPECT_EQ(ReadLines("a", 0, &lines), kNoErr);
    EXPECT_TRUE(lines.empty());
    // 0 is a valid count that reads nothing, while -2 is refused.
    EXPECT_EQ(ReadLines("a", -2, &lines), kArgErr);
    EXPECT_EQ(ReadLines("none", -1, &lines), kNotFoundErr);
    std::string many;
    for (int i = 0; i < 3000; i++)
        many += std::to_string(i) + "\n";
    Put("many", many);
    EXPECT_EQ(ReadLines("many", -1, &lines), kNoErr);
    // The LF after 2999 ends that line and doesn't begin another, empty one.
    EXPECT_EQ(lines.size(), 3000u);
    EXPECT_EQ(lines.back(), "2999");
}

TEST_F(TextStreamsTest, GoesOnBehindTheLastLine)
{
    Put("a", "first\r\nsecond\r\rrest of it");
    const uint32_t refnum = Open("a");
    LText text;
    // Puts the error code before the text: "0first" is a success with "first", and a bare "4" is
    // error 4 with no text left over from the call before.
    const auto read = [&](const int32_t* count, bool line) {
        const MgErr err = FPReadText(refnum, false, count, line, false, &text.h, &m_map, kString, kNumber, nullptr, nullptr);
        return std::to_string(err) + text.Str();
    };
    const int64_t back = -7;  // to the beginning of the first line, which was only skipped
    const int32_t four = 4, hundred = 100, huge = INT32_MAX, all = -1;
    // Without a place for the text the line is read and dropped, but the position still moves
    // behind it.
    EXPECT_EQ(FPReadText(refnum, false, nullptr, true, false, nullptr, &m_map, -1, -1, nullptr, nullptr), kNoErr);
    // The seek has to count from the end of the skipped line, even if more of the file has been
    // read ahead.
    ASSERT_EQ(FPSeek(refnum, nullptr, -1, kPositionFromCurrent, &back, nullptr, 0), kNoErr);
    EXPECT_EQ(read(nullptr, true), "0first\r\n");
    EXPECT_EQ(read(nullptr, true), "0second\r");
    // The first CR ended "second", so the next one is an empty line of its own.
    EXPECT_EQ(read(nullptr, true), "0\r");
    EXPECT_EQ(read(&four, false), "0rest");
    EXPECT_EQ(read(&all, false), "0 of it");
    // Reading all at the end of the file succeeds with an empty text, whereas asking for a line
    // there is an error.
    EXPECT_EQ(read(&all, false), "0");
    EXPECT_EQ(read(nullptr, true), "4");
    const int64_t start = 0;
    // Both counts exceed the 25 characters of the file, and the largest possible one must behave
    // just like 100.
    for (const int32_t* const count : {&hundred, &huge}) {
        File file;
        ASSERT_EQ(FRefNumToFD(refnum, &file), kNoErr);
        // This moves the file's position without FPSeek, so a read must not go on with text kept
        // from before.
        ASSERT_EQ(FMSeek64(file, start, kFMFromStart), kNoErr);
        EXPECT_EQ(read(count, false), "4first\r\nsecond\r\rrest of it");
    }
    EXPECT_EQ(FPClose(refnum), kNoErr);
    EXPECT_EQ(read(&four, false), "1");
}

TEST_F(TextStreamsTest, ReadsTheLineBehindWhatWasWritten)
{
    Put("a", "first\nsecond\nthird\n");
    const uint32_t refnum = Open("a");
    // This is as long as "first" and "third" with their line ends, so it replaces a line without
    // shifting the others.
    const LText written("FIRST\n");
    LText line;
    EXPECT_EQ(FPWriteText(refnum, false, &written.h, &m_map, kString, nullptr, 0), kNoErr);
    EXPECT_EQ(FPReadText(refnum, false, nullptr, true, false, &line.h, &m_map, kString, kNumber, nullptr, nullptr), kNoErr);
    EXPECT_EQ(line.Str(), "second\n");
    // The write belongs directly behind "second", the line last delivered, however far the file
    // was read ahead.
    EXPECT_EQ(FPWriteText(refnum, false, &written.h, &m_map, kString, nullptr, 0), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    EXPECT_EQ(Contents("a"), "FIRST\nsecond\nFIRST\n");
}

TEST_F(TextStreamsTest, GivesEachLineToOneOfParallelLoops)
{
    constexpr int kLines = 2000;
    std::string all;
    for (int i = 0; i < kLines; i++)
        all += std::to_string(i) + "\n";
    Put("a", all);
    const uint32_t refnum = Open("a");
    std::vector<std::string> found[3];
    std::vector<std::thread> threads;
    // Each thread appends to a vector of its own, so the refnum is what they share and no lock is
    // needed here.
    for (auto& lines : found)
        threads.emplace_back([&] {
            // A loop ends with the first error, which is the end of the file once all lines are
            // taken.
            for (LText line; !FPReadText(refnum, false, nullptr, true, false, &line.h, &m_map, kString, kNumber, nullptr, nullptr);)
                lines.push_back(line.Str());
        });
    for (std::thread& thread : threads)
        thread.join();
    std::set<std::string> lines;
    for (const auto& some : found)
        lines.insert(some.begin(), some.end());
    // The sum shows that no line was lost or added, and the set below that none was given out
    // twice or in pieces.
    EXPECT_EQ(found[0].size() + found[1].size() + found[2].size(), size_t(kLines));
    EXPECT_EQ(lines.size(), size_t(kLines));
    EXPECT_EQ(FPClose(refnum), kNoErr);
}
