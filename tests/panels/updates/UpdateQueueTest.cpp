/*
 * Drives the update queue of a panel with a fake main loop, so that a test decides when events are
 * handled and when the timer runs out. A write goes into the transfer data and queues an update,
 * which posts an event or waits for the batch timer; handling either one brings the value to the
 * panel, where Operate reads it, and tells the viewers. HeldClock keeps time still where the
 * choice between event and timer depends on the time since the last update.
 */
#include "panels/updates/UpdateQueue.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/PanelData.h"
#include "host/HostUnits.h"
#include "host/RTEmbEditor.h"
#include "panels/updates/FrontPanelExec.h"
#include "panels/updates/PanelUpdate.h"
#include "panels/updates/UpdateBatch.h"
#include "panels/viewers/PanelMode.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "platform/Clock.h"
#include "support/FailingMemory.h"
#include "support/HeldClock.h"
#include "support/ReadyElements.h"
#include "support/Texts.h"
#include <deque>
#include <thread>

namespace {

// A main loop that only records what is posted to it.
struct Loop : TestMain {
    MgErr PostUserEvent(CodeEvent code, const uint32_t (&args)[8], int32_t) override
    {
        if (refuses)
            return kMemErr;
        events.emplace_back(code, std::vector(args, args + 8));
        return kNoErr;
    }
    void StartTimer(int32_t id, uint32_t ms) override { timer = id, delay = ms; }
    void KillTimer(int32_t) override
    {
        // Runs before the timer is cleared, so a timer that the callback starts is lost, as if
        // another thread had started it just before the kill. The exchange lets it run once even
        // if it leads to another KillTimer.
        if (const auto others = std::exchange(beforeKill, nullptr))
            others();
        timer = 0;
    }
    void FireTimer()
    {
        // The timer counts as run out before the flush, so one that the flush starts stays
        // recorded.
        EXPECT_EQ(std::exchange(timer, 0), kUpdateBatchTimer);
        FlushUpdateBatch();
    }
    size_t HandleEvents()
    {
        // Takes the events out first, as a handler may post new ones, which could invalidate the
        // loop's iterators. Those stay for the next call.
        const auto handled = std::exchange(events, {});
        for (const auto& [code, args] : handled)
            HandleUpdateQueueEvent(args.data());
        return handled.size();
    }

    bool refuses = false;
    std::vector<std::pair<int32_t, std::vector<uint32_t>>> events;
    int32_t timer = 0;
    uint32_t delay = 0;
    std::function<void()> beforeKill;  // plays another thread that acts at this moment
};

struct Viewers : IRemotePanel, IRTProtocol {
    void RJQUpdateFPDCO(DataSpace*, int32_t element) override { told.push_back(element); }  // hosts get the same updates as panel clients
    int32_t KQHasRemoteConnections(Gexon*, int32_t* panels, int32_t*, int32_t*, int32_t*) override { return *panels = areThere; }
    bool areThere = true;
    std::vector<int32_t> told;
};

class Updates : public HostUnitTest {
protected:
    explicit Updates(const std::string& settings = "") : HostUnitTest("panel.kq", settings)
    {
        Component<IJQMain>::Provide(&m_loop);
        Component<IFrontPanelExec>::Provide(GetFrontPanelExec());
        EXPECT_EQ(InitUpdateBatch(), kNoErr);
        Component<IRTProtocol>::Provide(&m_viewers);
        EXPECT_EQ(EnsureUpdateQueue(Header()), kNoErr);
        m_unit->m_execution.SetDSFPHeapStatus(true, Recording::kOff);
        Header()->windowOpen = 1;
        AddFPObserver(m_unit, new LocalFPObserver);
    }
    ~Updates() override
    {
        // Undoes the constructor backwards: the queue goes while the batch and the main loop still
        // exist, and m_main returns because m_loop is destroyed before the base class is.
        DeleteAllFPObservers(m_unit);
        DisposeUpdateQueue(std::exchange(Header()->updateQueue, nullptr));
        Component<IRTProtocol>::Provide(nullptr);
        UninitUpdateBatch();
        Component<IFrontPanelExec>::Provide(nullptr);
        Component<IJQMain>::Provide(&m_main);
    }
    void Write(int32_t value)
    {
        EXPECT_EQ(WriteFlatTransferData(Header(), kSum, &value, nullptr, nullptr), kNoErr);
    }
    MgErr Synchronize() { return QueueUpdate(Header(), 0, kQECallee, kUQSynchronize); }

