/*
 * Eight threads take random steps on occurrences, handlers, cookies, notifiers and memory handles
 * until a deadline, and afterwards nothing may be left of them. The threads draw from common
 * pools, so a step often gets a value that another thread has just replaced and disposed of. A
 * pool swaps its slots atomically, and whoever takes an old value out disposes of it. Once the
 * threads are gone, Finish() empties the pools and shuts the module down, and the counts of
 * cookies, live objects and handles show whether each disposal happened.
 */
#include "core/lists/CookieJar.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Notifier.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThThread.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/LeakCheck.h"
#include "core/times/Clock.h"
#include "support/Sequences.h"
#include <cstdlib>
#include <deque>
#include <gtest/gtest.h>
#include <random>

namespace {

// Objects shared by eight threads. One thread may replace an object while others still use it.
template <class T> class SharedPool {
public:
    explicit SharedPool(size_t size) : m_slots(size) {}
    // Returns a copy that nothing protects: another thread may dispose of the value before the
    // caller uses it. It is zero while the slot is still empty.
    T Look(std::mt19937& random) { return m_slots[random() % m_slots.size()]; }
    template <class Dispose> void Replace(std::mt19937& random, T value, Dispose dispose)
    {
        Exchange(m_slots[random() % m_slots.size()], value, dispose);
    }
    template <class Dispose> void Clear(Dispose dispose)
    {
        for (auto& slot : m_slots)
            Exchange(slot, T(), dispose);
    }

private:
    template <class Dispose> static void Exchange(std::atomic<T>& slot, T value, Dispose dispose)
    {
        // The exchange gives an old value to one thread only, so two threads that replace the same
        // slot can't both dispose of it. Zero marks an empty slot, for which there is nothing to
        // dispose of.
        if (T old = slot.exchange(value))
            dispose(old);
    }

    // The number of slots stays fixed after construction, so threads can index without a lock.
    // Only the atomic values change.
    std::deque<std::atomic<T>> m_slots;
};

struct Object {
    std::atomic<bool> alive{true};
};

using namespace fq::jq::services;

// Lives on the stack of Publish(), so the reference counts do nothing. Its ID is the one that
// NewNotifier() asks for.
struct SoakEvent : INotificationEvent {
    int32_t AddRef() override { return 1; }
    int32_t Release() override { return 1; }
    uint32_t ID() const override { return 1; }
    INotificationEvent* Clone() const override { return nullptr; }
};

// Owned by its notifier alone, and deleted after the last delivery.
struct Subscriber : INotificationEventHandler {
    explicit Subscriber(std::atomic<int32_t>& live) : live(live) { live++; }
    ~Subscriber() override { live--; }
    int32_t AddRef() override { return 1; }
    int32_t Release() override
    {
        // References aren't counted: the first Release() deletes the subscriber, whatever AddRef()
        // was called before.
        delete this;
        return 0;
    }
    // Reads the counter through a member, so a delivery after the deletion would touch freed
    // memory. The counter includes this subscriber until its destructor runs.
    void Process(const INotificationEvent**, unsigned int) override { EXPECT_GT(live, 0); }
    std::atomic<int32_t>& live;
};

class Soak {
public:
    Soak()
    {
        EXPECT_EQ(m_jar.Create(), kNoErr);
        EXPECT_EQ(InitNotifireModule(), kNoErr);
    }

    void Run(uint32_t seed, uint32_t end)
    {
        std::mt19937 random(seed);
        // The clock is read only once per hundred steps. MillisecCmp() takes a signed difference,
        // so a deadline beyond the wrap of the counter still works.
        while (MillisecCmp(end, MilliSecs()) > 0 || !m_callbacks)  // on a slow machine, the time may be over before the first callback
            for (int i = 0; i < 100; i++)
                Step(random);
        ProcessThreadOccurrences();
    }

    void Finish()
    {
        // Runs when no thread uses the pools any more. Handlers go before the occurrences they
        // were made for. The live count can reach 0 only after the cookies and the notifiers are
        // cleared, because it covers both objects and subscribers, and the jar is asked for its
        // size before it is disposed of.
        m_handlers.Clear(DisposeHandler);
        m_occurrences.Clear(DisposeOccurrence);
        m_cookies.Clear([this](uint32_t cookie) { Release(cookie); });
        m_memory.Clear(DisposeMemory);
        m_notifiers.Clear(DisposeNotifier);
        UninitNotifierModule();
        EXPECT_EQ(m_jar.Size(), 0);
        EXPECT_EQ(m_liveObjects, 0);
        m_jar.Dispose();
    }

    uint64_t Callbacks() const { return m_callbacks; }

private:
    static void DisposeHandler(uint32_t handler) { EXPECT_EQ(DeallocOccurHdlr(handler), kNoErr); }
    static void DisposeOccurrence(uint32_t occurrence) { EXPECT_EQ(DeallocOccur(occurrence), kNoErr); }
    static void DisposeMemory(UHandle handle) { EXPECT_EQ(DSDisposeHandle(handle), kNoErr); }
    static void DisposeNotifier(uint32_t notifier) { EXPECT_EQ(DestroyNotifier(notifier), kNoErr); }
    static void Count(void* callbacks) { ++*static_cast<std::atomic<uint32_t>*>(callbacks); }

