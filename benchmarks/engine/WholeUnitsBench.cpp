// What whole units do many thousand times, beside plain code: they call small units, in each way that there is, and work on texts.
#include "Engine.h"
#include "context/ContextApi.h"
#include "engine/support/Pumps.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOTransfer.h"
#include "server/refs/KQRef.h"
#include "support/UnitFiles.h"

namespace {

// Times whole units beside C++ code that does the same work: calls of a small unit, and texts that
// are grown, searched and taken apart. LoadCaller prepares the engine's files and loads the unit;
// RunRounds writes the number of rounds to terminal 0, runs the unit to its end in each iteration
// and compares one output with the expected value. For the texts that value is the true result, so
// a unit that skips work is reported instead of looking fast.
constexpr int32_t kRounds = 100'000;
// The number goes to terminal 2 of the unit as it is, kSubroutine as 3, so entries can't change
// places here alone.
enum Way : int32_t { kPlain, kOwn, kPooled, kSubroutine };  // as callsadds.c has them

void Put(Gexon* unit, int32_t terminal, int32_t value)
{
    (void)WriteDCOTransferData(unit->m_execution.dataBlock->Header(), terminal, &value, kTransferPanel, nullptr, nullptr, 0);
}

// The terminal's value says whether the unit did what it should.
void RunRounds(benchmark::State& state, Gexon* unit, int32_t terminal, int32_t expected, int32_t rounds = kRounds)
{
    // Written once before the loop, as are the inputs of the callers; each iteration runs the unit
    // with the same ones.
    Put(unit, 0, rounds);
    MgErr err = kNoErr;
    for (auto _ : state) {
        err = ContextRunKQ(unit, 0, false, 0);
        // The unit works only while the engine runs, so this wait is part of what is timed.
        RunUntil([=] { return !(unit->m_execution.GetKQExecState() & kKQActive); });
    }
    int32_t result = 0;
    (void)ReadDCOTransferData(unit->m_execution.dataBlock->Header(), terminal, &result, kTransferAlways, nullptr, nullptr);
    // Looked at after the loop, so that the check costs no measured time. Both err and result are
    // those of the last run.
    if (err || result != expected)
        state.SkipWithError("the unit failed");
    state.SetItemsProcessed(state.iterations() * rounds);
}

Gexon* LoadCaller(benchmark::State& state, const char* file, std::initializer_list<const char*> callees)
{
    if (!StartEngine(state))
        return nullptr;
    // The files outlast a benchmark, and adds.kq is needed by more than one, so an existing copy
    // is replaced; copy_file would throw otherwise.
    for (const char* const callee : callees)
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + callee, EngineRoot() / "c" / callee, std::filesystem::copy_options::overwrite_existing);
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile(file, GetMyComputerJQContext(), &err);
    if (!unit)
        state.SkipWithError("the unit did not load");
    return unit;
}

// The way is a template argument, which gives each one a function of its own to register.
template <Way way> void CallUnits(benchmark::State& state)
{
    Gexon* const unit = LoadCaller(state, "callsadds.kq", {"adds.kq", "addsown.kq", "addspool.kq", "addssub.kq"});
    if (!unit)
        return;
    Put(unit, 2, way);
    RunRounds(state, unit, 1, 1);
    RemoveUnit(unit);
}

