// Programs exchange values through data feeds, in the whole engine. The test's thread is the main loop.
#include "components/IJQMain.h"
#include "core/signals/Occurrence.h"
#include "core/times/Clock.h"
#include "engine/support/RunningEngine.h"
#include "net/JQSocket.h"
#include "net/NetErrors.h"
#include "platform/Clock.h"
#include "platform/Modules.h"
#include "support/FailingMemory.h"
#include "support/PacketPeer.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include "support/TimeLimit.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include "variables/feeds/AsyncSocket.h"
#include "variables/feeds/DiagramFL.h"
#include "variables/feeds/FeedRoutines.h"
#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <thread>

namespace {

enum FeedChoice : int32_t { kSilence = 1, kVanishes, kDisconnects, kReconnects, kComplains, kHangs, kHurries };
constexpr int32_t kNoLimit = -1;  // a crowded machine may take long for each step
std::string gMoment;  // the moment at which the stand-in module misbehaves
std::atomic<int32_t> gChoice = 0;
std::atomic<bool> gIsHanging = false, gWasOnMainLoop = false;

// Blocks until the test makes another choice. There is a limit, as the test could never do so if the main loop itself were blocked.
int Hang()
{
    // The loop sleeps one millisecond at a time, so the limit is about 20 seconds.
    constexpr int32_t kMost = 20'000;
    gIsHanging = true;
    for (int32_t ms = 0; gChoice == kHangs && ms < kMost; ms++)
        ThSleep(1);
    gIsHanging = false;
    // A negative choice is handed on as the error of the call that hung. Any choice above 0
    // becomes 0, which lets the call succeed. So a test decides how a hanging call ends by what it
    // chooses next.
    return std::min(int32_t(gChoice), 0);
}

// These calls may last as long as a server takes to answer, so they don't belong on the main loop.
// TearDown checks that none was made there.
bool MayWaitForServer(std::string_view moment) { return moment == "callback" || moment == "connect" || moment == "disconnect"; }

}  // namespace

extern "C" int FeedCalled(const char* moment, const char*)
{
    if (MayWaitForServer(moment) && ThIsStartUpThread() && !gAllocRefuseProc)  // without memory for a thread, the main loop has to make the call
        gWasOnMainLoop = true;
    const int32_t choice = gChoice && gMoment == moment ? int32_t(gChoice) : 0;
    return choice == kHangs ? Hang() : choice;
}

namespace {

enum RallyTerminal : int32_t { kRallyURL, kRounds, kBegins, kRallyLimit, kDone, kLast, kRallyFailed, kRallyLate, kRallyOpened };
enum GaugeTerminal : int32_t { kURL, kWanted, kLimit, kSum, kReads, kFailed, kLate, kQuality, kOpened, kLentToIt };
enum LenderTerminal : int32_t { kLenderURL, kEnd, kLent };

class DataFeedsRun : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        gChoice = 0;
        // Set before each test, since FeedSequence puts much longer times here.
        gFeedTimes = {500, 100};
        // The module is copied anew for each test, as some tests delete it or move it away.
        std::filesystem::create_directories(RootFolder() + "/c/fq-rt/system");
        std::filesystem::copy_file(TEST_MODULES "/fqfl.out", RootFolder() + "/c/fq-rt/system/fqfl.out",
                                   std::filesystem::copy_options::overwrite_existing);
    }
    void TearDown() override
    {
        // Ends a hang that a failed test left behind, before the engine stops and has to get rid
        // of the module.
        gChoice = 0;
        RunningEngine::TearDown();
        EXPECT_FALSE(moduleFindByName("fqfl.out"));
        // The exchange also clears the mark, so a failure isn't reported again by the next test.
        EXPECT_FALSE(gWasOnMainLoop.exchange(false)) << "the library was called on the main loop, where it holds up all programs";
    }
    // Keeps the main loop awake, as it isn't woken when other threads get something from the module.
    template <class Condition> static void RunUntil(Condition condition, std::source_location place = std::source_location::current())
    {
        const PostedCall wakesLoop{.proc = [](void*, void*, void*, void*) { ThSleep(1); }, .unique = true};
        // The comma makes the second part false, so each look at an unmet condition posts a call,
        // which makes the loop turn again and look once more. The call sleeps a millisecond, so
        // that the loop doesn't spin.
        RunningEngine::RunUntil([&] { return condition() || (Component<IJQMain>::Get().WPostUserProc(wakesLoop), false); }, place);
    }
    // Hides the function of the same name in RunningEngine, so that waiting for the program uses
    // the RunUntil above, which keeps the loop awake.
    static void RunToEnd(Gexon* unit)
    {
        ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
    }
    static void Choose(const char* moment, int32_t choice)
    {
        // FeedCalled compares gMoment only while there is a choice. So the old choice is withdrawn
        // before the name changes, and the new one is made when the name is in place.
        gChoice = 0;
        gMoment = moment;
        gChoice = choice;
    }
    // The symbol is looked up at each use, because the module can be unloaded and loaded again
    // within a test. The result must not be kept beyond that.
    template <class Function> static Function* OfModule(const char* name)
    {
        char* address = nullptr;
        EXPECT_EQ(moduleSymbolFind(moduleFindByName("fqfl.out"), name, &address), 0);
        return reinterpret_cast<Function*>(address);
    }
    static DiagramFL::WaitingFor WaitOf(uint32_t refnum)
    {
        // The reference is declared before the lock, so it is destroyed after it: the feed is let
        // go when the lock is already free. A feed that no longer exists waits for nothing.
        FeedRef feed;
        const FeedLock lock;
        feed = DiagramFL::Find(refnum);
        return feed ? feed->CurrentWait() : DiagramFL::kNothing;
    }
    // A module that isn't loaded has no clients, so waiting for 0 also works after it was
    // unloaded.
    static int FeedClients() { return moduleFindByName("fqfl.out") ? OfModule<int()>("FeedClients")() : 0; }
    static void Bring(const char* url, const std::vector<uint8_t>& packet)
    {
        // The module must find at least one taker for the packet. Call this only once a feed is
        // connected to the address.
        EXPECT_GT(OfModule<int(const char*, const uint8_t*, int)>("FeedBring")(url, packet.data(), int(packet.size())), 0);
    }
};

// The number 1.5 with quality 3, in the form that the module sends.
const std::vector<uint8_t> kPacket = {0x2E, 0, 0, 0, 0x02, 0x40, 0x1E, 0, 0, 0, 0x03, 0x40, 0x12, 0, 0, 0, 0x00, 0x09, 0x07, 0, 0, 0, 'Q',
                                      'u', 'a', 'l', 'i', 't', 'y', 0, 0x01, 0x03, 3, 0, 0, 0, 0x02, 0x04, 0, 0, 0, 0, 0, 0, 0xF8, 0x3F};

