/*
 * Checks the outputs that take text through PrintData: a file, a fork that hands it to two others,
 * and a string handle that grows. TestLoc names a file and reads it back, so the tests see what
 * has reached the file and not what an output still holds. Helpers simulate a full disk and
 * refused allocations.
 */
#include "text/strings/StringOutput.h"
#include "support/FailingFiles.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include "core/JQExcept.h"
#include "platform/FileSystem.h"
#include <gtest/gtest.h>
#include <memory>

namespace {

class TestLoc : public FileLoc {
public:
    explicit TestLoc(std::string path) : m_path(std::move(path)) {}
    FileLoc* Clone() const override { return new TestLoc(*this); }
    const char* FullPathAsCStr() const override { return m_path.c_str(); }

    // Gives at most 8192 bytes, enough for the limit of 4000 used below, and an empty string if
    // the file can't be opened.
    std::string Contents() const
    {
        char text[8192];
        FILE* stream = target::fopen(m_path.c_str(), "r");
        size_t length = stream ? fread(text, 1, sizeof text, stream) : 0;
        if (stream)
            target::fclose(stream);
        return std::string(text, length);
    }

private:
    std::string m_path;
};

TEST(StringOutputFile, StartsAnewOrAppends)
{
    TestLoc location("/tmp/output.txt");
    {
        std::unique_ptr<StringOutput> output(NewStringOutputFile(location));
        // The result counts calls and not characters. A call before Open counts too, so the next
        // one gives 2.
        EXPECT_EQ(output->PrintData("dropped"), 1) << "writing must fail before the output is opened";
        output->Open(StringOutput::kNewFile);
        EXPECT_EQ(output->PrintData("%d,", 1), 2);
        output->Flush();
        EXPECT_EQ(location.Contents(), "1,");
        // The text of one call is cut at 2048 characters. It has to reach the file by the time the
        // output is destroyed at the end of this block.
        EXPECT_EQ(output->PrintData("%s", std::string(3000, 'x').c_str()), 3);
    }
    EXPECT_EQ(location.Contents(), "1," + std::string(2048, 'x'));
    StringOutputFile output(location);
    output.Open(StringOutput::kNewFile);
    output.PrintData("a");
    output.Open(StringOutput::kAppend);
    output.PrintData("b");
    output.Flush();
    EXPECT_EQ(location.Contents(), "ab");
}

TEST(StringOutputFile, SaysWhatAFullDiskDidNotTake)
{
    TestLoc location("/tmp/full.txt");
    StringOutputFile output(location);
    output.Open(StringOutput::kNewFile);
    output.PrintData("one\n");
    testing::internal::CaptureStderr();
    // Six bytes take "two", its line end and "th". The rest of "three" counts as a missing line;
    // with "four" and "five" that makes 3.
    FileFaults::LimitDisk(6);
    output.PrintData("two\nthree\n");
    output.PrintData("four\n");
    FileFaults::LimitDisk(3);  // there is hardly room for the remark that lines are missing
    output.PrintData("five\n");
    FileFaults::Stop();
    output.PrintData("six\n");
    output.Flush();
    const std::string log = location.Contents();
    EXPECT_TRUE(log.starts_with("one\ntwo\nth")) << log;
    EXPECT_TRUE(log.ends_with("\n(3 lines are missing here)\nsix\n")) << log;
    const std::string told = testing::internal::GetCapturedStderr(), begin = "/tmp/full.txt can't be written (";
    EXPECT_TRUE(told.starts_with(begin)) << told;
    EXPECT_EQ(told.find(begin, 1), std::string::npos) << told;
}

TEST(StringOutputFile, KeepsTheNewerHalfBehindItsLimit)
{
    TestLoc location("/tmp/long.txt");
    StringOutputFile output(location, 4000);
    output.Open(StringOutput::kNewFile);
    // The lines make 8890 bytes in all, so the file has to be shortened on the way.
    for (int i = 0; i < 1000; i++) {
        output.PrintData("line %d\n", i);
        ASSERT_LE(location.Contents().size(), 4000u);
    }
    const std::string log = location.Contents();
    EXPECT_TRUE(log.starts_with("line ")) << log.substr(0, 20);
    EXPECT_TRUE(log.ends_with("line 998\nline 999\n"));
    EXPECT_GE(log.size(), 1900u);
}

// Whoever reads the log, or continues it, needs the first line of its first entry.
TEST(StringOutputFile, KeepsWholeEntriesBehindItsLimit)
{
    TestLoc location("/tmp/long.txt");
    StringOutputFile output(location, 4000);
    output.Open(StringOutput::kNewFile);
    for (int i = 0; i < 1000; i++) {
        // The lines with tabs belong to the entry above them; a file that began with one would
        // fail the check.
        output.PrintData("entry %d\n\t\twith a second line\n\t\tand a third\n", i);
        ASSERT_TRUE(location.Contents().starts_with("entry ")) << location.Contents().substr(0, 40);
    }
}

// Prints again while it is printing.
class Nested : public StringOutputBase {
public:
    int32_t inner = -1;

protected:
    // PrintData of the base class calls this, so the inner call comes while the outer one still
    // runs. If it were not dropped, the two would call each other without end.
    void VPrintData(const char*, va_list) override { inner = PrintData("inner"); }
};

TEST(StringOutputBase, DropsWhatIsPrintedWhileItPrints)
{
    Nested output;
    EXPECT_EQ(output.PrintData("a"), 1);
    // A dropped call isn't counted: it returns the number of calls finished before it.
    EXPECT_EQ(output.inner, 0);
    EXPECT_EQ(output.PrintData("b"), 2);
    EXPECT_EQ(output.inner, 1);
}

std::string Text(const LStrOutput& output)
{
    const LStr* text = *output.GetText();
    return std::string(text->str, text->str + text->cnt);
}

TEST(StringOutputFork, PrintsToBoth)
{
    LStrOutput first, second;
    // The last argument says whether the fork owns its outputs. Those here live on the stack, so
    // it must be false for them.
    StringOutputFork both(&first, &second, false), one(nullptr, &second, false), none(nullptr, nullptr, true);
    both.PrintData("%s%d", "a", 1);
    one.PrintData("%d", 2);
    EXPECT_EQ(none.PrintData("x"), 0);
    EXPECT_EQ(Text(first), "a1");
    EXPECT_EQ(Text(second), "a12");
}

TEST(StringOutputFork, EndsTheOutputsItOwns)
{
    TestLoc first("/tmp/first.txt"), second("/tmp/second.txt");
    {
        // The fork owns both outputs, so its end destroys them, and that must write their text
        // without a Flush.
        StringOutputFork both(NewStringOutputFile(first), NewStringOutputFile(second), true);
        both.Open(StringOutput::kNewFile);
        both.PrintData("text");
    }
    EXPECT_EQ(first.Contents() + second.Contents(), "texttext") << "both files must be written when the output is closed";
}

TEST(LStrOutput, CollectsPieces)
{
    LStrOutput output;
    output.PrintData("%d", 42);
    output.PrintData("");
    output.PrintData("x");
    EXPECT_EQ(Text(output), "42x");
    // Four bytes of count and three characters. After Reset the handle has 68 bytes, which leaves
    // room for 64 characters.
    EXPECT_EQ(DSGetHandleSize(output.GetText()), 7u);
    LStrOutput copy(output);
    output.Reset();
    EXPECT_EQ(Text(output), "");
    EXPECT_EQ(DSGetHandleSize(output.GetText()), 68u);
    output.PrintData("%s", std::string(3000, 'x').c_str());
    EXPECT_EQ(Text(output), std::string(2096, 'x'));
    EXPECT_EQ(Text(copy), "42x");

    LStrOutput off(false);
    off.PrintData("x");
    EXPECT_EQ(Text(off), "");
}

TEST(LStrOutput, NeedsMemoryToBegin)
{
    ForEachFailingAllocation([] {
        try {
            LStrOutput output;
            // The result tells the helper whether this attempt got its memory.
            return true;
        } catch (const JQExcept& e) {
            EXPECT_EQ(e.err(), kMemErr);
            EXPECT_STREQ(e.diag(), "LStrOutput could not allocate LStr Handle");
            return false;
        }
    });
}

}  // namespace
