// The engine as a service: what its operator is told when something is wrong with its settings, its folder or its files.
#include "platform/Sockets.h"
#include "support/HostCommand.h"
#include "support/Places.h"
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

namespace {

// Runs the engine as a process of its own on a temporary folder, and judges it by its output, its
// log and its exit status. Settings, files and ownership have to be in place before the engine
// starts.
class Service : public testing::Test {
protected:
    // Starts the engine with these settings, and returns its output, at least up to the text in `said`.
    std::string Start(const std::string& settings, const char* said)
    {
        // Port 0 lets the system choose a free port, so that engines of other tests don't get in
        // the way. A case that names RT_FPProtocol.Port itself, such as HostPortTooHigh, keeps its
        // own value.
        return StartWith("[jqrt]\n" + std::string(settings.find("RT_FPProtocol.Port") == settings.npos ? "RT_FPProtocol.Port=0\n" : "") + settings, said);
    }
    std::string StartWith(const std::string& settingsFile, const char* said)
    {
        PutPrefs(settingsFile);
        Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
        // The text has to appear before the signal is sent, or the engine might end without having
        // said it.
        EXPECT_TRUE(engine.WaitFor(said)) << engine.Seen();
        EXPECT_EQ(engine.End(SIGTERM), 0);
        (void)engine.EndByItself();
        // Read after the end, so the output also has the closing lines. SaysWhyItEnds relies on
        // that.
        return engine.Seen();
    }
    std::string Log() const
    {
        // The current log is the file whose name ends with _cur.txt.
        for (const fs::directory_entry& file : fs::directory_iterator(m_root.HostPath() / "c/tmp"))
            if (std::ifstream log(file.path()); file.path().string().ends_with("_cur.txt"))
                return {std::istreambuf_iterator<char>(log), {}};
        // This text makes a search in the log fail with a message that tells why.
        return "there is no log";
    }
    // Connects to the port that the engine names behind that text.
    static int32_t Connect(const std::string& said, const std::string& beforePort)
    {
        const size_t place = said.find(beforePort);
        const int32_t socket = SocketOpen(false);
        EXPECT_TRUE(place != said.npos && !SocketConnect(socket, {0x7F000001, uint16_t(std::atoi(said.c_str() + place + beforePort.size()))})) << said;
        return socket;
    }
    // Runs the command as a user other than root, because permissions don't restrict root.
    static std::string AsUser(const std::string& command)
    {
        // Without root's rights the command runs as it is. Otherwise setpriv takes on user and
        // group 65534, and --clear-groups drops the other groups, whose rights could still open a
        // file.
        return geteuid() ? command : "setpriv --reuid=65534 --regid=65534 --clear-groups " + command;
    }
    std::string EngineHere() const
    {
        const std::string folder = m_root.HostPath();
        // Starts the copy that GiveAway makes, so GiveAway has to be called first. The quotes keep
        // a folder with spaces in one piece for the shell.
        return "qemu-ppc -L /usr/powerpc-linux-gnu '" + folder + "/engine' '" + folder + "'";
    }
    // Gives the folder to that user, with a copy of the engine, as the user may not be able to read the checkout.
    void GiveAway() const
    {
        // The copy is made before chown, so that it changes hands with the rest. What a test
        // writes before this call goes to the user, too. Only root can give files away; for
        // others, the files are already their own.
        fs::copy_file(ENGINE_PROGRAM, m_root.HostPath() / "engine");
        if (!geteuid()) {
            HostCommand give("chown -R 65534:65534 '" + m_root.HostPath().string() + "'");
            EXPECT_EQ(give.EndByItself(), 0) << give.Seen();
        }
    }

