// A library that was built of units is really loaded, and calls its units from threads of its own.
#include "engine/support/UnitArchive.h"
#include "HostThreads.h"
#include "app/clients/LibraryClient.h"
#include "app/events/EventLoop.h"
#include "app/start/StartUp.h"
#include <deque>

namespace {

class BuiltLibrary : public OutsideCode {
protected:
    void SetUp() override
    {
        OutsideCode::SetUp();
        PutUnitArchive("toolbox.brx", {"sum.kq", "endless.kq"});
        LoadModule("toolbox.out");
        m_open = Find<MgErr()>("OpenToolbox");
        m_wait = Find<MgErr(char*, int32_t)>("WaitForToolbox");
        m_close = Find<MgErr()>("CloseToolbox");
        m_leave = Find<void()>("LeaveToolbox");
        m_add = Find<MgErr(int32_t, const int32_t*, int32_t*)>("Add");
        // The flag is global and outlives the fixture, so TearDown sets it to -1 after the engine
        // has ended.
        gJQReady = 2;
    }
    void TearDown() override
    {
        OutsideCode::TearDown();
        gJQReady = -1;
    }
    // The module takes the right number by its address because null means that it isn't passed.
    // This helper passes it in any case.
    MgErr Add(int32_t left, int32_t right, int32_t* total) const { return m_add(left, &right, total); }

