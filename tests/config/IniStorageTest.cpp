/*
 * Loads and saves INI files on the disk and checks what is left there when something comes in
 * between. The engine gets paths such as /c/test.ini, while OnHost, Put and Get reach the same
 * files below RootFolder() without the INI code, so that a test can act as another program. The
 * rule behind several tests is that IniSaveFile replaces an existing file only if it is still what
 * this object last read or wrote, and otherwise returns kIniChangedErr and leaves the file alone.
 */
#include "IniTesting.h"
#include "files/manager/ReplaceFile.h"
#include "platform/FileSystem.h"
#include "support/FailingFiles.h"
#include <filesystem>
#include <fstream>
#include <sys/stat.h>

namespace {

constexpr char kPath[] = "/c/test.ini";

std::filesystem::path OnHost(const char* name) { return RootFolder() + "/c/" + name; }

// The temporary stream closes at the end of the statement, so the text has reached the file when
// Put returns.
void Put(const char* name, const std::string& text) { std::ofstream(OnHost(name)) << text; }

std::string Get(const char* name)
{
    std::ifstream file(OnHost(name));
    // A file that can't be opened gives an empty string.
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(IniStorage, LoadsAndSaves)
{
    const IniFileHolder ini = Parsed("");
    Put("test.ini", "[A]\nx=1\n");
    // An object made from text belongs to no file until it is loaded or saved, so there is nothing
    // to compare with.
    EXPECT_EQ(IniFileChanged(ini.get()), kIniNoPathErr);
    EXPECT_EQ(IniLoadFile(ini.get(), kPath), kIniOk);
    EXPECT_EQ(IniFileChanged(ini.get()), 0);
    EXPECT_EQ(IniWriteString(ini.get(), "A", "y", "2"), kIniOk);
    EXPECT_EQ(IniSaveFile(ini.get(), kPath), kIniOk);
    EXPECT_EQ(IniFileChanged(ini.get()), 0);
    // Saving writes \r\n even though the file was loaded with \n.
    EXPECT_EQ(Get("test.ini"), "[A]\r\nx=1\r\ny=2\r\n");
    EXPECT_TRUE(std::filesystem::is_empty(OnHost("tmp")));

    // Only the flags differ from those that Parsed sets: kIniWriteBOM in place of
    // kIniWriteComments. That gives the mark in front and an empty line behind the section.
    IniSetWriteOptions(ini.get(), -1, 0, kIniWriteBOM);
    EXPECT_EQ(IniSaveFile(ini.get(), "/c/new.ini"), kIniOk);
    EXPECT_EQ(Get("new.ini"), "\xEF\xBB\xBF[A]\r\nx=1\r\ny=2\r\n\r\n");
}

// An edit is noticed even if it leaves the file's time (in whole seconds) and its length unchanged.
TEST(IniStorage, NeverSavesOverAnUnseenEdit)
{
    const IniFileHolder ours = Parsed(""), other = Parsed("");
    Put("test.ini", "[A]\nx=1\n");
    // The values 0 to 8 have one digit, so from the second round on the file stays 10 bytes long,
    // and rounds this quick mostly fall into the same second. Neither length nor time would then
    // give the edit away.
    for (int32_t round = 0; round < 9; round++) {
        const std::string value = std::to_string(round);
        EXPECT_EQ(IniLoadFile(ours.get(), kPath), kIniOk);
        EXPECT_EQ(IniLoadFile(other.get(), kPath), kIniOk);
        EXPECT_EQ(IniWriteString(other.get(), "A", "x", value), kIniOk);
        EXPECT_EQ(IniSaveFile(other.get(), kPath), kIniOk);
        EXPECT_EQ(IniFileChanged(ours.get()), 1);
        EXPECT_EQ(IniSaveFile(ours.get(), kPath), kIniChangedErr);
        EXPECT_EQ(Get("test.ini"), "[A]\r\nx=" + value + "\r\n");
    }
    EXPECT_EQ(IniSaveFile(Parsed("").get(), kPath), kIniChangedErr);  // this object has never read the file
}

// Writing to the disk itself takes long, so that another program can change the file meanwhile.
TEST(IniStorage, NeverSavesOverAnEditDuringTheSave)
{
    for (const int32_t sync : {1, 2}) {
        // Static, because the hook below captures nothing and still has to count.
        static int32_t s_left;
        const IniFileHolder ini = Parsed("");
        Put("test.ini", "[A]\nx=1\n");
        ASSERT_EQ(IniLoadFile(ini.get(), kPath), kIniOk);
        s_left = sync;
        gFileRefuseProc = [](FileStep step, uint32_t*) {
            // The edit happens at the first sync or at the second one, depending on the round.
            if (step == FileStep::kSync && --s_left == 0)
                std::ofstream(OnHost("test.ini"), std::ios::app) << "line=1\n";
            // Zero lets the step go on; the hook only uses the moment.
            return 0;
        };
        const IniStatus status = IniSaveFile(ini.get(), kPath);
        // The hook is global and would otherwise act on the file steps of later tests.
        gFileRefuseProc = nullptr;
        // s_left is 0 if the edit was made, and then the save must refuse and keep the added line.
        // It stays above 0 if the save had fewer syncs than the round asked for: with one sync and
        // a round of 2 it ends at 1, and the save succeeds.
        EXPECT_EQ(status, s_left ? kIniOk : kIniChangedErr) << sync;
        EXPECT_EQ(Get("test.ini"), s_left ? "[A]\r\nx=1\r\n" : "[A]\nx=1\nline=1\n") << sync;
    }
}

TEST(IniStorage, LeavesNothingOfASaveThatTheEndOfTheEngineInterrupts)
{
    const IniFileHolder ini = Parsed("");
    Put("test.ini", "[A]\nx=1\n");
    ASSERT_EQ(IniLoadFile(ini.get(), kPath), kIniOk);
    ASSERT_EQ(IniWriteString(ini.get(), "A", "x", "2"), kIniOk);
    ForEachEndOfProcess([&] { (void)IniSaveFile(ini.get(), kPath); },
                        [&] {
                            RemoveLeftReplacements();  // the next start removes them in the same way
                            // Old and new text differ in the value and in the line ends, so a
                            // mixed or shortened file equals neither.
                            EXPECT_TRUE(Get("test.ini") == "[A]\nx=1\n" || Get("test.ini") == "[A]\r\nx=2\r\n") << Get("test.ini");
                            EXPECT_TRUE(std::filesystem::is_empty(OnHost("tmp")));
                        });
}

TEST(IniStorage, NeverWaitsForAPipe)
{
    // Opening a pipe for reading normally blocks until somebody opens it for writing. Nobody does
    // here, so a load that waited would hang the test.
    ASSERT_EQ(mkfifo(OnHost("pipe.ini").c_str(), 0666), 0);
    EXPECT_EQ(IniLoadFile(Parsed("").get(), "/c/pipe.ini"), kIniReadErr);
}

TEST(IniStorage, TellsWhyAFileCannotBeUsed)
{
    const IniFileHolder ini = Parsed("[A]\nx=1");
    EXPECT_EQ(IniLoadFile(ini.get(), kPath), kIniNotFoundErr);
    EXPECT_EQ(IniLoadFile(ini.get(), "/c"), kIniReadErr);
    EXPECT_EQ(IniLoadFile(ini.get(), "/c/test.ini/x"), kIniNotFoundErr);
    EXPECT_EQ(IniSaveFile(ini.get(), ""), kIniPathErr);
    EXPECT_EQ(IniSaveFile(ini.get(), "/c/no/folder.ini"), kIniNotFoundErr);
    EXPECT_EQ(Shown(ini.get()), "[A]x=1");

    Put("test.ini", "[A]\nx=2\n");
    EXPECT_EQ(IniLoadFile(ini.get(), kPath), kIniOk);
    // On POSIX, renaming over a file needs rights to the folder, not to the file. A save that
    // replaces the file therefore has to look at the file's own permissions to refuse.
    std::filesystem::permissions(OnHost("test.ini"), std::filesystem::perms::owner_read);
    EXPECT_EQ(IniSaveFile(ini.get(), kPath), kIniPermissionErr);
    EXPECT_EQ(Get("test.ini"), "[A]\nx=2\n");
    std::filesystem::remove(OnHost("test.ini"));
    // A file that is gone is reported as an error, not as changed, and the next save creates it
    // again.
    EXPECT_EQ(IniFileChanged(ini.get()), kIniPathErr);
    EXPECT_EQ(IniSaveFile(ini.get(), kPath), kIniOk);
}

}  // namespace
