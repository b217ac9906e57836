/*
 * Asks a class manager which class has an id and whether one class descends from another, beside
 * hash maps that use the ids' pointers as keys. All benchmarks share the classes that TheClasses()
 * builds on its first call, and put their questions in the same random order. Class i lies under
 * class i / 2, so even the last of the 500 is only nine steps from class 0.
 */
#include "objects/InstrumentClassMgrs.h"
#include "support/StartedTypes.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include <benchmark/benchmark.h>
#include <random>
#include <unordered_map>

namespace {

constexpr int32_t kClasses = 500;

// Each class is a child of the one with half its number. Types name the classes in no order.
struct Classes {
    Classes()
    {
        // Static, because its address is handed over and has to stay valid after the constructor
        // ends.
        static struct : IObjectManagerForTDCore {} nobody;
        SetObjectManagerForTDCore(&nobody);
        for (int32_t i = 0; i < kClasses && !gStarted; i++) {
            ids.push_back(TDRVisaRefnum(("Class " + std::to_string(i)).c_str()).GetDAZu());
            (void)mgr.AddClass(ids[i], "Instrument", "", "");
            // Class 5 lies under 2, 2 under 1 and 1 under 0, which has no parent. As i / 2 is less
            // than i, the parent has been added before.
            if (i)
                (void)mgr.AddParentForClassId(ids[i], ids[i / 2], kOMDerives);
        }
        // The questions are drawn beforehand, so the loops do not time the random generator.
        std::mt19937 random(1);
        for (int32_t i = 0; i < 4096; i++)
            asked.push_back(random() % kClasses);
    }
    // Wraps after 4,096 questions, so callers can count upwards without a limit.
    const TDROMId& Asked(uint32_t i) const { return ids[asked[i % asked.size()]]; }

    OMVisaClassMgr mgr;
    std::vector<TDROMId> ids;
    std::vector<int32_t> asked;
};

Classes& TheClasses()
{
    static Classes classes;
    return classes;
}

// Two ids match in the maps only if they hold the same pointer; the text of the id is not
// compared.
const void* Key(const TDROMId& id) { return id.GetDAZuImpPtr().Get(); }

void FindClass(benchmark::State& state)
{
    Classes& classes = TheClasses();
    uint32_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(classes.mgr.FindClass(classes.Asked(i++)));
}
BENCHMARK(FindClass)->Name("a class by its id/ours");

void FindInMap(benchmark::State& state)
{
    const Classes& classes = TheClasses();
    std::unordered_map<const void*, int32_t> map;
    for (int32_t i = 0; i < kClasses; i++)
        map[Key(classes.ids[i])] = i;
    uint32_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(map.find(Key(classes.Asked(i++))));
}
BENCHMARK(FindInMap)->Name("a class by its id/peer");

void IsParent(benchmark::State& state)
{
    Classes& classes = TheClasses();
    uint32_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(classes.mgr.IsParent(classes.Asked(i), classes.Asked(i + 1)));
        i++;
    }
}
BENCHMARK(IsParent)->Name("whether a class descends from another/ours");

void IsParentInMap(benchmark::State& state)
{
    const Classes& classes = TheClasses();
    std::unordered_map<const void*, const void*> parents;
    // Class 0 gets no entry, which is what ends the climb in the loop below.
    for (int32_t i = 1; i < kClasses; i++)
        parents[Key(classes.ids[i])] = Key(classes.ids[i / 2]);
    uint32_t i = 0;
    for (auto _ : state) {
        const void* const wanted = Key(classes.Asked(i));
        auto parent = parents.find(Key(classes.Asked(i + 1)));
        // Climbs until the parent is the wanted class or there is none. From 5 in search of 1 it
        // sees 2, then 1, and stops. A class does not count as its own ancestor.
        while (parent != parents.end() && parent->second != wanted)
            parent = parents.find(parent->second);
        benchmark::DoNotOptimize(parent);
        i++;
    }
}
BENCHMARK(IsParentInMap)->Name("whether a class descends from another/peer");

}  // namespace