    TempRoot m_root;
};

// The name becomes part of the test's name, so it can have only letters and digits. The text in
// `said` has to be in the output and in the log, the one in `notSaid` must not be in the output.
struct SettingsCase {
    const char *name, *settings, *said, *notSaid;
};
class ServiceSettings : public Service, public testing::WithParamInterface<SettingsCase> {};

constexpr char kOpen[] = "Every machine on the network may deploy programs here", kNoProgram[] = "No program starts";

// The explanations appear on the console and in the log.
TEST_P(ServiceSettings, AreExplained)
{
    // Start already fails the test if the text doesn't reach the console, so only the log remains
    // to be searched for it.
    const std::string said = Start(GetParam().settings, GetParam().said);
    EXPECT_THAT(Log(), HasSubstr(GetParam().said));
    EXPECT_THAT(said, Not(HasSubstr(GetParam().notSaid)));
}

// The texts are chosen to the letter. In WithoutEffect the line break behind NoTypeBanner proves
// that speed isn't in that list, and OfAProgram proves that CDIntervalTicks isn't among the
// unknown ones. NumberForTrue expects "So no program starts" and forbids "No program starts",
// which differ only in the capital: the reason must not be followed by the general remark.
INSTANTIATE_TEST_SUITE_P(Cases, ServiceSettings, testing::Values(
    SettingsCase{"NoAccessRules", "", kOpen, "is empty"},
    SettingsCase{"Misspelt", "RTTarget.TcpAcces=+127.0.0.1\n", "setting RTTarget.TcpAcces, which the engine doesn't know. Is RTTarget.TcpAccess meant?", "Perhaps programs read them"},
    SettingsCase{"WithoutItsBeginning", "LaunchAppAtBoot=True\n", "Is RTTarget.LaunchAppAtBoot meant?", "Perhaps programs read them"},
    SettingsCase{"OfAProgram", "CDIntervalTicks=55\nspeed=7\nmixer.level=3\n", "settings that the engine ignores. Perhaps programs read them: speed, mixer.level", "meant?"},
    SettingsCase{"WithoutEffect", "codeGenDir=/c\nNoTypeBanner=True\nspeed=7\n", "settings that the engine doesn't use: codeGenDir, NoTypeBanner\n", "meant?"},
    SettingsCase{"Section", "speed=7\n[jqtr]\nx=1\n", "section jqtr, which the engine doesn't know. Is jqrt meant?", "sections"},
    SettingsCase{"NobodyMayConnect", "RTTarget.TcpAccess=\n", "RTTarget.TcpAccess is empty: nobody may connect", kOpen},
    SettingsCase{"SomeMayConnect", "RTTarget.TcpAccess=+10.0.0.1\n", kNoProgram, kOpen},
    SettingsCase{"NoProgram", "", "doesn't contain RTTarget.LaunchAppAtBoot. Set it to True", "doesn't know"},
    SettingsCase{"NumberForTrue", "RTTarget.LaunchAppAtBoot=1\n", "The setting RTTarget.LaunchAppAtBoot is \"1\", and has no effect: it has to be True or False. So no program starts", "No program starts"},
    SettingsCase{"BadSwitch", "server.tcp.enabled=1\n", "The setting server.tcp.enabled is \"1\", and has no effect: it has to be True or False", "doesn't know"},
    SettingsCase{"BadBeforeTheLogIsOpen", "debugging=1\n", "The setting debugging is \"1\", and has no effect", "doesn't know"},
    SettingsCase{"ProgramWithoutItsSlash", "RTTarget.StartupKQs=c/programs/pump.kq\n", "Startup KQ c/programs/pump.kq has a bad path type: it has to begin with /", "doesn't know"},
    SettingsCase{"ProgramsBesideTheApplication", "RTTarget.LaunchAppAtBoot=True\nRTTarget.StartupKQs=/c/pump.kq\n", "The programs of RTTarget.StartupKQs don't start, because RTTarget.LaunchAppAtBoot is True", "No program starts"},
    SettingsCase{"NoStartUpFolder", "JQRTStartUpFolder=/c/strat\n", "The start-up folder /c/strat isn't there", kNoProgram},
    SettingsCase{"StartUpFolderWithoutItsSlash", "JQRTStartUpFolder=c/start\n", "The start-up folder c/start has a bad path type: it has to begin with /", "there"},
    SettingsCase{"EmptyStartUpFolder", "JQRTStartUpFolder=\n", kNoProgram, "start-up folder"},
    SettingsCase{"PortTooHigh", "server.tcp.enabled=True\nserver.tcp.port=70000\n", "the setting server.tcp.port names port 70000, and ports end at 65535", "Perhaps programs"},
    SettingsCase{"HostPortTooHigh", "RT_FPProtocol.Port=70000\n", "the setting RT_FPProtocol.Port names port 70000, and ports end at 65535", "Perhaps programs"}),
    [](const auto& info) { return info.param.name; });

TEST_F(Service, NamesSettingsAboveTheFirstSection)
{
    // These two settings keep away the remarks about missing access rules and a missing program.
    const std::string sound = "RTTarget.TcpAccess=\"+127.0.0.1\"\nRTTarget.LaunchAppAtBoot=False\n";
    const std::string why = "has settings above its first section, where they have no effect. Move them below the line [jqrt]: ";
    // StartWith is used because Start would put [jqrt] on top. The line break in the expected text
    // proves that the list ends there: RT_FPProtocol.Port, which stands below the section's line,
    // isn't in it.
    EXPECT_THAT(StartWith("RTTarget.TcpAccess=+127.0.0.1\nserver.tcp.port=1\n[jqrt]\nRT_FPProtocol.Port=0\n" + sound, "Move them"),
                HasSubstr(why + "RTTarget.TcpAccess, server.tcp.port\n"));
    // Without any section the settings count: speed is reported as an unknown one, and nothing is
    // said of a wrong place.
    EXPECT_THAT(StartWith("RT_FPProtocol.Port=0\nspeed=7\n" + sound, "Perhaps programs read them: speed\n"), Not(HasSubstr("above")));  // no section at all
}

TEST_F(Service, LogsWhichVersionRuns)
{
    Start("RTTarget.TcpAccess=\n", "Log: ");
    EXPECT_THAT(Log(), HasSubstr("Engine: /"));
}

TEST_F(Service, SaysWhyItEnds)
{
    // The wait is for "Log: ", since the line in question comes only after the signal that Start
    // sends.
    EXPECT_THAT(Start("", "Log: "), HasSubstr("The engine ends: it received SIGTERM"));
    EXPECT_THAT(Log(), HasSubstr("The engine ends: it received SIGTERM"));
}

TEST_F(Service, NamesMachinesThatMayNotConnect)
{
    PutPrefs("[jqrt]\nRT_FPProtocol.Port=0\nDPrintfLogging=True\nRTTarget.TcpAccess=+10.0.0.1\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
    // Connecting succeeds, as Connect itself checks. It is the engine that turns the caller away
    // afterwards.
    const int32_t host = Connect(Log(), "started on Internet on port = ");
    EXPECT_TRUE(engine.WaitFor("may not connect: RTTarget.TcpAccess doesn't let it in")) << engine.Seen();
    SocketClose(host);
    EXPECT_EQ(engine.End(SIGTERM), 0);
}

TEST_F(Service, NamesTheLimitOfItsConnections)
{
    rlimit own{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &own), 0);
    // Only the soft limit is lowered. With the hard limit unchanged, the process may raise its own
    // again.
    const rlimit few{50, own.rlim_max};
    PutPrefs("[jqrt]\nRT_FPProtocol.Port=0\ndebugging=True\nserver.tcp.enabled=True\nserver.tcp.port=0\n");
    // A new process inherits the limit, so it is low just while the engine is started. The test
    // needs its own limit back, as it opens 50 sockets itself.
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &own), 0);
    EXPECT_TRUE(engine.WaitFor("Listener Created on Port ")) << engine.Seen();
    std::vector<int32_t> clients;
    // The engine's output and other files count towards its limit of 50, so 50 connections are
    // more than it can take.
    while (clients.size() < few.rlim_cur)
        clients.push_back(Connect(engine.Seen(), "Listener Created on Port "));
    // The number in this text is few.rlim_cur and has to change with it.
    EXPECT_TRUE(engine.WaitFor("the engine may have 50 files and connections open")) << engine.Seen();
    EXPECT_THAT(engine.Seen(), HasSubstr("LimitNOFILE="));
    std::ranges::for_each(clients, SocketClose);
    EXPECT_EQ(engine.End(SIGTERM), 0);
}

