// Starts the core services, runs the benchmarks and prints a table: what, ours, the peer's, the ratio. A benchmark named "what/ours" stands beside one
// named "what/peer", and its line comes when both have run; one with neither name is printed with its time alone.
#include "support/Kept.h"
#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <vector>

namespace {

// Versions of the library say it in two ways. Null: it has run.
template <class Run> const std::string* WhyNotRun(const Run& run)
{
    if constexpr (requires { run.error_occurred; })
        return run.error_occurred ? &run.error_message : nullptr;
    else
        return run.skipped ? &run.skip_message : nullptr;
}

class PairReporter : public benchmark::BenchmarkReporter {
public:
    bool ReportContext(const Context&) override
    {
        std::printf("%-64s %14s %14s %8s\n", "what", "ours (ns)", "peer (ns)", "ratio");
        return true;
    }

    void ReportRuns(const std::vector<Run>& runs) override
    {
        for (const Run& run : runs) {
            const bool counts = run.run_type == Run::RT_Aggregate ? run.aggregate_name == "median" : run.repetitions <= 1;
            if (const std::string* const why = WhyNotRun(run)) {
                std::printf("%s: %s\n", run.benchmark_name().c_str(), why->c_str());
                m_allRan = false;
            } else if (counts)
                Add(run.benchmark_name(), run.GetAdjustedRealTime() * 1e9 / benchmark::GetTimeUnitMultiplier(run.time_unit));
        }
        std::fflush(stdout);
    }

    // Those whose other side did not run.
    void Finalize() override
    {
        for (const auto& [what, pair] : m_waiting)
            PrintAlone(what, pair.ours + pair.peer);
    }

    bool AllRan() const { return m_allRan; }

private:
    struct Pair { double ours = 0, peer = 0; };

    void Add(std::string name, double nanoseconds)
    {
        const bool isPeer = Remove(name, "/peer");
        if (!isPeer && !Remove(name, "/ours"))
            return PrintAlone(name, nanoseconds);
        Pair& pair = m_waiting[name];
        (isPeer ? pair.peer : pair.ours) = nanoseconds;
        if (pair.ours > 0 && pair.peer > 0) {
            std::printf("%-64s %14.1f %14.1f %8.2f\n", name.c_str(), pair.ours, pair.peer, pair.ours / pair.peer);
            m_waiting.erase(name);
        }
    }

    static void PrintAlone(const std::string& what, double nanoseconds) { std::printf("%-64s %14.1f\n", what.c_str(), nanoseconds); }

    static bool Remove(std::string& name, const std::string& mark)
    {
        size_t at = name.find(mark);
        if (at == std::string::npos)
            return false;
        name.erase(at, mark.size());
        return true;
    }

    std::map<std::string, Pair> m_waiting;  // for their other side
    bool m_allRan = true;
};

}  // namespace

void StartTestServices() __attribute__((weak));

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    if (StartTestServices)
        StartTestServices();
    PairReporter reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
    gKept.reset();
    const bool asExpected = testing::UnitTest::GetInstance()->ad_hoc_test_result().Passed();  // fixtures that tests have, too
    // Benchmarks leave running what several of them share: no destructors, which would run in any order.
    std::fflush(stdout);
    std::_Exit(reporter.AllRan() && asExpected ? 0 : 1);
}
