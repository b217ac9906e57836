// The peer reads the same file line by line and does nothing with the lines.
#include "config/IniFile.h"
#include "platform/FileSystem.h"
#include "support/TempRoot.h"
#include <benchmark/benchmark.h>
#include <fstream>

namespace {

// The same file that MakeFile writes under the host path of the root: the loader is given this
// path, the plain stream the host path.
constexpr char kPath[] = "/c/bench.ini";

std::filesystem::path MakeFile(const TempRoot& root, int64_t keys)
{
    const std::filesystem::path path = root.HostPath() / "c/bench.ini";
    // The stream is closed when the function returns, so the whole text is in the file before a
    // benchmark opens it.
    std::ofstream file(path);
    file << "[jqrt]\r\n";
    for (int64_t i = 0; i < keys; i++)
        file << "RTTarget.Setting" << i << "=" << i * 17 << "\r\n";
    return path;
}

void Load(benchmark::State& state)
{
    const TempRoot root;
    MakeFile(root, state.range(0));
    const IniFileHolder ini(IniNew(false));
    for (auto _ : state)
        if (IniLoadFile(ini.get(), kPath) != kIniOk)
            state.SkipWithError("not loaded");
}
BENCHMARK(Load)->Name("load an INI file/ours")->ArgName("keys")->Arg(100)->Arg(10'000);

void ReadLines(benchmark::State& state)
{
    const TempRoot root;
    const std::filesystem::path path = MakeFile(root, state.range(0));
    for (auto _ : state) {
        std::ifstream file(path);
        // The lines end in "\r\n" and getline splits at "\n", so each string still carries its
        // "\r".
        for (std::string line; std::getline(file, line);)
            benchmark::DoNotOptimize(line.data());
    }
}
BENCHMARK(ReadLines)->Name("load an INI file/peer")->ArgName("keys")->Arg(100)->Arg(10'000);

}  // namespace