TEST_F(DataFeedsRun, AClumpWaitsForAValue)
{
    Gexon* const gauge = Load("gauge.kq");
    Set(gauge, kWanted, 2);
    ASSERT_EQ(ContextRunKQ(gauge, 0, false, 0), kNoErr);
    // The waits also end when the program does. A failure then shows in the expectations instead
    // of as an endless wait.
    RunUntil([=] { return Get(gauge, kOpened) || !IsActive(gauge); });
    ASSERT_EQ(Get(gauge, kFailed), 0) << Lines();
    for (int32_t i = 1; i <= 2; i++) {
        Bring("mem:level", kPacket);
        // The second packet is sent when the first was read, so neither can replace the other. Two
        // values of 1.5 make the sum of 3.
        RunUntil([=] { return Get(gauge, kReads) == i || !IsActive(gauge); });
    }
    RunUntil([=] { return !IsActive(gauge); });
    EXPECT_EQ(Get<double>(gauge, kSum), 3.0);
    EXPECT_EQ(Get(gauge, kQuality), 3);
    EXPECT_EQ(Get(gauge, kFailed), 0) << Lines();
    RunUntil([] { return FeedClients() == 0; });
    RemoveUnit(gauge);
}

// The stand-in module fails, doesn't answer or loses the connection, at each moment of a program's use.
TEST_F(DataFeedsRun, EveryWaitEnds)
{
    Gexon* const rally = Load("rallies.kq");
    Set(rally, kBegins, 1);
    Set(rally, kRallyLimit, 60);
    LText echo("echo:rally");
    Set(rally, kRallyURL, echo.h);
    for (const char* const moment : {"instance", "callback", "connect", "status", "write", "begin", "end", "value", "copy", "create", "disconnect"})
        for (const int32_t choice : {int32_t(0x80004005), int32_t(kSilence), int32_t(kVanishes), int32_t(kDisconnects), int32_t(kReconnects)}) {
            // Eleven moments with five choices make 55 runs. They have no expectation of their
            // own, as the program may well fail. What counts is that RunToEnd returns, which the
            // limit of 60 has to bring about.
            Choose(moment, choice);
            Set(rally, kRounds, 3);
            RunToEnd(rally);
            // The choice is withdrawn before the wait, or a disturbed disconnect could keep its
            // client.
            gChoice = 0;
            RunUntil([] { return !moduleFindByName("fqfl.out") || FeedClients() == 0; });
        }
    // The same loaded program must play its three rounds after all these failures, now without a
    // time limit.
    Set(rally, kRallyLimit, kNoLimit);
    RunToEnd(rally);
    EXPECT_EQ(Get(rally, kDone), 3) << Lines();
    RemoveUnit(rally);
}

// The programs wait without a time limit, at each of these moments.
TEST_F(DataFeedsRun, ProgramsAreStoppedWhileTheyWait)
{
    Gexon* const rally = Load("rallies.kq");
    Set(rally, kBegins, 1);
    Set(rally, kRallyLimit, kNoLimit);
    Set(rally, kRounds, 1000000);
    // The last name isn't a moment at which the module was disturbed above, so there the program
    // is stopped in the middle of ordinary play.
    for (const char* const moment : {"connect", "write", "begin", "end", "value", "disconnect", "nowhere"}) {
        Choose(moment, kSilence);
        ASSERT_EQ(ContextRunKQ(rally, 0, false, 0), kNoErr);
        const uint32_t begin = MilliSecs();
        // Gives the program time to get into its wait. The unsigned difference stays right when
        // the millisecond counter wraps around.
        RunUntil([=] { return MilliSecs() - begin > 30; });
        EXPECT_EQ(ContextDoResetKQ(rally), kNoErr);
        RunUntil([=] { return !IsActive(rally); });
        gChoice = 0;
        RunUntil([] { return FeedClients() == 0; });
    }
    RemoveUnit(rally);
}

// The subroutine waits, but the mark that stops the program is set for its caller.
TEST_F(DataFeedsRun, ProgramsAreStoppedWhileASubroutineWaits)
{
    enum IdleTerminal : int32_t { kWhat, kLentToIdle, kBegun, kWoken };
    enum { kForTime, kForFeed, kForQueue };
    Place("dozes.kq");
    Gexon *const lender = Load("lends.kq"), *const idle = Load("idles.kq");
    const uint32_t end = AllocOccur();
    Set(lender, kEnd, end);
    ASSERT_EQ(ContextRunKQ(lender, 0, false, 0), kNoErr);
    uint32_t refnum = 0;
    // The terminal is read anew at each look, until it holds a refnum that is valid. The lender
    // may not have opened its feed yet.
    RunUntil([&] { return IsFeedlinkRefNum(nullptr, int32_t(refnum = Get<uint32_t>(lender, kLent)), 0); });
    Set(idle, kLentToIdle, refnum);
    for (const int32_t what : {kForTime, kForFeed, kForQueue})
        for (int32_t round = 0; round < 5; round++) {
            Set(idle, kWhat, what);
            Set(idle, kBegun, 0);
            ASSERT_EQ(ContextRunKQ(idle, 0, false, 0), kNoErr);
            // In even rounds the stop comes when the feed is known to be waiting for data. In odd
            // rounds it comes right after the program has begun, perhaps before it waits. Both
            // must work.
            RunUntil([=] { return Get(idle, kBegun) && (round % 2 || what != kForFeed || WaitOf(refnum) == DiagramFL::kNewData); });
            EXPECT_EQ(ContextDoResetKQ(idle), kNoErr);
            RunUntil([=] { return !IsActive(idle); });
            // The feed belongs to the lender and lives on, but the stopped program's wait must
            // have been withdrawn from it.
            EXPECT_EQ(WaitOf(refnum), DiagramFL::kNothing);
        }
    EXPECT_EQ(Occur(end), kNoErr);
    RunUntil([=] { return !IsActive(lender); });
    EXPECT_EQ(DeallocOccur(end), kNoErr);
    RemoveUnit(idle);
    RemoveUnit(lender);
}

// The refnums and connections of the feeds end with the engine.
TEST_F(DataFeedsRun, TheEngineStopsWhileAProgramUsesThem)
{
    Gexon* const rally = Load("rallies.kq");
    Set(rally, kBegins, 1);
    Set(rally, kRallyLimit, kNoLimit);
    Set(rally, kRounds, 1000000);
    LText echo("echo:rally");
    Set(rally, kRallyURL, echo.h);
    ASSERT_EQ(ContextRunKQ(rally, 0, false, 0), kNoErr);
    // More than 20 rounds show that the feeds are in full use. The test returns without stopping
    // or removing the program, so TearDown ends the engine in the middle of the rally.
    RunUntil([=] { return Get(rally, kDone) > 20; });
}

TEST_F(DataFeedsRun, TellThatTheModuleLacks)
{
    std::filesystem::remove(RootFolder() + "/c/fq-rt/system/fqfl.out");
    Gexon* const gauge = Load("gauge.kq");
    RunToEnd(gauge);
    // The program isn't stopped by a missing module. It ends by itself with this error at its
    // terminal.
    EXPECT_EQ(Get(gauge, kFailed), 1143);
    RemoveUnit(gauge);
}

