#include "app/start/StartupSettings.h"
#include "app/AppInfo.h"
#include "app/folders/StandardFolders.h"
#include "config/ConfigTypes.h"
#include "config/Settings.h"
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "engine/support/StartedEngine.h"
#include "external/ExtCode.h"
#include "headless/AppSwitches.h"
#include "headless/Unattended.h"
#include "server/AccessSettings.h"
#include "support/DebugLines.h"
#include "support/Places.h"
#include "support/PrefFile.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/numbers/TDFixedPoint.h"

using namespace std::string_literals;

namespace {

using Texts = std::vector<std::string>;

class StartupSettings : public StartedEngine {
protected:
    void Start(const std::string& prefs)
    {
        SetAppFileName("/c/fq-rt/engine.out");
        if (!prefs.empty())
            PutPrefs(prefs);
        ASSERT_EQ(m_app.Start(), kNoErr) << m_app.FailedStep();
    }
    void TearDown() override
    {
        m_app.Stop();
        StartedEngine::TearDown();
    }
    void StopApp() { m_app.Stop(); }
    static std::string Setting(const char* name)
    {
        std::string value = "none";
        (void)gMyComputerJQContext->CfgGetDefault(kCfgStdString, name, &value);
        return value;
    }

    DebugLines m_lines;

private:
    StartSequence m_app{AppSteps()};
};

}  // namespace

TEST_F(StartupSettings, NameTheDefaultApplication)
{
    Start("");
    EXPECT_NE(GetPrefs().find("RTTarget.ApplicationPath=/c/fq-rt/startup.rtexe"), std::string::npos) << GetPrefs();
    EXPECT_EQ(Setting("RTTarget.ApplicationFolder"), "/c/fq-rt");
    EXPECT_EQ(GetApplicationPathSetting(235)->ToString(PathRef::kStringUnix), "/c/fq-rt/startup.rtexe");
}

TEST_F(StartupSettings, MakeTheFolderForApplications)
{
    Start("[jqrt]\nRTTarget.ApplicationFolder=/c/apps/mine\n");
    EXPECT_TRUE(std::filesystem::is_directory(RootFolder() + "/c/apps/mine"));
}

TEST_F(StartupSettings, KeepLibrariesInMemory)
{
    Start("[jqrt]\ninhibitDLLUnload=True\n");
    std::filesystem::copy_file(TEST_MODULES "/types.out", RootFolder() + "/c/types.out");
    ExtLib_t* library = nullptr;
    ASSERT_EQ(LoadExternalLib("/c/types.out", &library), kNoErr);
    UnloadExternalLib(library);
    EXPECT_EQ(moduleFindByName("types.out"), library);
    SetSetting("inhibitDLLUnload", 0);
    UnloadExternalLib(library);
    EXPECT_EQ(moduleFindByName("types.out"), nullptr);
}

TEST_F(StartupSettings, KeepToTheirRange)
{
    Start("[jqrt]\nZCompressLevel=12\ntoken424=100\n");
    EXPECT_EQ(gZCompressLevel, 9);
    EXPECT_EQ(TDRFixedPoint().WordLength(), 64u);
    EXPECT_EQ(GetiL().CmpTD(GetJqVariantTD(), kCmpConvertible), kDiffType);
}

TEST_F(StartupSettings, SayHowNewTypesAre)
{
    Start("[jqrt]\ntoken425=8\ntoken426=False\nCoerceFromJqVariant=True\n");
    const TDRFixedPoint fixed;
    EXPECT_EQ(fixed.WordLength(), 32u);
    EXPECT_EQ(fixed.IntegerWordLength(), 8);
    EXPECT_FALSE(fixed.IsSigned());
    EXPECT_EQ(GetiL().CmpTD(GetJqVariantTD(), kCmpConvertible), kDiffConvert);
}

TEST_F(StartupSettings, ComeFromTheApplicationToo)
{
    std::ofstream(RootFolder() + "/c/pump.ini") << "[other]\nlimit=1\n[pump]\nspeed=7\nlevel=3\n";
    Start("[jqrt]\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/pump.kq\nlevel=9\n");
    EXPECT_EQ(Setting("speed"), "7");
    EXPECT_EQ(Setting("level"), "9");
    EXPECT_EQ(Setting("limit"), "none");
    EXPECT_EQ(GetPrefs().find("speed"), std::string::npos);
}

