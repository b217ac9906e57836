// Clumps that call small units many thousand times, in each way that there is, beside a C function that is called as often.
#include "Engine.h"
#include "context/ContextApi.h"
#include "engine/support/Pumps.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOTransfer.h"
#include "server/refs/KQRef.h"
#include "support/UnitFiles.h"

namespace {

// Times units that call a small unit 100,000 times in each run, beside CallFunction, which calls a
// C++ function as often. LoadCaller starts the engine, copies the called units below its root and
// loads the caller. The benchmark then writes its own inputs, and RunCalls puts in the rounds,
// runs the unit to its end in each iteration and checks one output after the last. Each benchmark
// removes the unit that it loaded, and releases a reference only after the unit that calls by it.
constexpr int32_t kRounds = 100'000;
// CallUnits writes the value itself to the unit, so the order counts: kPooled arrives there as 2.
enum Way : int32_t { kPlain, kOwn, kPooled, kSubroutine };  // as callsadds.c has them

void Put(Gexon* unit, int32_t terminal, int32_t value)
{
    (void)WriteDCOTransferData(unit->m_execution.dataBlock->Header(), terminal, &value, kTransferPanel, nullptr, nullptr, 0);
}

// The terminal's value says whether the unit did what it should.
void RunCalls(benchmark::State& state, Gexon* unit, int32_t terminal, int32_t expected)
{
    Put(unit, 0, kRounds);
    MgErr err = kNoErr;
    for (auto _ : state) {
        // This only starts the unit; the line after it runs the engine until the active bit is
        // gone, so that an iteration holds all the calls.
        err = ContextRunKQ(unit, 0, 0, 0);
        RunUntil([=] { return !(unit->m_execution.GetKQExecState() & kKQActive); });
    }
    int32_t result = 0;
    (void)ReadDCOTransferData(unit->m_execution.dataBlock->Header(), terminal, &result, kTransferAlways, nullptr, nullptr);
    if (err || result != expected)
        state.SkipWithError("the unit failed");
    state.SetItemsProcessed(state.iterations() * kRounds);
}

// A null result needs no message from the caller, as the state has been told of a unit that didn't
// load.
Gexon* LoadCaller(benchmark::State& state, const char* file, std::initializer_list<const char*> callees)
{
    if (!StartEngine(state))
        return nullptr;
    // Several benchmarks copy the same unit, such as adds.kq for CallUnits and for
    // CallByReference. Without overwrite_existing the second copy would throw.
    for (const char* const callee : callees)
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + callee, EngineRoot() / "c" / callee, std::filesystem::copy_options::overwrite_existing);
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile(file, GetMyComputerJQContext(), &err);
    if (!unit)
        state.SkipWithError("the unit did not load");
    return unit;
}

template <Way way> void CallUnits(benchmark::State& state)
{
    Gexon* const unit = LoadCaller(state, "callsadds.kq", {"adds.kq", "addsown.kq", "addspool.kq", "addssub.kq"});
    if (!unit)
        return;
    // Terminal 2 chooses the way of calling, and terminal 1 gives 1 if all went well.
    Put(unit, 2, way);
    RunCalls(state, unit, 1, 1);
    RemoveUnit(unit);
}

void CallByReference(benchmark::State& state)
{
    Gexon* const unit = LoadCaller(state, "asksadds.kq", {"adds.kq"});
    if (!unit)
        return;
    // The engine's /c is the directory c below EngineRoot, where LoadCaller has just put adds.kq.
    const PathRef path("/c/adds.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    if (KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefReserve | kKQRefClonesHere}, &ref))
        return state.SkipWithError("there is no reference");
    Put(unit, 1, int32_t(ref));
    RunCalls(state, unit, 2, 0);
    RemoveUnit(unit);
    (void)KQRefRelease(ref);
}

void CallMethod(benchmark::State& state)
{
    // The engine is started here already, though LoadCaller does it as well, because the class
    // file is written before the caller is loaded.
    if (!StartEngine(state))
        return;
    SetMeaningsOfClassFiles();
    ClassFile scale("Scale.jqclass", ClassData("tare"));
    scale.members = {{"weighs.kq", true, 1, FactsOfMethod("Scale.jqclass")}};
    scale.Write();
    Gexon* const unit = LoadCaller(state, "callsweighs.kq", {"weighs.kq"});
    if (!unit)
        return;
    RunCalls(state, unit, 1, 0);
    RemoveUnit(unit);
}

struct Sum { int32_t left, right, total; };
// noinline keeps a real call. Inlined, the addition would cost next to nothing and leave no call
// to compare with.
[[gnu::noinline]] void Add(Sum& sum) { sum.total = sum.left + sum.right; }

void CallFunction(benchmark::State& state)
{
    // A volatile pointer has to be read again in each round, so the compiler can't tell which
    // function is called.
    void (*volatile add)(Sum&) = Add;
    for (auto _ : state)
        for (int32_t i = 0; i < kRounds; i++) {
            Sum sum{i, 1, 0};
            add(sum);
            benchmark::DoNotOptimize(sum.total);
        }
    state.SetItemsProcessed(state.iterations() * kRounds);
}

}  // namespace

// The same function is registered anew for each pair, so that each result has its peer under its
// own name.
#define BESIDE_FUNCTION(name, ...)                                                                       \
    BENCHMARK(__VA_ARGS__)->Name(name "/ours")->Unit(benchmark::kMillisecond)->UseRealTime();             \
    BENCHMARK(CallFunction)->Name(name "/peer")->Unit(benchmark::kMillisecond)->UseRealTime()
BESIDE_FUNCTION("a clump calls a unit 100,000 times", CallUnits<kPlain>);
BESIDE_FUNCTION("a clump calls a reentrant unit 100,000 times", CallUnits<kOwn>);
BESIDE_FUNCTION("a clump calls a unit with a pool 100,000 times", CallUnits<kPooled>);
BESIDE_FUNCTION("a clump calls a subroutine 100,000 times", CallUnits<kSubroutine>);
BESIDE_FUNCTION("a clump calls a method 100,000 times", CallMethod);
BESIDE_FUNCTION("a clump calls a unit by reference 100,000 times", CallByReference);