// The program that opened the feed may end by itself or be stopped.
TEST_F(DataFeedsRun, TheProgramThatOpenedAFeedEndsWhileAnotherWaitsForAValue)
{
    Gexon *const lender = Load("lends.kq"), *const gauge = Load("gauge.kq");
    for (const bool isStopped : {false, true}) {
        const uint32_t end = AllocOccur();
        Set(lender, kEnd, end);
        ASSERT_EQ(ContextRunKQ(lender, 0, false, 0), kNoErr);
        uint32_t refnum = 0;
        RunUntil([&] { return IsFeedlinkRefNum(nullptr, int32_t(refnum = Get<uint32_t>(lender, kLent)), 0); });
        Set(gauge, kLentToIt, refnum);
        // The terminal would otherwise still hold the error of the round before, and the
        // expectation below would prove nothing.
        Set(gauge, kFailed, 0);
        ASSERT_EQ(ContextRunKQ(gauge, 0, false, 0), kNoErr);
        RunUntil([=] { return WaitOf(refnum) == DiagramFL::kNewData; });
        // Both ways of ending the lender take its feed away. The gauge waits without being told,
        // and must end with kArgErr and without having read a value.
        EXPECT_EQ(isStopped ? ContextDoResetKQ(lender) : Occur(end), kNoErr);
        RunUntil([=] { return !IsActive(lender) && !IsActive(gauge); });
        EXPECT_EQ(Get(gauge, kFailed), kArgErr);
        EXPECT_EQ(Get(gauge, kReads), 0);
        RunUntil([] { return FeedClients() == 0; });
        EXPECT_FALSE(IsFeedlinkRefNum(nullptr, int32_t(refnum), 0));
        EXPECT_EQ(DeallocOccur(end), kNoErr);
    }
    RemoveUnit(lender);
    RemoveUnit(gauge);
}

// The allocation may fail on any thread. The program must end, and the next run must work as usual.
TEST_F(DataFeedsRun, ProgramsEndWhenAnAllocationFails)
{
    constexpr int32_t kGames = 2;
    // It is static because the refusing function captures nothing, and atomic because allocations
    // on all threads count it down.
    static std::atomic<int32_t> left;
    Gexon* const rally = Load("rallies.kq");
    Set(rally, kBegins, 1);
    Set(rally, kRallyLimit, 100);
    Set(rally, kRounds, kGames);
    LText echo("echo:rally");
    Set(rally, kRallyURL, echo.h);
    bool hasFailed = true;
    for (int32_t failing = 0; hasFailed; failing++) {
        left = failing;
        // Exactly one allocation is refused. With `failing` at 2, the first two find 2 and 1 and
        // succeed, the third finds 0 and fails, and later ones find negative numbers.
        gAllocRefuseProc = [](size_t) { return left-- == 0; };
        EXPECT_EQ(ContextRunKQ(rally, 0, false, 0), kNoErr);
        RunUntil([=] { return !IsActive(rally); });
        // The refusal ends before the clients are waited for, so that just the program's run is
        // disturbed.
        gAllocRefuseProc = nullptr;
        RunUntil([] { return FeedClients() == 0; });
        // A count that didn't get below 0 means that the run needed fewer allocations, so every
        // one of them has had its turn and the loop ends.
        hasFailed = left < 0;
    }
    Set(rally, kRallyLimit, kNoLimit);
    RunToEnd(rally);
    EXPECT_EQ(Get(rally, kDone), kGames) << Lines();
    RemoveUnit(rally);
}

// Feeds that the test itself opens, without a clump.
class FeedOfNobody : public DataFeedsRun {
protected:
    // A feed that a failed test leaves open would keep the module, and the next test would wait for that.
    void TearDown() override
    {
        DiagramFL::DiagramFLCleanup(reinterpret_cast<void*>(uintptr_t(m_refnum)));
        RunUntil([] { return FeedClients() == 0; });
        DataFeedsRun::TearDown();
    }

    MgErr Open(const char* url, int32_t limit)
    {
        const LText address(url);
        return Open(address, limit);
    }
    // With this overload a test makes the text beforehand, so that it isn't the address whose
    // allocation fails.
    MgErr Open(const LText& address, int32_t limit)
    {
        // The routine returns while the work goes on, and writes its result and the timeout mark
        // later. So the block belongs to the fixture, outlives the call, and serves one operation
        // at a time.
        m_block.timedOut = &m_isLate;
        return RTFeedlinkRefOpen(&m_refnum, address.h, kFeedURL, 2, limit, &m_block);
    }
    MgErr Read(int32_t limit) { return RTFeedlinkRefRead(reinterpret_cast<void*>(uintptr_t(m_refnum)), kFeedRefnum, limit, 1, &m_block); }
    // A feed that is gone counts as idle, so that waits for the end of an operation don't hang
    // when the feed ends with it.
    bool IsIdle() const
    {
        FeedRef feed;
        const FeedLock lock;
        feed = DiagramFL::Find(m_refnum);
        return !feed || feed->CurrentAction() == DiagramFL::kIdle;
    }
    // Lets the time limit end. The timer's thread may just have worked out how long it has to wait, and begins to wait when the clock has moved.
    // So the clock goes on moving.
    template <class Condition> static void PassLimitUntil(Condition condition, std::source_location place = std::source_location::current())
    {
        AdvanceClock(kLongLimit);
        RunUntil([=] { return condition() || (AdvanceClock(1000), false); }, place);
    }
    // Reads until the time limit is over: there is a connection, but no value.
    void ReadInVain()
    {
        ASSERT_EQ(Read(kLongLimit), kInProgressErr);
        // The clock may move only when the feed is connected and waits for data. Otherwise the
        // limit could end during the connecting, which gives an error, while a read without a
        // value gives none.
        RunUntil([this] { return WaitOf(m_refnum) == DiagramFL::kNewData || IsIdle(); });
        PassLimitUntil([this] { return IsIdle(); });
        EXPECT_EQ(m_block.result, kNoErr);
    }
    void Close()
    {
        EXPECT_EQ(RTFeedlinkRefClose(m_refnum, 0, &m_block), kNoErr);
        // The close reports success at once, but the refnum stays valid until the module has been
        // dealt with. A test must not open anew before that.
        RunUntil([this] { return !IsFeedlinkRefNum(nullptr, int32_t(m_refnum), 0); });
    }

    // Far more time than a crowded machine needs, so such a limit ends when a test moves the clock
    // and not by chance.
    static constexpr int32_t kLongLimit = 600'000;
    uint32_t m_refnum = 0;
    uint8_t m_isLate = 0;
    DiagramFLParamBlock m_block{};
};

TEST_F(FeedOfNobody, ConnectsAtTheNextUseWhenTheFirstOneWasTooShort)
{
    ASSERT_EQ(Open("mem:late", 1), kInProgressErr);
    // The limit of 1 ends before there is a connection, and the error is 56. The feed stays open
    // all the same, and the read afterwards uses the connection that came meanwhile.
    while (!IsIdle())  // the main loop is busy meanwhile
        ProcessThreadOccurrences();
    EXPECT_EQ(m_block.result, 56);
    ReadInVain();
    Close();
}