// Both callers must have the same terminals: the reference goes in at 1, and 2 gives 0 if all went
// well.
void CallByReference(benchmark::State& state, const char* caller)
{
    Gexon* const unit = LoadCaller(state, caller, {"adds.kq"});
    if (!unit)
        return;
    const PathRef path("/c/adds.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    if (KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefReserve | kKQRefClonesHere}, &ref))
        return state.SkipWithError("there is no reference");
    Put(unit, 1, int32_t(ref));
    RunRounds(state, unit, 2, 0);
    // The unit goes first, as it still holds the number of the reference in its terminal.
    RemoveUnit(unit);
    (void)KQRefRelease(ref);
}

void CallWithOwnRecord(benchmark::State& state) { CallByReference(state, "asksadds.kq"); }
void CallChosen(benchmark::State& state) { CallByReference(state, "picksadds.kq"); }

void CallMethod(benchmark::State& state)
{
    if (!StartEngine(state))
        return;
    SetMeaningsOfClassFiles();
    ClassFile scale("Scale.jqclass", ClassData("tare"));
    scale.members = {{"weighs.kq", true, 1, FactsOfMethod("Scale.jqclass")}};
    // The class file has to be written before LoadCaller loads the unit that calls its method.
    // That is why the engine is started above and not only there.
    scale.Write();
    Gexon* const unit = LoadCaller(state, "callsweighs.kq", {"weighs.kq"});
    if (!unit)
        return;
    RunRounds(state, unit, 1, 0);
    RemoveUnit(unit);
}

// kLettersBefore has to be a multiple of 10, the length of the piece that SearchString repeats,
// for its text to have exactly that many letters before the word.
constexpr int32_t kNumbers = 10'000, kSearches = 10'000, kLettersBefore = 1000;

void GrowText(benchmark::State& state)
{
    Gexon* const unit = LoadCaller(state, "grows.kq", {});
    if (!unit)
        return;
    // 48,890 is the length of the numbers 0 to 9,999 with a comma after each: 10 + 180 + 2,700 +
    // 36,000 digits, and 10,000 commas.
    RunRounds(state, unit, 1, 48'890, kNumbers);
    RemoveUnit(unit);
}
void GrowString(benchmark::State& state)
{
    char number[16];
    for (auto _ : state) {
        std::string text;
        // snprintf fills number before append reads it, and its result is the length to append.
        // The longest piece, "9999,", has 5 letters.
        for (int32_t i = 0; i < kNumbers; i++)
            text.append(number, size_t(std::snprintf(number, sizeof number, "%d,", int(i))));
        benchmark::DoNotOptimize(text.data());
    }
}

void SearchText(benchmark::State& state)
{
    Gexon* const unit = LoadCaller(state, "searches.kq", {});
    if (!unit)
        return;
    // 1,006 is the offset just behind the word: 1,000 letters before it and 6 of its own. The
    // peer's find gives 1,000, where it begins.
    RunRounds(state, unit, 1, kLettersBefore + 6, kSearches);
    RemoveUnit(unit);
}
void SearchString(benchmark::State& state)
{
    std::string text;
    // Ten letters are added at a time, so the loop ends after 100 pieces at exactly 1,000.
    while (text.size() < size_t(kLettersBefore))
        text += "haystack, ";
    text += "needle";
    for (auto _ : state)
        for (int32_t i = 0; i < kSearches; i++)
            benchmark::DoNotOptimize(text.find("needle"));
}

void TakeNumbers(benchmark::State& state)
{
    Gexon* const unit = LoadCaller(state, "takes.kq", {});
    if (!unit)
        return;
    // The sum of 10,000 sevens, 70,000.
    RunRounds(state, unit, 1, 7 * kNumbers, kNumbers);
    RemoveUnit(unit);
}
void TakeNumbersPeer(benchmark::State& state)
{
    for (auto _ : state) {
        std::string text;
        for (int32_t i = 0; i < kNumbers; i++)
            text += "7,";
        long sum = 0;
        // strtol leaves next at the comma and next++ steps over it. As a comma follows the last
        // number too, that step ends on the closing zero and not behind it.
        for (char* next = text.data(); *next; next++)
            sum += std::strtol(next, &next, 10);
        benchmark::DoNotOptimize(sum);
    }
}

struct Sum { int32_t left, right, total; };
// Kept out of line, and called through a volatile pointer below, so that each round makes a true
// call.
[[gnu::noinline]] void Add(Sum& sum) { sum.total = sum.left + sum.right; }

void CallFunction(benchmark::State& state)
{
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

// The peer is named first, as it differs here: calls are set beside CallFunction, each work on
// texts beside its own counterpart.
#define BESIDE(peer, name, ours)                                                           \
    BENCHMARK(ours)->Name(name "/ours")->Unit(benchmark::kMillisecond)->UseRealTime();      \
    BENCHMARK(peer)->Name(name "/peer")->Unit(benchmark::kMillisecond)->UseRealTime()
BESIDE(CallFunction, "a clump calls a unit 100,000 times", CallUnits<kPlain>);
BESIDE(CallFunction, "a clump calls a reentrant unit 100,000 times", CallUnits<kOwn>);
BESIDE(CallFunction, "a clump calls a unit with a pool 100,000 times", CallUnits<kPooled>);
BESIDE(CallFunction, "a clump calls a subroutine 100,000 times", CallUnits<kSubroutine>);
BESIDE(CallFunction, "a clump calls a method 100,000 times", CallMethod);
BESIDE(CallFunction, "a clump calls a unit by reference 100,000 times", CallWithOwnRecord);
BESIDE(CallFunction, "a program calls a unit that it has chosen 100,000 times", CallChosen);
BESIDE(GrowString, "a text grows by 10,000 numbers", GrowText);
BESIDE(SearchString, "a word is looked for in a text 10,000 times", SearchText);
BESIDE(TakeNumbersPeer, "10,000 numbers are taken off one text", TakeNumbers);
