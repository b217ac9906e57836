// The examples as people start them: the engine as its own process, its settings naming the program.
#include "support/HostCommand.h"
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include "support/TimeLimit.h"
#include <algorithm>
#include <fstream>
#include <gtest/gtest.h>
#include <list>

namespace fs = std::filesystem;

// Runs the engine and the tools for units as processes of their own, and judges them by what they
// print, their exit code and the files they leave. For an example, Copy fills a temporary root and
// writes the settings that launch it, so it has to come before the engine starts; StartAndSee then
// waits for lines and interrupts the engine. BadProgram spoils the copied unit in between. The
// tests of descriptions and code need no engine: they write small sources, run a tool or compiler
// on each, and compare its message with a table.
class Examples : public testing::Test {
protected:
    // The host's folder c below the root is what the engine calls /c. A copy without options takes
    // the files of the example's folder but not its subfolders, and it doesn't create the parent,
    // so the root has to have its folder c already. An example that keeps units in subfolders
    // would need the recursive option here.
    void Copy(const std::string& name)
    {
        fs::copy(fs::path(EXAMPLES) / name, m_root.HostPath() / "c" / name);
        // The name appears twice in the path: "count" leads to /c/count/count.kq. The main unit of
        // an example therefore has to be named like its folder, or the engine would be told to
        // launch a file that doesn't exist.
        PutPrefs("[jqrt]\ndebugging=True\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/" + name + "/" + name + ".kq\n");
    }
    // Checks that the engine prints these lines in this order, and exits with 0 when it is interrupted.
    void StartAndSee(std::initializer_list<const char*> lines)
    {
        // The process lives only as long as this function, so what it wrote to files can be read
        // by the caller afterwards. ASSERT_TRUE leaves only this function when a line doesn't
        // come; the calling test goes on with its next statement. The whole output is added to the
        // failure, since a line that never came can only be explained by those that did.
        Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
        for (const char* line : lines)
            ASSERT_TRUE(engine.WaitFor(line)) << line << " is missing in\n" << engine.Seen();
        // The signal is sent and the exit awaited in one step. Tests that have to read what the
        // engine prints between the two use kill, WaitFor and End() instead.
        EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
    }

    // GoogleTest makes a new fixture object for each test, so each test has a root of its own, and
    // neither settings nor result files of one example reach another.
    TempRoot m_root;
};

TEST_F(Examples, CountTellsEachNumber)
{
    Copy("count");
    // The numbers 3 and 4 are not asked for. Seeing the 5 after the 2 is enough to show that the
    // count went on to its end.
    StartAndSee({"Number 1 of 5", "Number 2 of 5", "Number 5 of 5"});
}

// Two units add numbers at the same time, so the order of their lines may differ from run to run.
// StartAndSee would insist on one order. This test waits only for the end of the program, and then
// searches the whole output for each line by itself.
TEST_F(Examples, SumsComeFromUnitsSideBySide)
{
    Copy("sums");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    ASSERT_TRUE(engine.WaitFor("sums.kq has ended")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
    // The odd numbers up to 9 make 1 + 3 + 5 + 7 + 9 = 25, and the even ones up to 8 make 2 + 4 +
    // 6 + 8 = 20. The first two texts begin behind the line's own number, because that depends on
    // which unit came first. The third asks for a line numbered 9: five odd and four even numbers
    // are nine steps, which fits one count kept for both.
    for (const char* const line : {". With 9 the odd numbers make 25\n", ". With 8 the even numbers make 20\n", "\n9. With ", // by their common unit
                                   "The sum of the odd numbers is 25\n", "The sum of the even numbers is 20\n"})
        EXPECT_NE(engine.Seen().find(line), std::string::npos) << line << " is missing in\n" << engine.Seen();
}

TEST_F(Examples, PulseIsStoppedWhileItRuns)
{
    Copy("pulse");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    ASSERT_TRUE(engine.WaitFor("Beat 2")) << engine.Seen();
    // Only the signal is sent here. End(SIGINT) would wait for the exit at once, but the test
    // first has to see that the program itself ended because of the interruption. End() then only
    // collects the exit code. Waiting for "Beat 2" beforehand makes sure that the signal arrives
    // while the program is running.
    kill(engine.Id(), SIGINT);
    EXPECT_TRUE(engine.WaitFor("pulse.kq has ended.\n")) << engine.Seen();  // the engine ends, too
    EXPECT_EQ(engine.End(), 0) << engine.Seen();
}

TEST_F(Examples, LevelIsSharedByTwoUnits)
{
    Copy("level");
    // The first and the last level are enough: the second line can only appear after the level has
    // risen through the whole range.
    StartAndSee({"1 of 10 litres", "10 of 10 litres"});
}

TEST_F(Examples, WordsGoThroughAQueue)
{
    Copy("words");
    StartAndSee({"These", "words", "went", "through", "a", "queue"});
}

TEST_F(Examples, SmoothReadsOneFileAndAppendsToAnother)
{
    Copy("smooth");
    const fs::path folder = m_root.HostPath() / "c/smooth";
    // Each temporary stream is closed at the end of its statement, so the text is in the file
    // before the engine starts. A stream with a name would still hold it in its buffer. The other
    // tests here write their input files in the same way.
    std::ofstream(folder / "readings.txt") << "20\n21,5\n28\n";
    std::ofstream(folder / "results.txt") << "before\n";
    StartAndSee({"20.00   20.00", "Line 2 has no number", "28.00   22.00", "smooth.kq has ended"});
    std::ifstream in(folder / "results.txt");
    // The whole file is compared, so three things are checked at once: the line "before" is still
    // there, the new lines were appended behind it, and the line without a number left no row.
    // Stream buffer iterators keep blanks and line ends, which reading by >> would skip.
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(in), {}), "before\n   20.00   20.00\n   28.00   22.00\n");
}

// Whatever the program measured before it was stopped is in its file, and the next run goes on behind it.
TEST_F(Examples, TheJournalIsCompleteWhenItIsStopped)
{
    Copy("journal");
    const fs::path folder = m_root.HostPath() / "c/journal";
    // Carries the number of rows from the first run to the second. Within a run it is also the
    // counter of the rows read so far.
    int number = 0;
    for (int run = 0; run < 2; run++) {
        Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
        const int before = number;
        // Reads the growing file again and again until it has three rows more than before this
        // run, or the time for waiting is over. In the first run that means 3 rows; if that run
        // ended with 5, the second waits for 8. The second run thereby proves that it adds rows,
        // and doesn't merely find the old ones.
        for (LongWait wait; number < before + 3 && wait.GoesOn();) {
            number = 0;
            std::ifstream rows(folder / "journal.txt");
            // Counting starts from 0 in each pass, since the file is read from its beginning each
            // time. The rows have to be numbered 1, 2, 3 and so on without a gap, also across the
            // two runs. A second run that began again at 1 would fail at its first row.
            for (std::string row; std::getline(rows, row);)
                EXPECT_TRUE(row.starts_with(std::to_string(++number) + " 2")) << row;
        }
        kill(engine.Id(), SIGINT);
        // The program gets to report its rows and its last error code after the signal. This line
        // has to come before the files are compared, because the program may still be writing
        // until then.
        EXPECT_TRUE(engine.WaitFor(" rows. Error 0\n")) << engine.Seen();
        EXPECT_EQ(engine.End(), 0) << engine.Seen();
        // From here on the number is the program's own claim, read from the file in which it keeps
        // its state. It replaces the count of the loop above, which may be too low, as rows can be
        // added between the last look and the signal. The next run starts from this value.
        std::ifstream(folder / "state.txt") >> number;
        std::ifstream rows(folder / "journal.txt");
        // Line ends are counted rather than lines, so a last row that was cut off before its end
        // would be one too few and show up here.
        EXPECT_EQ(std::count(std::istreambuf_iterator<char>(rows), {}, '\n'), number);
    }
}

TEST_F(Examples, AMissingUnitIsNamed)
{
    Copy("sums");
    // The main unit stays in place, so the engine finds the program itself and only fails at the
    // unit that it calls. StartAndSee also checks that the engine still exits with 0 in this case.
    fs::remove(m_root.HostPath() / "c/sums/evens.kq");
    StartAndSee({"needs the unit evens.kq, which was not found"});
}

// One way to damage a unit and the explanation that it has to cause. A new case needs only another
// row in the list of values below; the test itself stays as it is.
struct BadFile {
    // Becomes the last part of the test's name, where GoogleTest takes only letters, digits and
    // underscores, and each name only once.
    const char* name;
    // A plain function pointer, so the lambdas in the list can't capture anything. It gets the
    // bytes of the whole file as a copy and returns those to be written in their place, which
    // leaves it free to change, shorten or ignore them.
    std::string (*spoil)(std::string unit);
    const char* reason;
};
// Examples is already derived from testing::Test, so only the interface for the parameter is
// added. TestWithParam would bring a second base of type Test, and the fixture would be ambiguous.
class BadProgram : public Examples, public testing::WithParamInterface<BadFile> {};

// Sets the first byte of each four that match the pattern below, and leaves the length of the file
// as it is. That byte is 16 in the examples, so 9 makes the file look older and 17 newer. A unit
// without this pattern comes back unchanged, and the test would then wait in vain for the reason.
static std::string WithVersion(std::string unit, char first)
{
    // The length is given because the text contains zeros. Without it the string would end at the
    // first one and be a single byte 0x10, and each such byte of the file would be overwritten.
    const std::string version("\x10\0\x80\0", 4);
    // The search goes on behind the four bytes just changed, until find returns npos. The
    // assignment within the condition needs its own parentheses, or the result of the comparison
    // would be stored as the position.
    for (size_t at = 0; (at = unit.find(version, at)) != std::string::npos; at += version.size())
        unit[at] = first;
    return unit;
}

// The engine names the fault of the file, goes on serving, and exits with 0.
TEST_P(BadProgram, IsNamedWithTheReason)
{
    Copy("count");
    const fs::path path = m_root.HostPath() / "c/count/count.kq";
    std::ifstream in(path, std::ios::binary);
    // The file is read to its end here, before the stream in the next statement empties it for
    // writing. Joining the two statements would risk that the unit is read from a file that is
    // already empty.
    const std::string unit = GetParam().spoil({std::istreambuf_iterator<char>(in), {}});
    // Binary mode on both sides keeps the bytes as they are, and the temporary stream has written
    // them out before the engine starts.
    std::ofstream(path, std::ios::binary) << unit;
    // The path comes first, then the reason of this case. The last line is printed after both, so
    // it shows that the engine didn't stop at the bad file, and StartAndSee then expects the usual
    // exit with 0.
    StartAndSee({"/c/count/count.kq was not opened", GetParam().reason, "Log: "});
}

// Each case passes more of the file's checks than a mere text does. Half keeps the beginning and
// loses the end, so damage is mentioned as well. Older and Newer differ from the valid unit only
// in the version. DamagedCode looks for the last 78 9C, the usual start of a zlib stream, and
// overwrites 20 bytes from 20 bytes behind that start. The stream's header and the size of the
// file stay valid, so the fault only shows when the data is unpacked.
INSTANTIATE_TEST_SUITE_P(Files, BadProgram, testing::Values(
    BadFile{"Text", [](std::string) { return std::string(500, 'x'); }, "this is no program unit"},
    BadFile{"Half", [](std::string unit) { return unit.substr(0, unit.size() / 2); }, "this is no program unit, or it is damaged"},
    BadFile{"Older", [](std::string unit) { return WithVersion(unit, 9); }, "an older version saved it"},
    BadFile{"Newer", [](std::string unit) { return WithVersion(unit, 17); }, "a newer version saved it"},
    BadFile{"DamagedCode", [](std::string unit) { return unit.replace(unit.rfind("\x78\x9C") + 20, 20, 20, 'x'); }, "the file is damaged"}),
    [](const auto& info) { return info.param.name; });

