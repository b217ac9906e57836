// The web server is an outside library. Properties of the application and the settings switch it on and off.
#include "engine/support/ScriptedEngine.h"
#include "engine/support/WebServerFiles.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "files/paths/PathRef.h"
#include "host/TalkingHost.h"
#include "host/connection/RTProtocol.h"
#include "net/AccessLists.h"
#include "server/AccessSettings.h"
#include "server/AsyncRef.h"
#include "server/AppRefCore.h"
#include "server/members/Members.h"
#include "server/NetworkServers.h"
#include "support/EngineThread.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include <cstdlib>
#include <deque>
#include <fstream>
#include <optional>
#include <unistd.h>

namespace {

// Drives the web server through application properties, the settings and the messages of a host,
// and judges it by the answers and by the notes kept about its library. Ask sends one property
// request, and Read, Write and Switch are built on it. Starting and stopping end later than the
// request, so the tests turn the main loop with RunUntil until an answer or the expected calls
// have come. The noted calls add up during a test, so a comparison with Calls names the whole
// history, such as "start stop end ".
constexpr uint32_t kStatus = 46, kRoot = 47, kPort = 48, kValue = 49, kLogs = 50, kLog = 51, kConfigFile = 181, kDefaults = 182;

class WebServer : public ScriptedEngine {
protected:
    explicit WebServer(const std::string& settings = "") : ScriptedEngine("RT_FPProtocol.Port=0\n" + settings)
    {
        // The environment belongs to the process and outlives a test, so the gate is set anew for
        // each fixture.
        setenv("WEB_SERVER_GATE", "", 1);
    }
    void SetUp() override
    {
        // The library must lie in place before the engine starts, as the setting of
        // EnabledWebServer makes the engine start the web server by itself.
        InstallWebServer();
        RunningEngine::SetUp();
    }

    // Asks as a client on the network does. If the answer comes later, it is stored in `told`, unless that is null.
    struct Told {
        // The value -1 means that no answer has come yet. The waiting loops compare with it.
        MgErr err = -1;
        uint32_t failing = 0;
    };
    // Sends a list with a single entry. An error of the whole request is returned first, and the
    // entry's own error only if the request itself went well. `told` must live until the callback
    // has written to it, so callers that pass it wait for the answer before they return.
    static MgErr Ask(uint32_t property, void* value, bool reads, Told* told = nullptr)
    {
        JQObjParamRec entry;
        InitObjParamRec(&entry, property, value, reads, kClassApplication);
        VectorOutcome outcome;
        const MgErr err = JQAppRefAttrVector(kLocalAppRef, {{&entry, 1}, {.mayBeHost = true}}, &outcome);
        // Without `told` no callback is set, and the caller learns only that the request is in
        // progress.
        if (err == kInProgressErr && told) {
            outcome.async->uDat = told;
            outcome.async->cbak = [](PropAsyncRefBase* ref, void* waiting) { *static_cast<Told*>(waiting) = {ref->ierr, ref->erri}; };
        }
        return err ? err : outcome.error;
    }
    template <class T> static T Read(uint32_t property)
    {
        // The value starts as zero or null, so a failed read fails the test but still returns
        // something defined.
        T value{};
        EXPECT_EQ(Ask(property, &value, true), kNoErr);
        return value;
    }
    // T must be the property's own type, because only the value's address is passed on. For a path
    // that type is PathRef*, so the property gets a pointer to a pointer.
    template <class T> static MgErr Write(uint32_t property, T value) { return Ask(property, &value, false); }
    static std::string ReadPath(uint32_t property)
    {
        // The caller owns the path that such a read returns, hence the unique_ptr. A null path
        // becomes "none".
        const std::unique_ptr<PathRef> path(Read<PathRef*>(property));
        return path ? path->ToString(PathRef::kStringUnix) : "none";
    }

    static std::string Calls() { return NoteOfWebServer("calls"); }
    static bool IsOn() { return Read<uint8_t>(kStatus); }
    static void Switch(bool on)
    {
        // The callback writes into this local variable, so the function must not return before the
        // answer is there.
        Told told;
        EXPECT_EQ(Ask(kStatus, &on, false, &told), kInProgressErr);
        RunUntil([&] { return told.err != -1; });
        EXPECT_EQ(told.err, kNoErr);
        EXPECT_EQ(IsOn(), on);
    }