TEST_F(Service, SaysNothingOfSoundSettings)
{
    // The expected list ends behind speed, so token424 counts as a known setting.
    const std::string said = Start("RTTarget.TcpAccess=\"+127.0.0.1\"\nRTTarget.LaunchAppAtBoot=False\ntoken424=32\nspeed=7\n",
                                   "Perhaps programs read them: speed\n");
    for (const char* const remark : {"No program", "may deploy", "can't", "meant"})
        EXPECT_THAT(said, Not(HasSubstr(remark)));
}

// A bad value gets one entry in the log, however often its setting is read.
TEST_F(Service, NamesABadValueOnce)
{
    (void)Start("RTTarget.TcpAccess=\"+127.0.0.1\"\nRTTarget.LaunchAppAtBoot=1\n", "Log: ");
    const std::string log = Log(), remark = "The setting RTTarget.LaunchAppAtBoot is \"1\", and has no effect";
    // Needed beside the next line: if the remark were missing, both searches would give npos and
    // be equal.
    EXPECT_NE(log.find(remark), std::string::npos) << log;
    EXPECT_EQ(log.find(remark), log.rfind(remark)) << log;
}

// Without the lock, two engines could write to one disk and drive one machine.
TEST_F(Service, EndsWithoutTheLockOfItsFolder)
{
    // The lock file is made before GiveAway, so it belongs to the engine's user. Without any
    // permission even its owner can't open it, which is why the engine must not run as root here.
    const fs::path lock = m_root.HostPath() / "c/fq-rt/engine.lock";
    std::ofstream(lock) << "";
    GiveAway();
    fs::permissions(lock, fs::perms::none);
    // With exec the engine takes the place of the shell, so the exit status, and in other tests
    // the signal, are those of the command and not of a shell around it.
    HostCommand engine("exec " + AsUser(EngineHere()));
    EXPECT_EQ(engine.EndByItself(), 1);
    EXPECT_THAT(engine.Seen(), HasSubstr("The engine doesn't start: it can't write " + lock.string()));
    EXPECT_THAT(engine.Seen(), HasSubstr("sudo chown -R USER '" + m_root.HostPath().string() + "'"));
}

