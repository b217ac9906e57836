/*
 * Measures adding, finding and removing 100,000 refnums in RefnumMap and in a std::unordered_map
 * wrapped to look the same. The benchmarks are templates that need only add, find and remove of a
 * map, and all entries share one counted object.
 */
#include "hyx/RefnumMap.h"
#include <benchmark/benchmark.h>
#include <unordered_map>

using namespace fq::hyx;

namespace {

struct Counted {
    int32_t references = 0;
    void addRef() { ++references; }
    void release() { --references; }
};

constexpr uint32_t kCount = 100'000;

// What somebody does who writes such a map with the standard one.
class StandardMap {
public:
    uint32_t add(Counted* object)
    {
        object->addRef();
        // Counts up before use, so the first refnum is 1, as the loops of Find and Remove expect.
        m_objects.emplace(++m_last, object);
        return m_last;
    }
    // The object comes back without a reference of its own for the caller.
    Counted* find(uint32_t refnum) const
    {
        auto found = m_objects.find(refnum);
        return found == m_objects.end() ? nullptr : found->second;
    }
    bool remove(uint32_t refnum)
    {
        auto found = m_objects.find(refnum);
        if (found == m_objects.end())
            return false;
        // The reference that add took is given back before erase, which makes found invalid.
        found->second->release();
        m_objects.erase(found);
        return true;
    }

private:
    std::unordered_map<uint32_t, Counted*> m_objects;
    uint32_t m_last = 0;
};

template <class Map> void Fill(Map& map, Counted& object)
{
    for (uint32_t i = 0; i < kCount; ++i)
        map.add(&object);
}

template <class Map> void Add(benchmark::State& state)
{
    Counted object;
    for (auto _ : state) {
        Map map;
        // The time covers making, growing and destroying the map as well.
        Fill(map, object);
        benchmark::DoNotOptimize(map);
    }
}

template <class Map> void Find(benchmark::State& state)
{
    Counted object;
    Map map;
    Fill(map, object);
    for (auto _ : state) {
        uint32_t refnum = 1;
        for (uint32_t i = 0; i < kCount; ++i) {
            // It goes 1, 7, 49, 343 and so on, and never reaches 0, since the prime divides no
            // product. Products stay below 700,021 and cannot overflow.
            refnum = refnum * 7 % 100'003;  // a prime, so that this walks through them in no order
            benchmark::DoNotOptimize(map.find(refnum));
        }
    }
}

template <class Map> void Remove(benchmark::State& state)
{
    Counted object;
    for (auto _ : state) {
        // Each turn empties its map, so a new one is filled while the clock stands still.
        state.PauseTiming();
        Map map;
        Fill(map, object);
        state.ResumeTiming();
        for (uint32_t refnum = 1; refnum <= kCount; ++refnum)
            map.remove(refnum);
    }
}

#define BOTH(Function, name)                                        \
    BENCHMARK(Function<RefnumMap<Counted>>)->Name(name "/ours");    \
    BENCHMARK(Function<StandardMap>)->Name(name "/peer");
BOTH(Add, "add 100,000 refnums")
BOTH(Find, "find 100,000 refnums")
BOTH(Remove, "remove 100,000 refnums")

}  // namespace
