// Starts the core services, runs the benchmarks and prints a table: what, ours, the peer's, the ratio. A benchmark named "what/ours" stands beside one
// named "what/peer"; one without a peer is printed with its time alone.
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
            if (run.run_type == Run::RT_Aggregate && run.aggregate_name != "median")
                continue;
            if (const std::string* const why = WhyNotRun(run)) {
                std::printf("%s: %s\n", run.benchmark_name().c_str(), why->c_str());
                m_allRan = false;
            } else
                Add(run.benchmark_name(), run.GetAdjustedRealTime() * 1e9 / benchmark::GetTimeUnitMultiplier(run.time_unit));
        }
    }

    void Finalize() override
    {
        for (const std::string& what : m_order) {
            const Pair& pair = m_pairs[what];
            if (pair.ours > 0 && pair.peer > 0)
                std::printf("%-64s %14.1f %14.1f %8.2f\n", what.c_str(), pair.ours, pair.peer, pair.ours / pair.peer);
            else
                std::printf("%-64s %14.1f\n", what.c_str(), pair.ours + pair.peer);
        }
    }

    bool AllRan() const { return m_allRan; }

private:
    struct Pair { double ours = 0, peer = 0; };

    void Add(std::string name, double nanoseconds)
    {
        bool peer = Remove(name, "/peer");
        Remove(name, "/ours");
        if (!m_pairs.count(name))
            m_order.push_back(name);
        (peer ? m_pairs[name].peer : m_pairs[name].ours) = nanoseconds;
    }

    static bool Remove(std::string& name, const std::string& mark)
    {
        size_t at = name.find(mark);
        if (at == std::string::npos)
            return false;
        name.erase(at, mark.size());
        return true;
    }

    std::map<std::string, Pair> m_pairs;
    std::vector<std::string> m_order;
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
    const bool asExpected = testing::UnitTest::GetInstance()->ad_hoc_test_result().Passed();  // fixtures that tests have, too
    // Benchmarks leave running what several of them share: no destructors, which would run in any order.
    std::fflush(stdout);
    std::_Exit(reporter.AllRan() && asExpected ? 0 : 1);
}