    MgErr (*m_open)();
    MgErr (*m_wait)(char*, int32_t);
    MgErr (*m_close)();
    void (*m_leave)();
    MgErr (*m_add)(int32_t, const int32_t*, int32_t*);
};

TEST_F(BuiltLibrary, IsCalledByEightThreads)
{
    constexpr int32_t kThreads = 8, kCalls = 50;
    ASSERT_EQ(m_open(), kNoErr);
    // Starts as something other than an empty text, so that the check below proves that the wait
    // has written to it.
    char text[64] = "?";
    AsHost([&] { EXPECT_EQ(m_wait(text, sizeof text), kNoErr) << text << Lines(); });
    EXPECT_STREQ(text, "");
    std::atomic<int32_t> done = 0, wrong = 0;
    std::deque<EngineThread> hosts;
    // Every thread adds numbers of its own: thread 3 in call 7 expects 3000 + 7 = 3007. If two
    // threads shared the data of a call, one would get a sum of the other's range.
    for (int32_t i = 0; i < kThreads; i++)
        hosts.emplace_back([&, i] {
            // An error or a wrong sum counts as one. The checks are added up instead of reported
            // from the threads, and the count is atomic because eight of them write it.
            for (int32_t call = 0, total; call < kCalls; call++)
                wrong += Add(i * 1000, call, &total) || total != i * 1000 + call;
            // Each thread leaves the toolbox after its last call and before it reports that it is
            // done.
            m_leave();
            done++;
        });
    RunUntil([&] { return done == kThreads; });
    EXPECT_EQ(wrong, 0);
    AsHost([&] {
        int32_t total = 0;
        EXPECT_EQ(m_add(40, nullptr, &total), kNoErr);
        EXPECT_EQ(total, 42) << "an input that isn't passed must have the unit's own value, 2";
    });
    // The hosts go before the client is closed, so that none of them still uses it.
    hosts.clear();
    EXPECT_EQ(m_close(), kNoErr);
    AsHost([&] {
        int32_t total = 0;
        // Closing doesn't end the client at once, so calls may succeed for a while. After the
        // first failure the next call must fail, too, and with this error. The loop runs on a host
        // thread, since the main loop has to go on meanwhile.
        while (!Add(1, 2, &total)) {
        }
        EXPECT_EQ(Add(1, 2, &total), kUnspecifiedErr) << "calls must fail after the client has ended";
    });
}

TEST_F(BuiltLibrary, NamesTheUnitThatIsMissing)
{
    // Replaces the archive before the library is opened. The client then asks for endless.kq,
    // which isn't in it.
    PutUnitArchive("toolbox.brx", {"sum.kq"});
    ASSERT_EQ(m_open(), kNoErr);
    AsHost([&] {
        // Room for seven characters and the closing zero. The name endless.kq doesn't fit, so its
        // first seven characters remain.
        char text[8];
        int32_t total = 0;
        EXPECT_NE(m_wait(text, sizeof text), kNoErr);
        EXPECT_STREQ(text, "endless") << "the text must be cut to the given size";
        // One missing unit makes the whole client fail: sum.kq is in the archive, yet it can't be
        // called.
        EXPECT_EQ(Add(1, 2, &total), kUnspecifiedErr);
    });
}

TEST_F(BuiltLibrary, IsRemovedBeforeItIsReady)
{
    std::atomic<MgErr> err = kNoErr;
    std::atomic<bool> waits = false;
    ASSERT_EQ(m_open(), kNoErr);
    EngineThread host([&] {
        // The flag tells only that the host is about to wait. The client may be closed just before
        // the wait begins or during it, and both must give the same error.
        waits = true;
        waits.notify_one();
        err = m_wait(nullptr, 0);
    });
    waits.wait(false);
    // The main loop isn't run between opening and joining, so the closing itself has to release
    // the host.
    EXPECT_EQ(m_close(), kNoErr);
    host.Join();
    EXPECT_EQ(err, kUnspecifiedErr);
}

// A call that doesn't end by itself goes on when its client is removed, but doesn't keep the engine from ending.
TEST_F(BuiltLibrary, IsStoppedWithTheEngine)
{
    ASSERT_EQ(m_open(), kNoErr);
    AsHost([&] { EXPECT_EQ(m_wait(nullptr, 0), kNoErr); });
    // Set through its address once the endless unit runs. It is volatile so that the condition
    // below reads it anew each time.
    volatile int32_t isRunning = 0;
    const auto run = Find<MgErr(volatile int32_t*)>("RunEndlessly");
    std::atomic<bool> hasEnded = false;
    EngineThread host([&] { (void)run(&isRunning), hasEnded = true; });
    RunUntil([&] { return isRunning != 0; });
    EXPECT_EQ(m_close(), kNoErr);
    // The wait succeeds as long as the client is there, so its first error shows that the client
    // is gone. The unit must still be running then.
    AsHost([&] {
        while (!m_wait(nullptr, 0)) {
        }
    });
    EXPECT_FALSE(hasEnded);
    // Only this ends the call, so the host can't be joined any earlier.
    StopJQClients();
    host.Join();
}

// A host that has reserved a data space may call too late: nothing would stop its call, and the unit is about to be removed.
TEST_F(BuiltLibrary, IsNotCalledWhenTheEngineEnds)
{
    // The names of the units come first and the archive comes last. The count includes both.
    const char* const strings[] = {"sum.kq", "/c/toolbox.brx"};
    const EntryPointList list{2, strings, 0};
    CJQClient* client = nullptr;
    ASSERT_EQ(InitJQClient(&client, kLibraryClient, &list), kNoErr);
    ASSERT_EQ(WaitJQClientReady(client), kNoErr);
    std::atomic<bool> isReserved = false, hasEnded = false;
    EngineThread host([&] {
        EPDSRecord record;
        EXPECT_EQ(ReserveEPDS(0, client, &record), kNoErr);
        isReserved = true;
        // Holds the host between its reservation and its call until the clients have been stopped.
        hasEnded.wait(false);
        int32_t& input = *static_cast<int32_t*>(record.params[1].value);
        // Marks the input. Copying the default must report success but leave the 7 in place, as
        // the unit that has the default may no longer exist.
        input = 7;
        EXPECT_EQ(CopyDefForJQDLL(&record, 1), kNoErr);
        EXPECT_EQ(input, 7) << "a default was copied from a unit that may be gone";
        EXPECT_EQ(CallKQFromDll(0, client, &record), kUnspecifiedErr);
        // What was reserved can still be given back after the end, so hosts needn't treat this
        // case differently.
        EXPECT_EQ(ReleaseEPDS(0, client, &record), kNoErr);
    });
    RunUntil([&] { return isReserved.load(); });
    // The flag is set after this has returned, so what the host does next meets clients that have
    // been stopped.
    StopJQClients();
    hasEnded = true;
    hasEnded.notify_one();
    host.Join();
}

// The wait would block the very loop that it waits for.
TEST_F(BuiltLibrary, IsntWaitedForInsideOtherLoops)
{
    ASSERT_EQ(m_open(), kNoErr);
    // Pretends that a nested loop is running. Once the level is back the same wait succeeds, so
    // the refusal has done no harm to the client.
    gNestingLevel += 2;
    EXPECT_EQ(m_wait(nullptr, 0), kUnspecifiedErr);
    gNestingLevel -= 2;
    EXPECT_EQ(m_wait(nullptr, 0), kNoErr);
}

TEST_F(BuiltLibrary, KnowsThatTheEngineDidNotStart)
{
    gJQReady = -1;
    // The error of the failed start is what the wait must report, not a general one. It is global
    // and has to be cleared for the tests that follow.
    gAppInitializeErr = kMemErr;
    ASSERT_EQ(m_open(), kNoErr);
    AsHost([&] { EXPECT_EQ(m_wait(nullptr, 0), kMemErr); });
    gAppInitializeErr = kNoErr;
}

// -- Clients without a library

struct InitCase { const char* name; uint32_t kindAndOptions; MgErr err; };
class ClientKinds : public RunningEngine, public testing::WithParamInterface<InitCase> {};

TEST_P(ClientKinds, AreMadeOrRefused)
{
    CJQClient* client = nullptr;
    EXPECT_EQ(InitJQClient(&client, GetParam().kindAndOptions, nullptr), GetParam().err);
    // The client is set exactly when there is no error, so callers may test either.
    EXPECT_EQ(client != nullptr, GetParam().err == kNoErr);
    if (!client)
        return;
    EXPECT_EQ(WaitJQClientReady(client), kNoErr) << "the client isn't ready although the main thread serves its events";
    EPDSRecord record;
    EXPECT_EQ(ReserveEPDS(0, client, &record), kUnspecifiedErr) << "a client without units has nothing to reserve";
    EXPECT_EQ(UninitJQClient(client), kNoErr);
    // The client isn't gone when UninitJQClient returns. The loop has to run until waiting for it
    // gives the error.
    RunUntil([=] { return WaitJQClientReady(client) == kUnspecifiedErr; });
}

// Kinds 2 and 4 are accepted, and the option for providers goes with 2 only. Options that aren't
// known or don't fit give kArgErr, while a missing or unknown kind gives kMemErr.
INSTANTIATE_TEST_SUITE_P(All, ClientKinds,
                         testing::Values(InitCase{"Generic", 2, kNoErr}, InitCase{"UIThread", 4, kNoErr},
                                         InitCase{"WithProviders", 2 | kCreateDefaultProjectWhichLoadsProviders, kNoErr},
                                         InitCase{"OthersWithProviders", 4 | kCreateDefaultProjectWhichLoadsProviders, kArgErr},
                                         InitCase{"UnknownOption", 2 | 0x02000000, kArgErr}, InitCase{"NoKind", 0, kMemErr}, InitCase{"UnknownKind", 3, kMemErr}),
                         [](const auto& info) { return info.param.name; });

TEST_F(BuiltLibrary, NeedsItsFileAndAUnit)
{
    const char* const strings[] = {"/c/toolbox.brx"};
    const EntryPointList onlyTheFile{1, strings, 0};
    CJQClient* client = nullptr;
    // Making the client succeeds even without units or without a list. The mistake is reported
    // when somebody waits for it.
    for (const EntryPointList* const list : {&onlyTheFile, static_cast<const EntryPointList*>(nullptr)}) {
        ASSERT_EQ(InitJQClient(&client, kLibraryClient, list), kNoErr);
        EXPECT_EQ(WaitJQClientReady(client), kUnspecifiedErr);
    }
    char text[32];
    // The buffer serves both as an address that belongs to no client and as the place for the
    // message. The wait must recognize that and say so.
    EXPECT_EQ(WaitJQDLLReady(reinterpret_cast<CJQClient*>(text), text, sizeof text), kUnspecifiedErr);
    EXPECT_STREQ(text, "Invalid client");
}

}  // namespace