// Mistakes in the description of a unit are reported before its code is compiled.
TEST(UnitDescriptions, AreRefusedWithTheReason)
{
    const TempRoot root;
    std::string manyNames;
    // The loop includes 256, so it makes 257 names, from M0 to M256. A U8 has 256 values, from 0
    // to 255, so this is the smallest list that doesn't fit.
    for (int32_t i = 0; i <= 256; i++)
        manyNames += " M" + std::to_string(i);
    // The text is a std::string because one row is put together with the long list of names above.
    // The first four rows are about units that call themselves: directly, through one other unit,
    // or through two. They also show that the word reentrant alone isn't enough, since the message
    // asks for "reentrant pool" even where the line is there.
    const struct {
        std::string text;
        // Only a part of the message, but with the number of the line wherever one is expected.
        // The numbers in the rows lie just beyond a limit or far beyond it: 300 is more than the
        // 255 of a U8, -32769 is one below the least I16, and 1e60 exceeds the largest SGL of
        // about 3.4e38. The value -1e-60 fails at the other end, as it is too close to 0 for an
        // SGL.
        const char* reason;
    } cases[] = {
        {"output total I32\nclump Main\ncall Again mine\n", "the unit calls itself, so it needs a line \"reentrant pool\""},
        {"reentrant\noutput total I32\nclump Main\ncall Again mine\n", "the unit calls itself, so it needs a line \"reentrant pool\""},
        {"output total I32\nclump Main\ncall Door door\n", "the unit calls itself through door and lift, so it needs a line \"reentrant pool\""},
        {"reentrant\noutput total I32\nclump Main\ncall Lift lift\n", "the unit calls itself through lift, so it needs a line \"reentrant pool\""},
        {"clump Main\ncluster Pair x DBL y\n", "line 2: the type of the field y is missing"},
        {"output total I32\nclump Main\ncall Other yours\n", "there is no yours.unit in the same folder"},
        {"clump Main\nclump Loop critical\n", "line 2: all clumps of a unit have the same priority. Write it in a line of its own: priority critical\n"},
        {"clump Main\ncall T ../lib/ton\n", "line 2: \"../lib/ton\" is in another folder"},
        {"ouput total I32\n", "a line can't begin with \"ouput\""},
        {"keep mode Mode\nenum Mode U16 Off\nclump Main\n", "line 1: there is no type \"Mode\": no line above declares it"},
        {"cluster Lamp level DBL name String\nkeep level DBL\nkeep name String\nclump Main\n", "have the same name: \"level\", \"name\". Rename"},
        {"enum Mode U16 Off Very-fast\nclump Main\n", "line 1: \"Very-fast\" can't be a name"},
        {"enum Mode U8" + manyNames + "\nclump Main\n", "line 1: Mode has more names than a U8 has numbers"},
        {"clump Main\nkeep colour String #ff0000\n", "line 2: put quotes around a text that begins with #"},
        {"clump Main\nkeep least U8 300\n", "line 2: 300 is too large for U8"},
        {"input step\n", "line 1: the type of step is missing"},
        {"input step I32 99999999999\n", "line 1: 99999999999 is too large for I32"},
        {"input step I16 -32769\n", "line 1: -32769 is too large for I16"},
        {"input step U64 99999999999999999999\n", "line 1: 99999999999999999999 is too large for U64"},
        {"input step SGL 1e60\n", "line 1: 1e60 is too large for SGL"},
        {"input step SGL -1e-60\n", "line 1: -1e-60 is too small for SGL"},
        {"input question String \"*IDN?\\n\"\n", "line 1: texts have no codes such as \\n here"},
        {"input prompt String T:\\r\\n\n", "line 1: texts have no codes such as \\r here"},
        {"cluster Lamp level DBL switch Boolean\n", "line 1: switch is a word of C"},
        {"cluster Error code I32\n", "line 1: all units already have a type Error"},
        {"cluster Batch litres DBL grain String\nclump Main\ncall Check check\n", "line 3: the type Batch isn't the same in this file and check.unit. Change or rename one"},
        {"clump Main\nkeep tool check.unit\ncluster Batch litres DBL\nfixed Gain signed 16 4\n", "line 4: the type Gain isn't the same in this file and check.unit"},
        {"clump Main\ncall Check check\nglobal Limits limits\n", "line 3: the type Batch isn't the same in check.unit and limits.unit"},
    };
    // The header is named after the unit and would be written next to it. The loop uses its
    // absence as proof that a refused description leaves nothing behind.
    const fs::path folder = root.HostPath(), unit = folder / "mine.unit", header = folder / "mine.h";
    // Together with the next line this closes a ring: door calls lift, and lift calls mine, which
    // is the unit under test. A row that calls Door is therefore told "through door and lift", and
    // one that calls Lift just "through lift". These two files stay the same for all rows, while
    // mine.unit is written anew.
    std::ofstream(folder / "door.unit") << "clump Main\ncall Lift lift\n";
    std::ofstream(folder / "lift.unit") << "clump Main\ncall Mine mine\n";
    std::ofstream(folder / "check.unit") << "cluster Batch litres DBL\ninput batch Batch\nfixed Gain signed 16 8\ninput gain Gain\nclump Main\n";
    std::ofstream(folder / "limits.unit") << "kind global\ncluster Batch number I32\ninput batch Batch\n";
    for (const auto& c : cases) {
        std::ofstream(unit) << c.text;
        // The path and the arguments are passed as separate values, and the strings made for them
        // last until the constructor has returned. The tool gets the folder for the headers first
        // and the unit second; here both are in the same folder, where the other units are found,
        // too.
        Program tool((std::string(gBuildFolder) + "/unitfile").c_str(), "headers", folder.c_str(), unit.c_str());
        EXPECT_TRUE(tool.WaitFor(c.reason)) << tool.Seen();
        EXPECT_EQ(tool.End(), 1);
        // All rows share one header path, so a file written by mistake in one row would also fail
        // the rows after it. The first failure is the one to look at.
        EXPECT_FALSE(fs::exists(header));
    }
    // The counterpart to the refused rows. The first description becomes valid by adding the line
    // that its message asks for. The two paths contain \n and \t as parts of C:\new\x.txt and
    // \\plant\tank, and have to be taken as they stand, although the codes in "T:\r\n" are refused
    // above.
    std::ofstream(unit) << "reentrant pool\nkeep old String C:\\new\\x.txt\nkeep tank String \\\\plant\\tank\n" << cases[0].text;
    EXPECT_EQ(Program((std::string(gBuildFolder) + "/unitfile").c_str(), "headers", folder.c_str(), unit.c_str()).End(), 0);
    // The same command with the same path does write a header once the description is right, so
    // its absence in the loop really comes from the refusal.
    EXPECT_TRUE(fs::exists(header));
}

// Several units may define the same type, in any order, or different ones of the same name that they don't pass to each other.
TEST(UnitDescriptions, ShareTypes)
{
    // These two types are inserted as the same text into all three units, but at different places
    // and behind different lines. The enum stands before the cluster each time, since a type has
    // to be declared above the line that uses it.
    const std::string phase = "enum Phase U16 Idle Done\n", batch = "cluster Batch phase Phase name String\n";
    const TempRoot root;
    const std::string folder = root.HostPath(), unit = folder + "/mine.unit", source = folder + "/mine.c";
    // Each of the three units has a State with other names, here On and Off in a U8. It isn't used
    // by a terminal of this unit, so it never meets the State of mine.unit.
    std::ofstream(folder + "/plant.unit") << "kind global\nenum State U8 On Off\n" + phase + batch + "input batches Batch[]\n";
    // This State is the type of an output, so it would be passed to the caller. The call in
    // mine.unit leaves that output out by "without side", and only so may the two types differ.
    std::ofstream(folder + "/pump.unit") << "enum State U8 Empty Full\nkeep state State\n" + phase + batch + "input batch Batch\noutput side State\nclump Main\n";
    // Phase comes after the line that calls Pump, and Batch after the line that names Plant,
    // although both of those units use these types already. The header has to bring them into an
    // order that C accepts, which the compiler checks below.
    std::ofstream(unit) << "call Pump pump without side\n" + phase + "global Plant plant\nenum State U16 Day Night\n" + batch + "keep batch Batch\nclump Main\n";
    Program tool((std::string(gBuildFolder) + "/unitfile").c_str(), "headers", folder.c_str(), unit.c_str());
    ASSERT_EQ(tool.End(), 0) << tool.Seen();
    // Each name in this line checks one thing. Phase_Done and &batch only fit if the shared types
    // are declared once and are the same for Pump. State_Night exists only in this unit's own
    // State, so the header may not take that of Pump or Plant. Call_Pump has no argument for the
    // output that was left out.
    std::ofstream(source) << "#include \"mine.h\"\nResumePoint Main(struct QElement* element) { batch.phase = Phase_Done; return State_Night ? Call_Pump(&batch, EndRun) : 0; }\n";
    // Only the syntax and the types are checked, and no object file is made. HostCommand takes one
    // command line, which is why the folders stand in single quotes, while Program above takes its
    // arguments one by one.
    HostCommand compiler("powerpc-linux-gnu-gcc -fsyntax-only -ffreestanding -I'" + std::string(gSourceFolder) + "/source' -I'" + gSourceFolder + "/tools' -I'" + gBuildFolder + "/unitcode' " + source);
    EXPECT_EQ(compiler.EndByItself(), 0) << compiler.Seen();
}