// The feed is open, but its users get the module's error as long as the module has nothing better to report.
TEST_F(FeedOfNobody, ConnectsThoughTheModuleComplains)
{
    Choose("connected", kComplains);
    ASSERT_EQ(Open("mem:late", kNoLimit), kInProgressErr);
    RunUntil([this] { return IsIdle(); });
    EXPECT_EQ(m_block.result, kNoErr);
    // The read fails at once and isn't put in progress, although opening succeeded.
    EXPECT_EQ(Read(kNoLimit), kFailureErr);
    Close();
}

TEST_F(FeedOfNobody, ClosesAtOnceWhatNeverConnected)
{
    ASSERT_EQ(Open("mem:late", 1), kInProgressErr);
    while (!IsIdle())
        ProcessThreadOccurrences();
    // The close needs no wait even without a limit, because there is no connection to end.
    EXPECT_EQ(RTFeedlinkRefClose(m_refnum, -1, &m_block), kNoErr);
    RunUntil([this] { return !IsFeedlinkRefNum(nullptr, int32_t(m_refnum), 0); });
}

TEST_F(FeedOfNobody, ConnectsAgainWhenTheModuleHadRefused)
{
    Choose("connect", int32_t(0x80004005));
    ASSERT_EQ(Open("mem:late", kNoLimit), kInProgressErr);
    RunUntil([this] { return IsIdle(); });
    EXPECT_NE(m_block.result, kNoErr);
    gChoice = 0;
    // The refnum survives the refusal. The read has to connect first and then waits for a value,
    // so it proves that the feed tried again.
    ReadInVain();
    Close();
}

TEST_F(FeedOfNobody, IsClosedWhileItsServerIsSilent)
{
    Choose("connect", kHangs);
    ASSERT_EQ(Open("mem:silent", kLongLimit), kInProgressErr);
    RunUntil([] { return gIsHanging.load(); });
    // Opening gives up while the module's call still hangs on another thread. The feed is idle and
    // unconnected then, and can be used or closed.
    PassLimitUntil([this] { return IsIdle(); });
    EXPECT_EQ(m_block.result, 56);
    int32_t status[2];
    EXPECT_EQ(FeedlinkGetProperty(m_refnum, 0, status), kNoErr);
    EXPECT_EQ(status[0], kFLUnconnected);
    ASSERT_EQ(RTFeedlinkRefClose(m_refnum, kLongLimit, &m_block), kInProgressErr);
    PassLimitUntil([this] { return !IsFeedlinkRefNum(nullptr, int32_t(m_refnum), 0); });
    // The refnum went away although the module hasn't answered yet. Its client ends later, when
    // the choice lets the call return.
    EXPECT_TRUE(gIsHanging);
    gChoice = 0;
    RunUntil([] { return FeedClients() == 0; });
}

TEST_F(FeedOfNobody, HearsThatAnEarlierConnectHasFailed)
{
    constexpr int32_t kRefuses = int32_t(0x80004005);
    Choose("connect", kHangs);
    ASSERT_EQ(Open("mem:refusing", kLongLimit), kInProgressErr);
    RunUntil([] { return gIsHanging.load(); });
    PassLimitUntil([this] { return IsIdle(); });
    // This read joins the connect that is still under way. When the choice becomes negative, Hang
    // returns it as an error, and the read must hear of it even though it didn't start the
    // connect.
    ASSERT_EQ(Read(kNoLimit), kInProgressErr);
    gChoice = kRefuses;
    RunUntil([this] { return IsIdle(); });
    EXPECT_EQ(m_block.result, kFailureErr);
    gChoice = 0;
    Close();
}

// A feed that is asked for a value of one address, and then of another.
class FeedThatMoves : public FeedOfNobody {
protected:
    // Lets the first request run out of time as soon as the condition holds, and then asks for the other address.
    template <class Condition> void BeginToMoveWhen(Condition isSo)
    {
        const LText former("mem:former"), next("mem:next");
        m_block.timedOut = &m_isLate;
        m_block.access = kFLRead;
        // Reading by address opens the feed as well, and the block brings back its refnum. The
        // same block goes into the second read, so that the same feed gets the next address.
        ASSERT_EQ(RTFeedlinkRefRead(former.h, kFeedURL, kLongLimit, 1, &m_block), kInProgressErr);
        m_refnum = m_block.refnum;
        RunUntil(isSo);
        PassLimitUntil([this] { return IsIdle(); });
        // The move has been asked for, but the main loop hasn't turned since. Tests can still
        // choose a misbehaviour before the module hears of the new address.
        ASSERT_EQ(RTFeedlinkRefRead(next.h, kFeedURL, kNoLimit, 1, &m_block), kInProgressErr);
    }
    void BeginToMove()
    {
        BeginToMoveWhen([this] { return WaitOf(m_refnum) == DiagramFL::kNewData; });
    }
    void ExpectNoUseOfNewsOfTheFormer()
    {
        FeedRef feed;
        {
            // The lock ends with this block, as the call below must be made without it. The
            // reference keeps the feed usable meanwhile.
            const FeedLock lock;
            feed = DiagramFL::Find(m_refnum);
        }
        EXPECT_EQ(feed->OnStatusUpdated2(0, kFLConnected, 0, ""), 0);
        // The report is accepted but belongs to the former address. If it were taken for the new
        // one, the feed would now wait for data.
        EXPECT_EQ(WaitOf(m_refnum), DiagramFL::kConnection);
    }
    void ExpectValueOfNext()
    {
        RunUntil([this] { return WaitOf(m_refnum) != DiagramFL::kConnection; });
        // If the former address's value had been taken, the read would be over and the feed would
        // wait for nothing. That it waits for data proves that the value was dropped.
        EXPECT_EQ(WaitOf(m_refnum), DiagramFL::kNewData);
        Bring("mem:next", kPacket);
        RunUntil([this] { return IsIdle(); });
        EXPECT_EQ(m_block.result, kNoErr);
        EXPECT_FALSE(m_isLate);
        Close();
    }
};

// The module may still be busy with the former address when it gets another one.
TEST_F(FeedThatMoves, TakesNoNewsOfTheAddressBeforeForItsOwn)
{
    Choose("connect", kHangs);
    // The limit of the first read ends while the module still connects to the former address, so
    // news of it comes after the move was asked for.
    BeginToMoveWhen([] { return gIsHanging.load(); });
    ExpectNoUseOfNewsOfTheFormer();
    gChoice = 0;
    ExpectValueOfNext();
}

TEST_F(FeedThatMoves, WaitsUntilTheModuleKnowsTheAddress)
{
    BeginToMove();
    Choose("told", kHangs);
    // The main loop now goes on with the move, until the module's call is held while it is being
    // told of the address.
    RunUntil([] { return gIsHanging.load(); });
    ExpectNoUseOfNewsOfTheFormer();
    gChoice = 0;
    ExpectValueOfNext();
}

TEST_F(FeedThatMoves, TakesNoValueOfTheAddressBefore)
{
    BeginToMove();
    Choose("value", kHangs);
    Bring("mem:former", kPacket);
    for (LongWait wait; !gIsHanging && wait.GoesOn();)  // blocks the main loop, which would go on with the move
        ThSleep(1);
    gChoice = 0;
    EXPECT_EQ(FeedClients(), 1);  // the module answers when it has brought the value
    ExpectValueOfNext();
}

