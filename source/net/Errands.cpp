#include "net/Errands.h"
#include "components/PostWork.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/signals/Occurrence.h"
#include "core/threads/Lock.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "core/times/Clock.h"
#include "net/NCAddr.h"
#include "platform/Tasks.h"
#include <algorithm>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace {

struct Errand {
    std::function<void()> work, afterwards;
};
using ErrandPtr = std::unique_ptr<Errand>;

class Errands {
public:
    explicit Errands(int32_t mostThreads) : m_mostThreads(mostThreads) {}
    void Add(ErrandPtr errand);  // throws std::bad_alloc
    bool AreDone();
    bool HaveThreadsEnded();
    void LetThreadsStay(bool stay);  // otherwise each thread ends when no errand waits

private:
    using Hold = std::unique_lock<Lock<"errands">>;
    static int32_t Run(void* self);
    void NoteThread();
    void Serve(bool waitsForMore);
    ErrandPtr Next(bool waitsForMore);
    bool WaitForNext(Hold& hold);
    void WakeOne(Hold& hold);

    Lock<"errands"> m_lock;
    std::deque<ErrandPtr> m_waiting;
    const int32_t m_mostThreads;
    int32_t m_threads = 0, m_idle = 0;  // number of all threads, and of those that wait for an errand
    std::vector<int32_t> m_tasks;  // tasks of all threads, including those that are about to end
    ThEvent m_news = nullptr;  // wakes an idle thread; null until a thread has been idle
    bool m_mayStay = false;
};

}  // namespace

static void Report(ErrandPtr errand) { errand->afterwards(); }

// Posts the errand's end to the main loop. Tries for a second, because other code waits for it. If that fails the engine has ended, and no
// code waits any more.
static void Tell(ErrandPtr errand)
{
    const LettingGo reserve;
    for (int32_t tries = 0; tries < 100; tries++, ThSleep(10))
        if (!PostWork<Report>({}, std::move(errand)))
            return;
}

// Waits for the next errand. Returns false if the thread isn't needed any more. Up to 8 threads are kept for good, because on a PC the
// emulator never frees all memory of a thread.
bool Errands::WaitForNext(Hold& hold)
{
    constexpr int32_t kStayForGood = 8, kOthersStayMs = 60'000;
    if (!m_mayStay || (!m_news && ThEventCreate(&m_news, 0, false)))
        return false;
    m_idle++;
    hold.unlock();
    const bool isLong = ThEventWaitWithTimeout(m_news, kOthersStayMs);
    hold.lock();
    m_idle--;
    return !m_waiting.empty() || (m_mayStay && (!isLong || m_threads <= kStayForGood));
}

// Returns null if the thread has to end.
ErrandPtr Errands::Next(bool waitsForMore)
{
    ErrandPtr next;
    Hold hold(m_lock);
    while (waitsForMore && m_waiting.empty() && WaitForNext(hold)) {}
    if (m_waiting.empty()) {
        m_threads--;
    } else {
        next = std::move(m_waiting.front());
        m_waiting.pop_front();
    }
    if (!m_waiting.empty() || !m_mayStay)
        WakeOne(hold);
    return next;
}

// Wakes an idle thread, which wakes the next one if more errands wait. Releases the lock.
void Errands::WakeOne(Hold& hold)
{
    const bool isAnyIdle = m_idle;
    hold.unlock();
    if (isAnyIdle)
        (void)ThEventSignal(m_news);
}

void Errands::LetThreadsStay(bool stay)
{
    Hold hold(m_lock);
    m_mayStay = stay;
    WakeOne(hold);
}

void Errands::Serve(bool waitsForMore)
{
    while (ErrandPtr errand = Next(waitsForMore)) {
        (void)CodeOf([&] { errand->work(); });
        if (errand->afterwards)
            Tell(std::move(errand));
    }
}

bool Errands::AreDone()
{
    const std::lock_guard hold(m_lock);
    return m_waiting.empty() && m_threads == m_idle;
}

bool Errands::HaveThreadsEnded()
{
    const std::lock_guard hold(m_lock);
    return !m_threads && m_waiting.empty() && std::ranges::all_of(m_tasks, SysThreadHasEnded);
}

void Errands::NoteThread()
{
    const std::lock_guard hold(m_lock);
    std::erase_if(m_tasks, SysThreadHasEnded);
    m_tasks.push_back(taskIdSelf());
}

int32_t Errands::Run(void* self)
{
    auto* const errands = static_cast<Errands*>(self);
    (void)CodeOf([=] { errands->NoteThread(); });
    errands->Serve(true);
    ThThreadDestroy(ThThreadGetCurrent());  // no other thread waits for this one to end
    return 0;
}

