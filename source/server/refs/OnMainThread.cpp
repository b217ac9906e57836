#include "server/refs/OnMainThread.h"
#include "components/PostWork.h"
#include "context/TargetExecBehavior.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "core/threads/ThThread.h"
#include "exec/outside/NestedCall.h"
#include "platform/Modules.h"
#include <algorithm>
#include <iterator>
#include <vector>

// -- Work whose callers wait. The engine's end has to reach them

namespace {

struct Waiting {
    Lock<"OnMainThread"> lock;
    MainThreadEnd end = kMainThreadWorks;
    std::atomic<bool> refusesStopped = false;  // true: stopped clumps can't add work for the outermost loop
    std::vector<MainThreadWorkPtr> all;

    bool IsOverFor(const MainThreadWork& work) const { return end == kServerEnds || (end == kMainLoopHasEnded && work.EndsWithMainLoop()); }
};

Waiting& TheWaiting()
{
    static Waiting waiting;
    return waiting;
}

// Adds the work to the list. Returns ifEngineEnds if the engine no longer does such work.
MgErr Add(MainThreadWork* work, MainThreadWork::Place place, MgErr ifEngineEnds)
{
    Waiting& waiting = TheWaiting();
    const std::lock_guard hold(waiting.lock);
    if (waiting.IsOverFor(*work))
        return ifEngineEnds;
    if (waiting.refusesStopped && place == MainThreadWork::kAtRootLevel && IsCurrentClumpStopped())
        return kFailureErr;
    waiting.all.emplace_back(work);
    return kNoErr;
}

void Remove(const MainThreadWork* work)
{
    Waiting& waiting = TheWaiting();
    const std::lock_guard hold(waiting.lock);
    const auto found = std::ranges::find_if(waiting.all, [=](const MainThreadWorkPtr& one) { return one.Get() == work; });
    if (found == waiting.all.end())
        return;
    std::swap(*found, waiting.all.back());
    waiting.all.pop_back();  // the caller also has a reference to it
}

}  // namespace

void EndMainThreadWork(MainThreadEnd end)
{
    std::vector<MainThreadWorkPtr> ending;
    {
        Waiting& waiting = TheWaiting();
        const std::lock_guard hold(waiting.lock);
        waiting.end = end;
        std::ranges::copy_if(waiting.all, std::back_inserter(ending), [&](const MainThreadWorkPtr& work) { return waiting.IsOverFor(*work); });
    }
    for (const MainThreadWorkPtr& work : ending)
        work->GiveUp();
}

void StartMainThreadWork()
{
    Waiting& waiting = TheWaiting();
    const std::lock_guard hold(waiting.lock);
    waiting.end = kMainThreadWorks;
}

void DoRootLoopWork()
{
    std::vector<MainThreadWorkPtr> works;
    {
        Waiting& waiting = TheWaiting();
        const std::lock_guard hold(waiting.lock);
        waiting.refusesStopped = true;
        std::ranges::copy_if(waiting.all, std::back_inserter(works), [](const MainThreadWorkPtr& work) { return work->WaitsForRootLoop(); });
    }
    for (const MainThreadWorkPtr& work : works)
        if (work->WaitsForRootLoop())  // the work before it may have let this one be done already
            work->DoInPlaceOfRootLoop();
}

void EndRootLoopWork()
{
    Waiting& waiting = TheWaiting();
    const std::lock_guard hold(waiting.lock);
    waiting.refusesStopped = false;
}

int32_t MustWaitForRootLoop()
{
    IJQMain& main = Component<IJQMain>::Get();
    return !main.WIsAtRootLevel() && (!TheWaiting().refusesStopped || main.IgnoreDueToNestingFlags(main.WLoopMask(kOutermostUnlessLoading)));
}

// -- The work

MainThreadWork::~MainThreadWork()
{
    if (m_answered)
        ThEventDestroy(m_answered);
}

void MainThreadWork::Try()
{
    if (!Begin())
        return;
    const MgErr err = CodeOf([&] { return Do(); });
    if (err != kInProgressErr)
        Answer(err);
}

void MainThreadWork::DoInPlaceOfRootLoop()
{
    if (m_clump && IsStopped(*m_clump))
        return Answer(kFailureErr);
    const NestedCall standsInForRootLoop;
    Try();
}

