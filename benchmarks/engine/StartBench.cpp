// The engine from its start to the welcome, and the memory that it then has; beside a program that only starts.
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include <benchmark/benchmark.h>
#include <filesystem>
#include <fstream>

// What the process has for itself, in MB. Above the 32-bit addresses lies the emulator, which keeps more for each thread
// and each routine that ran.
static double OwnMemory(pid_t process)
{
    std::ifstream maps("/proc/" + std::to_string(process) + "/smaps");
    bool own = false;
    double kilobytes = 0;
    for (std::string line; std::getline(maps, line);)
        if (const size_t dash = line.find('-'); dash < line.find(' ') && line.find(':') > dash)
            own = std::stoull(line, nullptr, 16) >> 32 == 0;
        else if (own && line.starts_with("Anonymous:"))
            kilobytes += std::stod(line.substr(10));
    return kilobytes / 1024;
}

static void Start(benchmark::State& state, const char* path, const char* argument, const char* ready)
{
    double memory = 0;
    for (auto _ : state) {
        Program program(path, argument);
        if (!program.WaitFor(ready)) {
            state.SkipWithError("it did not start");
            return;
        }
        state.PauseTiming();
        memory = OwnMemory(program.Id());
        program.End(SIGTERM);
        state.ResumeTiming();
    }
    std::printf("memory of %s at \"%s\": %.1f MB\n", std::filesystem::path(path).filename().c_str(), ready, memory);
}

static void Ours(benchmark::State& state)
{
    TempRoot root;
    Start(state, ENGINE_PROGRAM, root.HostPath().c_str(), "Welcome");
}
BENCHMARK(Ours)->Name("start to the welcome/ours")->Unit(benchmark::kMillisecond);

// The program count, of the examples: its first line, and the memory that the engine then has.
static void OursWithProgram(benchmark::State& state)
{
    TempRoot root;
    std::filesystem::copy(EXAMPLES "/count", root.HostPath() / "c/count");
    PutPrefs("[jqrt]\ndebugging=True\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/count/count.kq\n");
    Start(state, ENGINE_PROGRAM, root.HostPath().c_str(), "Number 1 of 5");
}
BENCHMARK(OursWithProgram)->Name("start to a program's first line, beside the welcome/ours")->Unit(benchmark::kMillisecond);
BENCHMARK(Ours)->Name("start to a program's first line, beside the welcome/peer")->Unit(benchmark::kMillisecond);

static void Peer(benchmark::State& state)
{
    const std::string self = std::filesystem::read_symlink("/proc/self/exe");
    Start(state, self.c_str(), "--help", "benchmark");
}
BENCHMARK(Peer)->Name("start to the welcome/peer")->Unit(benchmark::kMillisecond);
