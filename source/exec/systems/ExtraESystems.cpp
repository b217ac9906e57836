// Extra execution systems: one for each outside thread that calls program units, and others for separate runs.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThMutex.h"
#include "exec/systems/ESystemTable.h"
#include <algorithm>
#include <utility>

ThMutex gExtraESystemRights;  // guards the next three variables, and the entries of extra systems in gESystems
static int32_t gNextAvailExtraESystem;
static int32_t gNExtraESystemsInUse;
static int32_t gWaitingForExtraESystem;
static ThEvent gExtraESystemReleased;
Shared<int32_t> gESystemsEverUsed = kStandardESystems;

constexpr int32_t kScarce = 120;
constexpr int32_t kLookAgainMs = 100;  // polling interval, because threads don't report that they end

static std::span<ESystem> ExtraESystems() { return std::span(gESystems).subspan(kStandardESystems); }
static int32_t PlaceOf(const ESystem& entry) { return int32_t(&entry - gESystems); }

void InitExtraESystems()
{
    OrThrow(ThMutexCreate(&gExtraESystemRights, "gExtraESystemRights"));
    OrThrow(ThEventCreate(&gExtraESystemReleased, 0, 0));
    gNExtraESystemsInUse = gWaitingForExtraESystem = 0;
    for (ESystem& entry : ExtraESystems()) {
        const int32_t place = PlaceOf(entry);
        entry.system.reset(NewESystem(kExtraESystem | place, kThCritical, 1));
        entry.alias = place;
        entry.nextFree = place + 1 < kESystems ? place + 1 : 0;
    }
    gNextAvailExtraESystem = kStandardESystems;
}

void UninitExtraESystems()
{
    gNextAvailExtraESystem = gNExtraESystemsInUse = 0;
    ThMutexDestroy(std::exchange(gExtraESystemRights, nullptr));
    if (gExtraESystemReleased)
        ThEventDestroy(std::exchange(gExtraESystemReleased, nullptr));
}

static ESystem* TakeFree()
{
    if (!gNextAvailExtraESystem)
        return nullptr;
    ESystem& entry = gESystems[gNextAvailExtraESystem];
    gNextAvailExtraESystem = entry.nextFree;
    entry.isTaken = true;
    gESystemsEverUsed = std::max(gESystemsEverUsed.Get(), PlaceOf(entry) + 1);
    DBG_REPORT(kDPrintf, "INC gNExtraESystemsInUse = " << ++gNExtraESystemsInUse);
    return &entry;
}

// Takes over the system of a thread that has ended without giving it back. The system is reused as it is.
static ESystem* TakeAbandoned()
{
    for (ESystem& entry : ExtraESystems()) {
        EContext* first = entry.system->Contexts()[0];
        if (entry.isTaken && first->task && SysThreadHasEnded(first->task)) {
            first->task = 0;
            return &entry;
        }
    }
    return nullptr;
}

// Clears everything that the last use has left. Call after taking the entry.
static void CleanUp(ESystem& entry)
{
    EndESystemThreads(entry.system.get(), "StopExtraESystem: waiting for thread ");
    for (EContext* runner : entry.system->Contexts()) {
        runner->threadLevel = kThCritical;
        runner->breakOutAll = 0;
        runner->task = 0;
    }
    entry.system->ShrinkTo(1);
}

static void GiveBack(ESystem& entry)
{
    ThMutexHolder lock(gExtraESystemRights);
    DBG_REPORT(kDPrintf, "DEC gNExtraESystemsInUse = " << --gNExtraESystemsInUse);
    entry.isTaken = false;
    entry.nextFree = std::exchange(gNextAvailExtraESystem, PlaceOf(entry));
    if (gWaitingForExtraESystem)
        ThEventSignal(gExtraESystemReleased);
}