void Errands::Add(ErrandPtr errand)
{
    Hold hold(m_lock);
    m_waiting.push_back(std::move(errand));
    const bool needsThread = int32_t(m_waiting.size()) > m_idle && m_threads < m_mostThreads;
    m_threads += needsThread;
    WakeOne(hold);
    ThThread thread = nullptr;
    if (needsThread && ThThreadCreate(&thread, Run, this, "Quormex Errand Thread"))
        Serve(false);  // without a new thread the caller's does the work: slow, but no errand is lost
}

static Errands& ErrandsOf(ErrandFor whom)
{
    // Separate threads for each group, so that a newcomer waits only for the look-up of its own name, unless many come at once. Never
    // deleted, because a look-up may outlast the engine. Each unreachable station of a data feed may occupy a thread for long.
    static Errands* const errands = new Errands[]{Errands(64), Errands(64), Errands(8), Errands(1000), Errands(1), Errands(1)};
    return errands[int32_t(whom)];
}

void SendOnErrand(std::function<void()> work, OrNull<std::function<void()>> afterwards, ErrandFor whom)
{
    ErrandsOf(whom).Add(ErrandPtr(new Errand{std::move(work), std::move(afterwards)}));
}

template <class Test> static bool Await(int32_t limitMs, Test test)
{
    const uint32_t begin = MilliSecs();
    while (!test()) {
        if (int32_t(MilliSecs() - begin) >= limitMs)
            return false;
        ThSleep(1);
    }
    return true;
}

bool AwaitErrands(ErrandFor whom, int32_t limitMs)
{
    return Await(limitMs, [&] { return ErrandsOf(whom).AreDone(); });
}

static constinit bool gThreadsStay = false;  // used only by the main thread

bool AwaitErrandThreads(ErrandFor whom, int32_t limitMs)
{
    ErrandsOf(whom).LetThreadsStay(false);
    const bool haveEnded = Await(limitMs, [&] { return ErrandsOf(whom).HaveThreadsEnded(); });
    ErrandsOf(whom).LetThreadsStay(gThreadsStay);
    return haveEnded;
}

void LetErrandThreadsStay(bool stay)
{
    constexpr int32_t kTimeToEndMs = 1000;
    constexpr ErrandFor kAll[] = {ErrandFor::kPrograms, ErrandFor::kNewcomers, ErrandFor::kDevices, ErrandFor::kFeeds,
                                  ErrandFor::kSearches, ErrandFor::kTagDrivers};
    gThreadsStay = stay;
    for (const ErrandFor whom : kAll)
        ErrandsOf(whom).LetThreadsStay(stay);
    for (const ErrandFor whom : kAll)
        if (!stay && ErrandsOf(whom).AreDone())
            (void)AwaitErrandThreads(whom, kTimeToEndMs);
}

namespace {

// A question for the address of a machine. It is answered when the name has been looked up, or when the time is over.
class AddressQuestion {
public:
    AddressQuestion(ConstPStr machine, AddressAnswer answer) : m_machine(machine, machine + 1 + machine[0]), m_answer(std::move(answer)) {}
    ~AddressQuestion() { OccurWaitDispose(&m_limit); }
    AddressQuestion(const AddressQuestion&) = delete;

    MgErr StartClock(int32_t timeoutMs)
    {
        const MgErr err = OccurWaitCreate(&m_limit, [](void* self) { static_cast<AddressQuestion*>(self)->Answer(kNetTimeoutErr); }, this);
        return err ? err : OccurWaitStart(&m_limit, timeoutMs);
    }
    // Runs on another thread than the main loop's.
    void LookUp() { m_err = NCStrToIPs(reinterpret_cast<ConstPStr>(m_machine.data()), &m_ip); }
    void Answer() { Answer(m_err); }

private:
    void Answer(MgErr err)
    {
        OccurWaitCancel(&m_limit);
        if (const AddressAnswer answer = std::exchange(m_answer, nullptr))
            answer(err, err ? 0 : m_ip);
    }

    const std::string m_machine;
    AddressAnswer m_answer;  // null once it has been called
    OccurWait m_limit = {};
    MgErr m_err = kMemErr;
    uint32_t m_ip = 0;
};

}  // namespace

MgErr AskForAddress(OrNull<ConstPStr> machineOrOwn, uint32_t* ip, int32_t timeoutMs, AddressAnswer answer)
{
    if (!NCHasToLookUp(machineOrOwn))
        return NCStrToIPs(machineOrOwn, ip);
    const auto question = std::make_shared<AddressQuestion>(machineOrOwn, std::move(answer));
    if (const MgErr err = question->StartClock(timeoutMs))
        return err;
    SendOnErrand([=] { question->LookUp(); }, [=] { question->Answer(); });
    return kInProgressErr;
}