// The module's own thread still brings the former value while another thread tells the module of the new address.
TEST_F(FeedThatMoves, TakesNoValueOfTheAddressBeforeWhileTheModuleIsTold)
{
    BeginToMove();
    Choose("told", kHangs);
    RunUntil([] { return gIsHanging.load(); });
    Bring("mem:former", kPacket);
    // Waits until the former value has been delivered in full while the other thread is still
    // held. Only then does that thread go on.
    RunUntil([] { return !OfModule<int()>("FeedIsBusy")(); });
    gChoice = 0;
    ExpectValueOfNext();
}

// Some modules bring the value at once when they are told the address, and report the connection afterwards.
TEST_F(FeedThatMoves, TakesTheValueThatComesWhileTheModuleIsTold)
{
    BeginToMove();
    // Nobody listens to the next address yet, so there are 0 takers and Bring can't be used, as it
    // expects more. The value must reach the feed later, without being brought again.
    EXPECT_EQ(OfModule<int(const char*, const uint8_t*, int)>("FeedBring")("mem:next", kPacket.data(), int(kPacket.size())), 0);
    Choose("connect", kHurries);
    RunForAWhileUntil([this] { return IsIdle(); });
    ASSERT_TRUE(IsIdle());
    EXPECT_EQ(m_block.result, kNoErr);
    EXPECT_FALSE(m_isLate);
    gChoice = 0;
    Close();
}

TEST_F(FeedOfNobody, HearsWhatComesTooLate)
{
    ASSERT_EQ(Open("mem:late", kNoLimit), kInProgressErr);
    RunUntil([this] { return IsIdle(); });
    Close();
    RunUntil([] { return FeedClients() == 0; });
    // The module speaks once more after its last client has gone. There is nothing to compare: the
    // engine has to survive the call.
    OfModule<void()>("FeedSayTooLate")();
}

TEST_F(FeedOfNobody, LooksForTheModuleAtEachUse)
{
    const std::filesystem::path module = RootFolder() + "/c/fq-rt/system/fqfl.out", away = RootFolder() + "/c/away.out";
    std::filesystem::rename(module, away);
    // Even an open that fails at once leaves a refnum, which has to be closed. Closing reports the
    // same error, and the refnum still goes.
    EXPECT_EQ(Open("mem:level", kNoLimit), 1143);
    EXPECT_EQ(RTFeedlinkRefClose(m_refnum, 0, &m_block), 1143);
    RunUntil([this] { return !IsFeedlinkRefNum(nullptr, int32_t(m_refnum), 0); });
    const LText address("mem:level");
    EXPECT_EQ(RTFeedlinkRefRead(address.h, kFeedURL, 50, 1, &m_block), 1143);
    std::filesystem::rename(away, module);
    // The same read works as soon as the module is back, without a new start of the engine. So the
    // failed search isn't remembered.
    EXPECT_EQ(RTFeedlinkRefRead(address.h, kFeedURL, 50, 1, &m_block), kInProgressErr);
    m_refnum = m_block.refnum;
    RunUntil([this] { return IsIdle(); });
    Close();
}

TEST_F(FeedOfNobody, FailsWithoutMemoryAndLeavesNothing)
{
    // Gives the final error of an operation: the immediate one, or the result in the block if the
    // work was still in progress.
    const auto finish = [this](MgErr err) {
        RunUntil([this] { return IsIdle(); });
        return err == kInProgressErr ? m_block.result : err;
    };
    const LText address("mem:memory?maxpackets=2&a=b");
    ForEachFailingAllocation([&] {
        // Cleared for each attempt, so that a failed open isn't mistaken for the feed of the
        // attempt before.
        m_refnum = 0;
        MgErr err = finish(Open(address, kNoLimit));
        err = err ? err : finish(Read(20));
        // The close can be the one that lacks memory, so it is tried again at each turn until the
        // refnum is gone. The attempt then counts as failed, and the search for failing
        // allocations goes on.
        RunUntil([&] {
            const bool isOpen = IsFeedlinkRefNum(nullptr, int32_t(m_refnum), 0);
            if (isOpen && RTFeedlinkRefClose(m_refnum, 0, &m_block))
                err = kMemErr;
            return !isOpen;
        });
        return !err;
    });
    RunUntil([] { return FeedClients() == 0; });
}

// Whatever fails, the feed can be written again. A value that the module had already taken is still sent.
TEST_F(FeedOfNobody, WritesWithoutMemoryAndGoesOn)
{
    DSTM types;
    ASSERT_EQ(types.AddEntry({GetfD(), 0}, &m_block.typeIndex), kNoErr);
    double value = 1.5;
    m_block.data = &value;
    m_block.typeMap = &types;
    const auto write = [this](int32_t limit) {
        const MgErr err = RTFeedlinkRefWrite(reinterpret_cast<void*>(uintptr_t(m_refnum)), kFeedRefnum, limit, &m_block);
        RunUntil([this] { return IsIdle(); });
        return err == kInProgressErr ? m_block.result : err;
    };
    ASSERT_EQ(Open("echo:memory", kNoLimit), kInProgressErr);
    RunUntil([this] { return IsIdle(); });
    // Both ways of writing are tried: one that waits as long as it takes, and one with a limit of
    // 0, which must not be reported as late either.
    for (const int32_t limit : {kNoLimit, 0})
        ForEachFailingAllocation([&] {
            const MgErr err = write(limit);
            EXPECT_FALSE(m_isLate);
            return !err;
        });
    value = 2.5;
    EXPECT_EQ(write(kNoLimit), kNoErr);
    // The variable still holds the 2.5 that was just written, so it is cleared first. The echo may
    // bring several values of 1.5 from the attempts above before the 2.5.
    for (value = 0; value != 2.5 && !m_isLate;) {  // earlier values may still come
        const MgErr err = Read(kNoLimit);
        RunUntil([this] { return IsIdle(); });
        ASSERT_EQ(err == kInProgressErr ? m_block.result : err, kNoErr);
    }
    EXPECT_FALSE(m_isLate);
    Close();
}

TEST_F(FeedOfNobody, KeepsTextsForWhichThereWasNoMemory)
{
    DSTM types;
    ASSERT_EQ(types.AddEntry({GetStringTD(), 0}, &m_block.typeIndex), kNoErr);
    const auto finish = [this](MgErr err) {
        RunUntil([this] { return IsIdle(); });
        return err == kInProgressErr ? m_block.result : err;
    };
    // Ten packets have room for the five texts, so none is pushed out before it is read.
    ASSERT_EQ(finish(Open("echo:texts?maxpackets=10", kNoLimit)), kNoErr);
    m_block.typeMap = &types;
    const auto textOf = [](int32_t number) { return "a text that needs memory " + std::to_string(number); };
    for (int32_t i = 1; i <= 5; i++) {
        LText text(textOf(i));
        m_block.data = &text.h;
        ASSERT_EQ(finish(RTFeedlinkRefWrite(reinterpret_cast<void*>(uintptr_t(m_refnum)), kFeedRefnum, kNoLimit, &m_block)), kNoErr);
    }
    // All five must have come back before allocations fail, or a failure could hit the receiving
    // instead of the reading.
    RunUntil([this] {
        FeedRef feed;
        const FeedLock lock;
        feed = DiagramFL::Find(m_refnum);
        return feed->Buffer().GetNumSamples() == 5;
    });
    LText text;
    m_block.data = &text.h;
    ForEachFailingAllocation([&] { return finish(Read(kNoLimit)) == kNoErr; });
    // The attempts that failed must not have used up a text. If the first of them had, this would
    // be the text of number 2.
    EXPECT_EQ(text.Str(), textOf(1));
    m_block.data = nullptr;
    Close();
}