    enum Element : int32_t { kNumber, kText, kSum };
    Loop m_loop;
    Provided<IRemotePanel, Viewers> m_viewers;
};

}  // namespace

TEST_F(Updates, ShowABurstOfValuesAtOnce)
{
    for (int32_t value = 1; value <= 100; value++)
        Write(value);
    EXPECT_EQ(QueueUpdate(Header(), kNumber, 0, kUQNewValue), kNoErr);
    EXPECT_EQ(Operate<int32_t>(kSum), 0);
    // 101 updates of two elements have led to a single event.
    EXPECT_EQ(m_loop.HandleEvents(), 1u);
    EXPECT_EQ(Operate<int32_t>(kSum), 100);
    EXPECT_EQ(m_viewers.told, (std::vector<int32_t>{kSum, kNumber}));
}

TEST_F(Updates, RestForAMomentUnlessAClumpWaits)
{
    const HeldClock clock;
    Write(1);
    m_loop.HandleEvents();
    // No time has passed since the first update was shown, so this one waits for the timer instead
    // of posting an event.
    Write(2);
    EXPECT_TRUE(m_loop.events.empty());
    EXPECT_LE(m_loop.delay, 20u);
    m_loop.FireTimer();
    EXPECT_EQ(Operate<int32_t>(kSum), 2);

    ReadyElements ready;
    Header()->entry.callee.runner = &ready.runner;
    Write(3);
    // A waiting clump ends the rest early: an event is posted although no time has passed, and no
    // timer may be left behind.
    EXPECT_EQ(Synchronize(), kNoErr);
    EXPECT_EQ(ready.NextReady(), nullptr);
    EXPECT_EQ(m_loop.HandleEvents(), 1u);
    EXPECT_EQ(Operate<int32_t>(kSum), 3) << "the value must be shown before the clump continues";
    EXPECT_EQ(ready.NextReady(), &Header()->entry.callee);
    EXPECT_EQ(m_loop.timer, 0) << "a timer is left although nothing waits for it";
}

TEST_F(Updates, OfAnotherUnitKeepTheirTimer)
{
    const HeldClock clock;  // otherwise the next update could come after the rest has ended
    UpdateQueue* const other = NewUpdateQueue(1);
    Write(1);
    m_loop.HandleEvents();
    Write(2);
    // Plays another queue that joins just as the timer is about to be killed because this unit's
    // updates are done. KillTimer then clears the timer that the other queue needs, so it must be
    // started again.
    m_loop.beforeKill = [&] { EXPECT_TRUE(JoinUpdateBatch({other, m_unit}, 20)); };
    ProcessUpdateQueue(Space(), m_unit, false);
    EXPECT_EQ(m_loop.timer, kUpdateBatchTimer);
    DisposeUpdateQueue(other);
    EXPECT_EQ(m_loop.timer, 0);
}

TEST_F(Updates, AreShownAfterWeeksWithoutAny)
{
    const HeldClock clock;
    Write(1);
    m_loop.HandleEvents();
    // 0x80000100 ms are about 25 days and more than half the range of 32 bits. Taken as a signed
    // difference they are negative, which would put the last update in the future.
    AdvanceClock(0x80000100);
    Write(2);
    EXPECT_EQ(m_loop.HandleEvents(), 1u) << "the update must be due at once, not in " << m_loop.delay << " ms";
}

