// A unit with 64 KB of code and twenty references loaded and dropped, beside dlopen and dlclose of an equal module.
#include "Engine.h"
#include "ObjectLoader.h"
#include "components/IEditor.h"
#include "context/ContextApi.h"
#include "gencode/GencodeCallbacksRegistry.h"
#include "support/UnitFiles.h"
#include <cstring>
#include <dlfcn.h>

static void Ours(benchmark::State& state)
{
    if (!StartEngine(state))
        return;
    std::filesystem::copy_file(UNIT_FILES "/large.kq", EngineRoot() / "c/large.kq", std::filesystem::copy_options::skip_existing);
    for (auto _ : state) {
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitAt("/c/large.kq", GetMyComputerJQContext(), &err);
        if (!unit || unit->m_execution.GetKQExecState() != kKQIdle)
            return state.SkipWithError("the unit did not load");
        RemoveUnit(unit);
    }
}
BENCHMARK(Ours)->Name("load and drop a unit/ours")->Unit(benchmark::kMicrosecond);

static void Peer(benchmark::State& state)
{
    for (auto _ : state) {
        void* const module = dlopen((TEST_MODULES "/large.out").c_str(), RTLD_NOW);
        if (!module)
            return state.SkipWithError(dlerror());
        dlclose(module);
    }
}
BENCHMARK(Peer)->Name("load and drop a unit/peer")->Unit(benchmark::kMicrosecond);

// -- Many small units, all in memory at once, beside as many small modules in a program with a loader of its own.

static std::string SmallUnit(int64_t i) { return "/c/small" + std::to_string(i) + ".kq"; }

static void ManyOurs(benchmark::State& state)
{
    if (!StartEngine(state))
        return;
    for (int64_t i = 0; i < state.range(0); i++)
        std::filesystem::copy_file(UNIT_FILES "/small.kq", EngineRoot().string() + SmallUnit(i), std::filesystem::copy_options::skip_existing);
    for (auto _ : state) {
        std::vector<Gexon*> units;
        MgErr err = kNoErr;
        for (int64_t i = 0; i < state.range(0) && !err; i++)
            units.push_back(LoadUnitAt(SmallUnit(i), GetMyComputerJQContext(), &err));
        if (err)
            return state.SkipWithError("a unit did not load");
        for (Gexon* unit : units)
            RemoveUnit(unit);
    }
}
BENCHMARK(ManyOurs)->Name("load and close small units/ours")->Arg(250)->Arg(1000)->Arg(4000)->Unit(benchmark::kMicrosecond);

static ObjectLoader::Exports RoutinesByName()
{
    ObjectLoader::Exports exports{{"memset", uint32_t(reinterpret_cast<uintptr_t>(&std::memset))}};
    void* routine = nullptr;
    for (const auto& [category, count] : {std::pair<int16_t, int16_t>{1, 388}, {15, 8}, {17, 4}})  // those that units' code waits and prints with
        for (int16_t number = 1; number < count; number++)
            if (const RTIdx index = MakeRTIdx(category, number); !ResolveRTIndex(&index, &routine))
                exports["rt_" + std::to_string(category) + "_" + std::to_string(number)] = uint32_t(reinterpret_cast<uintptr_t>(routine));
    return exports;
}

static void ManyPeer(benchmark::State& state)
{
    if (!StartEngine(state))
        return;
    const std::string folder = EngineRoot().string() + "/c";
    const auto objectAt = [&](int64_t i) { return folder + "/small" + std::to_string(i) + ".o"; };
    for (int64_t i = 0; i < state.range(0); i++)
        if (!std::filesystem::exists(objectAt(i)))
            ObjectLoader::Pack(UNIT_FILES "/small.o", objectAt(i));
    ObjectLoader loader(RoutinesByName());
    for (auto _ : state) {
        for (int64_t i = 0; i < state.range(0); i++)
            if (!loader.Load(objectAt(i)))
                return state.SkipWithError("a module did not load");
        loader.CloseAll();
    }
}
BENCHMARK(ManyPeer)->Name("load and close small units/peer")->Arg(250)->Arg(1000)->Arg(4000)->Unit(benchmark::kMicrosecond);

// -- The same units with and without a debugger each

// The engine's editor as far as loads ask it, but for the debuggers.
struct EditorWithoutDebuggers : IEditor {
    explicit EditorWithoutDebuggers(IEditor& editor) : real(editor) {}
    int32_t GetKQCompileNeeded(Gexon* unit) override { return real.GetKQCompileNeeded(unit); }
    int32_t TypePropNeeded(Gexon* unit) override { return real.TypePropNeeded(unit); }
    void PostBuildKQHierEvt() override { real.PostBuildKQHierEvt(); }
    DataSpace* CurrentDS(Gexon* unit) override { return real.CurrentDS(unit); }
    void FPHeapOpValueUpdatePrivateCore(Gexon* unit, int32_t element, int32_t force) override { real.FPHeapOpValueUpdatePrivateCore(unit, element, force); }
    IEditor& real;
};

static void WithoutDebuggers(benchmark::State& state)
{
    if (!StartEngine(state))
        return;
    IEditor& real = Component<IEditor>::Get();
    EditorWithoutDebuggers makesNone(real);
    Component<IEditor>::Provide(&makesNone);
    ManyOurs(state);
    Component<IEditor>::Provide(&real);
}
BENCHMARK(ManyOurs)->Name("load units with debuggers/ours")->Arg(250)->Unit(benchmark::kMicrosecond);
BENCHMARK(WithoutDebuggers)->Name("load units with debuggers/peer")->Arg(250)->Unit(benchmark::kMicrosecond);
