// Programs call others by TCP, and are called, with the functions that the unit tool offers. Threads with sockets play the other side.
#include "app/start/RunningUnits.h"
#include "core/signals/Occurrence.h"
#include "engine/app/clients/HostThreads.h"
#include "engine/support/Peers.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecThreadLoop.h"
#include "platform/Clock.h"
#include "platform/Sockets.h"
#include "support/LeakCheck.h"
#include "text/strings/StringUtils.h"

namespace {

class ProgramsOnTheNetwork : public OutsideCode {
protected:
    enum Dialing { kPort, kLimit, kLine, kAnswer, kError };

    static void Stop(Gexon* unit)
    {
        (void)ContextResetKQ(unit->m_execution.dataBlock, 0);
        RunUntil([=] { return !IsActive(unit); });
    }
    // Starts the example, and returns the port on which it listens.
    static Gexon* StartGreeting(uint16_t* port)
    {
        enum { kWantedPort, kOpenPort };
        std::filesystem::copy_file(EXAMPLES "/greet/greet.kq", RootFolder() + "/c/greet.kq");
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitAt("/c/greet.kq", GetMyComputerJQContext(), &err);
        EXPECT_EQ(err, kNoErr);
        Set(unit, kWantedPort, 0);
        EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return Get(unit, kOpenPort); });
        *port = uint16_t(Get(unit, kOpenPort));
        return unit;
    }
    static std::string TextAt(Gexon* unit, int32_t terminal)
    {
        const AutoDSHandle<LStrHandle> text(Get<LStrHandle>(unit, terminal));
        return {reinterpret_cast<const char*>(LHStrBuf(text.Get())), size_t(LHStrLen(text.Get()))};
    }
    std::string Dial(int32_t port, int32_t limit)
    {
        Set(m_dials, kPort, port);
        Set(m_dials, kLimit, limit);
        RunToEnd(m_dials);
        return std::to_string(Get(m_dials, kError)) + ": " + TextAt(m_dials, kAnswer);
    }
    void SetUp() override
    {
        OutsideCode::SetUp();
        m_dials = Load("dials.kq");
    }

    Gexon* m_dials = nullptr;
};

// A server that takes one call, and talks to the caller.
class Server {
public:
    explicit Server(std::function<void(JQSocket& caller)> talk) : m_listener(SocketOpen(false)), m_thread([=, this] { Serve(talk); }) {}
    // Sends these words, and waits until the test ends it.
    explicit Server(std::string words, bool hangsUp = false)
        : Server([=, this](JQSocket& caller) {
              Say(caller, words);
              while (!hangsUp && !m_isOver)
                  ThSleep(1);
          })
    {
    }
    ~Server()
    {
        m_isOver = true;
        (void)SocketStopListening(m_listener.GetFd());
    }
    static void Say(JQSocket& caller, const std::string& words) { (void)caller.Send(words.data(), int32_t(words.size())); }
    static std::string HearLine(JQSocket& caller)
    {
        std::string line;
        for (char next = 0; next != '\n' && caller.Recv(&next, 1) == 1;)
            line += next;
        return line;
    }
    bool HasCaller() const { return m_hasCaller; }
    uint16_t Port()
    {
        SocketAddress own;
        EXPECT_EQ(SocketGetAddress(m_listener.GetFd(), &own), 0);
        return own.port;
    }

private:
    void Serve(const std::function<void(JQSocket& caller)>& talk)
    {
        SocketAddress peer;
        const auto caller = m_listener.Accept(&peer);
        m_hasCaller = caller->IsValid();
        talk(*caller);
    }

    struct Listener : JQSocket {
        explicit Listener(int32_t fd) : JQSocket(fd)
        {
            EXPECT_EQ(SocketBind(GetFd(), {0x7F000001, 0}), 0);
            EXPECT_EQ(SocketListen(GetFd(), 1), 0);
        }
    } m_listener;
    std::atomic<bool> m_isOver = false, m_hasCaller = false;
    EngineThread m_thread;
};

}  // namespace