// Mistakes in a unit's code get a short explanation, also those that the compiler alone reports at length or not at all.
TEST(UnitCode, IsExplained)
{
    // Each row is a complete mine.c together with what the compiler may say about it. Rows come in
    // three kinds: code that is refused with a reason, code that is taken with a warning, and code
    // that is taken in silence. Those of the last kind guard against false alarms, and often
    // resemble a refused row closely. A change to an explanation should therefore come with a row
    // that must get it and with a similar one that must not.
    const struct {
        const char *code, *reason;
        // False unless a row says otherwise, so a row with two values expects a failure. A warning
        // needs true as its third value, because the object is still made.
        bool isTaken = false;
    } cases[] = {
        {"#include \"mine.h\"\nint Half(int number) { return number / 2; }\n", ":2: the unit's description already has the name number"},
        {"#include \"mine.h\"\nint f(void) { switch (number) { case 0: return 1; } return 0; }\n", ":2: switch is a word of C, so the unit's kept value needs another name"},
        {"#include \"mine.h\"\nstatic int ClearMem(int part) { return part; }\n", ":2: the engine's headers already have the name ClearMem. Rename this one\n"},
        {"#include \"mine.h\"\nint f(void) { int32_t a = 0, number = 1; return a; }\n", ":2: the unit's description already has the name number"},
        {"#include \"mine.h\"\nstruct number { int id; };\n", ":2: the unit's description already has the name number"},
        {"#define size 5\n#include \"mine.h\"\n", ":1: the engine's headers use the name size, too. Rename it\n"},
        {"#define count 5\n#include \"mine.h\"\n", ":1: the engine's headers use the name count, too. Rename it, or define it below #include \"mine.h\"\n"},
        {"#include \"mine.h\"\n#define count 5\nint f(const char* word) { SetText(&text, word); return TextLength(word) + TextLength(text) + count; }\n", nullptr, true},
        {"#include <limits.h>\n#include \"mine.h\"\nint f(void) { return INT_MAX; }\n", ": this includes limits.h, which is only for the code of the unit of that name. To include another one, such as C's, rename the unit\n"},
        {"#include \"mine.h\"\nclass Motor { public: int speed; };\n", ":2: units are written in C. docs/libraries.md tells how C++ comes along\n"},
        {"#include <vector>\n#include \"mine.h\"\n", ":1: units are written in C"},
        {"#include \"mine.h\"\nstatic void Add(int& sum) { sum++; }\n", ":2: units are written in C"},
        {"#include \"mine.h\"\nint f(int class)\n{\n    class = class + xyz;\n    return class;\n}\n", ":4:21: error: 'xyz' undeclared"},
        {"#include \"mine.h\"\nResumePoint number(struct QElement* element) { return 0; }\n", ":2: the unit's description already has the name number"},
        {"#include \"mine.h\"\nstruct Last { int word; };\nint f(struct Last* last)\n{\n    return last->number; }\n", ":5: the unit's description already has the name number"},
        {"#include \"mine.h\"\n#include \"unitfile/Files.h\"\n", ": #include \"mine.h\" must come last: the unit and Files.h both have something called text"},
        {"#include \"mine.h\"\nint f(void) { number = 1; return xyz; }\n", ":2:34: error: 'xyz' undeclared"},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    U32 now = MilliSecs();\n    number = now;\n}\n", ":4: in the code, U32 is called \"unsigned\"\n"},
        {"#include \"mine.h\"\nvoid f(void) { best = (Reading){text, 5}; }\n", ":2: in the code, Reading is called \"struct Reading\"\n"},
        {"#include \"mine.h\"\nvoid f(void) { CopyValue(text, other); point = 5; }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { name = 0; }\n", ":2: name is an input. Get_name() returns its value"},
        {"#include \"mine.h\"\nvoid f(void) { answer = text; }\n", ":2: answer is an output. Set_answer(...) gives it a value"},
        {"#include \"mine.h\"\nint f(void) { return strlen(\"a\"); }\n", ":2: here, strlen is written as \"TextLength\""},
        {"#include \"mine.h\"\nint f(void) { return abs(height) < 0.01; }\n", ":2: here, abs is written as \"__builtin_abs\" or, for a DBL, \"__builtin_fabs\"\n"},
        {"#include \"mine.h\"\nint f(void) { return __builtin_abs(height) < 0.01; }\n", ":2:22: warning: using integer absolute value function", true},
        {"#include \"mine.h\"\nint f(void) { return __builtin_fabs(number) + __builtin_abs(queue - 7); }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { height = asin(height); }\n", ":2: here, asin is written as \"atan2(x, sqrt(1 - x * x))\"\n"},
        {"#include \"mine.h\"\nint f(void) { return atoi(\"5\"); }\n", ":2: here, atoi is written as \"TakeValue(&word, \"%d;\", number)\""},
        {"#include \"mine.h\"\nvoid f(void) { FILE* log = fopen(\"a\", \"w\"); }\n", ":2: no earlier line declares a function fopen"},
        {"#include \"mine.h\"\nstatic int Half(strng a) { return a / 2; }\nint f(void) { return Half(5); }\n", ":2:17: error: unknown type name 'strng'"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nint f(void) { return WriteText(\"/c/x.txt\", text); }\n", ":3: argument 1 of WriteText must be a kept Path. Declare it by \"keep log Path\""},
        {"#include \"mine.h\"\nvoid f(void) { Print(number); }\n", ":2: Print needs a text first"},
        {"#include \"mine.h\"\nvoid f(void) { number = NewQueue(TypeOf_text, 5); }\n", ":2: NewQueue needs the line #include \"unitfile/Queues.h\""},
        {"#include \"mine.h\"\nint f(int step)\n{\n    step = 5\n    number = step;\n    return 0;\n}\n", ":4:13: error: expected ';'\n"},
        {"#include \"mine.h\"\nint f(int step)\n{\n    step = number\n    number = 5;\n    return 0;\n}\n", ":5: expected ';' before number"},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    Print(\"%d of %+d\", 1, 2);\n}\n", ":4: Print doesn't know %+d"},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    Print(\n        \"%5.1f%% \"\n        \"%.*f\", 1., 2, 0.5);\n}\n", ":6: Print doesn't know %.*f"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    WaitFor(0, 500, EndRun);\n    return 0;\n}\n", ":4: \"return\" is missing before WaitFor"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    StopWith(5, 0);\n    return 0;\n}\n", ":4: \"return\" is missing before StopWith"},
        {"#include \"mine.h\"\nvoid f(struct LStr** name)\n{\n    SetText(&text, (*name)->str);\n}\n", ":4: warning: this crashes if the text is null. CText(word) is a C text", true},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int level) { AddValue(&text, \"%d\", level); }\n", ":3: AddValue works only with the name of a kept value"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    Print(\"hello\");\n}\n", ":5:1: error: control reaches end of non-void function"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    return 0;\n}\n", ":4: warning: this ends the only clump, but not the run", true},
        {"#include \"mine.h\"\n/* RunIsDone() */\nResumePoint Main(struct QElement* element) { return number++ < 3 ? WaitFor(0, 100, Main) : 0; }\n", ":3: warning: nothing ends the run", true},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    static int stage;\n    return stage++ < 3 ? WaitFor(0, 100, Main) : 0;\n}\n", ":2: warning: nothing ends the run", true},
        {"#include \"mine.h\"\n#include \"ends.h\"\nResumePoint Main(struct QElement* element) { return number++ < 3 ? WaitFor(0, 100, Main) : END; }\n", nullptr, true},
        {"#include \"mine.h\"\nstatic ResumePoint Next(struct QElement* element) { return RunIsDone(); }\nResumePoint Main(struct QElement* element)\n{\n    return number ? WaitFor(0, 100, Next) :\n        Next(element);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nstatic ResumePoint Next(struct QElement* element) { return RunIsDone(); }\n#define GO_ON \\\n    return number ? WaitFor(0, 100, Next) : \\\n        Next(element);\n"
         "ResumePoint Main(struct QElement* element) { GO_ON }\n", nullptr, true},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(void)\n{\n    if (number)\n        AppendText(file, text);\n}\n", ":6: warning: AppendText returns an error code", true},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(void) { for (int i = 0; i < 3; i++) { WriteText(file, text); } }\n", ":3: warning: WriteText returns an error code", true},
        {"#include \"mine.h\"\nstatic void ReadBytes(int count) { number += count; }\nvoid f(void) { ReadBytes(7); }\n", nullptr, true},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(void) { ReadLines(file, lines); }\n", ":3: warning: this returns an error code if the file can't be read", true},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(void)\n{\n    struct LStr** given = Get_name();\n    TakeValue(&given, \"%d\", number);\n}\n",
         ":6: a variable of C has no text of its own to change. Copy it to a kept String by CopyValue"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nint f(void)\n{\n    /* 5\" wide\n    AppendText(file, text); */\n    (void)AppendText(file, text);\n    error =\n        AppendText(file, text);\n"
         "    Print(\"%d;\",\n        AppendText(file, text));\n    return number ? 1 :\n        WriteText(file, text);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nstatic ResumePoint Next(struct QElement* element) { return RunIsDone(); }\nResumePoint Main(struct QElement* element)\n{\n    Next(element);\n    return RunIsDone();\n}\n",
         ":5: \"return\" is missing before Next"},
        {"#include \"mine.h\"\nstatic ResumePoint Next(struct QElement* element) { return RunIsDone(); }\nResumePoint Main(struct QElement* element)\n{\nagain:\n    Next(element);\n"
         "    if (number++ < 3)\n        goto again;\n    return RunIsDone();\n}\n", ":6: \"return\" is missing before Next"},
        {"#include \"mine.h\"\n#if 1\nstatic int Add(int a,\n#else\nstatic int Add(short a,\n#endif\n    int b)\n{\n    return a + b;\n}\n"
         "static ResumePoint Next(struct QElement* element) { return RunIsDone(); }\nResumePoint Main(struct QElement* element)\n{\n    number = Add(1, 2);\n    Next(element);\n    return RunIsDone();\n}\n",
         ":15: \"return\" is missing before Next"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return WaitFor(0, 0.5, EndRun); }\n", ":2: a time is a whole number of milliseconds"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return WaitFor(0, height, EndRun); }\n",
         ":2: a time is a whole number of milliseconds. For a number of seconds, write (int)(1000 * seconds)"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return WaitFor(0, 2592000000, EndRun); }\n", ":2: a time is from 0 to 0x7FFFFFFF milliseconds, which is 24 days"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return WaitFor(0, 25 * 24 * 3600 * 1000, EndRun); }\n", ":2: a time is from 0 to 0x7FFFFFFF"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return WaitFor(0, number ? 0x7FFFFFFF : number - 5, EndRun); }\n", nullptr, true},
        {"#include \"mine.h\"\nenum { kPeriod = 100, kPulse = 120 };\nResumePoint Main(struct QElement* element) { return WaitFor(0, kPeriod - kPulse, EndRun); }\n", nullptr, true},
        {"#include \"unitfile/Queues.h\"\n#include \"mine.h\"\nvoid g(void) { height = 1; }\nResumePoint f(struct QElement* element) { return Dequeue(queue, &number, 5, 0, f); }\n"
         "ResumePoint Main(struct QElement* element)\n{\n    queue = NewQueue(TypeOf_height, 5);\n    return f(element);\n}\n",
         ":4: error: queue is a queue for values like height, and number has another type"},
        {"#include \"unitfile/Queues.h\"\n#include \"mine.h\"\nResumePoint f(struct QElement* element) { return Dequeue(queue, &number, 5, 0, EndRun); }\n"
         "ResumePoint Main(struct QElement* element)\n{\n    queue = NewQueue(TypeOf_queue, 5);\n    return f(element);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    struct LStr** word = 0;\n    return Call_Tell(&word, EndRun);\n}\n",
         ":5: a variable of the function is gone when this value is used"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return Call_Tell(text, EndRun); }\n", ":2: Call_Tell needs the address of a kept value"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return Call_Warn(fault, (struct Spot){7, 8}, EndRun); }\n", ":2: Call_Warn needs the address of a kept value"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    struct Error own = {0};\n    return Call_Warn(&own, (struct Spot){7, 8}, EndRun);\n}\n",
         ":5: a variable of the function is gone when this value is used"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return Call_Sum(&levels, EndRun); }\n",
         ":2: Call_Sum calls an outside function, which needs the text or array itself, without \"&\""},
        {"#include \"unitfile/Network.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return WriteTo(queue, 500, \"hello\", EndRun); }\n", ":3: argument 3 of WriteTo must be a String"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { AddValue(&text, \"%f\", best.level); }\n", ":3: AddValue works only with the name of a kept value. Copy anything else to one first"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { AddValue(&text, \"%f\", (*levels)->items[i]); }\n", ":3: AddValue works only with the name of a kept value. Copy anything else to one first"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { AddValue(&text, \"%f\", levels); }\n", ":3: this takes no array or cluster"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { AddValue(text, \"%d\", number); }\n", ":3: argument 1 of AddValue must be the address of a value, as in &word"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { TakeValueAt(&text, &number, \"%d\", number); }\n", ":3: argument 1 of TakeValueAt must be the value itself, not its address"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { TakeValue(&text, \"%s\", best); }\n", ":3: this takes no array or cluster"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { TakeValue(&text, \"%f\", best.level); }\n", ":3: TakeValue works only with the name of a kept value. Copy that to its place afterwards"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { AddValue(&text, \"%c\", number); }\n", ":3: AddValue doesn't know %c"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i)\n{\n    TakeValue(&(*lines)->items[i],\n        \"%H;\", text);\n}\n", ":5: TakeValue doesn't know %H"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { AddValue(&text, \"%.1{km/h}f\", height); TakeValue(&text, \"%{km/h}f\", height); }\n", ":3: TakeValue doesn't know %{k"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { TakeValueAt(text, &number, i ? \"%d;\" : \"%d;%d\", number); }\n", ":3: TakeValueAt takes one value"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { AddValue(&text, \"100%% \" \"%^<%Y-%j>T\" \"%\", number); TakeValue(&text, \"\\\"%[^\\\"]\\\",\", text); }\n", nullptr, true},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nint f(int i) { return WriteText(file, levels); }\n", ":3: this needs a kept String or String[]. SetText(&line, ...) gives one a text, and AddBytes("},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(int i) { ReadLines(file, text); }\n", ":3: ReadLines needs a kept String[]"},
        {"#include \"mine.h\"\nvoid f(void) { Set_name(text); }\n", ":2: name is an input, which callers and panels set\n"},
        {"#include \"mine.h\"\nvoid f(void) { Set_step(5); }\n", ":2: step is an input, which callers and panels set. Reset_step(...) sets it on the panel"},
        {"#include \"mine.h\"\nvoid f(void) { (*text)->cnt = 5; }\n", ":2: every text has a field called cnt"},
        {"#include \"mine.h\"\nvoid f(void) { ResizeArray(levels, 5); }\n", ":2: ResizeArray takes the address of the array"},
        {"#include \"mine.h\"\nvoid f(void) { ResizeArray(&levels, 5, 6); }\n", ":2: the array has another number of dimensions"},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    result = Sum_result;\n    error = Sum_error;\n}\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { text = other; }\n", ":2: error: text and other would share their texts"},
        {"#include \"mine.h\"\nvoid f(void) { best.name = text; }\n", ":2: error: best.name and text would share their texts"},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    (*lines)->items[2] = best.name;\n}\n", ":4: error: (*lines)->items[2] and best.name would share their texts"},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    Set_answer((*lines)->items[0]);\n}\n", ":4: error: answer and (*lines)->items[0] would share their texts"},
        {"#include \"mine.h\"\nstatic void Sort(struct LStr*** own, struct LStr*** spare)\n{\n    spare[0] = own[0];\n    memcpy(own, spare, sizeof *own);\n"
         "    memset(spare, 0, sizeof *spare);\n}\nvoid f(void) { Sort((*lines)->items, &other); }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f (void) { Set_answer ((*lines)->items[0]); }\n", ":2: error: answer and (*lines)->items[0] would share their texts"},
        {"#include \"mine.h\"\nvoid f (void)\n{\n  text = other;\n  memset (&other, 0, sizeof other);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { Set_answer((*Get_names())->items[0]); }\n", ":2: error: answer and (*Get_names())->items[0] would share their texts"},
        {"#include \"mine.h\"\nstatic struct LStr** Copy(struct LStr** given) { return SetText(&other, given); }\nvoid f(void) { Set_answer(Copy((*lines)->items[0])); }\n", nullptr, true},
        {"#include \"mine.h\"\nint f(void)\n{\n    if (text == other)\n        return 1;\n    return 0;\n}\n", ":4: warning: this doesn't compare the texts of text and other", true},
        {"#include \"mine.h\"\nint f(void) { return number > 0 ? text < other : 0; }\n", ":2: warning: this doesn't compare the texts of text and other", true},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    text = other;\n    best.name = (*lines)->items[0];\n    other = 0;\n    (*lines)->items[0] = 0;\n}\n", nullptr, true},
        {"#include \"mine.h\"\nint f(void)\n{\n    if (number) {\n        text = other;\n        return 1;\n    }\n    other = 0;\n    return 0;\n}\n", ":5: error: text and other would share their texts"},
        {"#include \"mine.h\"\nvoid f(int at)\n{\n    for (int i = 5; i > at; i--)\n        (*lines)->items[i] = (*lines)->items[i - 1];\n    SetText(&(*lines)->items[at], \"new\");\n}\n",
         ":5: error: (*lines)->items[i] and (*lines)->items[i - 1] would share their texts"},
        {"#include \"mine.h\"\nvoid f(int at) { memmove(&(*lines)->items[at], &(*lines)->items[at + 1], 4 * sizeof text); }\n", ":2: error: &(*lines)->items[at] and &(*lines)->items[at + 1] would share their texts"},
        {"#include \"mine.h\"\nvoid f(int at) { memmove((*lines)->items + at + 1, (*lines)->items + at, 4 * sizeof text); }\n", ":2: error: (*lines)->items + at + 1 and (*lines)->items + at would share their texts"},
        {"#include \"mine.h\"\nstatic struct Reading* Find(int i) { return i ? &best : 0; }\nvoid f(void) { struct Reading *a = Find(1), *b = Find(2); a->level = b->level; }\n", nullptr, true},
        {"#include \"mine.h\"\nstatic double* LevelAt(int i)\n{\n    ResizeArray(&levels, i + 1);\n    return &(*levels)->items[i];\n}\nvoid f(void)\n{\n    double *a = LevelAt(1), *b = LevelAt(2);\n    *a = *b;\n}\n", ":9: warning: LevelAt can add elements", true},
        {"#include \"mine.h\"\nstatic int PlaceOf(int i) { ResizeArray(&levels, i + 1); return i; }\nvoid f(void) { (*levels)->items[PlaceOf(5)]++; }\n", ":3: warning: PlaceOf can add elements", true},
        {"#include \"mine.h\"\nstatic double* LevelAt(int i) { ResizeArray(&levels, i + 1); return &(*levels)->items[i]; }\nint f(void)\n{\n    double* a = LevelAt(1);\n    if (*a < 0) {\n        *LevelAt(2) = 0;\n        return 0;\n    }\n    if (*a > 5)\n        *LevelAt(3) = 0;\n    else\n        *a = 1;\n    return 1;\n}\n", nullptr, true},
        {"#include \"mine.h\"\nstatic double* LevelAt(int i) { ResizeArray(&levels, i + 1); return &(*levels)->items[i]; }\nvoid f(void)\n{\n    { double *a = LevelAt(1); *a = 1; }\n    *LevelAt(2) = 2;\n    for (double *a = (*levels)->items; *a; a++) *a = 0;\n}\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(int at)\n{\n    struct LStr** const first = (*lines)->items[0];\n    (*lines)->items[0] = (*lines)->items[at];\n    (*lines)->items[at] = first;\n"
         "    memmove((*lines)->items + at + 1, (*lines)->items + at, sizeof text);\n    (*lines)->items[at] = 0;\n    memmove(&(*levels)->items[at], &(*levels)->items[at + 1], sizeof height);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(int at)\n{\n    struct LStr** const added = (*lines)->items[at];\n    for (;; at--) {\n        if (!at || number) {\n            (*lines)->items[at] = added;\n"
         "            return;\n        }\n        (*lines)->items[at] = (*lines)->items[at - 1];\n    }\n}\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { (*lines)->items[(*lines)->size[0] - 1] = Get_name(); }\n", ":2: error: (*lines)->items[(*lines)->size[0] - 1] and Get_name() would share"},
        {"#include \"mine.h\"\n#define ITEMS (*lines)->items\nvoid f(int at) { ITEMS[at] = ITEMS[at + 1]; }\n", ":3: error: (*lines)->items[at] and (*lines)->items[at + 1] would share"},
        {"#include \"mine.h\"\nstatic void Remove(struct LStr*** line, int count)\n{\n    for (int i = 0; i < count; i++)\n        line[i] = line[i + 1];\n}\n"
         "void f(void) { Remove((*lines)->items, 3); }\n",
         ":5: error: line[i] and line[i + 1] would share"},
        {"#include \"mine.h\"\nstatic struct Reading* Latest(void) { return &best; }\nvoid f(void)\n{\n    const struct Reading* e = Latest();\n"
         "    text = e->name;\n}\n",
         ":6: error: text and e->name would share"},
        {"#include \"mine.h\"\nvoid f(void) { best = (struct Reading){.level = 5, .name = text}; }\n", ":2: error: best and (struct Reading){.level = 5, .name = text} would share"},
        {"#include \"mine.h\"\nstatic void Swap(struct LStr*** a, struct LStr*** b) { struct LStr** c = *a; *a = *b; *b = c; }\n"
         "static void GetBest(struct Reading* to) { *to = best; }\nstatic void Clear(struct Reading* e) { memset(e, 0, sizeof *e); }\nvoid f(void)\n{\n    struct Reading own;\n    GetBest(&own);\n    Print(\"%H\", own.name);\n    Clear(&best);\n    Swap(&text, &(*lines)->items[0]);\n}\n",
         nullptr, true},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    struct Reading own;\n    own.level = 5;\n    own.name = text;\n    best = own;\n}\n", ":7: error: best and own would share"},
        {"#include \"mine.h\"\nvoid f(int count)\n{\n    struct LStr** longest = 0;\n    while (count--)\n        if (TextLength((*lines)->items[count]) > TextLength(longest))\n            longest = (*lines)->items[count];\n"
         "    text = longest;\n}\n", ":8: error: text and longest would share"},
        {"#include \"mine.h\"\nstatic void Add(struct LStr** given) { (*lines)->items[number++] = given; }\nvoid f(void) { Add(text); }\n", ":2: error: (*lines)->items[number++] and given would share"},
        {"#include \"mine.h\"\ntypedef struct Reading Entry;\nstatic Entry Make(struct LStr** name) { return (struct Reading){.name = name}; }\nvoid f(void) { best = number ? Make(text) : best; }\n",
         ":4: error: best and number ? Make(text) : best would share"},
        {"#include \"mine.h\"\nstatic void Add(struct LStr** given) { (*lines)->items[number++] = given; }\nstatic void Clear(struct Reading* e) { memset(e, 0, sizeof *e); }\n"
         "static struct LStr** Copy(struct LStr** given) { struct LStr** copy = 0; SetText(&copy, given); return copy; }\nvoid f(void)\n{\n    struct Reading own = {Copy(text), 5};\n    best = own;\n"
         "    best = (struct Reading){best.name, 3};\n    Add(Copy(other));\n    Add(text);\n    text = 0;\n    (*lines)->items[0] = best.name;\n    Clear(&best);\n    struct LStr** t;\n    t = text, text = other, other = t;\n}\n", nullptr, true},
        {"#include \"mine.h\"\n#define SIGN (number ? 1 : -1)\nstatic int Sign(void) { return SIGN; }\n"
         "static int Compare(const void* a, const void* b) { return Sign(); }\nvoid f(void)\n{\n    QSort2((*levels)->items, 5, 8, 8,\n           Compare);\n}\n",
         ":7: error: QSort2 calls Compare, which finds no kept values then. Copy number"},
        {"#include \"mine.h\"\nvoid UseFormer(void) __attribute__((__error__(\"the former value is used\")));\n"
         "static struct Reading* Find(struct ReadingArray** all) { struct Reading* e = (*all)->items; while (e->level < height) e++; return e; }\n"
         "void f(struct ReadingArray** all)\n{\n    struct Reading* e = Find(all);\n    (*all)->items[3].level = 5;\n    e->level = 7;\n"
         "    if (__builtin_constant_p((*all)->items[3].level))\n        UseFormer();\n}\n", nullptr, true},
        {"#include \"mine.h\"\nstatic double Get_level(struct Reading* of) { return of->level; }\nstatic double level(void) { return best.level; }\n"
         "static int ByLevel(struct Reading* a, struct Reading* b) { return Get_level(a) < b->level; }\nstatic void Set_title(struct Reading* of, struct LStr** to) { CopyValue(of->name, to); }\n"
         "void f(struct Reading* from_)\n{\n    QSort2(from_, 5, sizeof *from_, sizeof *from_, ByLevel);\n    Set_title(from_, (*lines)->items[0]);\n    CopyValue(best, *from_);\n    number = level();\n}\n", nullptr, true},
        {"#include \"mine.h\"\nstatic int Length(const char* word) { int i = 0; while (word[i]) i++; return i; }\n"
         "static int Blanks(const char* word, int end) { int i = 0; while (i < end && word[i] == ' ') i++; return i; }\nvoid f(void) { number = Blanks((*text)->str, 5) + Length(\"abc\"); }\nvoid g(void) { number = Length((*text)->str); }\n",
         ":5: warning: this crashes if the text is null. CText(word) is a C text", true},
        {"#include \"mine.h\"\nstatic ResumePoint Next(struct QElement* element) { return RunIsDone(); }\nResumePoint Main(struct QElement* element) { return WaitFor(0, 100 + number, Next(element)); }\n",
         ":3: error: this function would run at once"},
        {"#include \"unitfile/Queues.h\"\n#include \"mine.h\"\nstatic ResumePoint Next(struct QElement* element) { return RunIsDone(); }\nResumePoint Main(struct QElement* clump) { return Enqueue(queue, &text, 5, 0, Next(clump), Next); }\n",
         ":4: error: this function would run at once"},
        {"#include \"mine.h\"\nstatic ResumePoint Next(struct QElement* element) { return RunIsDone(); }\nstatic int Pause(struct QElement* element) { return 100; }\n"
         "static void ReadSensorFrom(int bus, int sensor) { number = bus + sensor; }\nvoid f(struct QElement* element) { ReadSensorFrom(1, Pause(element)); }\n"
         "ResumePoint Main(struct QElement* element) { return number ? WaitFor(0, Pause(element), Next) : Next(element); }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    Print(\"%d %s\", 5, (*text)->str);\n}\n", ":4: warning: this crashes if the text is null. CText(word) is a C text", true},
        {"#include \"mine.h\"\nvoid f(void) { levels[2]++; }\n", ":2: levels isn't an array of C. Its elements are (*levels)->items[i]\n"},
        {"#include \"mine.h\"\n#define LEVEL(i) levels[i]\nvoid f(void)\n{\n    if (LEVEL(number) > LEVEL(0))\n        number = 1;\n}\n", ":5: this isn't an array of C"},
        {"#include \"mine.h\"\nvoid f(struct DBLArray2** table) { table[1][2] = 5; }\n", ":2: this isn't an array of C"},
        {"#include \"mine.h\"\nvoid f(void) { double now[2] = {0}; memcpy(levels, now, sizeof now); }\n", ":2: levels isn't an array of C"},
        {"#include \"mine.h\"\nvoid f(void) { ReverseArray(3, &levels, 8); }\n", ":2: "},
        {"#include \"mine.h\"\nvoid f(void) { RotateArray(1, 3, levels, 8); }\n", ":2: levels isn't an array of C"},
        {"#include \"mine.h\"\nvoid f(void) { best.name++; }\n", ":2: this isn't a text of C. CText(word) is one, and (*word)->str[i] a character\n"},
        {"#include \"mine.h\"\nvoid f(void) { SetText(&other, (*text)->str + 1); }\n", ":2: warning: this crashes if the text is null. CText(word) is a C text", true},
        {"#include \"unitfile/Queues.h\"\n#include \"mine.h\"\nvoid f(void) { queue = NewQueue(TypeOf_text, 0); }\n", ":3: a queue needs room for one value or more; -1 is for any number\n"},
        {"#include \"unitfile/Queues.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return Enqueue(queue, text, 5, 0, Main, EndRun); }\n", ":3: this needs the address of a value, as in &word\n"},
        {"#include \"unitfile/References.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return CallUnit(queue, TERMINALS(0, text), EndRun); }\n", ":3: this needs the address of a value, as in &word\n"},
        {"#include \"unitfile/References.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    int left = 5;\n    return CallUnit(queue, TERMINALS(&number, &left), EndRun);\n}\n",
         ":6: a variable of the function is gone when this value is used"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    if (Call_Tell(&text, EndRun))\n        Print(\"told\");\n    return RunIsDone();\n}\n", ":4: the result of this call only says how the clump continues"},
        {"#include \"mine.h\"\nstruct ByteArray { int size; char bytes[4]; };\nstatic int First(struct ByteArray** all) { return all[0]->size + all[1]->size; }\n"
         "static ResumePoint Next(struct QElement* element) { return RunIsDone(); }\nResumePoint Main(struct QElement* element)\n{\n    struct ByteArray one = {1}, *both[] = {&one, &one};\n"
         "    struct LStr **first = text, **second = other;\n    const char* letters = first ? (*first)->str : 0;\n    if (first && first[0] && first[0]->str[0] == *letters && text[0]->str[1] == 0)\n"
         "        Print(\"%d %.3s[0] %H\", First(both), (*first)->str, second);\n    const ResumePoint end = number ? WaitFor(0, 5, Next) : 0;\n    return end ? end : Next(element);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { Print(\"%3c\", 'a'); }\n", ":2: Print doesn't know %3c"},
        {"#include \"mine.h\"\nvoid f(void) { Print(\"%.3d\", 5); }\n", ":2: Print doesn't know %.3d"},
        {"#include \"mine.h\"\nvoid f(void) { Print(\"%d %H %s\", 5, text, text); }\n", ":2: warning: a String is printed by %H, not %s", true},
        {"#include \"mine.h\"\nvoid f(void) { Print(\"%-8H\", number); }\n", ":2: warning: format '%H' expects", true},
        {"#include \"mine.h\"\nint f(void)\n{\n    char last = -1;\n    return last == -1;\n}\n", ":5: warning: comparison is always false: a char has no sign here", true},
        {"#include \"mine.h\"\nint f(unsigned char level, unsigned left) { return level >= 0 && level <= 100 && left >= 0; }\n", nullptr, true},
        {"#include \"mine.h\"\nstatic const char steps[] = {0, -1, 1, 0};\nint f(void) { return steps[number]; }\n", ":2: warning: a char has no sign here. Write signed char", true},
        {"#include \"mine.h\"\ntypedef char Way;\nstatic Way Sign(double value) { return value < 0 ? -1 : value > 0; }\nint f(void) { return Sign(height); }\n", ":3: warning: a char has no sign here. Write signed char", true},
        {"#include \"mine.h\"\nint f(void) { return queue - MilliSecs() < 0 ? 1 : 2; }\n", ":2: warning: this difference has no sign, so it is never below 0", true},
        {"#include \"mine.h\"\nint f(unsigned now) { return queue - now <= 0 ? 1 : 2; }\n", ":2: warning: this difference has no sign, so it is never below 0", true},
        {"#include \"mine.h\"\nint f(unsigned now) { return (int)(queue - now) <= 0 || now - queue > 0; }\n", nullptr, true},
        {"#include \"mine.h\"\ntypedef unsigned long DWORD;\nstatic unsigned Sum(const unsigned* all, unsigned count) { return all[count]; }\nstatic const signed char steps[] = {0, -1};\n"
         "int f(unsigned* all, DWORD time)\n{\n    const char mask = ~7;\n    Print(\"%u %d\", time, mask & steps[number]);\n"
         "    return all[time - 1] >= 0 && Sum(all, time - 2) >= 0 && (int)(time - MilliSecs()) < 0 || time - 1 < 0x10;\n}\n", nullptr, true},
        {"#include \"mine.h\"\nunion Bytes {\n\tunsigned\tvalue;\n\tunsigned char\tall[4];\n};\n", ":4: warning: a number begins with its highest byte here. If a device", true},
        {"#include \"mine.h\"\n#define PACKED __attribute__((packed))\ntypedef struct {\n    unsigned char id;\n    unsigned short speed;\n    struct { char left, right; } ways;\n} PACKED Motor;\n", ":7: warning: a number begins with its highest byte here", true},
        {"#include \"mine.h\"\n#pragma pack(push, 1)\nstruct Color { unsigned char red, green, blue; };\n#pragma pack(pop)\nstruct Size { int width; };\n"
         "union Any { int whole; double real; char letters[8]; };\nunion Bits { float value; unsigned all; };\n"
         "int f(struct Color* color)\n{\n    unsigned char bytes[4] = {0};\n    int sum = color->red;\n    return sum + bytes[number];\n}\n", nullptr, true},
        {"#include \"mine.h\"\n#define ntohs(value) (value)\nstruct __attribute__((packed)) Head { unsigned short length; };\nint f(struct Head* head) { return ntohs(head->length); }\n", nullptr, true},
        {"#include \"mine.h\"\nint f(void)\n{\n    struct DBLArray** own = levels;\n    int last = 0;\n    if ((*own)->items[1] > (*own)->items[last])\n        last = 1;\n    return last;\n}\n", nullptr, true},
        {"#define printf Print\n#define WIDTH \"5\"\n#include \"mine.h\"\nvoid f(void)\n{\n    printf(\"%\" WIDTH \"d\", number);\n    printf(\"%+d\", number);\n}\n", ":7: Print doesn't know %+d"},
        {"#include \"mine.h\"\n#ifdef TRACES\n#define TRACE(...) Print(\"%+d: \" __VA_ARGS__)\n#else\n#define TRACE(...)\n#endif\nvoid f(void) { TRACE(\"%zu\", number); }\n", nullptr, true},
        {"#include \"unitfile/Network.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    text = ReadLineFrom(queue, 2000, &text, EndRun);\n    return RunIsDone();\n}\n",
         ":5: the result of this call only says how the clump continues, so return it"},
        {"#include \"unitfile/Network.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    char* line = ReadLineFrom(queue, 2000, &text, EndRun);\n    return RunIsDone();\n}\n",
         ":5: the result of this call only says how the clump continues, so return it"},
        {"#include \"unitfile/Network.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    SetText(&other, ReadLineFrom(queue, 2000, &text, EndRun));\n    return RunIsDone();\n}\n",
         ":5: the result of this call only says how the clump continues, so return it"},
        {"#include \"unitfile/Network.h\"\n#include \"mine.h\"\nstatic int First(const char* word) { return *word; }\nvoid f(void) { number = First(ReadLineFrom(queue, 2000, &text, EndRun)); }\n",
         ":4: the result of this call only says how the clump continues, so return it"},
        {"#include \"mine.h\"\nvoid f(void) { ReplaceSubString(&text, \"a\", \"b\"); }\n", ":2: argument 3 of ReplaceSubString must be a number\n"},
        {"#include \"beside.h\"\n#include \"mine.h\"\n#warning of something else\nvoid f(void) { Print(\"%s\", text); }\n", ":4: warning: a String is printed by %H", true},
        {"#include \"mine.h\"\nstatic int Sum(const char* at, int count) { return count ? *at + Sum(at + 1, count - 1) : 0; }\nvoid f(void)\n{\n"
         "    Print(\"%s %x\", \"the sum is\", Sum((*text)->str, 5));\n    Print(\"%s %c, %.3s\", \"begins with\", *(*text)->str, (*text)->str);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nstatic int Sum(const char* at, int count) { return count ? *at + Sum(at + 1, count - 1) : 0; }\nvoid f(void)\n{\n    Print(\"%d;\"\n"
         "          \" %s\",\n          Sum((*text)->str, 5), (const char*)((*text)->str));\n}\n", ":5: warning: this crashes if the text is null. CText(word) is a C text", true},
        {"#include \"unitfile/Queues.h\"\n#include \"mine.h\"\nstatic unsigned Texts(void) { const unsigned own = NewQueue(TypeOf_text, 5); return own; }\n"
         "static ResumePoint SendTo(unsigned own) { return Enqueue(own, &height, 5, 0, EndRun, EndRun); }\nResumePoint Main(struct QElement* element)\n{\n"
         "    result = Texts(), queue = NewQueue(TypeOf_height, 5);\n    return SendTo(queue);\n}\n", nullptr, true},
        {"#include \"unitfile/Queues.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n"
         "    result = NewQueue(TypeOf_text, 5), queue = NewQueue(TypeOf_height, 5);\n    return number ? Enqueue(result, &text, 5, 0, EndRun, EndRun) :\n"
         "        Enqueue(queue, &height, 5, 0, EndRun, EndRun);\n}\n", nullptr, true},
        {"#include \"unitfile/Queues.h\"\n#include \"mine.h\"\nstatic unsigned own;\nResumePoint Main(struct QElement* element)\n{\n    own = NewQueue(TypeOf_text, 5);\n"
         "    return Enqueue(own, &height, 5, 0, EndRun, EndRun);\n}\n", ":7: error: own is a queue for values like text, and height has another type"},
        {"#include \"unitfile/Queues.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    const unsigned own = NewQueue(TypeOf_text, 5);\n"
         "    return Enqueue(own, &height, 5, 0, EndRun, EndRun);\n}\n", ":6: error: own is a queue for values like text, and height has another type"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nstatic ResumePoint Finish(struct QElement* element)\n{ return RunIsDone(); }\nstatic int Sign(int value)\n"
         "{\n    if (value)\n        return value < 0 ? -1 : 1;\n    return 0;\n}\nstatic ResumePoint Failed(const char* what, int code)\n{\n    if (!code)\n"
         "        return 0;\n    Print(\"%s %d\", what, code);\n    return RunIsDone();\n}\nResumePoint Main(struct QElement* element)\n{\n"
         "    ( void ) WriteText( file, text );\n    const ResumePoint end = Failed(\"sign\", Sign(5));\n    return end ? end : Finish(element);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nstatic int Zero(void) { return 0; }\nstatic ResumePoint Next(\n    struct QElement* element) {\n    if (number) { return RunIsDone(); }\n"
         "    return 0; }\nResumePoint Main(struct QElement* element) { number = Zero(); return Next(element); }\n", ":6: warning: this ends the only clump", true},
        {"#include \"mine.h\"\nstatic ResumePoint Next(struct QElement* element) { return RunIsDone(); }\nResumePoint Main(struct QElement* element)\n{\n#if 0\n"
         "    Print(\"%zu\", number);\n    text = other;\n    Next(element);\n#endif\n    return\n#if 1\n        Next(element);\n#else\n        Next(element);\n#endif\n"
         "}\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    text = other;\n    memset(&other, 0, sizeof other);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nstatic inline ResumePoint Pause(int time) { return WaitFor(0, time, EndRun); }\nResumePoint Main(struct QElement* clump)\n{\n    Pause (500);\n"
         "    return RunIsDone();\n}\n", ":5: \"return\" is missing before Pause"},
        {"#include \"mine.h\"\nvoid f(ResumePoint (*next)(struct QElement*)) { next(gElement); }\n", ":2: \"return\" is missing before this call"},
        {"#include \"mine.h\"\nstatic int first = 1\nResumePoint Main(struct QElement* element) { return RunIsDone(); }\n", ":3: expected ',' or ';' before ResumePoint\n"},
        {"#include \"mine.h\"\nint f(void)\n{\n    int sum = 3\n    number = sum;\n    return 0;\n}\n", ":5: expected ',' or ';' before number\n"},
        {"#include \"mine.h\"\nvoid f(void) { Print(text); }\n", ":2: Print needs a text first, such as Print(\"%d\", number) or Print(\"%H\", word)"},
        {"#include \"mine.h\"\n#define DOT \".\"\nvoid f(void) { Print(\"100%\" DOT); }\n", ":3: Print doesn't know %."},
        {"#include \"mine.h\"\nvoid f(struct LStr* word) { Print(\"%s\", word->str); }\n", ":2: warning: this crashes if the text is null. CText(word) is a C text", true},
        {"#include \"mine.h\"\n#define DECIMAL \"d\"\nstruct Token { const char* str; } *gTokens[3];\nvoid f(const struct Token* token)\n{\n    Print(\"%s or %s\", token->str, gTokens[number]->str);\n    Print(\"%5\" DECIMAL \" of %\" DECIMAL, number, 5);\n"
         "    Print(\"\");\n}\n", nullptr, true},
        {"#include \"mine.h\"\n#define FIELD(type, name) type name;\nstruct Token { FIELD(const char*, str) };\nvoid f(struct Token* token) { Print(\"%s\", token->str); }\n", nullptr, true},
        {"#include \"mine.h\"\nstruct Token { const char* str __attribute__((aligned(8))); };\nvoid f(struct Token* token) { Print(\"%s\", token->str); }\n", nullptr, true},
        {"#include \"mine.h\"\nstruct Token {\n    const char* str\n    ;\n};\nvoid f(struct Token* token) { Print(\"%s\", token->str); }\n", nullptr, true},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nenum { kTimer, kSwitch };\nconst int kFunctions = 3, kCalls = 4;\nint IsInside(double low, double high) { return height >= low && height <= high; }\n"
         "int HasRoom(void) { return 1; }\ndouble ReadValue(int channel) { return channel; }\nvoid StartRun(void)\n{\n#if 1  /* the new way */\n    number = 1;\n#else\n    text = other;\n#endif\n}\n", nullptr, true},
        {"#include \"mine.h\"\n#define BEGIN {\n#define END }\n#define MOVE_LINE \\\n    best.name = (*lines)->items[0]; \\\n    (*lines)->items[0] = 0\nvoid f(void)\nBEGIN\n    MOVE_LINE;\n    text = other;\n    other = 0;\nEND\n",
         nullptr, true},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    retrun RunIsDone();\n}\n", ":4:5: error: unknown type name 'retrun'"},
        {"#include \"mine.h\"\nint f(void)\n{\n    if (number)\n        number = 0;\n    }\n    NewOccurrence();\n    number = 1;\n    return 0;\n}\n", ":7: this stands outside of all functions. Above it, a } is too many or a { is missing"},
        {"#include \"mine.h\"\nstruct Pair { int low, };\n", ":2:24: error: expected identifier or '(' before '}' token"},
        {"#include \"mine.h\"\nvoid f(struct LStr*** words) { Print(\"%s\", words[0][0]->str); }\n", ":2: warning: this crashes if the text is null. CText(word) is a C text", true},
        {"#include \"mine.h\"\nvoid f(void) { LStrToUpper(\"hello\"); }\n", ":2: argument 1 of LStrToUpper must be a String"},
        {"#include \"mine.h\"\nvoid f(void) { ReplaceSubString(&text, other, 2, 0, 1, 0); }\n", ":2: "},
        {"#include \"mine.h\"\nvoid f(void) { FPDeleteWithContents(\"/c/x.txt\", 1); }\n", ":2: argument 1 of FPDeleteWithContents must be a kept Path"},
        {"#include \"mine.h\"\nvoid f(void) { FPInfo(file, 0, &number, 0, 0, 0); }\n", ":2: argument 3 of FPInfo must be the address of a whole number with 64 bits"},
        {"#include \"mine.h\"\nint f(void) { int isFolder; FPInfo(file, &isFolder, 0, 0, 0, 0); return isFolder; }\n", ":2: argument 2 of FPInfo must be the address of a whole number with 8 bits, such as a Boolean"},
        {"#include \"mine.h\"\nvoid f(void) { FormatConcat(0, \"\", gDataSpace->typeMap, TypeOf_text, text, 4, \"%10s\", &other); }\n", ":2: this needs the address of a value, as in &word"},
        {"#include \"mine.h\"\nvoid f(void) { MatchPattern(other, 5, \"a.txt\", 0, text, 0, 0, 0, 0); }\n", ":2: this needs the address of a value, as in &word"},
        {"#include \"mine.h\"\nvoid f(void) { FPBuildPath(file, &text, gDataSpace->typeMap, TypeOf_text, file); }\n", ":2: this needs the value itself, without \"&\""},
        {"#include \"mine.h\"\nvoid f(void) { FPBuildPath(file, \"a.txt\", gDataSpace->typeMap, TypeOf_text, file); }\n", ":2: this needs a String"},
        {"#include \"mine.h\"\nint f(void) { return LHStrCmp(file, \"speed\"); }\n", ":2: this needs a String, such as word, or a C text"},
        {"#include \"mine.h\"\nvoid f(void) { QSort2((*lines)->items, 4, 4, 4, LHStrCmp); }\n", ":2: the function gets the addresses of two elements"},
        {"#include \"mine.h\"\nstatic int ByText(const void* a, const void* b) { return LHStrCmp(a, b); }\nvoid f(void) { QSort2((*lines)->items, 4, 4, 4, ByText); }\n", ":2: this compares the addresses of texts"},
        {"#include \"mine.h\"\nstatic int ByNumber(int a, int b) { return a - b; }\nvoid f(int* all) { QSort2(all, 4, 4, 4, ByNumber); }\n", ":3: the function gets the addresses of two elements"},
        {"#include \"mine.h\"\nstatic int ByNumber(double* a, double* b)\n{\n    return *a - *b;\n}\nvoid f(void) { QSort2((*levels)->items, 4, 8, 8, ByNumber); }\n", ":4: warning: this is 0 for values that differ by less than 1", true},
        {"#include \"mine.h\"\nstatic int ByFirst(const void* a, const void* b) { return *(double*)a > *(double*)b ? 1 : -1; }\nvoid f(void) { QSort2((*levels)->items, 4, 24, 24, ByFirst); }\n",
         ":3: both sizes must be that of an element. For the rows of a DBL[,] both are (*table)->size[1] * 8"},
        {"#include \"mine.h\"\nstatic int ByText(struct LStr*** a, struct LStr*** b) { return LHStrCmp(*a, *b); }\nstatic int Back(void* a, void* b) { return LHStrCmp(*(void**)b, *(void**)a); }\n"
         "static int ByLevel(const struct Reading* a, const struct Reading* b) { return a->level > b->level ? 1 : -1; }\nstatic int ByFirst(const double* a, const double* b) { return *a > *b ? 1 : -1; }\n"
         "static void SortRows(double* all, int rows, int columns) { QSort2(all, rows, 8 * columns, 8 * columns, ByFirst); }\nvoid f(struct Reading* own, void* any)\n{\n"
         "    QSort2((*lines)->items, 4, 4, 4, ByText);\n    QSort2((*lines)->items, 4, sizeof(void*), sizeof(void*), number ? Back : Back);\n"
         "    QSort2(own, 4, sizeof *own, sizeof *own, ByLevel);\n    QSort2(any, 4, 16, 16, ByFirst);\n    SortRows((*levels)->items, 4, 3);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nint f(unsigned char* packet)\n{\n    long count;\n    unsigned past;\n    _Bool isFolder = 0;\n    char* at = (*text)->str;\n"
         "    SearchReplaceString(&text, \"a\", 1, (*other)->str, TextLength(other), 0, 1, 0, &count, &past);\n    FPInfo(file, &isFolder, 0, 0, 0, 0);\n"
         "    FPBuildPath(file, (*lines)->items[0], gDataSpace->typeMap, TypeOf_text, file);\n    FormatConcat(0, \"\", gDataSpace->typeMap, TypeOf_height, &height, 4, \"%.2f\", &text);\n"
         "    return count + past + isFolder + DecStrToNum(&at, 3, 3) + PtrLenStrCmp(packet, 3, \"abc\", 3);\n}\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { Reset_name(\"\"); }\n", ":2: there is no Reset_name, as only numbers have that"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return WaitFor(0, 100, Later); }\nstatic ResumePoint Later(struct QElement* element) { return RunIsDone(); }\n",
         ":2: Later is only defined further down. Declare it above by \"static ResumePoint Later(struct QElement* element);\"\n"},
        {"#include \"mine.h\"\nvoid f(void) { Later(5); }\nvoid Later(int a) { number = a; }\n", ":2: Later is only defined further down. Declare it above by \"void Later(int a);\"\n"},
        {"#include \"buffer.h\"\n#include \"mine.h\"\nint f(struct Buffer* own) { return LENGTH(own); }\n", ": the unit and a macro of buffer.h both have something called number. Rename one of them\n"},
        {"#include \"mine.h\"\n#include \"filter.h\"\nvoid f(void) { Filter(&best, 5); }\n", ": #include \"mine.h\" must come last: the unit and filter.h both have something called number. If filter.h needs the unit's types, rename one"},
        {"#include \"mine.h\"\nvoid f(void) { height = number(5); }\n", ":2: the unit's description already has the name number"},
        {"#include \"unitfile/Files.h\"\nstruct Channel { struct LStr** number; };\n#include \"mine.h\"\nvoid f(struct Channel* channel) { AddText(&text, channel[1].number); }\n", ":4: the unit's description already has the name number"},
        {"#include \"mine.h\"\nstatic int Twice(int (*f)(int)) { return f(2) + f(3); }\nint f(int a)\n{\n    int Add(int b) { return a + b; }\n    return Twice(Add);\n}\n", ":5: Add can't be passed on, as it uses variables of the function around it"},
        {"#include \"mine.h\"\nstatic int Half(int a { return a / 2; }\nint f(void) { return Half(5); }\n", ":2:23: error: expected ';', ',' or ')'"},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    if (number) {\n        number = 5;\n}\nvoid g(void) { f(); }\n", ":7: above this line, a } is missing"},
        {"#include \"mine.h\"\nint f(void)\n{\n    if (number) {\n        number = 5;\n    return 1;\n}\n", ":7:1: error: expected declaration or statement at end of input"},
        {"#include \"mine.h\"\nvoid f(void) { Get_nme(); }\n", ":2: no earlier line declares a function Get_nme. Did you mean Get_name?"},
        {"#include \"mine.h\"\nvoid f(void) { number = Get_number(); }\n", ":2: number is a kept value. The code uses it by this name alone"},
        {"#include \"mine.h\"\nvoid f(void) { number = Off; }\n", ":2: here, Off is written as \"Mode_Off\""},
        {"#include \"mine.h\"\nvoid f(void) { Set_answer(&text); }\n", ":2: argument 1 of Set_answer must be the value itself, not its address"},
        {"#include \"mine.h\"\nvoid f(void) { Later(5, 6); }\nvoid Later(int a,\n           int b) { number = a + b; }\n", ":2: Later is only defined further down. Declare it above by \"void Later(int a, int b);\""},
        {"#include \"mine.h\"\nvoid f(void) { number = (*levels)->length; }\n", ":2: the parts of a text or array are"},
        {"#include \"mine.h\"\nvoid f(void) { (*levels)->items[1][2] = 5; }\n", ":2: an element in two dimensions is"},
        {"#include \"mine.h\"\nvoid f(void) { char* own = number; }\n", ":2:28: error: initialization of 'char *' from 'int'"},
        {"#include \"mine.h\"\nvoid f(void) { text = text + \"a\"; }\n", ":2: C doesn't append to a text by \"+\""},
        {"#include \"mine.h\"\nvoid f(void) { file = \"/c/x.txt\"; }\n", ":2: SetPath(&log, \"/c/x.txt\") gives a kept Path its text"},
        {"#include \"mine.h\"\nnumber = 5;\n", ":2: this stands outside of all functions"},
        {"#include \"mine.h\"\nstatic void Next(struct QElement* element) { number = 1; }\nResumePoint Main(struct QElement* element) { return WaitFor(0, 5, Next); }\n", ":3: argument 3 of WaitFor must be the name of a function such as"},
        {"#include \"mine.h\"\nvoid f(void) { Print(\"%lu\", queue); }\n", nullptr, true},
        {"#include \"unitfile/Network.h\"\n#include \"mine.h\"\nint f(void)\n{\n    ListenAt(7000, &queue);\n    return !queue;\n}\n", nullptr, true},
        {"#include \"unitfile/Network.h\"\n#include \"mine.h\"\nvoid f(void) { ListenAt(7000, &queue); }\n", ":3: warning: ListenAt returns an error code", true},
        {"#include \"unitfile/Network.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return number ? ReadLineFrom(queue, 500, &text, Main) : RunIsDone(); }\n", ":3: warning: nothing asks NetworkError()", true},
        {"#include \"mine.h\"\nvoid f(int count) { Print(\"count \" + count); }\n", ":2: C doesn't append to a text by \"+\""},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(void) { AddText(&text, \"      \" + number); }\n", nullptr, true},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(void) { TakeValue(&text, \"%f\", &height); }\n", ":3: this takes no array or cluster, and no address by &"},
        {"#include \"mine.h\"\nstatic const struct { const char* name; double* value; } kSettings[] = {{\"gain\", &height}};\n", ":2: a variable that is static, or outside of functions, begins with a constant"},
        {"#include \"mine.h\"\nvoid f(const char* buffer) { Print(buffer); }\n", ":2: warning: Print takes each \"%\" in this text for a format", true},
        {"#include \"mine.h\"\nvoid f(void)\n{\n    if (number > 5 and number < 8)\n        number = True;\n}\n", ":4: here, and is written as \"&&\""},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return WaitFor(500, EndRun); }\n", ":2: \"WaitFor\" requires 3 arguments, but only 2 given"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return ClumpIsDone; }\n", ":2: error: the clump can't continue here"},
        {"#include \"mine.h\"\ntypedef struct QElement Clump;\nstatic ResumePoint Next(Clump* clump) { return RunIsDone(); }\nResumePoint Main(Clump* clump) { return Next; }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { CopyFlatArray(8, levels, levels, 1, 8); }\n", ":2: this needs the address of a value, as in &word"},
        {"#include \"mine.h\"\nstatic void* Last(struct QElement* element) { return RunIsDone(); }\nstatic ResumePoint Old() { return Last; }\nResumePoint Main(struct QElement* element) { return number ? Old : RunIsDone; }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { for (int i = 0; i < (*levels)->size; i++) (*levels)->items[i] = 0; }\n", ":2: error: an array's number of elements is size[0]"},
        {"#include \"mine.h\"\nvoid f(void) { number = lines->size[0]; }\n", ":2: the parts of a text or array are"},
        {"#include \"mine.h\"\nvoid f(void) { number = Get_step; }\n", ":2: \"()\" is missing"},
        {"#include \"mine.h\"\nvoid f(int* own)\n{\n    int all[5];\n    for (int i = 0; i <= 5; i++)\n        all[i] = own[i];\n    own[0] = all[number];\n}\n", ":6:16: warning: iteration 5 invokes undefined behavior: an index or a number is too large", true},
        {"#include \"mine.h\"\nvoid f(unsigned char* own) { own[0] = number & (1 << 3) ? 1 : 0; own[1] = (number >> 9) & 1; own[2] = own[1] & (1 << number); }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(unsigned char* own) { own[0] = number & (1 << point); }\n", ":2: warning: a Boolean has 8 bits", true},
        {"#include \"mine.h\"\nvoid f(unsigned char* own) { own[0] = queue & (1 << 12); }\n", ":2: warning: a Boolean has 8 bits", true},
        {"#include \"mine.h\"\nvoid f(unsigned char* own) { own[0] = number & (1 << 7); }\n", nullptr, true},
        {"#include \"mine.h\"\nstatic int Mask(int i) { return 1 << i; }\nvoid f(unsigned char* own) { own[0] = own[1] & Mask(point); }\n", nullptr, true},
        {"#include \"mine.h\"\nstruct Bits { unsigned on : 1; };\nunion Status { unsigned char all; struct Bits bits; };\n", ":3: warning: the first bit field is the highest bit here", true},
        {"#include \"mine.h\"\nunion Status { unsigned char all; struct {\n#if __BYTE_ORDER__ == __ORDER_BIG_ENDIAN__\n    unsigned char rest : 7, on : 1;\n#else\n    unsigned char on : 1, rest : 7;\n#endif\n} bits; };\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { Set_answer(&text); }\n", ":2: argument 1 of Set_answer must be the value itself, not its address"},
        {"#include \"mine.h\"\nvoid f(void) { Set_answer(Get_name); }\n", ":2: \"()\" is missing"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return Call_Tell(&text, 0); }\n", ":2: error: the last value must be the function with which the clump continues"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return Call_Tell(&text, RunIsDone); }\n", ":2: the clump continues with a function such as ResumePoint Next("},
        {"#include \"mine.h\"\nvoid f(void) { number = Sum_result(); }\n", ":2: Sum_result is a value, so leave out the \"()\""},
        {"#include \"mine.h\"\nvoid f(void) { number = Pressure(); }\n", ":2: Pressure is shared. Read_Pressure() returns its value, and Write_Pressure(...) sets it"},
        {"#include \"mine.h\"\nvoid f(void) { Print(\"%H\", Read_Limits_word()); }\n", ":2: Read_Limits_word copies the value to a kept one, as in Read_Limits_word(&word)"},
        {"#include \"mine.h\"\nvoid f(void) { Sum(levels); }\n", ":2: Sum is called by \"return Call_Sum(..., Next);\""},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return Call_Half(5); }\n", ":2: the whole call is Call_Half(value0, Next). The line \"function\""},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return Call_Mix(height, EndRun); }\n",
         ":2: the whole call is Call_Mix(hot, cold, Next). To leave out the rest, write \"call Mix mixer without cold\" in mine.unit\n"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    Call_Tell(&text, EndRun);\n    return RunIsDone();\n}\n",
         ":4: \"return\" is missing before Call_Tell(...): its result says how the clump continues. What comes after it belongs in the function that it names\n"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return Call_Half(&height, EndRun); }\n", ":2: Call_Half passes an address as a number, as in (unsigned)&level"},
        {"#include \"unitfile/References.h\"\n#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return CallUnit(tool, TERMINALS(number), EndRun); }\n", ":3: TERMINALS takes the addresses of kept values"},
        {"#include \"mine.h\"\nvoid f(void) { if (levels[0]) number = 1; }\n", ":2: levels isn't an array of C. Its elements are (*levels)->items[i]\n"},
        {"#include \"mine.h\"\nvoid f(void) { if (text[0] && text[0]->str[0] > 3) number = 1; struct LStr* own = other[0]; number = own->str[0]; }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { int* own = (int*)levels; own[0]++; }\n", ":2: levels isn't an array of C"},
        {"#include \"mine.h\"\nvoid f(void) { Print(\"%s\", (char*)text); }\n", ":2: text isn't a text of C"},
        {"#include \"mine.h\"\nvoid f(void) { char* at = (char*)&number; number = (int)height + *(int*)at; at = (char*)(*text)->str; number = at[1]; }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { number = (int)text; }\n", ":2: a text isn't a number. TakeValue(&word, \"%d;\", number) reads one\n"},
        {"#include \"mine.h\"\nvoid f(void) { for (int i = 0; i < sizeof(levels) / sizeof(double); i++) (*levels)->items[i] = 0; }\n", ":2: levels isn't an array of C. It has (*levels)->size[0] elements\n"},
        {"#include \"mine.h\"\nvoid f(void) { memset(&text, 0, sizeof text); memset(&fault, 0, sizeof(fault)); double own[3]; number = sizeof(own) / sizeof(double) + sizeof best; }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { double own[3] = {0}; memcpy(&levels, own, sizeof own); }\n", ":2: levels isn't an array of C"},
        {"#include \"mine.h\"\nvoid f(void) { Print(\"%H\", lines); }\n", ":2: warning: format '%H' expects argument of type 'struct LStr **', but argument 2 has type 'struct StringArray **'", true},
        {"#include \"mine.h\"\nvoid f(void) { char letter = 'x'; SetText(&text, &letter); }\n", ":2: the address of one character is no text"},
        {"#include \"mine.h\"\nvoid f(void) { _Bool isDone = Call_Tell(&text, EndRun); number = isDone; }\n", ":2: the result of this call only says how the clump continues"},
        {"#include \"mine.h\"\nvoid f(void) { SetText(&text, \"level \" + other); }\n", ":2: C doesn't append to a text by \"+\""},
        {"#include \"mine.h\"\nvoid f(void) { SetText(&text, \"level \" + number); }\n", ":2: C doesn't append to a text by \"+\". AddValue("},
        {"#include \"mine.h\"\nconst char* f(int place) { return \"off\\0on\" + place; }\n", nullptr, true},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\nvoid f(void) { SetText(&text, \"nothing\" + (number ? 2 : 0)); AddBytes(&text, \"JanFebMar\" + number, 3); SetText(&other, \"   \" + number); }\n", nullptr, true},
        {"#include \"mine.h\"\nvoid f(void) { SetText(&text, number ? other : \"none\"); }\n", ":2: a String and a C text can't stand for one value"},
        {"#include \"mine.h\"\nstatic int Length(const char* own) { return own[0]; }\nvoid f(void) { number = Length(text); }\n", ":3: text isn't a text of C. CText(text) is one"},
        {"#include \"mine.h\"\nstatic int Read(const char* own, int* to) { return *to = *own; }\nvoid f(void) { Read((*text)->str, &number); }\n", ":3: warning: this crashes if the text is null. CText(word) is a C text", true},
        {"#include \"mine.h\"\n#define CHARS(text) (*(text))->str\nstatic int First(const char* own) { return *own; }\nvoid f(void)\n{\n    number = First(text ? CHARS(text) : \"\") + First(other\n"
         "        ? (*other)->str\n        : \"none\") + First(CText(text)) + First((char*)CText(other));\n"
         "    number = First((char *) CText(text)) + First(text ? &(*text)->str[0] : \"\") + First(text ? text[0]->str : \"\");\n}\n", nullptr, true},
        {"#include \"mine.h\"\nstruct Motor { double stroke; };\nvoid f(struct Motor* motor) { Print(\"%d\", number ? (motor)->stroke : 0); }\n", ":3: warning: format '%d' expects argument of type 'int'", true},
        {"#include \"mine.h\"\nstatic const char* Behind(const char* own) { return own + 1; }\nvoid f(void) { char* own = Behind(CText(text)); number = *own; }\n", ":3:28: warning: initialization discards 'const' qualifier", true},
        {"#include \"mine.h\"\nstatic void Fill(char* own) { *own = 0; }\nvoid f(void) { Fill(CText(text)); }\n", ":3: a function that fills a text needs an array, as in char text[80]"},
        {"#include \"mine.h\"\nvoid f(void) { double own[3] = {0}; levels = own; }\n", ":2: this is an array of C. Copy its elements to a kept array"},
        {"#include \"mine.h\"\nvoid f(void) { number = levels; }\n", ":2: levels isn't an array of C"},
        {"#include \"mine.h\"\nvoid f(void) { ReplaceSubString(&text, \"a\", other); }\n", ":2: argument 3 of ReplaceSubString must be a number"},
        {"#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return Call_Parse(text, EndRun); }\n",
         ":2: the whole call is Call_Parse(value0, value1, Next). The line \"function\" lists only what it takes, not its result\n"},
        {"#include \"mine.h\"\nstatic double First(struct DBLArray2** own) { return (*own)->items[0]; }\nvoid f(void) { height = First(levels); }\n", ":3: struct DBLArray** is for one dimension, and struct DBLArray2** for two\n"},
        {"#include \"mine.h\"\nint f(const char* own) { return text == own; }\n", ":2:38: warning: this compares addresses. For Strings, LHStrCmp(word, other) is 0 if they are equal\n", true},
        {"#include \"mine.h\"\nint f(struct TimeStamp* own) { return own[0] > own[1]; }\n", ":2: times are compared and counted by their seconds, as in now.seconds - last.seconds\n"},
        {"#include \"mine.h\"\nvoid f(void) { height = height ^ 2; }\n", ":2: powers are written as pow(x, 2)\n"},
        {"#include \"mine.h\"\nstatic void Show(struct LStr** name, double* own) { Print(\"%H %f\", name, own[0]); }\nvoid f(void) { Show(text, levels); }\n", ":3: levels isn't an array of C"},
        {"\xEF\xBB\xBF#include \"mine.h\"\nint f(void) { return 0; }\n", nullptr, true},
        {"/* steps */ #include \"mine.h\"\nint f(void) { return 0; }\n", nullptr, true},
        {"#include \"beside.h\"\n// #include \"mine.h\"\nint f(void) { return 0; }\n", ": error: #include \"mine.h\" is missing"},
        {"#include \"unitfile/Files.h\"\n#include \"mine.h\"\n/* int number, or\n %zu */ void f(long long a) { Print(\"%-5.1f%% int number %lld\", number * .5, a); } // Print(\"%n\")\n", nullptr, true},
    };
    // The folder holds the source and the units, and made holds the generated headers. They are
    // kept apart because #include with quotes looks in the source's own folder first. The rows
    // thus find mine.h only through the -I option, and a later check can put another mine.h next
    // to the source.
    const TempRoot root;
    const std::string folder = root.HostPath(), made = folder + "/made", unit = folder + "/mine.unit", header = made + "/mine.h", source = folder + "/mine.c";
    fs::create_directory(made);
    // An empty file, since only the line that includes it matters. In one row it stands above
    // mine.h and must not disturb the explanations of the lines below. In another it is the only
    // real include, because the one of mine.h is commented out and must be reported as absent.
    std::ofstream(folder + "/beside.h");
    // The field and the unit's kept value are both called number. The clash only appears where the
    // macro is used, so the message has to name buffer.h, although the line with the mistake is in
    // mine.c.
    std::ofstream(folder + "/buffer.h") << "struct Buffer { int number; };\n#define LENGTH(buffer) ((buffer)->number)\n";
    // Two rules pull in opposite directions here. The file needs struct Reading, which only mine.h
    // declares, so it can't come before that; yet its parameter number clashes with the kept value
    // if it comes after. One row includes it below mine.h, and a check after the table includes it
    // above.
    std::ofstream(folder + "/filter.h") << "static void Filter(struct Reading* to, int number) { to->level = number; }\n";
    // Files may include each other, also from folder to folder.
    fs::create_directory(folder + "/steps");
    std::ofstream(folder + "/ends.h") << "#pragma once\n#include \"./steps/steps.h\"\n#define END RunIsDone()\n";
    std::ofstream(folder + "/steps/steps.h") << "#pragma once\n#include \"../ends.h\"\n";
    // The names and types here are what the rows rely on. queue is unsigned, so a difference with
    // it is never below 0. Reading contains a String, so copying one as a whole shares a text.
    // switch and cnt are names that C or the engine's own structs already use; the description is
    // accepted, and the complaint comes only when code uses them. Renaming or retyping a value
    // means looking through all rows that mention it.
    std::ofstream(unit) << "input name String\ninput names String[]\noutput answer String\nkeep number I32\nenum Mode U16 Off On\nkeep text String\nkeep other String\ncluster Reading name String level DBL\nkeep best Reading\n"
                           "keep lines String[]\nkeep height DBL\nkeep queue U32\ninput step I32\nkeep fault Error\nkeep levels DBL[]\nkeep result I32\nkeep error I32\nkeep cnt I32\nkeep switch I32\n"
                           "keep file Path\nkeep point I32\nfunction Sum rig.out rig_sum DBL[]\nfunction Half rig.out rig_half U32\nfunction Parse rig.out rig_parse I32 String\nvariable Pressure DBL Plant.jqlib\nglobal Limits limits\nkeep tool teller.unit\ncall Tell teller\ncall Mix mixer\ncall Warn warner\nclump Main\n";
    // Its global value is what Read_Limits_word refers to in a row. The name is chosen for a
    // second reason: its header limits.h takes the place of C's <limits.h>, and a row that
    // includes that one has to be told why INT_MAX isn't there.
    std::ofstream(folder + "/limits.unit") << "kind global\ninput word String\n";
    // With one String as its input, the call is Call_Tell(&text, Next). Rows vary just this call:
    // with the value instead of its address, with the address of a local variable, without
    // "return", or with 0 as the function that comes next.
    std::ofstream(folder + "/teller.unit") << "input word String\nclump Main\n";
    // The second input has the default 0.5, but the call still has to give it, unless the
    // description says "without cold". The row that passes only height has to be told both the
    // whole call and this way out.
    std::ofstream(folder + "/mixer.unit") << "input hot DBL\ninput cold DBL 0.5\nclump Main\n";
    // The type point has the same name as a kept value of mine.unit, and the header has to cope
    // with that. The two inputs are clusters: a row may write the Spot in place as a literal, but
    // the Error has to be a kept value passed by its address, neither the value itself nor a local
    // one.
    std::ofstream(folder + "/warner.unit") << "cluster point level DBL name String\ncluster Spot x I32 y I32\ninput fault Error\ninput spot Spot\noutput place point\nclump Main\n";
    // All rows include the header made here, so without it each of them would fail for the same
    // reason. ASSERT stops the test before that. limits.unit is given as well, because a row needs
    // its header.
    ASSERT_EQ(Program((std::string(gBuildFolder) + "/unitfile").c_str(), "headers", made.c_str(), unit.c_str(), (folder + "/limits.unit").c_str()).End(), 0);
    // Puts the compiler's whole command behind the script that explains its messages, which also
    // gets the header and the source. Each object is named after its source, so several compilers
    // can run at once. The -O2 matters to some rows: the warning that an iteration is undefined
    // comes from the optimizer, and one row calls a function with an error attribute, which is an
    // error only if the call is still there after optimizing.
    const auto compileAs = [&](const std::string& from) {
        return std::string("'") + gSourceFolder + "/tools/unitfile/compile-code' " + header + " " + from + " powerpc-linux-gnu-gcc -O2 -ffreestanding -fno-pic -c -o " + from +
               ".o -I'" + gSourceFolder + "/source' -I'" + gSourceFolder + "/tools' -I'" + gBuildFolder + "/unitcode' -I" + made + " " + from;
    };
    // The command for mine.c itself, which the checks after the table use, some with further
    // options at its end. The rows use other file names.
    const std::string compile = compileAs(source);
    // The rows are compiled in groups of four, because starting one compiler after the other would
    // leave the processor mostly waiting. A larger number needs no other change, since the file
    // names and the ends of the groups are computed from it.
    constexpr size_t kAtOnce = 4;
    for (size_t first = 0; first < std::size(cases); first += kAtOnce) {
        // A list builds each command in place and never moves it afterwards, so it works even for
        // a type that can't be copied or moved. Leaving the loop's body ends the whole group
        // before the next one begins.
        std::list<HostCommand> compilers;
        // Four names are used in turn: row 5 is written to mine1.c, and so is row 9. That is
        // possible only because all compilers of a group have ended before the next group
        // overwrites their sources. The unit stays mine for all of them, so the code always
        // includes mine.h.
        const auto sourceOf = [&](size_t row) { return folder + "/mine" + std::to_string(row % kAtOnce) + ".c"; };
        // The last group may be smaller. With 10 rows the groups would be 0 to 3, 4 to 7, and 8 to
        // 9.
        const size_t end = std::min(first + kAtOnce, std::size(cases));
        for (size_t row = first; row < end; row++) {
            // The temporary stream is closed here, so the compiler started by the next statement
            // finds the complete source.
            std::ofstream(sourceOf(row)) << cases[row].code;
            compilers.emplace_back(compileAs(sourceOf(row)));
        }
        // This second loop only begins when all commands of the group are running, which is what
        // makes them run side by side. Results are taken in the order of the rows, and pop_front
        // comes after each row, so the front of the list belongs to the current one.
        for (size_t row = first; row < end; row++, compilers.pop_front()) {
            const auto& [code, reason, isTaken] = cases[row];
            HostCommand& compiler = compilers.front();
            // Compares two truth values, so a row fails in both directions: if wrong code is
            // taken, and if right code is refused. It also waits for the end of the command, so
            // the output read below is complete.
            EXPECT_EQ(compiler.EndByItself() == 0, isTaken) << code << compiler.Seen();
            const std::string& said = compiler.Seen();
            // Without a reason the search is for an empty text, which is found at once, and the
            // line below does the real check. The pointer isn't added to the path in that case,
            // because only the chosen side of the condition is evaluated.
            EXPECT_NE(said.find(reason ? sourceOf(row) + reason : ""), std::string::npos) << code << said;
            // An explanation may take up to five lines, which keeps out the long lists that a
            // compiler prints about macros or types. Without a reason not a single line may come,
            // so even a harmless note fails such a row.
            EXPECT_LE(std::count(said.begin(), said.end(), '\n'), reason ? 5 : 0) << code << said;
        }
    }

    // Another file may include that of the unit, such as code that several programs share.
    const TempRoot shared;
    // The file lies in a root of its own, outside the unit's folder. mine.c consists of nothing
    // but an include of its full path. The include of mine.h is also written differently, with a
    // blank behind # and with angle brackets, and has to be recognised in this form as well;
    // otherwise the script would say that mine.h isn't included.
    const std::string all = shared.HostPath() / "all.c";
    std::ofstream(all) << "# include <mine.h>\nResumePoint Main(struct QElement* element) { return RunIsDone(); }\n";
    std::ofstream(source) << "#include \"" + all + "\"\n";
    HostCommand indirect(compile);
    EXPECT_EQ(indirect.EndByItself(), 0) << indirect.Seen();

    // A name that doesn't exist has no type, so nothing is said about types there.
    std::ofstream(source) << "#include \"mine.h\"\nvoid f(void) { CopyValue(txet, other); }\n";
    // txet is undeclared, and each check that CopyValue makes about its arguments would fail along
    // with it. The message has to stay the compiler's own, at column 26, where the word itself
    // begins behind "CopyValue(" and not where the macro is defined.
    HostCommand unknown(compile);
    EXPECT_NE(unknown.EndByItself(), 0);
    EXPECT_NE(unknown.Seen().find(source + ":2:26: error: 'txet' undeclared"), std::string::npos) << unknown.Seen();

    // The unit's own headers can have the same mistakes.
    std::ofstream(folder + "/next.h") << "static ResumePoint Last(struct QElement* element) { return RunIsDone(); }\n"
                                              "static ResumePoint Next(struct QElement* element)\n{\n    Last(element);\n    return RunIsDone();\n}\n";
    std::ofstream(source) << "#include \"mine.h\"\n#include \"next.h\"\nResumePoint Main(struct QElement* element) { return Next(element); }\n";
    HostCommand included(compile);
    EXPECT_NE(included.EndByItself(), 0);
    EXPECT_NE(included.Seen().find("next.h:4: \"return\" is missing before Last(...)"), std::string::npos) << included.Seen();

    // The same code as in a row of the table, but with the includes the other way round. Now
    // filter.h can't know struct Reading. The compiler would report that as a type declared inside
    // a parameter list and then as mismatched pointers, so the output is compared as a whole: one
    // sentence, and nothing else.
    std::ofstream(source) << "#include \"filter.h\"\n#include \"mine.h\"\nvoid f(void) { Filter(&best, 5); }\n";
    HostCommand tooEarly(compile);
    EXPECT_NE(tooEarly.EndByItself(), 0);
    EXPECT_EQ(tooEarly.Seen(), folder + "/filter.h:1: struct Reading is only known below #include \"mine.h\", so include filter.h below that\n");

    // This header lies next to the source and is found before the generated one in made. GAIN
    // comes from it, but the engine's declarations don't, so without an explanation each of them
    // would be reported as unknown. It is written only now because it would have spoiled all rows
    // of the table, whose sources are in this folder.
    std::ofstream(folder + "/mine.h") << "#define GAIN 2\n";
    std::ofstream(source) << "#include \"mine.h\"\nResumePoint Main(struct QElement* element) { return GAIN ? RunIsDone() : 0; }\n";
    HostCommand hidden(compile);
    EXPECT_NE(hidden.EndByItself(), 0);
    EXPECT_EQ(hidden.Seen(), source + ": error: mine.h hides the unit's own header of that name. Rename it, or the unit\n");
    // Needed for all checks that follow, as they include mine.h again and have to reach the
    // generated one.
    fs::remove(folder + "/mine.h");

    // The compiler has two warnings of this.
    std::ofstream(source) << "#include \"mine.h\"\nint f(void) { return text == \"fast\"; }\n";
    // With -Wall the compiler finds fault with the comparison in two ways, once for the address
    // and once for the text in quotes. Without this option the row in the table would not show the
    // second.
    HostCommand compared(compile + " -Wall");
    EXPECT_EQ(compared.EndByItself(), 0);
    // Both searches have to end at the same place, so the first warning in the output is the
    // rewritten one and none of the compiler's own comes before it.
    EXPECT_EQ(compared.Seen().find("warning: "), compared.Seen().find("warning: this doesn't compare texts")) << compared.Seen();

    // The bytes of a number may be used as another type, and letters as indices.
    std::ofstream(source) << "#include \"mine.h\"\nvoid f(void) { unsigned short own[] = {0x4148, 0}; height = *(float*)own + own[(*text)->str[0]]; }\n";
    // -Wall would normally object to both parts of this line: to the cast that reads shorts as a
    // float, and to a char used as an index. Code that takes numbers out of received bytes needs
    // both, so the script's command has to keep quiet about them.
    HostCommand recast(compile + " -Wall");
    EXPECT_EQ(recast.EndByItself(), 0);
    EXPECT_EQ(recast.Seen(), "");

    // Headers of the C library declare functions that the engine lacks.
    std::ofstream(source) << "#include <assert.h>\n#include <ctype.h>\n#include <string.h>\n#include \"mine.h\"\nextern int state;\nint f(char* a)\n{\n    assert(a);\n    return isalpha(*a) ? state :\n"
                             "        strlen(a);\n}\n";
    // The code compiles, since C's headers declare these functions and the extern line declares
    // the variable. That they don't exist can only be seen from the names left open in the object
    // file. The -g option adds line numbers to the object, so the messages can still say where
    // each name is used.
    HostCommand declared(compile + " -g");
    EXPECT_NE(declared.EndByItself(), 0);
    EXPECT_EQ(declared.Seen(), source + ":8: there is no function assert. #define NDEBUG above #include <assert.h> leaves it out"
                                        ". docs/units.md lists what there is instead of the C library. If code needs that library, docs/libraries.md tells how\n" +
                               source + ":9: here, letters are compared, as in letter >= 'a' && letter <= 'z'. LStrToUpper(word) makes capitals\n" +
                               source + ":9: no file of this unit has the variable state. Values that several units use are in one with the line \"kind global\"\n" +
                               source + ":10: here, strlen is written as \"TextLength\"\n");
    // So does the compiler, under another name.
    std::ofstream(source) << "#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    number = __builtin_popcount(number);\n    return RunIsDone();\n}\n";
    // The source contains no call of an unknown function, so compiling it has to succeed. For a
    // processor without an instruction that counts bits, GCC turns the builtin into a call of a
    // function of its own support library. Such a name first shows in the object file, which the
    // next tool reads.
    ASSERT_EQ(HostCommand(compile).EndByItself(), 0);
    // This tool works on the object that the command above has left next to the source, so
    // compiling has to come first. The source is passed only to be named in the message.
    Program other((std::string(gBuildFolder) + "/codeblock").c_str(), (source + ".o").c_str(), (made + "/mine.code").c_str(), source.c_str());
    EXPECT_TRUE(other.WaitFor(source + ": there is no function __popcountsi2, which this code or the unit's description needs")) << other.Seen();
    EXPECT_EQ(other.End(), 1);

    std::ofstream(source) << "#include \"mine.h\"\nstatic double (*const kWays[])(double) = {sin, cos};\n"
                             "ResumePoint Main(struct QElement* element) { height = kWays[number](height); return RunIsDone(); }\n";
    // A constant table of function addresses is valid C, so this step succeeds as well. Such a
    // table puts addresses into the data of the object instead of calls into its code, and it is
    // again the next tool that has to refuse it.
    ASSERT_EQ(HostCommand(compile).EndByItself(), 0);
    Program table((std::string(gBuildFolder) + "/codeblock").c_str(), (source + ".o").c_str(), (made + "/mine.code").c_str(), source.c_str());
    // Only the start of the sentence is checked, so the test doesn't depend on which of the two
    // functions is named first.
    EXPECT_TRUE(table.WaitFor(source + ": the address of ")) << table.Seen();
    EXPECT_EQ(table.End(), 1);

    // All clumps but the first have to be started.
    std::ofstream(unit) << "keep number I32\nclump Main\nclump Other\nclump Third\n";
    // Writes mine.h anew for the description in the line above, and the checks after this use the
    // new one. From here on, the names of the large unit, such as text or queue, no longer exist.
    ASSERT_EQ(Program((std::string(gBuildFolder) + "/unitfile").c_str(), "headers", made.c_str(), unit.c_str()).End(), 0);
    // Main starts Third, but only through a macro that glues the name together, so a search for
    // Start_Third in the text of the source would find nothing. Other is defined and never
    // started, which leaves it as the only clump to warn about. Third also follows Main by
    // WaitFor, and that must not be confused with starting it.
    std::ofstream(source) << "#include \"mine.h\"\nResumePoint Third(struct QElement* element) { return 0; }\nResumePoint Other(struct QElement* element) { return RunIsDone(); }\n"
                             "#define BEGIN(name) Start_##name()\nResumePoint Main(struct QElement* element)\n{\n    BEGIN(Third);\n    return WaitFor(0, !number, Third);\n}\n";
    HostCommand waiting(compile + " -Wall");
    EXPECT_EQ(waiting.EndByItself(), 0);
    // An exact comparison, since there are more things here that could be remarked on under -Wall:
    // the time is a truth value, and Third returns 0. With several clumps, that return doesn't
    // have to end the run.
    EXPECT_EQ(waiting.Seen(), source + ": warning: nothing starts the clump Other. Start_Other() does. If it only continues another clump, it needs no line \"clump\"\n");

    // C's variables aren't part of the data that each caller has.
    std::ofstream(unit) << "reentrant\nkeep number I32\nclump Main\n";
    ASSERT_EQ(Program((std::string(gBuildFolder) + "/unitfile").c_str(), "headers", made.c_str(), unit.c_str()).End(), 0);
    // Two static variables stand side by side. kSteps is constant, so it doesn't matter that all
    // callers share it. now is changed by each run, and would mix up the counts of callers that
    // run the unit at the same time.
    std::ofstream(source) << "#include \"mine.h\"\nResumePoint Main(struct QElement* element)\n{\n    static const int kSteps[] = {1, 2, 5};\n    static int now;\n"
                             "    now += kSteps[number % 3];\n    Print(\"%d\", now);\n    return RunIsDone();\n}\n";
    HostCommand reentrant(compile + " -g");
    EXPECT_EQ(reentrant.EndByItself(), 0);
    EXPECT_EQ(reentrant.Seen(), source + ":5: warning: all callers share the variable now. Each has kept values of its own\n");

    // One warning is enough for a table.
    std::ofstream(unit) << "keep levels DBL[9]\nkeep copy DBL[3]\nkeep words String[7]\nkeep number I32\nclump Main\n";
    // This description serves two checks. The first needs only a valid header; the one after it
    // depends on the sizes 9, 3 and 7.
    ASSERT_EQ(Program((std::string(gBuildFolder) + "/unitfile").c_str(), "headers", made.c_str(), unit.c_str()).End(), 0);
    std::ofstream(source) << "#include \"mine.h\"\nconst char kSteps[] = {\n    0, -1,\n    -1, 0,\n};\n";
    HostCommand steps(compile);
    EXPECT_EQ(steps.EndByItself(), 0);
    EXPECT_EQ(steps.Seen(), source + ":3: warning: a char has no sign here. Write signed char\n");

    // A kept array of a fixed size gets the warning that C's arrays get.
    std::ofstream(source) << "#include \"mine.h\"\nvoid f(void) { for (int i = 1; i < 10; i++) (*levels)->items[i] = i; }\n"
                             "void g(void)\n{\n    for (int i = 1; i < 8; i++)\n        SetText(&(*words)->items[i], \"\");\n}\n"
                             "void h(void)\n{\n    CopyValue(copy, levels);\n    for (int i = 0; i < 9; i++)\n        (*copy)->items[i] = i;\n}\n";
    // The first loop reaches i = 9, but levels has the elements 0 to 8. Iterations are counted
    // from 0 and i starts at 1, so i = 9 is iteration 8. In the same way, words has the elements 0
    // to 6, and i = 7 is iteration 6. The third loop is right: copy was declared with 3 elements,
    // but CopyValue has just given it the 9 of levels.
    HostCommand beyond(compile);
    EXPECT_EQ(beyond.EndByItself(), 0);
    EXPECT_NE(beyond.Seen().find(source + ":2:65: warning: iteration 8 invokes undefined behavior: an index"), std::string::npos) << beyond.Seen();
    EXPECT_NE(beyond.Seen().find(source + ":5:23: warning: iteration 6 invokes undefined behavior: an index"), std::string::npos) << beyond.Seen();
    // The name copy may not appear anywhere in the output. A check that went by the size in the
    // description would complain here, so the size must be forgotten as soon as an array gets
    // another value.
    EXPECT_EQ(beyond.Seen().find("copy"), std::string::npos) << beyond.Seen();

    std::ofstream(source) << "#include \"mine.h\"\nvoid f(void)\n{\n    switch (number) {\n    case 0:\n        number = 1;  // falls through\n"
                             "    case 1:\n        number = 2;\n    case 2:\n        number = 3;  /* no break */\n    case 3:\n        number = 4;\n    }\n}\n";
    HostCommand unended(compile);
    EXPECT_EQ(unended.EndByItself(), 0);
    EXPECT_NE(unended.Seen().find(source + ":8:16: warning: the next case follows, too. \"break;\" is missing"), std::string::npos) << unended.Seen();
    // The first and the last place of the words are the same, so they occur exactly once, and the
    // remark with case 2 was understood.
    EXPECT_EQ(unended.Seen().find("the next case"), unended.Seen().rfind("the next case")) << unended.Seen();
    EXPECT_EQ(unended.Seen().find(":6:"), std::string::npos) << unended.Seen();

    // Macros of unitfile/ use the fields of texts and arrays, too.
    std::ofstream(unit) << "keep size I32\nkeep levels DBL[]\nclump Main\n";
    // A unit may have a kept value called size, so this step succeeds. The trouble begins only
    // with code that uses an array's own field of that name.
    ASSERT_EQ(Program((std::string(gBuildFolder) + "/unitfile").c_str(), "headers", made.c_str(), unit.c_str()).End(), 0);
    // The source never writes the word size; it comes in when ResizeArray is expanded. An
    // explanation that looked for the name in the line itself would find nothing to point at.
    std::ofstream(source) << "#include \"mine.h\"\nvoid f(void) { ResizeArray(&levels, 5); }\n";
    HostCommand sized(compile);
    EXPECT_NE(sized.EndByItself(), 0);
    // No line number follows the path here, because the cause lies in the description and not in a
    // line of the code. The advice is to rename the kept value, as the field belongs to all
    // arrays.
    EXPECT_EQ(sized.Seen(), source + ": every array has a field called size, so the unit's kept value needs another name\n");
}