void MainThreadWork::Answer(MgErr err)
{
    if (std::exchange(m_isOver, true))
        return;
    m_result = err;
    ThEventSignal(m_answered);
}

void MainThreadWork::GiveUp()
{
    if (m_isOver)
        return;
    Forget();
    m_wasGivenUp = true;
    Answer(kFailureErr);
}

void MainThreadWork::TryPosted(MainThreadWork* postedGivenAway)
{
    const MainThreadWorkPtr work(postedGivenAway);
    work->Release();  // releases the reference that the posted event had
    if (!work->m_isOver)
        work->Try();
}

bool MainThreadWork::Post()
{
    AddRef();
    const MgErr err = PostWork<TryPosted>({.disturbs = m_place == kAtRootLevel ? Disturbs::kEvents : Disturbs::kNothing}, this);
    if (err)
        Release();
    m_isPosted = !err;
    return !err;
}

void MainThreadWork::WaitHere()
{
    constexpr int32_t kPumpEveryMs = 10;
    while (!m_isOver) {
        ThMsgPump(1);
        if (!m_isOver && IsMainLoopEnding())
            GiveUp();
        else if (!m_isOver)
            (void)ThEventWaitWithTimeout(m_answered, kPumpEveryMs);
    }
}

// Waits for the answer. Gives up if the main thread is loading or unloading a library whose own code waits for this caller: the work would
// never begin.
void MainThreadWork::AwaitAnswer()
{
    constexpr int32_t kPatienceMs = 5000;
    const auto changingLibrary = [this] { return m_clump ? LibraryChange() : LibraryChangeIn(gJQThIds[0] ? gJQThIds[0]->sysThread : 0); };
    for (uint32_t seen = changingLibrary().number; ThEventWaitWithTimeout(m_answered, kPatienceMs);) {
        const LibraryChange library = changingLibrary();
        if (library.number && library.number == std::exchange(seen, library.number) && Begin()) {
            DBG_REPORT(kDWarn, library.name.c_str() << " takes long to start or to end. Perhaps it waits for a thread that calls the engine: that call fails");
            m_wasGivenUp = true;
            return;
        }
    }
}

MgErr MainThreadWork::Run(Place place, MgErr ifEngineEnds)
{
    const MainThreadWorkPtr holder(this);
    m_place = place;
    const bool isHere = ThIsStartUpThread();
    if (isHere && place == kAtRootLevel && !Component<IJQMain>::Get().WIsAtRootLevel()) {
        DBG_REPORT(kDWarn, "CIntCallServerInUserThread : Call would have deadlocked because of rootloop so failed instead.");
        return kFailureErr;
    }
    if (const MgErr err = ThEventCreate(&m_answered, 0, 0))
        return err;
    if (isHere) {
        // The answer needs the event loops, and perhaps the outermost one: the other engine may first ask this one for something. Work that
        // is posted from here on belongs to this call.
        const NestedCall standsInForRootLoop;
        Try();
        WaitHere();
    } else {
        m_clump = GetCurrentQElement();
        if (const MgErr err = Add(this, place, ifEngineEnds))
            return err;
        const bool isPosted = Post();
        if (isPosted)
            AwaitAnswer();
        Remove(this);
        if (!isPosted)
            return kMemErr;
    }
    return m_wasGivenUp ? ifEngineEnds : m_result;
}

// -- References

namespace {

class Opening final : public MainThreadWork {
public:
    explicit Opening(const std::function<OpenedRef()>& open) : m_open(open) {}
    MgErr Do() override { return m_opened = m_open(), kNoErr; }
    const OpenedRef& Opened() const { return m_opened; }

private:
    const std::function<OpenedRef()>& m_open;  // belongs to the caller, which waits for this call
    OpenedRef m_opened;
};

}  // namespace

OpenedRef OpenOnMainThread(const std::function<OpenedRef()>& open)
{
    const CountedPtr<Opening> opening(new Opening(open));
    const MgErr err = opening->Run(MainThreadWork::kInAnyLoop, kStoppedErr);
    return err ? OpenedRef{err, 0} : opening->Opened();
}