TEST_F(ProgramsOnTheNetwork, AnswerEachLineHoweverItComes)
{
    uint16_t port = 0;
    Gexon* const greeting = StartGreeting(&port);
    AsHost([=] {
        RawPeer ann(port);
        ann.Say("Ann\r\nBob\n\nCa");
        EXPECT_EQ(ann.Hear(30), "Hello Ann!\nHello Bob!\nHello !\n");
        ann.Say("rl\n");
        EXPECT_EQ(ann.Hear(12), "Hello Carl!\n");
    });
    EXPECT_EQ(Dial(port, -1), "0: Hello Ann!") << "the server must also answer the next caller";
    EXPECT_EQ(Dial(port + 0x10000, -1), "8: ") << "no port has this number, though its last 16 bits are those of the server's port";
    const std::string longName(300'000, 'x');
    AsHost([&] {
        RawPeer peer(port);
        peer.Say(longName + '\n');
        EXPECT_EQ(peer.Hear(longName.size() + 8), "Hello " + longName + "!\n");
    });
    Stop(greeting);
    EXPECT_EQ(Dial(port, -1), "63: ") << "connecting must fail after the server has stopped";
}

TEST_F(ProgramsOnTheNetwork, AnswerWhatCameBeforeTheyWereStopped)
{
    uint16_t port = 0;
    Gexon* const greeting = StartGreeting(&port);
    std::string names, answers;
    for (int32_t i = 10; i < 99; i++) {
        names += std::to_string(i) + '\n';
        answers += "Hello " + std::to_string(i) + "!\n";
    }
    std::optional<RawPeer> peer;
    AsHost([&] {
        peer.emplace(port);
        peer->Say("Ann\n");
        EXPECT_EQ(peer->Hear(11), "Hello Ann!\n");
    });
    peer->Say(names);
    HoldClock(true);  // the program doesn't wait for more names
    Stop(greeting);
    HoldClock(false);
    AsHost([&] { EXPECT_EQ(peer->Hear(answers.size()), answers); });
}

TEST_F(ProgramsOnTheNetwork, HearWhyThereIsNoAnswer)
{
    EXPECT_EQ(Dial(Server("half a li").Port(), 50), "56: ");
    EXPECT_EQ(Dial(Server("a whole line\r\nand more").Port(), -1), "0: a whole line");
    EXPECT_EQ(Dial(Server("SET speed 10", true).Port(), -1), "66: SET speed 10") << "the line may be incomplete, as it has no end";
    EXPECT_EQ(Dial(Server("", true).Port(), -1), "66: ");
}

// What a step doesn't take is there for the next one, whether that reads bytes or a line.
TEST_F(ProgramsOnTheNetwork, ReadLinesAndBytesInTurn)
{
    enum { kPort, kLimit, kPlan, kHeard };
    using namespace std::string_view_literals;
    static constexpr struct {
        std::string_view sent;
        bool hangsUp;
        const char* plan;
        std::string_view heard;
    } kCases[] = {
        {"\1\0\n\r\nrest\r\n7 bytes"sv, false, "5l7", "0:\1\0\n\r\n|0:rest|0:7 bytes|"sv},
        {"abcd\nef", false, "19l1", "0:a|56:|0:bcd|0:e|"},
        {"abcdef", false, "1l22l1", "0:a|56:|0:bc|0:de|56:|0:f|"},
        {"abc", false, "10-2", "0:a|0:|1:|0:bc|"},
        {"a\nbcd\n", true, "l9", "0:a|66:bcd\n|"},
        {"", true, "2", "66:|"},
    };
    Gexon* const sips = Load("sips.kq");
    for (const auto& c : kCases) {
        Server server(std::string(c.sent), c.hangsUp);
        const AutoDSHandle<LStrHandle> plan(NewLStrFromStdString(c.plan));
        Set(sips, kPort, int32_t(server.Port()));
        Set(sips, kLimit, c.hangsUp ? -1 : 0);
        Set(sips, kPlan, plan.Get());
        RunToEnd(sips);
        EXPECT_EQ(TextAt(sips, kHeard), c.heard) << c.plan;
    }
}

// The engine once crashed here: it read the line into a text that the other clump had just replaced.
TEST_F(ProgramsOnTheNetwork, MayWriteMeanwhileWhereALineIsToGo)
{
    enum { kLength, kError };
    Gexon* const overhears = Load("overhears.kq");
    RunToEnd(overhears);
    EXPECT_EQ(Get(overhears, kError), 0);
    EXPECT_EQ(Get(overhears, kLength), 8);
}

// A clump that gets error 57 sends its line again.
TEST_F(ProgramsOnTheNetwork, SendWholeLinesFromSeveralClumps)
{
    enum { kRounds, kWhole };
    Gexon* const chants = Load("chants.kq");
    RunToEnd(chants);
    EXPECT_EQ(Get(chants, kWhole), 2 * Get(chants, kRounds));
}

// The text is longer than what the sockets hold, so most of it is sent when the next ones have been set and read.
TEST_F(ProgramsOnTheNetwork, SendATextFromThePanelToItsEnd)
{
    enum { kWord, kPort, kLength };
    Gexon* const orates = Load("orates.kq");
    const auto set = [=](size_t size, char letter) {
        const AutoDSHandle<LStrHandle> text(NewLStrFromStdString(std::string(size, letter)));
        Set(orates, kWord, text.Get());
        while (Get(orates, kLength) != int32_t(size))
            ThSleep(1);
    };
    EXPECT_EQ(ContextRunKQ(orates, 0, false, 0), kNoErr);
    RunUntil([=] { return Get(orates, kPort); });
    AsHost([&] {
        constexpr size_t kLong = 12 << 20;
        set(kLong, 'a');
        RawPeer listener(uint16_t(Get(orates, kPort)));
        std::string heard = listener.Hear(1);
        set(kLong - 1, 'b');
        set(kLong - 2, 'c');
        heard += listener.Hear(kLong - 1);
        EXPECT_EQ(heard.find_first_not_of('a'), heard.npos);
    });
    Stop(orates);
}

TEST_F(ProgramsOnTheNetwork, UseADoorThatAllOthersUseAtThisMoment)
{
    Gexon* const latches = Load("latches.kq");
    RunToEnd(latches);
    EXPECT_NE(Get(latches, 0), 0) << "as if the door were closed";
}

// A clump that still had the number of a closed connection once read from the next connection, or from freed memory.
TEST_F(ProgramsOnTheNetwork, MayDisconnectWhileOthersBeginToRead)
{
    enum { kTurns, kLate, kWrong };
    Gexon* const parts = Load("parts.kq");
    Set(parts, kTurns, 100);
    RunToEnd(parts);
    EXPECT_EQ(Get(parts, kWrong), 0);
    EXPECT_EQ(Get(parts, kLate), kArgErr) << "reading from a closed connection must fail";
}

// These programs mark themselves as suspended, which is allowed. Once, a stop woke them, and the end of their wait did so again; or the
// stop queued them while they were still on their way to the wait.
TEST_F(ProgramsOnTheNetwork, AreWokenOnceByAStop)
{
    enum { kWaits, kEnds, kWorks };
    for (int32_t i = 1; i <= 20; i++) {
        const bool comesBeforeTheWait = i % 2;
        Gexon* const serves = Load("serves.kq");
        Set(serves, kWorks, comesBeforeTheWait ? 20 : 0);
        ASSERT_EQ(ContextRunKQ(serves, 0, false, 0), kNoErr);
        const QElement* const clump = QEFromIdx(serves->m_execution.dataBlock->Header(), kQEFirstClump);
        RunUntil([=] { return Get(serves, kWaits) && (comesBeforeTheWait || clump->state != kQESuspended); });
        Stop(serves);
        for (int32_t turn = 0; turn < 40; turn++, ThSleep(1))
            ThMsgPump(0);
        EXPECT_EQ(Get(serves, kEnds), 1) << i;
        RemoveUnit(serves);
    }
}

TEST_F(ProgramsOnTheNetwork, AreStoppedWhileTheyWait)
{
    for (const int32_t limit : {-1, 3'600'000}) {
        Server silent("");
        Set(m_dials, kPort, int32_t(silent.Port()));
        Set(m_dials, kLimit, limit);
        ASSERT_EQ(ContextRunKQ(m_dials, 0, false, 0), kNoErr);
        RunUntil([&] { return silent.HasCaller(); });
        Stop(m_dials);
        EXPECT_NE(Get(m_dials, kError), 0);
    }
}

// The device's first answer comes only after the stop, and the further orders need answers and connections of their own.
TEST_F(ProgramsOnTheNetwork, SwitchAllOffAfterAStop)
{
    enum { kPort, kSecond };
    std::atomic<bool> isAsked = false, isStopped = false;
    std::string heard;
    const auto confirm = [&](JQSocket& caller) {
        heard += Server::HearLine(caller);
        Server::Say(caller, "ok\n");
    };
    Server second(confirm), device([&](JQSocket& caller) {
        heard += Server::HearLine(caller);
        isAsked = true;
        isStopped.wait(false);
        Server::Say(caller, "21\n");
        HoldClock(false);
        confirm(caller);
    });
    Gexon* const subsides = Load("subsides.kq");
    Set(subsides, kPort, int32_t(device.Port()));
    Set(subsides, kSecond, int32_t(second.Port()));
    ASSERT_EQ(ContextRunKQ(subsides, 0, false, 0), kNoErr);
    RunUntil([&] { return isAsked.load(); });
    HoldClock(true);  // until the answer is on its way: a program that hasn't asked IsStopped yet doesn't wait for long
    (void)ContextResetKQ(subsides->m_execution.dataBlock, 0);
    isStopped = true;
    isStopped.notify_all();
    RunUntil([=] { return !IsActive(subsides); });
    EXPECT_EQ(heard, "level?\noff\nsecond off\n");
}

namespace {

// A machine that takes this number of connections. It neither accepts nor refuses further ones.
class SilentMachine {
public:
    explicit SilentMachine(int32_t room = 0) : m_listener(SocketOpen(false))
    {
        EXPECT_EQ(SocketBind(m_listener.GetFd(), m_own) | SocketListen(m_listener.GetFd(), room) | SocketGetAddress(m_listener.GetFd(), &m_own), 0);
        m_first.emplace(m_own.port);
    }
    int32_t Port() const { return m_own.port; }

private:
    JQSocket m_listener;
    SocketAddress m_own{0x7F000001, 0};
    std::optional<RawPeer> m_first;
};

}  // namespace

TEST_F(ProgramsOnTheNetwork, AreSaidToWorkWhileTheyConnectInTheirLastSteps)
{
    enum { kPort, kReady };
    std::optional<SilentMachine> machine(std::in_place);
    Gexon* const rejoins = Load("rejoins.kq");
    Set(rejoins, kPort, machine->Port());
    ASSERT_EQ(ContextRunKQ(rejoins, 0, false, 0), kNoErr);
    RunUntil([=] { return Get<bool>(rejoins, kReady); });
    (void)ContextResetKQ(rejoins->m_execution.dataBlock, 0);
    RunForAWhileUntil([=] { return HasTimedWait(&rejoins->m_execution.dataBlock->Header()->clumps[0]); });
    EXPECT_TRUE(HaveStoppedLastSteps());
    TellWhichUnitsRun();
    const std::string lines = Lines();
    EXPECT_NE(lines.find("rejoins.kq still runs: its clump 1 works"), lines.npos) << lines;
    machine.reset();  // it refuses the next attempt
    RunUntil([=] { return !IsActive(rejoins); });
}

// The engine once wrote into the clump when its attempt was over, long after the unit had been removed.
TEST_F(ProgramsOnTheNetwork, MayEndWhileAClumpIsConnecting)
{
    constexpr uint32_t kUnits = 10, kRunsOfEach = 5, kHandlesOfAttempt = 2;
    const SilentMachine machine;
    const uint32_t most = HandlesInUse() + kUnits * kRunsOfEach * kHandlesOfAttempt / 2;
    for (uint32_t i = 0; i < kUnits; i++) {
        Gexon* const deserts = Load("deserts.kq");
        Set(deserts, 0, machine.Port());
        for (uint32_t run = 0; run < kRunsOfEach; run++)
            RunToEnd(deserts);
        RemoveUnit(deserts);
    }
    EXPECT_LT(HandlesInUse(), most);
}

// The program's end ends all these attempts. For each, the clump once gave back the memory of the last one. And if a connection opened just as
// the called unit ended, its clump began by itself in the next call.
TEST_F(ProgramsOnTheNetwork, MayCallAUnitThatLeavesAClumpConnecting)
{
    enum { kPort, kCalls, kStrays, kRoom = 300 };
    const SilentMachine silent, other(kRoom);
    Place("deserts.kq");
    Place("redials.kq");
    MgErr err = kNoErr;
    Gexon* const redials = LoadUnitAt("/c/redials.kq", GetMyComputerJQContext(), &err);
    ASSERT_EQ(err, kNoErr);
    for (const auto& [machine, calls] : {std::pair(&silent, 20), std::pair(&silent, 20), std::pair(&other, int32_t(kRoom))}) {
        Set(redials, kPort, machine->Port());
        Set(redials, kCalls, calls);
        RunToEnd(redials);
        EXPECT_EQ(Get(redials, kStrays), 0);
    }
    RemoveUnit(redials);
}