    // The answer to a request that is answered later.
    struct Answer {
        MgErr err = -1;
        bool HasCome() const { return err != -1; }
    };
    // Brings the result of a configuration change back to the test. The callback copies the
    // reference's error into the Answer, which must therefore outlive the request.
    class AnswerRef final : public MethAsyncRef {
    public:
        explicit AnswerRef(Answer* answer) : MethAsyncRef(ResolveJQAppRef(kLocalAppRef), kClassApplication, 2327, 0, nullptr)
        {
            uDat = answer;
            cbak = [](MethAsyncRef* ref, void* told) { static_cast<Answer*>(told)->err = ref->err; };
        }
        const char* GetClassString() const override { return "AnswerRef"; }
    };
    // The returned error tells only whether the request was taken. Whether the file could be used
    // comes later in `answer`: for a missing file this returns kNoErr, and the answer is
    // kFailureErr.
    static MgErr UseConfigFile(const char* path, Answer* answer)
    {
        const PathRef file(path, PathRef::kStringUnix);
        return Component<IWebServerModule>::Get().SetConfigFile(&file, new AnswerRef(answer));
    }
};

class EnabledWebServer : public WebServer {
protected:
    EnabledWebServer() : WebServer("WebServer.Enabled=True\n") {}
    void TearDown() override
    {
        // The engine has to end first, as its end is what stops a web server that is still on.
        // Only the end of the list is compared, because a test may have restarted the server
        // before.
        WebServer::TearDown();
        EXPECT_TRUE(Calls().ends_with("start stop end ")) << Calls();
    }
};

TEST_F(WebServer, IsSwitchedOnAndOffByClients)
{
    EXPECT_FALSE(IsOn());
    EXPECT_EQ(Read<uint16_t>(kPort), 0);
    Switch(true);
    EXPECT_EQ(Calls(), "start ");
    EXPECT_EQ(NoteOfWebServer("config"), target::hostPath("/c/webserver.conf"));
    EXPECT_EQ(Read<uint16_t>(kPort), 8000);
    EXPECT_EQ(Write(kPort, uint16_t(8081)), kNoErr);
    EXPECT_EQ(Read<uint16_t>(kPort), 8081);
    // 70000 doesn't fit into 16 bits, where it would come back as 70000 - 65536 = 4464, so this
    // shows that the whole 32-bit value is kept.
    EXPECT_EQ(Write(kValue, 70000u), kNoErr);
    EXPECT_EQ(Read<uint32_t>(kValue), 70000u);
    EXPECT_EQ(Write(kLogs, uint8_t(1)), kNoErr);
    EXPECT_TRUE(Read<uint8_t>(kLogs));
    EXPECT_EQ(ReadPath(kRoot), "/c/fq-rt/system/webserver");
    PathRef log("/c/web.log", PathRef::kStringUnix);
    EXPECT_EQ(Write(kLog, &log), kNoErr);
    EXPECT_EQ(ReadPath(kLog), "/c/web.log");
    EXPECT_EQ(ReadPath(kConfigFile), "/c/webserver.conf");
    EXPECT_EQ(ReadPath(kDefaults), "/c/fq-rt/system/webserver/webserver.conf.defaults");
    Switch(false);
    // The library's last call may be noted after the switch was answered, so the test waits for
    // the list instead of comparing it at once.
    RunUntil([] { return Calls() == "start stop end "; });
    EXPECT_EQ(Read<uint16_t>(kPort), 0);
}

TEST_F(WebServer, AnswersAtOnceWhileItStarts)
{
    int gate[2];
    ASSERT_EQ(pipe(gate), 0);
    // The server's start now waits for the read end of the pipe, which keeps it in the middle of
    // starting for as long as the test likes.
    setenv("WEB_SERVER_GATE", std::to_string(gate[0]).c_str(), 1);
    EXPECT_EQ(Write(kStatus, uint8_t(1)), kInProgressErr);
    // Read expects kNoErr, so this also shows that a read is answered at once during the start.
    EXPECT_EQ(Read<uint16_t>(kPort), 0);
    EXPECT_EQ(Write(kStatus, uint8_t(0)), kInProgressErr) << "the stop must wait until the server has started";
    EXPECT_EQ(Write(kStatus, uint8_t(1)), kInProgressErr);
    // Two starts have been asked for, with a stop between them, so two bytes are written to let
    // them through.
    EXPECT_EQ(write(gate[1], "12", 2), 2);
    RunUntil([] { return Calls() == "start stop end start "; });
    setenv("WEB_SERVER_GATE", "", 1);  // otherwise no later web server would start
    close(gate[0]);
    close(gate[1]);
}

TEST_F(WebServer, StaysOffWithoutItsLibrary)
{
    // SetUp has installed the library, so it is taken away again before the first start needs it.
    std::filesystem::remove(RootFolder() + "/c/fq-rt/system/webserver.out");
    Told told;
    bool on = true;
    EXPECT_EQ(Ask(kStatus, &on, false, &told), kInProgressErr);
    RunUntil([&] { return told.err != -1; });
    EXPECT_EQ(told.err, kNotFoundErr);
    // The index of the failing entry counts from 1, and the request has one entry.
    EXPECT_EQ(told.failing, 1u);
    EXPECT_FALSE(IsOn());
    // With the library back, the same engine can start the server, so the failed attempt has left
    // nothing that blocks it.
    InstallWebServerLibrary();
    Switch(true);
}

TEST_F(EnabledWebServer, StartsWithTheEngineAndAgainWithAnotherConfiguration)
{
    RunUntil(IsOn);
    Answer missing, present;
    EXPECT_EQ(UseConfigFile("/c/other.conf", &missing), kNoErr);
    RunUntil([&] { return missing.HasCome(); });
    EXPECT_EQ(missing.err, kFailureErr) << "a missing configuration file was accepted";
    // The failed change doesn't return to the former configuration: the server that was running is
    // off afterwards.
    RunUntil([] { return !IsOn(); });
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // the server is told of it.
    std::ofstream(RootFolder() + "/c/other.conf") << "Listen 80\n";
    EXPECT_EQ(UseConfigFile("/c/other.conf", &present), kNoErr);
    RunUntil([&] { return present.HasCome(); });
    EXPECT_EQ(present.err, kNoErr);
    EXPECT_EQ(NoteOfWebServer("config"), target::hostPath("/c/other.conf"));
}

// The host sets the switch, with or without the configuration.
class WebServerOfTheHost : public WebServer {
protected:
    // Plays a host that sends one configuration message and then a ping. An empty `on` sends no
    // switch at all, which differs from sending false.
    void Tell(std::optional<bool> on, const std::string& configuration)
    {
        const auto word = [](uint32_t value) { return Bytes(&value, sizeof value); };
        // With `on` true the entry is the word 229, then the counted word 1, then a counted zero.
        // The message carries on.has_value() before it, which is 1 with an entry and 0 without.
        const std::string entry = on ? word(229) + Counted(word(*on)) + Counted(word(0)) : "";
        Play([&] {
            TalkingHost host(PortForHosts());
            host.Tell(kOpSendCfgInfo, word(1) + word(1) + word(on.has_value()) + Counted(entry) + Counted("") + word(0) +
                                          Counted(configuration.empty() ? "" : Counted(configuration)));
            // The ping follows on the same connection, so its answer shows that the engine has got
            // past the configuration message.
            host.Tell(kOpPing, "");
            (void)host.HearUntil(kOpPingAck);
        });
        // The connection must be gone before the next host is played.
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    }
    static std::string Stored()
    {
        // The text stays "none" if the setting isn't stored, so the error needn't be looked at.
        std::string text = "none";
        (void)CfgGetDefault(kCfgStdString, "WebServer.Enabled", &text);
        return text;
    }
    static std::string UsedConfiguration()
    {
        std::string line;
        std::getline(std::ifstream(NoteOfWebServer("config")), line);
        return line;
    }
};

TEST_F(WebServerOfTheHost, FollowsItsConfiguration)
{
    Tell(true, "");
    EXPECT_EQ(Stored(), "none") << "without a configuration the switch must not be stored";
    EXPECT_EQ(Calls(), "");
    // This message has no switch. The server starts because the switch from the message before is
    // still remembered.
    Tell({}, "Listen 80\n");
    RunUntil([] { return Calls() == "start "; });
    EXPECT_EQ(UsedConfiguration(), "Listen 80");
    EXPECT_EQ(Stored(), "True");
    EXPECT_FALSE(std::filesystem::exists(ResourceFolder() / "webserver/webserver.conf.defaults"));
    // A changed configuration is enough for a restart, though the switch isn't sent again.
    Tell({}, "Listen 81\n");
    RunUntil([] { return Calls() == "start stop end start "; });
    EXPECT_EQ(UsedConfiguration(), "Listen 81");
    Tell(false, "Listen 81\n");
    RunUntil([] { return Calls() == "start stop end start stop end "; });
    // Switching off removes the stored setting instead of storing a false value.
    EXPECT_EQ(Stored(), "none");
    Tell(true, "Listen 81\n");
    RunUntil(IsOn);
}

TEST_F(WebServerOfTheHost, StaysOffWhereItsConfigurationCannotBeKept)
{
    // A folder that isn't empty now has the name of the configuration file, so no file can be
    // written there.
    std::filesystem::create_directories(RootFolder() + "/c/webserver.conf/folder");
    Tell(true, "Listen 80\n");
    EXPECT_FALSE(GetSetting(208));
    EXPECT_EQ(Stored(), "none");
    EXPECT_EQ(Calls(), "");
}

// The modules ask on threads of their own which clients may watch, while the rules for that change.
TEST_F(WebServer, AsksForAccessWhileThatChanges)
{
    constexpr int32_t kChanges = 1000, kModules = 3;
    AccessSetting& setting = *GetAccessSetting(209);
    std::atomic<bool> goesOn = true;
    std::atomic<int32_t> asked = 0, refused = 0;
    // A deque doesn't move its elements when it grows, so the running threads stay where they were
    // made.
    std::deque<EngineThread> modules;
    for (int32_t i = 0; i < kModules; i++)
        modules.emplace_back([&] {
            for (; goesOn; asked++)
                refused += !JQSTcpAccessAllowed("127.0.0.1");
        });
    for (int32_t i = 0; i < kChanges || !asked; i++)
        ASSERT_EQ(SetAppAccessList({"+127.0.0.1", i % 2 ? "+10.0.0.1" : "c+10.*"}, AccessListKind::kHosts, 209, &setting.rules, nullptr, setting.defaultRules),
                  kNoErr);
    // The threads leave their loops on this flag, and their objects are destroyed before the count
    // is compared.
    goesOn = false;
    modules.clear();
    EXPECT_EQ(refused, 0);
}

}  // namespace