    void Use(uint32_t cookie, int32_t release = 1)  // release: 2 also gives back the creator's reference
    {
        Object* object;
        // Acquiring adds a reference that keeps the object alive until it is released below. A
        // stale cookie ends here, with no reference to give back.
        if (!m_jar.AcquireCookieInfo(cookie, &object))
            return;
        EXPECT_TRUE(object->alive);
        // ReleaseCookie() returns the count from before the release, so 1 means that this was the
        // last reference. A new cookie has 1 and acquiring makes it 2: with release = 2 the calls
        // return 2 and 1, and the second destroys the object. If another thread holds it too, they
        // return 3 and 2, and that thread destroys it.
        while (release-- > 0)
            if (m_jar.ReleaseCookie(cookie) == 1)
                Destroy(object);
    }
    void Release(uint32_t cookie) { Use(cookie, 2); }
    void Destroy(Object* object)
    {
        // Cleared before the deletion, so that the check in Use() has a chance to notice an object
        // that is used too late.
        object->alive = false;
        delete object;
        m_liveObjects--;
    }
    uint32_t NewNotifier()
    {
        const std::vector<uint32_t> events{1};
        // The notifier takes over the subscriber and deletes it through Release().
        return CreateNotifier(new Subscriber(m_liveObjects), &events);
    }
    static void Publish()
    {
        SoakEvent event;
        BroadcastNotificationEvent(&event, 0, 0);
    }
    uint32_t NewObject()
    {
        m_liveObjects++;
        return m_jar.NewCookie(new Object);
    }

    // Takes a random step. Cookies may be stale: the calls have to refuse them, without any other effect.
    void Step(std::mt19937& random)
    {
        uint32_t occurrence = m_occurrences.Look(random), handler = m_handlers.Look(random);
        // The values 14 and 15 both fall to the default, so Occur() is twice as likely as any
        // other step.
        switch (random() % 16) {
        case 0: m_occurrences.Replace(random, AllocOccur(), DisposeOccurrence); break;
        case 1: m_handlers.Replace(random, AllocOccurHdlr(occurrence, Count, &m_callbacks), DisposeHandler); break;
        case 2: m_handlers.Replace(random, AllocOccurHdlrStrict(occurrence, Count, &m_callbacks), DisposeHandler); break;
        case 3: m_cookies.Replace(random, NewObject(), [this](uint32_t cookie) { Release(cookie); }); break;
        case 4: m_memory.Replace(random, DSNewHandle(random() % 200), DisposeMemory); break;
        case 5: Use(m_cookies.Look(random)); break;
        case 6: (void)OnOccurrence(handler, random() % 2); break;
        case 7: (void)OnOccurrenceWithTimeout(handler, random() % 2, random() % 5); break;
        case 8: (void)CancelOnOccur(handler); break;
        case 9: (void)OccurAtTime(occurrence, MilliSecs() + random() % 5); break;
        case 10: (void)InterruptSafeOccur(occurrence); break;
        case 11: ProcessThreadOccurrences(); break;
        case 12: m_notifiers.Replace(random, NewNotifier(), DisposeNotifier); break;
        case 13: Publish(); break;
        default: (void)Occur(occurrence); break;
        }
    }

    RefCountedCookieJar<Object*> m_jar;
    SharedPool<uint32_t> m_occurrences{20}, m_handlers{40}, m_cookies{10}, m_notifiers{5};
    SharedPool<UHandle> m_memory{50};
    std::atomic<int32_t> m_liveObjects{0};
    std::atomic<uint32_t> m_callbacks{0};
};

TEST(CoreSoak, EightThreadsLeaveNothingBehind)
{
    const uint32_t end = MilliSecs() + uint32_t(TimeToRun(std::chrono::milliseconds(300)).count());
    uint32_t handles = HandlesInUse();
    ASSERT_EQ(OccurrenceManagerService()->Init(), kNoErr);
    Soak soak;
    {
        // The threads have a scope of their own, so they are gone before Finish() empties the
        // pools they use.
        std::deque<EngineThread> threads;
        for (uint32_t seed = 0; seed < 8; seed++)
            threads.emplace_back([&soak, seed, end] { soak.Run(seed, end); });
    }
    soak.Finish();
    // Listens only from here on, so just the lines written during Uninit() are searched for
    // leftovers.
    DebugLines lines;
    OccurrenceManagerService()->Uninit();
    for (const DebugLine& line : lines.Take())
        EXPECT_EQ(line.text.find("leftover"), std::string::npos) << line.text;
    EXPECT_EQ(HandlesInUse(), handles);
    EXPECT_GT(soak.Callbacks(), 0u);
}

}  // namespace
