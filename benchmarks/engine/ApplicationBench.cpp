// An application of many units that all call one helper, such as one for errors: started, which is over when each has run; opened by
// references; and ended. Beside the same number of units that call nothing. One more caller costs the same, however many there are.
#include "Engine.h"
#include "context/ContextApi.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOTransfer.h"
#include "server/refs/KQRef.h"
#include "support/UnitFiles.h"

namespace {

// Times three steps in the life of an application made of many copies of one unit: starting,
// opening by reference and ending. Application copies the files, keeps the units that Start loaded
// and removes them in End. Measure goes through all three steps in each pass, because they build
// on each other, and stops the clock for the two that are not asked for. The values here are also
// indexes into its table of steps, so both must keep the same order.
enum Step { kStart, kOpen, kEnd };

class Application {
public:
    Application(const char* unit, int64_t count) : m_count(count)
    {
        const std::filesystem::path folder = EngineRoot() / "c";
        // The rows use the same file names for different units, so a later row has to replace what
        // an earlier one left.
        const auto copy = std::filesystem::copy_options::overwrite_existing;
        std::filesystem::copy_file(UNIT_FILES "/notes.kq", folder / "notes.kq", copy);
        // PathOf begins with "/c/", so the copy lands in the folder above, under the path by which
        // the unit is loaded later.
        for (int64_t i = 0; i < count; i++)
            std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + unit, EngineRoot().string() + PathOf(i), copy);
    }
    MgErr Start()
    {
        MgErr err = kNoErr;
        for (int64_t i = 0; i < m_count && !err; i++)
            if (Gexon* const unit = LoadUnitAt(PathOf(i), GetMyComputerJQContext(), &err))
                m_units.emplace_back(unit)->SetPurgeability(false);  // else it would go with the last reference
        for (size_t i = 0; i < m_units.size() && !err; i++)
            err = Run(m_units[i]);
        return err;
    }
    MgErr Open()
    {
        MgErr err = kNoErr;
        for (int64_t i = 0; i < m_count && !err; i++) {
            const PathRef path(PathOf(i), PathRef::kStringUnix);
            uint32_t ref = 0;
            err = KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref);
            // Releases the reference only if there is one, and otherwise keeps the first error.
            err = err ? err : KQRefRelease(ref);
        }
        return err;
    }
    MgErr End()
    {
        // Empties m_units before anything is removed, so the next Start begins with none. Each
        // unit gets back the purgeability that Start took away.
        for (Gexon* const unit : std::exchange(m_units, {})) {
            unit->SetPurgeability(true);
            RemoveUnit(unit);
        }
        return kNoErr;
    }

private:
    // The second terminal of each becomes 1.
    static MgErr Run(Gexon* unit)
    {
        const MgErr err = ContextRunKQ(unit, 0, 0, 0);
        // The unit may still be active when the call above returns, so its result is read only
        // once the active flag is gone.
        RunUntil([=] { return !(unit->m_execution.GetKQExecState() & kKQActive); });
        int32_t result = 0;
        (void)ReadDCOTransferData(unit->m_execution.dataBlock->Header(), 1, &result, kTransferAlways, nullptr, nullptr);
        // An error from starting the run comes first. Without one, a result other than 1 is a
        // failure, and so is a value that was never delivered, since the variable starts at 0.
        return err || result == 1 ? err : kFailureErr;
    }
    static std::string PathOf(int64_t i) { return "/c/member" + std::to_string(i) + ".kq"; }
    const int64_t m_count;
    std::vector<Gexon*> m_units;
};

void Measure(benchmark::State& state, const char* unit, Step measured)
{
    if (!StartEngine(state))
        return;
    Application application(unit, state.range(0));
    constexpr MgErr (Application::*kSteps[])() = {&Application::Start, &Application::Open, &Application::End};
    for (auto _ : state)
        for (const Step step : {kStart, kOpen, kEnd}) {
            // Pausing excludes the other steps from the time, but they still run, and their errors
            // still end the benchmark.
            if (step != measured)
                state.PauseTiming();
            const MgErr err = (application.*kSteps[step])();
            if (step != measured)
                state.ResumeTiming();
            if (err)
                return state.SkipWithError("a unit did not load, or did not do what it should");
        }
}

void AddRows(const char* name, Step step)
{
    // The unit is captured by an initializer because C++17 does not let a lambda capture a
    // structured binding directly. Between 400 and 1,600 units, a cost that is the same for each
    // unit makes four times the time.
    for (const auto& [side, unit] : {std::pair("/ours", "member.kq"), std::pair("/peer", "small.kq")})
        benchmark::RegisterBenchmark((std::string(name) + side).c_str(), [=, unit = unit](benchmark::State& state) { Measure(state, unit, step); })
            ->Arg(400)->Arg(1600)->Iterations(1)->Unit(benchmark::kMillisecond);  // each takes seconds, measured or not
}

// Initializing this constant registers the rows before main runs; its value serves no other
// purpose.
const bool gRows = [] {
    AddRows("start units with a helper in common", kStart);
    AddRows("open units with a helper in common", kOpen);
    AddRows("end units with a helper in common", kEnd);
    return true;
}();

}  // namespace
