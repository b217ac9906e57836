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
    void Add(ErrandPtr errand);  // std::bad_alloc
    bool AreDone();
    bool DoAnyWait()
    {
        const std::lock_guard hold(m_lock);
        return !m_waiting.empty();
    }

private:
    static int32_t Run(void* self);
    void NoteThread();
    void Serve();
    ErrandPtr Next();

    Lock<"errands"> m_lock;
    std::deque<ErrandPtr> m_waiting;
    const int32_t m_mostThreads;
    int32_t m_threads = 0;  // each ends when nothing waits
    std::vector<int32_t> m_tasks;  // the same, and those that are about to end
};

}  // namespace

static void Report(ErrandPtr errand) { errand->afterwards(); }

// Somebody waits for it. What can't be told for a second is never asked for: the engine has ended.
static void Tell(ErrandPtr errand)
{
    const LettingGo reserve;
    for (int32_t tries = 0; tries < 100; tries++, ThSleep(10))
        if (!PostWork<Report>({}, std::move(errand)))
            return;
}

ErrandPtr Errands::Next()
{
    const std::lock_guard hold(m_lock);
    if (m_waiting.empty()) {
        m_threads--;
        return nullptr;
    }
    ErrandPtr next = std::move(m_waiting.front());
    m_waiting.pop_front();
    return next;
}

void Errands::Serve()
{
    while (ErrandPtr errand = Next()) {
        (void)CodeOf([&] { errand->work(); });
        if (errand->afterwards)
            Tell(std::move(errand));
    }
}

bool Errands::AreDone()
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
    errands->Serve();
    ThThreadDestroy(ThThreadGetCurrent());  // nobody waits for it
    return 0;
}

void Errands::Add(ErrandPtr errand)
{
    bool needsThread = false;
    {
        const std::lock_guard hold(m_lock);
        m_waiting.push_back(std::move(errand));
        needsThread = m_threads < m_mostThreads;
        m_threads += needsThread;
    }
    ThThread thread = nullptr;
    if (needsThread && ThThreadCreate(&thread, Run, this, "Quormex Errand Thread"))
        Serve();  // slow, but nobody is forgotten
}

static Errands& ErrandsOf(ErrandFor whom)
{
    // Each newcomer waits for his own name only, unless a crowd comes. For ever: a look-up may outlast the engine.
    static Errands* const errands = new Errands[]{Errands(8), Errands(64), Errands(8), Errands(64)};
    return errands[int32_t(whom)];
}

void SendOnErrand(std::function<void()> work, OrNull<std::function<void()>> afterwards, ErrandFor whom)
{
    ErrandsOf(whom).Add(ErrandPtr(new Errand{std::move(work), std::move(afterwards)}));
}

bool DoErrandsWait(ErrandFor whom) { return ErrandsOf(whom).DoAnyWait(); }

bool AwaitErrands(ErrandFor whom, int32_t limitMs)
{
    const uint32_t begin = MilliSecs();
    while (!ErrandsOf(whom).AreDone()) {
        if (int32_t(MilliSecs() - begin) >= limitMs)
            return false;
        ThSleep(1);
    }
    return true;
}

namespace {

// Its answer comes from who looks the name up, or when the time is over.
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
    void LookUp() { m_err = NCStrToIPs(reinterpret_cast<ConstPStr>(m_machine.data()), &m_ip); }  // not on the main loop
    void Answer() { Answer(m_err); }

private:
    void Answer(MgErr err)
    {
        OccurWaitCancel(&m_limit);
        if (const AddressAnswer answer = std::exchange(m_answer, nullptr))
            answer(err, err ? 0 : m_ip);
    }

    const std::string m_machine;
    AddressAnswer m_answer;  // null: it has come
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