TEST_F(Service, NamesThePermissionThatAProgramLacks)
{
    fs::create_directory(m_root.HostPath() / "c/programs");
    fs::copy(fs::path(UNIT_FILES) / "hello.kq", m_root.HostPath() / "c/programs");
    PutPrefs("[jqrt]\nRT_FPProtocol.Port=0\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/programs/hello.kq\nJQRTStartUpFolder=/c/programs\n");
    GiveAway();
    // First the file can't be read, then the folder can't be entered. The operator gets the same
    // explanation for both, and the file isn't called damaged.
    for (const char* const closed : {"c/programs/hello.kq", "c/programs"}) {
        fs::permissions(m_root.HostPath() / closed, fs::perms::none);
        HostCommand engine("exec " + AsUser(EngineHere()));
        EXPECT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
        EXPECT_EQ(engine.End(SIGTERM), 0);
        (void)engine.EndByItself();
        EXPECT_THAT(engine.Seen(), AllOf(HasSubstr("/c/programs/hello.kq: the user who runs the engine has no permission to read the file"), Not(HasSubstr("damaged"))));
        EXPECT_THAT(engine.Seen(), HasSubstr("\nStopping. ")) << "the engine can't open its output again, which belongs to another user";
        // Gives the permission back, so that the second round fails because of the folder alone.
        fs::permissions(m_root.HostPath() / closed, fs::perms::owner_all);
    }
}

TEST_F(Service, SaysWhyItHasNoLog)
{
    PutPrefs("[jqrt]\nRT_FPProtocol.Port=0\n");
    fs::create_directories(m_root.HostPath() / "c/tmp");
    GiveAway();
    // With the right to read but not to enter, the folder can be listed, but no file in it can be
    // opened or created.
    fs::permissions(m_root.HostPath() / "c/tmp", fs::perms::owner_read);
    HostCommand engine("exec " + AsUser(EngineHere()));
    EXPECT_TRUE(engine.WaitFor("The log can't be written: /c/tmp/")) << engine.Seen();
    EXPECT_THAT(engine.Seen(), HasSubstr("_cur.txt (Permission denied)"));
    EXPECT_EQ(engine.End(SIGTERM), 0);
}