TEST_F(FeedOfNobody, EndsItsWaitsWithTheProgramThatOpenedIt)
{
    ASSERT_EQ(Open("mem:other", kNoLimit), kInProgressErr);
    RunUntil([this] { return IsIdle(); });
    ASSERT_EQ(Read(kNoLimit), kInProgressErr);
    DiagramFL::DiagramFLCleanup(reinterpret_cast<void*>(uintptr_t(m_refnum)));
    // The cleanup ends the read before it returns, so the feed is idle without another turn of the
    // main loop.
    EXPECT_TRUE(IsIdle());
    EXPECT_EQ(m_block.result, kArgErr);
    RunUntil([] { return FeedClients() == 0; });
}

TEST_F(FeedOfNobody, ClosesWhileOthersAskForItsStatus)
{
    std::atomic<uint32_t> refnum = 0;
    std::atomic<bool> ends = false;
    std::thread others[2];
    for (std::thread& other : others)
        other = std::thread([&] {
            for (int32_t status[2]; !ends;)
                (void)FeedlinkGetProperty(refnum, 0, status);
        });
    for (int32_t round = 0; round < 100; round++) {
        ASSERT_EQ(Open("mem:asked", kNoLimit), kInProgressErr);
        refnum = m_refnum;
        RunUntil([this] { return IsIdle(); });
        Close();
    }
    ends = true;
    for (std::thread& other : others)
        other.join();
    RunUntil([] { return FeedClients() == 0; });
}

// Feeds are written and read in random order, beside a model with the values that each feed hasn't read yet.
class FeedSequence : public DataFeedsRun {
protected:
    // The block points to `value` and `isLate` of the same object, so a feed must not be moved
    // once it is open. The deque that holds the feeds keeps its elements in place when more are
    // added.
    struct Feed {
        std::string url;
        uint32_t refnum = 0;
        uint8_t isLate = 0;
        double value = 0;
        DiagramFLParamBlock block{};
        std::deque<double> unread = {};
        double last = 0;  // the last value that was read; 0 if none yet
    };
    // Goes into the address as the size of the buffer and into the model as the most values that
    // can be unread, so both drop old values alike.
    static constexpr size_t kRoom = 3;

    void SetUp() override
    {
        DataFeedsRun::SetUp();
        gFeedTimes = {600'000, 600'000};
        ASSERT_EQ(m_types.AddEntry({GetfD(), 0}, &m_doubleType), kNoErr);
    }
    // The test runs under the lock and gets null for a feed that is gone. It must neither wait nor
    // keep the pointer.
    template <class Test> void LookAt(const Feed& feed, Test test) const
    {
        FeedRef found;
        const FeedLock lock;
        found = DiagramFL::Find(feed.refnum);
        test(found ? &*found : nullptr);
    }
    MgErr Finish(Feed& feed, MgErr err)
    {
        if (err != kInProgressErr)
            return err;
        RunUntil([&] {
            bool isIdle = false;
            LookAt(feed, [&](const DiagramFL* found) { isIdle = !found || found->CurrentAction() == DiagramFL::kIdle; });
            return isIdle;
        });
        return feed.block.result;
    }
    // Waits until the feed has as many unread values as the model. Samples count only while there
    // is fresh data, as the buffer can hold a value that was read before.
    void AwaitValues(const Feed& feed)
    {
        RunUntil([&] {
            size_t unread = 0;
            LookAt(feed, [&](const DiagramFL* found) { unread = found && found->Buffer().FreshDataAvailable() ? size_t(found->Buffer().GetNumSamples()) : 0; });
            return unread == feed.unread.size();
        });
    }