static ESystem* TakeOrCountWaiting(bool wait)
{
    ThMutexHolder lock(gExtraESystemRights);
    ESystem* entry = TakeFree();
    if (!entry)
        entry = TakeAbandoned();
    if (!entry && wait)
        gWaitingForExtraESystem++;
    if (entry && gNextAvailExtraESystem && gWaitingForExtraESystem)
        ThEventSignal(gExtraESystemReleased);
    return entry;
}

static void StopWaiting()
{
    ThMutexHolder lock(gExtraESystemRights);
    gWaitingForExtraESystem--;
}

static ESystem* GetExtraESystem(bool wait)
{
    for (;;) {
        if (ESystem* entry = TakeOrCountWaiting(wait)) {
            CleanUp(*entry);
            return entry;
        }
        if (!wait)
            return nullptr;
        (void)ThEventWaitWithTimeout(gExtraESystemReleased, kLookAgainMs);
        StopWaiting();
    }
}

static EContext* BindThreadToExtraESystem(ThThread thread, bool ownsThread)
{
    return BindThreadToESystem(GetExtraESystem(true)->system.get(), thread, ownsThread);
}

EContext* GetEntryPointEC()
{
    if (EContext* runner = GetCurrentECTX())
        return runner;
    if (ThThread thread = ThThreadGetCurrent())
        return BindThreadToExtraESystem(thread, false);
    ThThread thread;
    return ThThreadRegisterCurrent(&thread) ? nullptr : BindThreadToExtraESystem(thread, true);
}

static bool AreScarce()
{
    ThMutexHolder lock(gExtraESystemRights);
    return gWaitingForExtraESystem > 0 || gNExtraESystemsInUse >= kScarce;
}

void ReleaseEntryPointEC(Bool32 force)
{
    EContext* runner = GetCurrentECTX();
    if (!runner || runner->systemClass != kExtraESystemClass)
        return;
    // Only the outermost call gives the system back: the outer calls still run on it.
    if (runner->running || runner->synchronous || runner->started)
        return;
    if (force || AreScarce())
        StopExtraESystem(runner->index);
}

int32_t StartNewExtraESystem() noexcept
{
    DBG_REPORT(kDPrintf, "calling GetExtraESystem()");
    ESystem* entry = GetExtraESystem(false);
    int32_t index = entry ? entry->system->index : -1;
    if (entry) {
        entry->system->Contexts()[0]->threadLevel = kThVeryHigh;
        if (StartESystemThreads(index)) {
            GiveBack(*entry);
            index = -1;
        }
    }
    DBG_REPORT(kDPrintf, "StartNewExtraESystem: ESystemIndex=" << index << ", " << DbgFmtHex(index));
    return index;
}

// Returns false if another thread is already ending this system.
static bool ClaimForEnd(ESystem& entry)
{
    ThMutexHolder lock(gExtraESystemRights);
    return std::exchange(entry.isTaken, false);
}

int32_t StopExtraESystem(int32_t index) noexcept
{
    DBG_REPORT(kDPrintf, "StopExtraESystem: ESystemIndex=" << index);
    if (!IsExtraESystem(index))
        return 1;
    ESystem& entry = gESystems[PlaceOf(index)];
    EContext* own = GetCurrentECTX();
    if (own && own->system == entry.system.get() && own->started) {
        // A thread can't wait for its own end. It ends after this clump, and its system is taken over when one is
        // needed.
        own->alive = 0;
        own->Interrupt();
        return 0;
    }
    if (!ClaimForEnd(entry))
        return 1;
    CleanUp(entry);
    GiveBack(entry);
    return 0;
}

MgErr SpecifyNumOfThreadsForExecSystem(EContext* runner, int32_t countOrDefault)
{
    const MgErr err = CodeOf([&] {
        ThMutexHolder lock(gExtraESystemRights);
        runner->system->GrowTo((countOrDefault > 0 ? countOrDefault : gDefNParallelExecs) + runner->system->standIns, runner->threadLevel);
    });
    return err ? err : StartESystemThreads(runner->index);
}
