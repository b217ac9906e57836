/*
 * Continues deep recursion on freshly mapped stacks within the same thread. HasStackLeft compares
 * the current frame with a floor kept per thread. RunOnNewStack maps memory, prepares a context
 * for it and switches there; RunAway then runs the task and switches back. The floor is exchanged
 * for that time, so that checks inside the task measure the new stack, and nested calls restore
 * their floors in reverse order.
 */
#include "platform/StackRoom.h"
#include <new>
#include <pthread.h>
#include <sys/mman.h>
#include <ucontext.h>
#include <utility>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
constexpr size_t kFrames = 4;  // builds with sanitizers have larger frames
#else
constexpr size_t kFrames = 1;
#endif

// kReserve: the most that is used between two checks, such as for a value with all its clusters, compiled
// code or a report.
static constexpr size_t kReserve = kFrames * (64 << 10), kNewStack = kFrames * (512 << 10), kGuard = 64 << 10;

static constexpr int32_t kMostStacks = 64;  // per thread; deeper recursion is taken to be endless
static constinit thread_local int32_t gStacks = 0;

constinit thread_local uintptr_t gStackFloor = UINTPTR_MAX;  // the thread hasn't asked yet

static uintptr_t FloorOfThread()
{
    pthread_attr_t attributes;
    void* start = nullptr;
    size_t size = 0;
    // A floor of 0 lets all later checks succeed, so a thread whose stack is unknown stays on it.
    if (pthread_getattr_np(pthread_self(), &attributes))
        return 0;
    pthread_attr_getstack(&attributes, &start, &size);
    pthread_attr_destroy(&attributes);
    return reinterpret_cast<uintptr_t>(start) + kReserve;
}

bool HasStackLeft()
{
    if (gStackFloor == UINTPTR_MAX)
        gStackFloor = FloorOfThread();
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) > gStackFloor;
}

namespace {

class StackMemory {
public:
    StackMemory() : m_start(gStacks < kMostStacks ? mmap(nullptr, kGuard + kNewStack, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) : MAP_FAILED)
    {
        // The destructor doesn't run after this throw, so the count must still be unchanged here.
        if (m_start == MAP_FAILED)
            throw std::bad_alloc();
        // Stacks grow down, so an overflow hits these lowest 64 KB and faults instead of
        // overwriting other memory.
        mprotect(m_start, kGuard, PROT_NONE);
        gStacks++;
    }
    ~StackMemory()
    {
        munmap(m_start, kGuard + kNewStack);
        gStacks--;
    }
    StackMemory(const StackMemory&) = delete;
    StackMemory& operator=(const StackMemory&) = delete;
    char* Start() const { return static_cast<char*>(m_start) + kGuard; }

private:
    void* const m_start;
};

// Runs a task on another stack. The sanitizer must be told of each change of stacks.
struct Excursion {
    const std::function<void()>* task;
    ucontext_t home, away;
    const void* homeStack = nullptr;
    size_t homeSize = 0;

    void Arrive()
    {
#ifdef __SANITIZE_ADDRESS__
        __sanitizer_finish_switch_fiber(nullptr, &homeStack, &homeSize);
#endif
    }
    void Leave()
    {
#ifdef __SANITIZE_ADDRESS__
        // Null tells the sanitizer that this stack is left for good.
        __sanitizer_start_switch_fiber(nullptr, homeStack, homeSize);
#endif
        swapcontext(&away, &home);
    }
    void Go([[maybe_unused]] const StackMemory& memory)
    {
#ifdef __SANITIZE_ADDRESS__
        void* frames = nullptr;
        __sanitizer_start_switch_fiber(&frames, memory.Start(), kNewStack);
#endif
        swapcontext(&home, &away);
#ifdef __SANITIZE_ADDRESS__
        __sanitizer_finish_switch_fiber(frames, nullptr, nullptr);
#endif
    }
};

}  // namespace

static constinit thread_local Excursion* gDeparting = nullptr;

static void RunAway()
{
    // makecontext passes only int arguments, so the pointer comes through a variable of the
    // thread.
    Excursion* const excursion = std::exchange(gDeparting, nullptr);
    excursion->Arrive();
    (*excursion->task)();
    // Control must not come back here: with a null uc_link, returning from this function would end
    // the thread.
    excursion->Leave();
}

void RunOnNewStack(const std::function<void()>& task)
{
    const StackMemory memory;
    Excursion excursion{&task, {}, {}};
    getcontext(&excursion.away);
    excursion.away.uc_stack.ss_sp = memory.Start();
    excursion.away.uc_stack.ss_size = kNewStack;
    excursion.away.uc_link = nullptr;
    makecontext(&excursion.away, RunAway, 0);
    gDeparting = &excursion;
    // Without sanitizers, 512 - 64 = 448 KB lie above the new floor.
    const uintptr_t floor = std::exchange(gStackFloor, reinterpret_cast<uintptr_t>(memory.Start()) + kReserve);
    excursion.Go(memory);
    gStackFloor = floor;
}