    static LText AddressOf(const Feed& feed) { return LText(feed.url + "?maxpackets=" + std::to_string(kRoom)); }
    MgErr Open(Feed& feed, const LText& address)
    {
        // Begins with an empty block, so that nothing of an earlier use of the feed remains, and
        // then sets the pointers to this feed's own fields.
        feed.block = {};
        feed.block.data = &feed.value;
        feed.block.typeMap = &m_types;
        feed.block.typeIndex = m_doubleType;
        feed.block.timedOut = &feed.isLate;
        return Finish(feed, RTFeedlinkRefOpen(&feed.refnum, address.h, kFeedURL, 2, 600'000, &feed.block));
    }
    void Open(Feed& feed)
    {
        EXPECT_EQ(Open(feed, AddressOf(feed)), kNoErr);
        HasOpened(feed);
    }
    void HasOpened(Feed& feed)
    {
        feed.last = 0;
        feed.unread.clear();
        // A new reader first gets the last value of its address, if there is one. Older values are
        // lost to it.
        if (const auto last = m_last.find(feed.url); last != m_last.end())
            feed.unread.push_back(last->second);
        AwaitValues(feed);
    }
    void Close(Feed& feed)
    {
        EXPECT_EQ(Finish(feed, RTFeedlinkRefClose(feed.refnum, 0, &feed.block)), kNoErr);
        RunUntil([&] { return !IsFeedlinkRefNum(nullptr, int32_t(feed.refnum), 0); });
        // The closed refnum must be refused. A refnum of 0 marks the feed as closed for the model
        // from then on.
        EXPECT_NE(Finish(feed, Read(feed, 0, 0)), kNoErr);
        feed.refnum = 0;
    }
    MgErr Read(Feed& feed, int32_t limit, int32_t waitForNew)
    {
        feed.isLate = 0;
        return RTFeedlinkRefRead(reinterpret_cast<void*>(uintptr_t(feed.refnum)), kFeedRefnum, limit, waitForNew, &feed.block);
    }
    void Read(Sequence& sequence, Feed& feed)
    {
        const int32_t waitForNew = int32_t(sequence.Below(2));
        // Without this the read would have nothing to return, not even an old value.
        if (!waitForNew && feed.unread.empty() && !feed.last)
            return;  // the read would wait for the first value
        sequence.Note(waitForNew ? "read a new value" : "read");
        const auto read = [&] { return Finish(feed, Read(feed, 0, waitForNew)); };
        if (!m_isDisturbed)
            EXPECT_EQ(read(), kNoErr);
        else if (WithAFailure(sequence, {{"status", kRefuses}}, read))
            return;  // unread values remain unread
        // With 4 and 5 unread, two reads give 4 and then 5. A third that accepts old values gives
        // 5 again. One that insists on a new value is late, as the limit is 0, and its value isn't
        // compared.
        EXPECT_EQ(feed.isLate, waitForNew && feed.unread.empty());
        if (!feed.unread.empty()) {
            feed.last = feed.unread.front();
            feed.unread.pop_front();
        }
        if (!feed.isLate) {
            EXPECT_EQ(feed.value, feed.last);
        }
    }
    MgErr WriteNext(Feed& feed)
    {
        // The numbers only go up, over all sequences of a test, so a value tells which write it
        // came from.
        feed.value = ++m_written;
        return Finish(feed, RTFeedlinkRefWrite(reinterpret_cast<void*>(uintptr_t(feed.refnum)), kFeedRefnum, 600'000, &feed.block));
    }
    void Write(Feed& feed)
    {
        EXPECT_EQ(WriteNext(feed), kNoErr);
        HasWritten(feed);
    }
    void HasWritten(const Feed& feed)
    {
        m_last[feed.url] = m_written;
        for (Feed& other : m_feeds) {
            // The writer doesn't read its own value back. Other open feeds of the address get it,
            // and the oldest goes when there are more than three: 4, 5, 6 and then 7 leave 5, 6,
            // 7.
            if (&other == &feed || !other.refnum || other.url != feed.url)
                continue;
            other.unread.push_back(m_written);
            if (other.unread.size() > kRoom)
                other.unread.pop_front();
        }
    }

    struct Failure {
        const char* moment;
        int32_t choice;
    };
    static constexpr int32_t kRefuses = int32_t(0x80004005);
    // Does the operation with one of these failures, or with one allocation that fails.
    template <class Operation> static MgErr WithAFailure(Sequence& sequence, std::initializer_list<Failure> failures, Operation operation)
    {
        if (sequence.OneIn(2)) {
            // If the operation needs fewer allocations than this, nothing fails and it has to
            // succeed as usual.
            const int32_t after = int32_t(sequence.Below(12));
            sequence.Note("  allocation " + std::to_string(after) + " fails");
            const FailingAllocation failing(after);
            return operation();
        }
        const Failure& failure = failures.begin()[sequence.Below(uint32_t(failures.size()))];
        sequence.Note(std::string("  ") + failure.moment + " does " + std::to_string(failure.choice));
        Choose(failure.moment, failure.choice);
        const MgErr err = operation();
        // The disturbance ends with the operation, so that removing or reopening the feed
        // afterwards works normally.
        gChoice = 0;
        return err;
    }
    // Closes the feed if it is still open, and waits until it is gone.
    void Remove(Feed& feed)
    {
        if (IsFeedlinkRefNum(nullptr, int32_t(feed.refnum), 0))
            (void)Finish(feed, RTFeedlinkRefClose(feed.refnum, 0, &feed.block));
        RunUntil([&] { return !IsFeedlinkRefNum(nullptr, int32_t(feed.refnum), 0); });
        feed.refnum = 0;
    }
    void OpenWithAFailure(Sequence& sequence, Feed& feed)
    {
        // Built before the failure is set up, so that the allocation that fails is one of the
        // feed's.
        const LText address = AddressOf(feed);
        if (WithAFailure(sequence, {{"instance", kRefuses}, {"callback", kRefuses}, {"connect", kRefuses}, {"connect", kVanishes}}, [&] { return Open(feed, address); }))
            Remove(feed);
        else
            HasOpened(feed);
    }
    void CloseWithAFailure(Sequence& sequence, Feed& feed)
    {
        // Tries a close that waits and one that doesn't. The result doesn't matter, as Remove sees
        // to it that the refnum is gone either way.
        const int32_t limit = sequence.OneIn(2) ? 600'000 : 0;
        (void)WithAFailure(sequence, {{"disconnect", kRefuses}, {"disconnect", kVanishes}, {"disconnect", kDisconnects}}, [&] { return Finish(feed, RTFeedlinkRefClose(feed.refnum, limit, &feed.block)); });
        Remove(feed);
    }
    // A value may have arrived although its writer lost the connection. Opening the feed anew shows whether it has.
    void WriteWithAFailure(Sequence& sequence, Feed& feed)
    {
        // The write puts the next number here. If the address had 7 and the write sent 8, reading
        // 8 after reopening means that it arrived, even if an error was reported. Reading 7 is
        // right only if there was an error.
        const double before = m_last[feed.url];
        const MgErr err = WithAFailure(sequence,
                                       {{"status", kRefuses}, {"write", kRefuses}, {"write", kVanishes}, {"write", kDisconnects},
                                        {"begin", kVanishes}, {"begin", kDisconnects}, {"end", kVanishes}, {"end", kDisconnects}},
                                       [&] { return WriteNext(feed); });
        Remove(feed);
        Open(feed);
        EXPECT_EQ(Finish(feed, Read(feed, 0, 1)), kNoErr);
        // The read above took the one value that a newly opened feed has, so none is unread now.
        feed.unread.clear();
        feed.last = feed.value;
        if (feed.value == m_written)
            HasWritten(feed);
        else
            EXPECT_TRUE(err && feed.value == before) << err << " " << feed.value;
    }
    void Disturb(Sequence& sequence, Feed& feed)
    {
        m_isDisturbed = true;
        if (!feed.refnum)
            OpenWithAFailure(sequence, feed);
        else if (sequence.OneIn(4))
            CloseWithAFailure(sequence, feed);
        else if (sequence.OneIn(2))
            WriteWithAFailure(sequence, feed);
        else
            Read(sequence, feed);
        m_isDisturbed = false;
    }

    void Run(Sequence& sequence, bool withFailures)
    {
        m_last.clear();
        m_feeds.clear();
        m_runs++;
        // Five feeds share two addresses: 0, 2 and 4 the one, 1 and 3 the other. The number of the
        // run is in the address, so values of earlier runs don't appear.
        for (int i = 0; i < 5; i++)
            m_feeds.push_back({.url = "mem:" + std::to_string(i % 2) + "of" + std::to_string(m_runs)});
        Open(m_feeds.front());  // keeps the module loaded
        if (withFailures) {  // each feed needs a value
            Open(m_feeds[1]);
            Write(m_feeds[0]);
            Write(m_feeds[1]);
        }
        for (int step = 0; step < 40 && !HasFailure(); step++) {
            const uint32_t index = sequence.Below(5);
            Feed& feed = m_feeds[index];
            sequence.Note(std::to_string(index) + ": ");
            // Feed 0 is never disturbed or closed during the steps, because it keeps the module
            // loaded.
            if (withFailures && index && sequence.OneIn(3)) {
                Disturb(sequence, feed);
            } else if (!feed.refnum) {
                sequence.Note("open");
                Open(feed);
            } else if (index && sequence.OneIn(8)) {
                sequence.Note("close");
                Close(feed);
            } else if (sequence.OneIn(2)) {
                sequence.Note("write");
                Write(feed);
            } else {
                Read(sequence, feed);
            }
            // After each step all open feeds are compared with the model, so a lost or surplus
            // value shows right where it happened.
            for (const Feed& each : m_feeds)
                if (each.refnum)
                    AwaitValues(each);
        }
        for (Feed& feed : m_feeds)
            if (feed.refnum)
                Close(feed);
        RunUntil([] { return FeedClients() == 0; });
    }

private:
    DSTM m_types;
    uint32_t m_doubleType = 0;
    std::deque<Feed> m_feeds;
    std::map<std::string, double> m_last;
    double m_written = 0;
    int m_runs = 0;
    bool m_isDisturbed = false;
};

TEST_F(FeedSequence, BringsEachValueToAllWhoRead)
{
    RunSequences(10, [this](Sequence& sequence) { Run(sequence, false); });
}

TEST_F(FeedSequence, LosesNothingElseWhenSomethingFails)
{
    RunSequences(10, [this](Sequence& sequence) { Run(sequence, true); });
}

// Two programs that send each other values through a feed.
class Rally : public DataFeedsRun {
protected:
    using RunningEngine::RunUntil;  // programs that end wake the main loop
    void Begin(const std::string& url, int32_t rounds, int32_t limit = kNoLimit)
    {
        m_second = Load("rallies.kq");
        // Both are loaded from the same file. The second name keeps them apart, as two units in
        // memory can't share one.
        m_first = Load("rallies.kq", "other.kq");
        LText address(url.c_str());
        for (Gexon* const unit : {m_second, m_first}) {
            Set(unit, kRallyURL, address.h);
            Set(unit, kRounds, rounds);
            Set(unit, kRallyLimit, limit);
        }
        Set(m_first, kBegins, 1);
        ASSERT_EQ(ContextRunKQ(m_second, 0, false, 0), kNoErr);
        // The player who begins is started when the other has opened its feed. Otherwise the first
        // value might be sent before anybody listens.
        RunUntil([this] { return Get(m_second, kRallyOpened) || !IsActive(m_second); });
        ASSERT_EQ(ContextRunKQ(m_first, 0, false, 0), kNoErr);
    }
    void End()
    {
        RunUntil([this] { return !IsActive(m_first) && !IsActive(m_second); });
        RunUntil([] { return FeedClients() == 0; });
        RemoveUnit(m_first);
        RemoveUnit(m_second);
    }
    void ExpectAllPlayed(int32_t rounds)
    {
        RunUntil([this] { return !IsActive(m_first) && !IsActive(m_second); });
        for (Gexon* const unit : {m_first, m_second}) {
            EXPECT_EQ(Get(unit, kDone), rounds) << Lines();
            EXPECT_EQ(Get(unit, kRallyFailed), 0);
            EXPECT_EQ(Get(unit, kRallyLate), 0);
        }
        // The value grows by two in each round, one for each player, so 200 rounds end with 400.
        EXPECT_EQ(Get<double>(m_first, kLast), 2 * rounds);
    }
    Gexon* m_first = nullptr;
    Gexon* m_second = nullptr;
};

TEST_F(Rally, GoesThroughTheModule)
{
    Begin("mem:rally", 200);
    ExpectAllPlayed(200);
    End();
}

TEST_F(Rally, GoesThroughSocketsToAPeer)
{
    PacketPeer peer;
    Begin("net:" + peer.Address(), 1000);
    ExpectAllPlayed(1000);
    End();
}

TEST_F(Rally, EndsWhenThePeerVanishesOrSaysNothing)
{
    PacketPeer peer;
    for (int32_t round = 0; round < 6; round++) {
        Begin("net:" + peer.Address(), 1000000, 1500);
        // The peer fails after 0, 10, 20, 30, 40 and 50 rounds in turn, falling silent in the even
        // turns and vanishing in the odd ones. The limit of 1500 is what ends a wait for a silent
        // peer.
        RunUntil([=, this] { return Get(m_first, kDone) >= 10 * round || !IsActive(m_first); });
        if (round % 2)
            peer.VanishNow();
        else
            peer.FallSilent(true);
        End();
        // The peer may speak again only after both programs have ended, and must do so before the
        // next pair begins.
        peer.FallSilent(false);
    }
}

// Plays an outside module that reads from a server. Reading begins when OnConnected returns.
struct Reader final : IFQAsyncSocketCallback {
    int32_t QueryInterface(const _GUID&, void**) override { return kFailedResult; }
    // The counts are constants, because a Reader lives on the test's stack and nobody may delete
    // it. It has to outlast the connection.
    uint32_t AddRef() override { return 2; }
    uint32_t Release() override { return 1; }
    int32_t OnConnected(int32_t) override
    {
        isConnected = true;
        // Holds back the reading until the server's thread allows it. That decides whether the
        // bytes are there before the first read or come later.
        while (!mayRead)
            ThSleep(1);
        return 0;
    }
    int32_t Reserved4() override { return 0; }
    int32_t OnDataAvailable(int32_t result) override
    {
        char bytes[3];
        // Three bytes at a time are fewer than the server sends, so "last" takes two reads, of 3
        // and 1. The loop ends at an error or when nothing is left.
        for (int32_t count = 1; !socket->Read(bytes, sizeof bytes, &count) && count > 0;)
            text.append(bytes, size_t(count));
        return result;
    }
    int32_t OnWriteFinished(int32_t) override { return 0; }
    int32_t OnClosed(int32_t) override { return isClosed = true, 0; }

    IFQAsyncSocket* const socket = CFqJqAsyncSocketImp::New();
    std::string text;  // valid once isClosed is true
    std::atomic<bool> isConnected = false, mayRead = false, isClosed = false;
};

TEST_F(DataFeedsRun, GetsTheLastBytesOfAServerThatClosesAtOnce)
{
    ASSERT_EQ(InitAsyncSockets(), kNoErr);
    for (const bool waitsForThem : {false, true}) {
        const JQSocket listener(SocketOpen(false));
        // Port 0 lets the system choose a free one, which is then read back and put into the text
        // that the reader connects to.
        SocketAddress address{0x7F000001, 0};
        ASSERT_EQ(SocketBind(listener.GetFd(), address) | SocketListen(listener.GetFd(), 1) | SocketGetAddress(listener.GetFd(), &address), 0);
        Reader reader;
        const std::string text = "127.0.0.1:" + std::to_string(address.port);
        const CFQCStr place(text.c_str()), none("");
        std::thread server([&] {
            {
                const JQSocket client(SocketAccept(listener.GetFd(), &address));
                // With true the reader begins at once, and the server waits 50 ms before sending,
                // so the bytes find it waiting. With false it begins after the inner block, when
                // the connection has been closed with the bytes unread.
                reader.mayRead = waitsForThem;
                while (!reader.isConnected)
                    ThSleep(1);
                ThSleep(waitsForThem ? 50 : 0);
                constexpr int kOn = 1;  // the bytes go with the connection's end, in one packet
                EXPECT_EQ(setsockopt(client.GetFd(), IPPROTO_TCP, TCP_CORK, &kOn, sizeof kOn), 0);
                EXPECT_EQ(SocketSend(client.GetFd(), "last", 4), 4);
            }
            reader.mayRead = true;
        });
        (void)reader.socket->Connect(&reader, &place, &none, 10'000);
        RunUntil([&] { return reader.isClosed.load(); });
        server.join();
        EXPECT_EQ(reader.text, "last");
        // The last reference is given back here, so nothing in the engine may still hold the
        // socket once it is closed.
        EXPECT_EQ(reader.socket->Release(), 0u);
    }
    UninitAsyncSockets();
}

}  // namespace
