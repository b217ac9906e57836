/*
 * Writes values to files and reads them back by format string, through DoFilPrintfNode and
 * DoFilScanfNode. The fixture hands both calls the same two records, so m_number and m_text are
 * the source of a Print and the target of a Scan, and a Scan changes what a later Print would
 * write. The file is given either as a path with isPath 1 or as a refnum with isPath 0. A test
 * that asks for the refnum keeps the file open across calls and ends with FPClose.
 */
#include "services/strings/FileNodes.h"
#include "services/files/FilesFixture.h"

namespace {

class FileNodes : public FilesFixture {
protected:
    FileNodes()
    {
        uint32_t index = 0;
        EXPECT_EQ(m_map.AddEntry({GetiL(), 0}, &index), kNoErr);
        // The record holds the index that AddEntry gave for the type and the address of the value.
        // For the text this is the address of the handle, so a Scan can store another handle
        // there.
        m_values[0] = {int32_t(index), &m_number};
        EXPECT_EQ(m_map.AddEntry({TDRString(""), 0}, &index), kNoErr);
        m_values[1] = {int32_t(index), &m_text.h};
    }
    MgErr Print(const char* format, uintptr_t file, int32_t isPath, uint32_t* refnum)
    {
        const LText given(format);
        return DoFilPrintfNode(given.h, file, isPath, refnum, 2, &m_fail, m_values, &m_map);
    }
    MgErr Scan(const char* format, uintptr_t file, int32_t isPath, uint32_t* refnum)
    {
        const LText given(format);
        return DoFilScanfNode(given.h, file, isPath, refnum, 2, &m_fail, nullptr, m_values, &m_map);
    }

    DSTM m_map;
    ArgumentRecord m_values[2];
    // 9 is more than the two arguments passed, so a 1 or 2 found in m_fail later must come from a
    // call.
    int32_t m_number = 7, m_fail = 9;
    LText m_text{"a\r\nb"};
};

}  // namespace

TEST_F(FileNodes, WriteAndReadWhereTheFileStands)
{
    const PathRef path = At("log.txt");
    uint32_t refnum = 0;
    EXPECT_EQ(Print("%d,%s\\n", AsFile(path), 1, &refnum), kNoErr);
    EXPECT_EQ(Print("%d;%s;", refnum, 0, nullptr), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    EXPECT_EQ(Contents("log.txt"), "7,a\nb\n7;a\nb;");

    Put("log.txt", "12 first\r\n34 second\r\nrest");
    // The refnum keeps the position: this call takes "12 first", the next one goes on at 34. There
    // %[^x] runs across the line end, and CR LF arrives as a single "\n".
    EXPECT_EQ(Scan("%d %s ", AsFile(path), 1, &refnum), kNoErr);
    EXPECT_EQ(m_number, 12);
    EXPECT_EQ(m_text.Str(), "first");
    EXPECT_EQ(Scan("%d %[^x]", refnum, 0, nullptr), kNoErr);
    EXPECT_EQ(m_number, 34);
    EXPECT_EQ(m_text.Str(), "second\nrest");
    EXPECT_EQ(Scan("%d %s", refnum, 0, nullptr), -85);
    EXPECT_EQ(m_fail, 1);
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(FileNodes, LeaveNothingOfAFormerText)
{
    const PathRef path = At("state.txt");
    Put("state.txt", "State: something long\nand more");
    // The unknown %k is found before the file is touched, so the old content survives the error.
    EXPECT_EQ(Print("%d %k", AsFile(path), 1, nullptr), -82);
    EXPECT_EQ(Contents("state.txt"), "State: something long\nand more");
    EXPECT_EQ(Print("%d,%s", AsFile(path), 1, nullptr), kNoErr);
    EXPECT_EQ(Contents("state.txt"), "7,a\nb");
}

// A text may be long. A file that was opened by its path is closed again.
TEST_F(FileNodes, ReadLongTexts)
{
    const PathRef path = At("long.txt");
    const std::string text(700000, 'x');
    Put("long.txt", "5 " + text + ",6 short");
    uint32_t refnum = 0;
    EXPECT_EQ(Scan("%d %[x],", AsFile(path), 1, &refnum), kNoErr);
    EXPECT_EQ(m_text.Str(), text);
    EXPECT_EQ(Scan("%d %s", refnum, 0, nullptr), kNoErr);
    EXPECT_EQ(m_text.Str(), "short");
    EXPECT_EQ(FPClose(refnum), kNoErr);
    EXPECT_EQ(Scan("%d %s", AsFile(path), 1, nullptr), kNoErr);
}

// A line may end anywhere in the stream's buffer. Another program may append lines meanwhile.
TEST_F(FileNodes, ReadATableLineByLine)
{
    constexpr int32_t kLines = 600;
    const auto word = [](int32_t line) { return std::string(1 + line % 97, char('a' + line % 26)); };
    std::string table;
    for (int32_t i = 0; i < kLines; i++)
        table += std::to_string(i) + ' ' + word(i) + '\n';
    Put("table.txt", table);
    const uint32_t refnum = Open("table.txt");
    for (int32_t i = 0; i <= kLines; i++) {
        if (i == kLines)
            std::ofstream(HostPath("table.txt"), std::ios::app) << i << ' ' << word(i) << '\n';
        ASSERT_EQ(Scan("%d %s", refnum, 0, nullptr), kNoErr) << i;
        ASSERT_EQ(m_number, i);
        ASSERT_EQ(m_text.Str(), word(i));
    }
    EXPECT_EQ(Scan("%d %s", refnum, 0, nullptr), -85);
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(FileNodes, FindValuesBehindMuchWhiteSpace)
{
    const PathRef path = At("sparse.txt");
    Put("sparse.txt", std::string(5000, ' ') + "12" + std::string(40000, '\n') + "word" + std::string(9000, '.'));
    // Without a space in the format, %[w] meets a newline and fails as argument 2, while 12 is
    // already stored. The space in the second format skips all 40000 newlines.
    EXPECT_EQ(Scan("%d%[w]", AsFile(path), 1, nullptr), -85);
    EXPECT_EQ(m_number, 12);
    EXPECT_EQ(m_fail, 2);
    EXPECT_EQ(Scan("%d %[word]", AsFile(path), 1, nullptr), kNoErr);
    EXPECT_EQ(m_text.Str(), "word");
}

TEST_F(FileNodes, TellWhatIsWrong)
{
    const PathRef missing = At("none/log.txt");
    EXPECT_EQ(Print("%d", 0, 0, nullptr), -83);
    EXPECT_EQ(Print("%d %s", 4711, 0, nullptr), -1);
    EXPECT_EQ(Scan("%d %s", 4711, 0, nullptr), -1);
    EXPECT_EQ(Print("%d %s", AsFile(missing), 1, nullptr), -kNotFoundErr);
    EXPECT_EQ(Scan("%d %s", AsFile(missing), 1, nullptr), -kNotFoundErr);
    const PathRef path = At("log.txt");
    EXPECT_EQ(Print("%d %k", AsFile(path), 1, nullptr), -82);
    EXPECT_FALSE(std::filesystem::exists(HostPath("log.txt")));
}
