// An application of many units that all call one helper, such as one for errors: loaded, opened by references, and closed; beside the same
// number of units that call nothing. One more caller costs the same, however many there are.
#include "Engine.h"
#include "context/ContextApi.h"
#include "server/refs/KQRef.h"
#include "support/UnitFiles.h"

namespace {

enum Step { kLoad, kOpen, kClose };

class Application {
public:
    Application(const char* unit, int64_t count) : m_count(count)
    {
        const std::filesystem::path folder = EngineRoot() / "c";
        const auto copy = std::filesystem::copy_options::overwrite_existing;
        std::filesystem::copy_file(UNIT_FILES "/notes.kq", folder / "notes.kq", copy);
        for (int64_t i = 0; i < count; i++)
            std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + unit, EngineRoot().string() + PathOf(i), copy);
    }
    MgErr Load()
    {
        MgErr err = kNoErr;
        for (int64_t i = 0; i < m_count && !err; i++)
            if (Gexon* const unit = LoadUnitAt(PathOf(i), GetMyComputerJQContext(), &err))
                m_units.emplace_back(unit)->SetPurgeability(false);  // else it would go with the last reference
        return err;
    }
    MgErr Open()
    {
        MgErr err = kNoErr;
        for (int64_t i = 0; i < m_count && !err; i++) {
            const PathRef path(PathOf(i), PathRef::kStringUnix);
            uint32_t ref = 0;
            err = KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref);
            err = err ? err : KQRefRelease(ref);
        }
        return err;
    }
    MgErr Close()
    {
        for (Gexon* const unit : std::exchange(m_units, {})) {
            unit->SetPurgeability(true);
            RemoveUnit(unit);
        }
        return kNoErr;
    }

private:
    static std::string PathOf(int64_t i) { return "/c/member" + std::to_string(i) + ".kq"; }
    const int64_t m_count;
    std::vector<Gexon*> m_units;
};

void Measure(benchmark::State& state, const char* unit, Step measured)
{
    if (!StartEngine(state))
        return;
    Application application(unit, state.range(0));
    constexpr MgErr (Application::*kSteps[])() = {&Application::Load, &Application::Open, &Application::Close};
    for (auto _ : state)
        for (const Step step : {kLoad, kOpen, kClose}) {
            if (step != measured)
                state.PauseTiming();
            const MgErr err = (application.*kSteps[step])();
            if (step != measured)
                state.ResumeTiming();
            if (err)
                return state.SkipWithError("a unit did not load");
        }
}

void AddRows(const char* name, Step step)
{
    for (const auto& [side, unit] : {std::pair("/ours", "member.kq"), std::pair("/peer", "small.kq")})
        benchmark::RegisterBenchmark((std::string(name) + side).c_str(), [=, unit = unit](benchmark::State& state) { Measure(state, unit, step); })
            ->Arg(400)->Arg(1600)->Unit(benchmark::kMillisecond);
}

const bool gRows = [] {
    AddRows("start units with a helper in common", kLoad);
    AddRows("open units with a helper in common", kOpen);
    AddRows("end units with a helper in common", kClose);
    return true;
}();

}  // namespace
