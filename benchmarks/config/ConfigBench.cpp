/*
 * Times the loading of an INI file and the reading of one value from it, each beside a simpler
 * piece of work on a file of the same size. Each function first makes a temporary root, then has
 * PutKeys write as many settings as the benchmark's argument says, and only then enters its timed
 * loop. The root is a local, so it lasts until the loop is over.
 */
#include "config/ConfigCoreTypes.h"
#include "config/ConfigManager.h"
#include "config/IniFile.h"
#include "files/paths/PathFunctions.h"
#include "support/PrefFile.h"
#include "support/TempRoot.h"
#include <benchmark/benchmark.h>

namespace {

constexpr char kPath[] = "/c/fq-rt.ini";

void PutKeys(int64_t count)
{
    // Setting i holds i * 17, so Setting50 holds 850, the value that ReadToken checks for. It
    // exists from 51 keys on, and the smallest argument is 100.
    std::string text = "[jqrt]\r\n";
    for (int64_t i = 0; i < count; i++)
        text += "RTTarget.Setting" + std::to_string(i) + "=" + std::to_string(i * 17) + "\r\n";
    PutPrefs(text);
}

void Load(benchmark::State& state)
{
    const TempRoot root;
    PutKeys(state.range(0));
    // One holder serves all passes, so from the second on the file is loaded into an object that
    // was loaded before.
    const IniFileHolder ini(IniNew(false));
    for (auto _ : state)
        if (IniLoadFile(ini.get(), kPath))
            state.SkipWithError("not loaded");
}
BENCHMARK(Load)->Name("load an INI file/ours")->ArgName("keys")->Arg(100)->Arg(10'000);

// Does nothing with the lines.
void ReadLines(benchmark::State& state)
{
    const TempRoot root;
    PutKeys(state.range(0));
    for (auto _ : state) {
        std::ifstream file(PrefFile());
        for (std::string line; std::getline(file, line);)
            benchmark::DoNotOptimize(line.data());
    }
}
BENCHMARK(ReadLines)->Name("load an INI file/peer")->ArgName("keys")->Arg(100)->Arg(10'000);

void ReadToken(benchmark::State& state)
{
    const TempRoot root;
    PutKeys(state.range(0));
    for (IServiceObject* service : {static_cast<IServiceObject*>(PathManager_Service::Instance()),
                                    static_cast<IServiceObject*>(ConfigManagerService()),
                                    static_cast<IServiceObject*>(ConfigCoreTypesService())})
        (void)service->Init();  // the second time they run already
    int32_t value = 0;
    for (auto _ : state)
        if (CfgGetDefault(kCfgI32, "RTTarget.Setting50", &value) || value != 850)
            state.SkipWithError("not read");
}
BENCHMARK(ReadToken)->Name("read one token/ours")->ArgName("keys")->Arg(100)->Arg(10'000);

// Every read asks the file system whether the file has changed.
void AskForStatus(benchmark::State& state)
{
    const TempRoot root;
    PutKeys(state.range(0));
    target::FileStatus status;
    for (auto _ : state)
        benchmark::DoNotOptimize(target::stat(kPath, &status));
}
BENCHMARK(AskForStatus)->Name("read one token/peer")->ArgName("keys")->Arg(100)->Arg(10'000);

}  // namespace