TEST_F(Service, ClaimsNothingOfSettingsThatItCannotRead)
{
    PutPrefs("[jqrt]\nRTTarget.LaunchAppAtBoot=True\n");
    GiveAway();
    // Done after GiveAway, so that the engine's user owns the file and still can't read it.
    fs::permissions(m_root.HostPath() / "c/fq-rt.ini", fs::perms::none);
    HostCommand engine("exec " + AsUser(EngineHere()));
    EXPECT_TRUE(engine.WaitFor("The settings in /c/fq-rt.ini can't be read (no permission)")) << engine.Seen();
    EXPECT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0);
    // LaunchAppAtBoot is in the file. An engine that took unreadable settings for empty ones would
    // say that it is missing.
    EXPECT_THAT(engine.Seen(), Not(HasSubstr("doesn't contain")));
}

TEST_F(Service, SaysThatAPortNeedsARight)
{
    std::ifstream first("/proc/sys/net/ipv4/ip_unprivileged_port_start");
    // Linux lets the machine set the first port that is free for everybody. If that is 1 or less,
    // or can't be read, port 1 might open and there would be nothing to explain.
    if (int number = 1024; !(first >> number) || number <= 1)
        GTEST_SKIP() << "on this machine every user may open any port";
    PutPrefs("[jqrt]\nRT_FPProtocol.Port=1\nserver.tcp.enabled=True\nserver.tcp.port=1\n");
    GiveAway();
    // It has to be an ordinary user, as root may open port 1.
    HostCommand engine("exec " + AsUser(EngineHere()));
    EXPECT_TRUE(engine.WaitFor("the setting RT_FPProtocol.Port names port 1. The engine's user has no right to ports below 1024")) << engine.Seen();
    EXPECT_TRUE(engine.WaitFor("the setting server.tcp.port names port 1. The engine's user has no right to ports below 1024")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0);
}

TEST_F(Service, AsksForAFolderWhereThereIsNone)
{
    // Names no folder, unlike EngineHere, and starts the program itself instead of a copy.
    const std::string engine = "qemu-ppc -L /usr/powerpc-linux-gnu '" + std::string(ENGINE_PROGRAM) + "'";
    // Without HOME and XDG_DATA_HOME there is no place for a default folder, so the engine asks
    // for one. Wrong use ends with 2, a request for help with 0.
    const struct {
        std::string command;
        int status;
        const char* said;
    } cases[] = {
        {"env -u HOME -u XDG_DATA_HOME " + engine, 2, "Name the folder for the engine's disk"},
        {engine + " --help", 0, "engine [FOLDER [ends-unread]]"},
        {engine + " -x", 2, "engine [FOLDER [ends-unread]]"},
    };
    for (const auto& c : cases) {
        // Starts in the empty root, so that a folder made by mistake from an argument would appear
        // there and be found below.
        HostCommand command("cd '" + m_root.HostPath().string() + "'; exec " + c.command);
        EXPECT_EQ(command.EndByItself(), c.status) << c.command;
        EXPECT_THAT(command.Seen(), HasSubstr(c.said)) << c.command;
        EXPECT_FALSE(fs::exists(m_root.HostPath() / "--help"));
    }
}

// Somebody who adds a setting may forget to add it to the list of known settings.
TEST(KnownSettings, HaveAllThatTheEngineReads)
{
    // Collects the names that stand as literals in calls that read settings:
    // FolderSetting("pdaDir" is cut to pdaDir, first up to the opening quote, then at the closing
    // one. Each name is then sought, in quotes, in the three files. The pattern takes letters and
    // dots only, so names with digits or names put together at run time aren't checked.
    HostCommand names("cd '" + std::string(gSourceFolder) + "/source' && grep -rhoE '(CfgGet(Default|Paths)|ReadTableSize|FolderSetting)\\((kCfg[A-Za-z0-9]+, )?\"[A-Za-z.]+\"' . "
                      "| sed 's/[^\"]*\"//; s/\"//' | sort -u | while read -r name; do grep -q \"\\\"$name\\\"\" app/start/SettingsCheck.cpp "
                      "config/SettingsTable.h config/CfgTokens.cpp || echo \"app/start/SettingsCheck.cpp lacks $name\"; done");
    EXPECT_EQ(names.EndByItself(), 0);
    // This is the real check: the loop ends with 0 even if it has reported a missing name.
    EXPECT_EQ(names.Seen(), "");
}

}  // namespace
