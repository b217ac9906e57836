/*
 * Times two steps of the variable engine against the standard library: copying the 8 bytes of a
 * variable in place, and getting from a refnum to its object. Each runs with 1 and with 4 threads.
 * What the threads share sits in static locals, built by the first thread that arrives. For the
 * copy they share one record, but each opens its own node on it and disposes of it after the loop.
 */
#include "links/StandardKinds.h"
#include "variables/StartedVariables.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "variables/nodes/GlobalRunTime.h"
#include "variables/nodes/InterfaceRegistry.h"
#include "variables/nodes/NodeRecord.h"
#include "variables/nodes/NodeRoutines.h"
#include "variables/objects/OpenRefnums.h"
#include <benchmark/benchmark.h>
#include <cstring>
#include <map>
#include <shared_mutex>
#include <unordered_map>

using namespace fq::variable;

// -- A variable of the engine: take it, copy 8 bytes, give it back

namespace {

struct OneVariable {
    OneVariable()
    {
        StartVariables();
        // Static because its address is handed on, and so stays valid after the constructor has
        // returned.
        static constexpr uint8_t kNoTimestamps = 0;
        IVariableRunTimeBase* const interface = VariableRunTimeInterfaceRegistry::lookup(GlobalRunTimeInterface().GetID());
        void* data = nullptr;
        (void)interface->InitConfigVolatileData(GetfD(), nullptr, "Level", &kNoTimestamps, &data);
        // Takes the same interface that has just made the data for one double.
        record = MakeRecord("Level", interface, &kNoTimestamps, data);
    }
    SmartPtr<VariableRunTimeRecord> record;
};

}  // namespace

// The node comes first, then the address of its data, which is asked for only once. The bytes are
// read only between Acquire and Release.
static void VariableInPlace(benchmark::State& state)
{
    static const OneVariable* const variable = new OneVariable;
    NodeData* node;
    void* data;
    (void)SharedVariableInit(0, 0, 0, nullptr, variable->record.get(), &node);
    (void)SharedVariableDataPointerInit(node, &data);
    double value = 0;
    for (auto _ : state) {
        (void)SharedVariableDataPointerAcquire(node);
        std::memcpy(&value, data, sizeof value);
        (void)SharedVariableDataPointerRelease(node);
        benchmark::DoNotOptimize(value);
    }
    (void)SharedVariableDispose(node);
}
BENCHMARK(VariableInPlace)->Name("read a variable of the engine/ours")->Threads(1)->Threads(4)->UseRealTime();

// Lock and datum are static, so 4 threads compete for one mutex and copy one after another.
static void VariableInPlace_StdMutex(benchmark::State& state)
{
    static std::mutex lock;
    static double datum = 1;
    double value = 0;
    for (auto _ : state) {
        const std::lock_guard hold(lock);
        std::memcpy(&value, &datum, sizeof value);
        benchmark::DoNotOptimize(value);
    }
}
BENCHMARK(VariableInPlace_StdMutex)->Name("read a variable of the engine/peer")->Threads(1)->Threads(4)->UseRealTime();

// -- From a refnum to what it stands for

namespace {
// Has no data of its own and nothing to close, so the time goes to the lookup and the reference
// count.
struct Thing : RefCountedObject {
    void close(JQStatus&) {}
};
constexpr uint32_t kThings = 100;
}  // namespace

static void FindRefnum(benchmark::State& state)
{
    static dynamic::OpenRefnums<Thing>* const refnums = [] {
        auto* const made = new dynamic::OpenRefnums<Thing>;
        for (uint32_t i = 0; i < kThings; i++)
            made->Add(new Thing);
        return made;
    }();
    // Each thread starts at another place: thread 3 asks for 4, 5 and so on to 100, then for 1. As
    // % binds before +, the number stays within 1 to 100 and is never 0.
    uint32_t refnum = state.thread_index();
    for (auto _ : state)
        benchmark::DoNotOptimize(refnums->Find(1 + refnum++ % kThings).get());
}
BENCHMARK(FindRefnum)->Name("use what a refnum stands for/ours")->Threads(1)->Threads(4)->UseRealTime();

static void FindRefnum_SharedMutexUnorderedMap(benchmark::State& state)
{
    static std::shared_mutex lock;
    // Filled with the keys 1 to 100 before a thread can read it and not changed afterwards, so
    // find always hits.
    static const auto* const things = [] {
        auto* const made = new std::unordered_map<uint32_t, SmartPtr<Thing>>;
        for (uint32_t i = 1; i <= kThings; i++)
            (*made)[i] = new Thing;
        return made;
    }();
    uint32_t refnum = state.thread_index();
    for (auto _ : state) {
        const std::shared_lock hold(lock);
        // Only the plain pointer is taken, without a new reference, while the lock is held.
        benchmark::DoNotOptimize(things->find(1 + refnum++ % kThings)->second.get());
    }
}
BENCHMARK(FindRefnum_SharedMutexUnorderedMap)->Name("use what a refnum stands for/peer")->Threads(1)->Threads(4)->UseRealTime();