TEST_F(Updates, GoOnWhenMemoryIsShort)
{
    Component<IJQMain>::Provide(&m_main);
    ConnectAndAttach();
    Component<IJQMain>::Provide(&m_loop);
    EXPECT_EQ(m_unit->m_execution.AddRChannel(m_protocol->RemoteChannel()), kNoErr);
    m_viewers.areThere = false;
    const auto show = [this](const LText& text) {
        (void)WriteDCOTransferData(Header(), kText, &text.h, kTransferAlways, nullptr, nullptr, 0);
        ProcessUpdateQueue(Space(), m_unit, true);
        const LStrHandle shown = Operate<LStrHandle>(kText);
        return shown && (*shown)->cnt == (*text.h)->cnt;
    };
    // They are made ahead, so that the failing allocations hit the code of the update and not the
    // making of the texts.
    std::deque<LText> texts;  // each text needs more room than the one before
    for (size_t size = 100; size <= 10000; size += 100)
        texts.emplace_back(std::string(size, '.'));
    auto next = texts.begin();
    while (next != texts.begin() + 4)
        EXPECT_TRUE(show(*next++));
    ForEachFailingAllocation([&] {
        // A failed allocation may keep a text from being shown, but must not come out as an error.
        bool isShown = false;
        EXPECT_EQ(CodeOf([&] { isShown = show(*next++); }), kNoErr);
        return isShown;
    });
    EXPECT_TRUE(show(*next));
}

TEST_F(Updates, AreShownWithoutMemoryForARequest)
{
    const HeldClock clock;
    {
        const FailingAllocation failing(0);
        Write(1);
        // Without this check the test would also pass if Write needed no memory at all.
        EXPECT_TRUE(failing.HasFailed());
    }
    EXPECT_EQ(m_loop.HandleEvents(), 1u);
    EXPECT_EQ(Operate<int32_t>(kSum), 1);
    Write(2);
    EXPECT_TRUE(m_loop.events.empty()) << "the next update followed without a pause, which would keep the main loop busy";
}

TEST_F(Updates, AreShownWithoutMemoryForAnEvent)
{
    m_loop.refuses = true;
    Write(5);
    m_loop.FireTimer();
    EXPECT_EQ(Operate<int32_t>(kSum), 5);
}

TEST_F(Updates, ReachClientsThatComeWhileADebuggerWatches)
{
    Component<IEditor>::Provide(GetRTEmbEditorInterface());
    // With the window closed, it depends on the observers whether updates are sent. The debugger's
    // comes first and must not hide the client's.
    Header()->windowOpen = 0;
    AddFPObserver(m_unit, new RemoteFPObserver({1, 0, 100, true}));
    AddFPObserver(m_unit, new RemoteFPObserver({2, 0, 101, false}));
    EXPECT_EQ(UpdatePanelStatus(m_unit), kNoErr);
    Write(5);
    m_loop.HandleEvents();
    EXPECT_EQ(m_viewers.told, std::vector<int32_t>{kSum});
    Component<IEditor>::Provide(nullptr);
}

TEST_F(Updates, LetClumpsGoWhenNobodyWillWorkThemOff)
{
    ReadyElements ready;
    Header()->entry.callee.runner = &ready.runner;
    m_loop.refuses = true;
    Write(5);
    // No event can be posted, so the clump continues at once instead of waiting for an update that
    // might never be handled.
    EXPECT_EQ(Synchronize(), kNoErr);
    EXPECT_EQ(ready.NextReady(), &Header()->entry.callee);
    m_loop.refuses = false;
    Write(6);
    EXPECT_EQ(QueueUpdate(Header(), kSum, 0, kUQNewValue), kNoErr);
    m_loop.FireTimer();
    EXPECT_EQ(Operate<int32_t>(kSum), 6);

    // Without a queue there is nothing to wait for either. The queue is put back afterwards for
    // the destructor, which disposes of it.
    UpdateQueue* const queue = std::exchange(Header()->updateQueue, nullptr);
    EXPECT_EQ(Synchronize(), kNoErr);
    EXPECT_EQ(ready.NextReady(), &Header()->entry.callee);
    Header()->updateQueue = queue;
}