TEST_F(StartupSettings, OfTheApplicationCountFromTheBeginning)
{
    std::ofstream(RootFolder() + "/c/pump.ini") << "[pump]\nRTTarget.TcpAccess=-*;+10.0.0.1\nKQSearchPath=/c/a; /c/b;\nunattended=True\n"
                                                   "server.tcp.port=7001\n";
    Start("[jqrt]\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/pump.kq\n");
    EXPECT_EQ(CPStrTexts(GetAccessSetting(233)->rules), (Texts{"-*", "+10.0.0.1"}));
    Texts folders;
    for (const PathRef& folder : KQSearchPaths())
        folders.push_back(folder.ToString(PathRef::kStringUnix));
    EXPECT_EQ(folders, (Texts{"/c/a", "/c/b"}));
    EXPECT_TRUE(gUnattended);
    EXPECT_EQ(gMyComputerJQContext->Config().tcpPort, 7001);
    AccessSetting& hosts = *GetAccessSetting(233);
    ASSERT_EQ(SetAppAccessList({"+*"}, AccessListKind::kHosts, 233, &hosts.rules, nullptr, hosts.defaultRules), kNoErr);
    EXPECT_NE(GetPrefs().find("RTTarget.TcpAccess=\"+*\""), std::string::npos) << "the host's list wasn't stored, so the application's would apply at the next start";
}

// After a power cut the file can be full of zeros, and the rules for who may connect may have been in it.
TEST_F(StartupSettings, ThatCannotBeReadLetNoOtherMachineIn)
{
    for (const char* file : {"fq-rt.ini", "pump.ini"}) {
        SCOPED_TRACE(file);
        std::ofstream(RootFolder() + "/c/pump.ini") << "[pump]\nspeed=7\n";
        PutPrefs("[jqrt]\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/pump.kq\n");
        std::ofstream(RootFolder() + "/c/" + file) << std::string(100, '\0');
        Start("");
        EXPECT_EQ(CPStrTexts(GetAccessSetting(233)->rules), Texts{"+127.0.0.1"});
        EXPECT_EQ(CPStrTexts(gMyComputerJQContext->Config().debug.patterns), Texts{"+127.0.0.1"});
        EXPECT_EQ(CPStrTexts(gMyComputerJQContext->Config().kq.patterns), Texts{"-*"});
        EXPECT_EQ(CPStrTexts(GetAccessSetting(210)->rules), Texts{"-*"});
        StopApp();
    }
}

// Careless programs also leave a zero byte behind a line that they write.
TEST_F(StartupSettings, HoldAroundAZeroByte)
{
    PutPrefs("[jqrt]\nRTTarget.LaunchAppAtBoot=True\nlevel=3\n"s + '\0' + "speed=7" + '\0' + "\nRTTarget.TcpAccess=+10.0.0.1\n");
    Start("");
    EXPECT_TRUE(GetSetting(236));
    EXPECT_EQ(Setting("level"), "3");
    EXPECT_EQ(Setting("speed"), "7");
    EXPECT_EQ(CPStrTexts(GetAccessSetting(233)->rules), Texts{"+10.0.0.1"});
    const std::string faster = "8";
    EXPECT_EQ(CfgWrite(kCfgStdString, "speed", &faster), kNoErr);
    StopApp();
    Start("");
    EXPECT_EQ(Setting("speed"), "8");
}

TEST_F(StartupSettings, LetOthersInWhereNoRuleIsMissing)
{
    PutPrefs("[jqrt]\nlevel=3"s + '\0' + "\nspeed=7\n" + '\0');
    Start("");
    EXPECT_EQ(CPStrTexts(GetAccessSetting(233)->rules), Texts{"+*"});
}

// Access rules that were lost count as lost also after other settings are saved, until new rules are set.
TEST_F(StartupSettings, KeepInMindWhichRulesGotLost)
{
    const std::string zeros(30, '\0');
    for (const std::string& damaged : {zeros + "\n", "RTTarget.Tcp"s + '\0' + "ccess=-*\n", "RTTarget.TcpAccess=+*;-10.0.0."s + '\0' + "\n"}) {
        PutPrefs("[jqrt]\nlevel=3\n" + damaged + "speed=7\n");
        for (int32_t start = 0; start < 2; start++) {
            Start("");
            EXPECT_EQ(CPStrTexts(GetAccessSetting(233)->rules), Texts{"+127.0.0.1"}) << start;
            EXPECT_EQ(Setting("speed"), "7");
            const std::string level = std::to_string(start);
            EXPECT_EQ(CfgWrite(kCfgStdString, "level", &level), kNoErr);
            StopApp();
        }
        Start("");
        AccessSetting& hosts = *GetAccessSetting(233);
        ASSERT_EQ(SetAppAccessList({"+*"}, AccessListKind::kHosts, 233, &hosts.rules, nullptr, hosts.defaultRules), kNoErr);
        StopApp();
        Start("");
        EXPECT_EQ(CPStrTexts(GetAccessSetting(233)->rules), Texts{"+*"});
        StopApp();
    }
}
