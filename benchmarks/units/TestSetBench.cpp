#include "context/JQContext.h"
#include "files/paths/PathFunctions.h"
#include "units/KQFactory.h"
#include "units/testset/TestSet.h"
#include <benchmark/benchmark.h>
#include <boost/graph/adjacency_list.hpp>
#include <boost/graph/topological_sort.hpp>
#include <random>

namespace {

// A program of units that call up to four others each, in the order in which a loader finishes them: callees first, but
// for one in ten, which somebody called before it was there.
struct Program {
    explicit Program(int32_t count)
    {
        std::mt19937 random(7);
        for (int32_t i = 0; i < count; i++) {
            order.push_back(i);
            for (int32_t call = 0; i > 0 && call < 4; call++)
                calls.emplace_back(i, random() % i);
        }
        for (int32_t i = 10; i < count; i += 10)
            std::swap(order[i], order[i - 1 - random() % 9]);
    }
    std::vector<int32_t> order;
    std::vector<std::pair<int32_t, int32_t>> calls;  // caller, callee
};

// Units that all call the first one, as many use one to report their errors.
struct CallersOfOne {
    explicit CallersOfOne(int32_t count)
    {
        for (int32_t i = 0; i < count; i++)
            order.push_back(i);
        for (int32_t i = 1; i < count; i++)
            calls.emplace_back(i, 0);
    }
    std::vector<int32_t> order;
    std::vector<std::pair<int32_t, int32_t>> calls;
};

// A context that nobody opened.
struct PlainContext {
    alignas(JQContext) uint8_t memory[sizeof(JQContext)] = {};
    JQContext* Get() { return reinterpret_cast<JQContext*>(memory); }
};

template <class Units> void TestSetOfUnits(benchmark::State& state)
{
    PathRef::Init();
    const Units program(int32_t(state.range(0)));
    PlainContext context;
    std::vector<std::unique_ptr<Gexon>> units;
    for (int32_t i : program.order) {
        const QualifiedName name("Unit " + std::to_string(i));
        units.emplace_back(CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(name, context.Get(), nullptr), nullptr));
    }
    for (auto [caller, callee] : program.calls) {
        (void)units[caller]->InsertCallee(units[callee].get(), kListEnd);
        (void)units[callee]->InsertCaller(units[caller].get(), kListEnd);
    }
    for (auto _ : state) {
        for (int32_t i : program.order)
            AddKQToTestSet(units[i].get());
        state.PauseTiming();
        for (const auto& unit : units)
            RemoveKQFromTestSet(unit.get());
        state.ResumeTiming();
    }
}
BENCHMARK(TestSetOfUnits<Program>)->Name("order of a program's units/ours")->Arg(100)->Arg(2000);
BENCHMARK(TestSetOfUnits<CallersOfOne>)->Name("order of units that all call the same one/ours")->Arg(2000)->Arg(20000);

// The peer knows all calls before it begins, and sorts once. Ours is in order after each unit that joins.
template <class Units> void BoostTopologicalSort(benchmark::State& state)
{
    const Units program(int32_t(state.range(0)));
    using Graph = boost::adjacency_list<boost::vecS, boost::vecS, boost::directedS>;
    std::vector<int32_t> sorted;
    for (auto _ : state) {
        const Graph graph(program.calls.begin(), program.calls.end(), program.order.size());
        sorted.clear();
        boost::topological_sort(graph, std::back_inserter(sorted));
    }
}
BENCHMARK(BoostTopologicalSort<Program>)->Name("order of a program's units/peer")->Arg(100)->Arg(2000);
BENCHMARK(BoostTopologicalSort<CallersOfOne>)->Name("order of units that all call the same one/peer")->Arg(2000)->Arg(20000);

}  // namespace
