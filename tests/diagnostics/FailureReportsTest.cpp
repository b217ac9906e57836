#include "diagnostics/FailureReports.h"
#include "diagnostics/Console.h"
#include "diagnostics/DebugStrings.h"
#include "diagnostics/MemoryFullInfo.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include "support/TestApp.h"
#include <fstream>
#include <gmock/gmock.h>

namespace {

constexpr char kLog[] = "/c/tmp/Quormex_Failure_Log.txt";

std::string FailureLog()
{
    std::ifstream file(RootFolder() + kLog);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(DBMgErr, NotesTheFailureAndStopsTheEngine)
{
    TestApp app;
    EXPECT_EQ(Console([] { EXPECT_EQ(DBMgErr("source/a/File.cpp", 12, kNoErr, "open", nullptr), 0); }), "");
    EXPECT_EQ(FailureLog(), "");
    EXPECT_DEATH(DBMgErr("source/a/File.cpp", 12, 7, "open", nullptr),
                 "Error #7: open \"File.cpp\" line 12\n\nFor assistance(.|\n)*The failure log is /tmp/Quormex_Failure_Log.txt");
    EXPECT_THAT(FailureLog(), testing::StartsWith("\n\n####\n#Date: "));
    EXPECT_THAT(FailureLog(), testing::HasSubstr("\n#Desc: Error #7: open \"File.cpp\" line 12\n"));
    EXPECT_THAT(FailureLog(), testing::HasSubstr("\n#RCS: unspecified\n#OSName: "));
    size_t length = FailureLog().size();
    EXPECT_DEATH(DBMgErr("File.cpp", 12, 7, "open", "r5"), "Error #7");
    EXPECT_THAT(FailureLog().substr(length), testing::HasSubstr("\n#RCS: r5\n"));
}

TEST(DBAssert, TellsTheConsoleWhatTheLogCannotTake)
{
    std::filesystem::remove_all(RootFolder() + "/c/tmp");
    EXPECT_DEATH(DBAssert("/a/b/File.cpp", 12, nullptr, nullptr), "#Desc: Failure : \"File.cpp\" line 12\n(.|\n)*From Die");
}

TEST(DBMgErr, ShowsThatMemoryRanOutAndGoesOnIfToldSo)
{
    DebugLines lines;
    gCont = 1;
    MMSetMemFullInfo(100);
    std::string console = Console([] { EXPECT_EQ(DBMgErr("File.cpp", 12, 2, "grow", nullptr), 1); });
    gCont = 0;
    EXPECT_THAT(console, testing::StartsWith("Error Message =Not enough memory to complete this operation.\nError #2: grow"));
    EXPECT_EQ(lines.Take().back(), (DebugLine{kDPrintf, "StopHere: From Die"}));
    EXPECT_EQ(gDying, 0);
}

// Translated texts aren't used as formats: a stray conversion would read an argument that doesn't exist.
TEST(DbgStrings, TakeTheDetailsInOnePlace)
{
    TestApp app;
    app.strings = {{83, "Fehler %s (%s, %n)"}, {84, "no place"}};
    ASSERT_EQ(GetDbgStringsService()->Init(), kNoErr);
    static constexpr struct {
        DbgString text;
        const char* message;
    } kCases[] = {{kDbgMgErr, "Fehler #7: 100%s (%s, %n)"}, {kDbgAssert, "no place"}, {kDbgAlert, "Internal Error #7: 100%s\nQuormex"}};
    for (auto& c : kCases) {
        DebugStream message("", 0, "", kDPrintf);
        WriteFailureMessage(message, c.text, "#7: 100%s");
        EXPECT_THAT(message.Text(), testing::StartsWith(c.message));
    }
    ASSERT_EQ(GetDbgStringsService()->Uninit(), kNoErr);
}

TEST(WAlert, StopsUnlessItIsQuiet)
{
    DebugLines lines;
    EXPECT_EQ(Console([] { WAlert(reinterpret_cast<ConstPStr>("\x04" "100%"), 1); }), "Error Message =100%\n");
    EXPECT_TRUE(lines.Take().empty());
    Console([] { WAlert(reinterpret_cast<ConstPStr>("\x01x"), 0); });
    EXPECT_EQ(lines.Take().size(), 1u);
}

}  // namespace
