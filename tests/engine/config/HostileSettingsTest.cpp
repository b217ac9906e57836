/*
 * Starts the whole engine once for each of a list of awkward values, with that value given to
 * every setting name the test can gather. A start step appended behind the application's own steps
 * notes that it was reached and quits. So a run passes only if RunEngine returns without an error
 * and that last step has run.
 */
#include "app/AppInfo.h"
#include "app/interfaces/JQMGAppInterface.h"
#include "app/start/StartUp.h"
#include "config/CfgTokens.h"
#include "config/SettingsTable.h"
#include "support/DebugLines.h"
#include "support/PrefFile.h"
#include "support/TempRoot.h"
#include <gtest/gtest.h>

namespace {

// Settings that are in no table.
constexpr const char* kOtherSettings[] = {
    "AliasFilePath", "AutoLaunchApps", "AutoLaunchKQs", "DWarnLogPath", "FailureReportAddress", "JQRTStartUpFolder", "libdir",
    "maxKQSizeForMemoryUncompress", "RTDownloadErrorList", "RTTarget.KQPath", "RTTarget.StartupKQs", "skipSCCFolders", "statusLogPath",
};

std::string EverySetting(const std::string& value)
{
    std::string text = "[jqrt]\n";
    const auto add = [&](std::string_view name) { text.append(name).append("=").append(value).append("\n"); };
    // Entries without a name are skipped, as they would give a line that begins with the equals
    // sign.
    for (const SettingEntry& setting : kSettings)
        if (!setting.name.empty())
            add(setting.name);
    for (int32_t number = 1; number < 600; number++)
        add(CfgToken(number));
    for (const char* name : kOtherSettings)
        add(name);
    return text;
}

class HostileSettings : public testing::TestWithParam<std::string> {};

}  // namespace

// Whatever values the settings file has, the engine must start, and stop again.
TEST_P(HostileSettings, KeepNobodyFromStarting)
{
    TempRoot root;
    DebugLines lines;
    gMGApp = nullptr;  // so that the settings have their own names
    PutPrefs(EverySetting(GetParam()));
    SetAppFileName("/c/fq-rt/engine.out");
    gMGApp = JQMGAppInterfaceGet();
    std::vector<StartStep> app = AppSteps();
    bool started = false;
    // The result of RunEngine alone wouldn't show that the start got this far, hence the flag.
    app.push_back({"quit", [&] { return started = true, WQuit(), kNoErr; }});
    EXPECT_EQ(RunEngine(CoreSteps(), SupportSteps(), std::move(app)), kNoErr) << GetStartFailure().step;
    EXPECT_TRUE(started);
}

// The numbers include both ends of int32_t and one too large for 64 bits; the texts include an
// unclosed quote and bytes that aren't UTF-8.
INSTANTIATE_TEST_SUITE_P(Values, HostileSettings,
                         testing::Values("", "True", "False", "0", "-1", "2147483647", "-2147483648", "99999999999999999999", "1e308", "/", "/c",
                                         "/c/../../../x", "%n%s%s%s%n", ";;;;;", "\"no end", "\"a\\", "\xff\xfe\x80", "<kqlib>", "+;-;*",
                                         std::string(5000, 'x'), "/" + std::string(300, 'y') + "/z"));
