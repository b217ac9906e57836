/*
 * Runs the server with its log switched on from the start, then reads the log file back from disk
 * and compares the text. Entries come from clients that connect, greet and leave, and from direct
 * calls that write an entry, change the path or switch logging. Each step builds on the path and
 * the on/off state that the steps before it left behind.
 */
#include "remotecall/ServerLog.h"
#include "ServerFixture.h"

namespace {

class ServerLogs : public RemoteServerTest {
protected:
    // The base class starts the server in its own constructor, so the settings must reach it as an
    // argument for the start to be logged.
    ServerLogs() : RemoteServerTest("server.log.enabled=True\nserver.log.path=\"/c/first.txt\"\n") {}

    static std::string Read(const std::string& name)
    {
        // A file that can't be opened reads as an empty string.
        std::ifstream file(RootFolder() + "/c/" + name);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // A length byte of 4, then the text that entries show as "## Test"; change both together.
    static constexpr uint8_t kCaller[] = "\4Test";
};

TEST_F(ServerLogs, TellWhoComesAndGoes)
{
    ConnectAndGreet().Send(kTSClientBye, 0);
    RunLoopUntil([] { return TSConnectionCount() == 0; });
    const std::string log = Read("first.txt");
    // Greet sends two 4-byte values under the ID 6, hence len=8 and uID=0x00000006 in the fourth
    // entry.
    const char* const lines[] = {"; SERVER: ## Initializing TCP Server\n\t\tTurning on logging.\n",
                                 "; SERVER: ## Setting server status\n\t\tTurning on server. err=0, port=",
                                 "; SERVER: ## New incoming connection\n\t\tCONNECTION ACCEPTED; client=\"127.0.0.1\" (127.0.0.1)\n",
                                 "; SERVER: ## Receiving message\n\t\thdr={err= 0; uID=0x00000006; len=  8; msg=\"kTSClientSaysHeaveno\"(0)}\n\t\tconn @",
                                 "; SERVER: ## Closing connection\n\t\tSERVER closing ref="};
    // Searching on from the last match checks the order, yet lets other entries stand in between.
    for (size_t from = 0; const char* line : lines) {
        from = log.find(line, from);
        ASSERT_NE(from, std::string::npos) << line << "\nis missing or out of order in:\n" << log;
    }
}

TEST_F(ServerLogs, TellWhoWasSentAway)
{
    ServerAccess& access = m_context->Config().tcp;
    m_context->Config().tcpParanoid = 1;
    ASSERT_EQ(SetAppAccessList({"-127.0.0.1"}, AccessListKind::kHosts, 181, &access.patterns, &access.list, nullptr), kNoErr);
    EXPECT_TRUE(Connect().IsClosed());
    const std::string log = Read("first.txt");
    EXPECT_NE(log.find("CONNECTION FAILED; err=1032; client=\"\" (127.0.0.1)\n"), std::string::npos) << log;
}

TEST_F(ServerLogs, GoOnInAnotherFile)
{
    const PathRef second("/c/second.txt", PathRef::kStringUnix);
    EXPECT_EQ(TSSetLogPath(ServerLogPath(), kCaller), kNoErr);
    EXPECT_EQ(TSSetLogPath(second, kCaller), kNoErr);
    const std::string first = Read("first.txt");
    EXPECT_NE(first.find("## Test\n\t\tSetting log file path to \""), std::string::npos);
    // Equal positions mean that the text occurs at most once: setting the path that the log
    // already had didn't end it.
    EXPECT_EQ(first.find("Turning off"), first.rfind("Turning off"));
    EXPECT_NE(Read("second.txt").find("## Test\n\t\tTurning on logging.\n"), std::string::npos);

    EXPECT_EQ(TSSetLogging(false, kCaller), kNoErr);
    const std::string ended = Read("second.txt");
    EXPECT_TRUE(ended.ends_with("Turning off logging.\n"));
    TSrvrLog(kLogServer, "Test", "not this");
    EXPECT_EQ(Read("second.txt"), ended);
    EXPECT_FALSE(TSShouldLog(kLogServer));

    const PathRef nowhere("/c/first.txt/log.txt", PathRef::kStringUnix);
    // While logging is off, a path is accepted even if no file can be made there, here because
    // first.txt is no folder. The error comes when logging is switched on.
    EXPECT_EQ(TSSetLogPath(nowhere, kCaller), kNoErr);
    EXPECT_NE(TSSetLogging(true, kCaller), kNoErr);
    EXPECT_FALSE(IsServerLogging());
    EXPECT_TRUE(Reported("Could not create log file at \""));
}

TEST_F(ServerLogs, MakeTheirFolderAndGoOnAfterABadPath)
{
    EXPECT_EQ(TSSetLogPath(PathRef("/c/logs/server/one.txt", PathRef::kStringUnix), kCaller), kNoErr);
    EXPECT_EQ(ServerLogPath().ToString(PathRef::kStringUnix), "/c/logs/server/one.txt");
    // While logging is on, a bad path fails at once, and entries must go on into one.txt.
    for (const PathRef& bad : {PathRef("/c/first.txt/log.txt", PathRef::kStringUnix), PathRef()}) {
        EXPECT_NE(TSSetLogPath(bad, kCaller), kNoErr);
        TSrvrLog(kLogServer, "Test", "goes on");
    }
    const std::string log = Read("logs/server/one.txt");
    // Different positions prove two entries, one after each bad path.
    EXPECT_NE(log.find("goes on"), log.rfind("goes on")) << log;
    EXPECT_EQ(log.find("Turning off"), std::string::npos);
}

// Empties the file in the same way as logrotate's "copytruncate".
TEST_F(ServerLogs, GoOnWhenSomebodyEmptiesTheFile)
{
    std::filesystem::resize_file(RootFolder() + "/c/first.txt", 0);
    TSrvrLog(kLogServer, "Test", "goes on");
    // The entry must follow a 21-character time at the very start of the file. Writing on at the
    // old offset would leave a gap and move it further back.
    EXPECT_EQ(Read("first.txt").find("; SERVER: ## Test\n\t\tgoes on\n"), std::string("0000.00.00 - 00:00:00").size());
    EXPECT_EQ(TSSetLogging(false, kCaller), kNoErr);
    EXPECT_EQ(TSSetLogging(true, kCaller), kNoErr);
}

// When the log loses its older half, it has to begin with a whole entry.
TEST_F(ServerLogs, BeginLinesWithinAnEntryWithATab)
{
    // A backslash and an "n" in the format become a line break, whereas real line breaks in an
    // argument become spaces, so a value can't start a line of its own.
    TSrvrLog(kLogServer, "Test", "err=7;\\n\t\tpath=\"%s\"", "/c/one\ntwo\n");
    EXPECT_TRUE(Read("first.txt").ends_with("; SERVER: ## Test\n\t\terr=7;\n\t\tpath=\"/c/one two \"\n")) << Read("first.txt");
}

// Logs that have lost their older half may begin in the middle of an entry.
TEST_F(ServerLogs, GoOnWhereTheirBeginningIsCut)
{
    for (const std::string cut : {"\t\tTurning on logging.\n", "\t\tone\n\t\ttwo\n", "\n(3 lines are missing here)\n"}) {
        // Logging has to be off while the file is replaced, as its beginning is judged when
        // logging is switched on.
        EXPECT_EQ(TSSetLogging(false, kCaller), kNoErr);
        std::ofstream(RootFolder() + "/c/first.txt") << cut << "2026.12.30 - 06:51:00; SERVER: ## Test\n\t\tbefore\n";
        EXPECT_EQ(TSSetLogging(true, kCaller), kNoErr) << cut;
        EXPECT_TRUE(Read("first.txt").starts_with(cut));
        EXPECT_TRUE(Read("first.txt").ends_with("Turning on logging.\n"));
    }
}

// Clients may choose the log's file and switch the log on. A file that isn't a log must not be overwritten.
TEST_F(ServerLogs, SpareWhatIsNoLog)
{
    EXPECT_EQ(TSSetLogging(false, kCaller), kNoErr);
    const std::string first = Read("first.txt");
    EXPECT_EQ(TSSetLogging(true, kCaller), kNoErr);
    EXPECT_TRUE(Read("first.txt").starts_with(first)) << "the log was started anew instead of continued";
    EXPECT_EQ(TSSetLogging(false, kCaller), kNoErr);

    // Near misses: no time at all, a time that breaks off after the year, and a tabbed line like a
    // cut entry's but with no entry after it.
    for (const std::string text : {"[engine]\nkey=value\n", "2026", "\t\tmine\n\n"}) {
        std::ofstream(RootFolder() + "/c/settings.ini") << text;
        EXPECT_EQ(TSSetLogPath(PathRef("/c/settings.ini", PathRef::kStringUnix), kCaller), kNoErr);
        EXPECT_EQ(TSSetLogging(true, kCaller), kExistsErr);
        EXPECT_FALSE(IsServerLogging());
        EXPECT_EQ(Read("settings.ini"), text);
    }
}

}  // namespace