TEST_F(Updates, IgnoreUnitsAndElementsThatDoNotExist)
{
    const HeldClock clock;
    EXPECT_EQ(QueueUpdate(Header(), 3, 0, kUQNewValue), kNoErr);
    EXPECT_EQ(QueueUpdate(Header(), -1, 0, kUQNewValue), kNoErr);
    EXPECT_EQ(QueueUpdate(Header(), 0, 99, kUQSynchronize), kNoErr);
    // Each of these events pairs one valid word with one that fits nothing, so neither word may be
    // relied on alone.
    m_loop.events.push_back({kUpdateQueueEvent, {m_loop.events.at(0).second[0], 4711, 0, 0, 0, 0, 0, 0}});
    m_loop.events.push_back({kUpdateQueueEvent, {4711, m_loop.events[0].second[1], 0, 0, 0, 0, 0, 0}});
    m_loop.HandleEvents();
    EXPECT_TRUE(m_viewers.told.empty());
    Write(7);
    m_loop.FireTimer();
    EXPECT_EQ(Operate<int32_t>(kSum), 7);
}

TEST_F(Updates, ComeFromManyThreads)
{
    constexpr int32_t kWrites = 2000;
    std::atomic<int32_t> running = 3;
    std::vector<std::thread> threads;
    struct Locked : Loop {
        MgErr PostUserEvent(CodeEvent code, const uint32_t (&args)[8], int32_t unique) override
        {
            const std::lock_guard held(lock);
            return Loop::PostUserEvent(code, args, unique);
        }
        void StartTimer(int32_t, uint32_t) override { isDue = true; }
        void KillTimer(int32_t) override {}
        std::mutex lock;
        std::atomic<bool> isDue = false;
    } loop;
    Component<IJQMain>::Provide(&loop);
    for (int32_t i = 0; i < 3; i++)
        threads.emplace_back([&] {
            for (int32_t value = 1; value <= kWrites; value++)
                Write(value);
            running--;
        });
    const auto work = [&] {
        std::vector<std::pair<int32_t, std::vector<uint32_t>>> events;
        {
            const std::lock_guard held(loop.lock);
            // The events are handled after the lock is released, since a handler that posts
            // another would otherwise wait for a mutex that its own thread holds.
            events.swap(loop.events);
        }
        for (const auto& [code, args] : events)
            HandleUpdateQueueEvent(args.data());
        // Clearing the flag before the flush keeps a timer that is started during it.
        if (loop.isDue.exchange(false))
            FlushUpdateBatch();
    };
    while (running)
        work();
    for (std::thread& thread : threads)
        thread.join();
    // The threads may have written after the last round took its events, so what they left is
    // handled here.
    work();
    // Each thread ends with 2000, so the last write of all is 2000 in whatever order they run.
    EXPECT_EQ(Operate<int32_t>(kSum), kWrites);
    Component<IJQMain>::Provide(&m_loop);
}

// -- With a rate

namespace {
struct BatchedUpdates : Updates {
    BatchedUpdates() : Updates("FPUpdateRate=250\n") {}
};
}  // namespace

TEST_F(BatchedUpdates, WaitForTheirTimer)
{
    const HeldClock clock;
    Write(1);
    EXPECT_TRUE(m_loop.events.empty());
    // The rate holds for the first update too, which without a rate gets its event at once.
    EXPECT_EQ(m_loop.delay, 250u);
    m_loop.FireTimer();
    EXPECT_EQ(Operate<int32_t>(kSum), 1);
}

// -- Panels that are opened later

TEST_F(Updates, TakeOverWhatTheCodeWroteBefore)
{
    m_unit->m_execution.SetDSFPHeapStatus(false, Recording::kOff);
    Write(12);
    EXPECT_TRUE(m_loop.events.empty());
    RefreshFPDCOs(Space(), false, Refreshed::kAll);
    EXPECT_EQ(Operate<int32_t>(kSum), 12);
    EXPECT_TRUE(m_viewers.told.empty());
    Write(13);
    // The value 12 was taken over by the refresh before, so kNews finds only the 13, and this time
    // the viewers are told.
    RefreshFPDCOs(Space(), true, Refreshed::kNews);
    EXPECT_EQ(m_viewers.told, std::vector<int32_t>{kSum});
}
