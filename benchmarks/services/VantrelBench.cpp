// Streaming data files with the module of the tests. It is loaded for the first file that is open, which takes a while: so
// another one is, but where that is measured.
#include "core/memory/MemoryManager.h"
#include "data/waveforms/MeasureClasses.h"
#include "external/ExtCode.h"
#include "services/vantrel/FileRefs.h"
#include "services/vantrel/Reader.h"
#include "services/vantrel/WaveformWriter.h"
#include "support/Places.h"
#include "support/SettingsServices.h"
#include "support/StartedTypes.h"
#include "support/TempRoot.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include <benchmark/benchmark.h>
#include <cstdio>

namespace {

void Check(MgErr err)
{
    if (err)
        throw std::runtime_error("error " + std::to_string(err));
}

enum Types { kNumbers, kDoubles, kTable };

struct Files {
    Files()
    {
        SetDSAlignment(8);
        SetMDTManagerForTDCore(GetMDTManager());
        std::filesystem::create_directories(RootFolder() + "/c/fq-rt/system");
        std::filesystem::copy(TEST_MODULES "/vantrel.out", RootFolder() + "/c/fq-rt/system");
        Check(InitExtCode());
        Check(InitVantrelSupport());
        for (const TDR& type : {TDR(TDRArray(1, GetiW())), TDR(TDRArray(1, GetfD())), GetMDTClass(kDigitalTable)->GetTDR()})
            Check(map.AddEntry({type, 0}));
    }
    ~Files() { UninitVantrelSupport(); }
    uint32_t Open(const char* name = "/c/run.vnt") const
    {
        const PathRef path(name, PathRef::kStringUnix);
        uint32_t refnum = 0;
        Check(VNTFileOpen(&path, &refnum, 0, 0, 0, 0));
        return refnum;
    }
    void Write(uint32_t refnum, const void* data, Types type) const
    {
        LStrHandle group = nullptr;
        Check(VNTFileWrite(refnum, data, &map, type, nullptr, nullptr, 0, &group, 0));
        DSDisposeHandle(group);
    }

    TempRoot root;
    SettingsServices services;
    DSTM map;
};

UHandle NewArray(const TDR& element, uint32_t count)
{
    UHandle array = nullptr;
    Check(Set1DArraySizeFromTDR(element, &array, count));
    return array;
}

constexpr int32_t kCount = 1000000;

void ReadOurs(benchmark::State& state)
{
    const Files files;
    UHandle numbers = NewArray(GetiW(), kCount), doubles = nullptr;
    const uint32_t refnum = files.Open();
    files.Write(refnum, &numbers, kNumbers);
    for (auto _ : state)
        Check(VNTFileRead(refnum, &doubles, &files.map, kDoubles, nullptr, nullptr, nullptr, 0, 0, nullptr, nullptr, nullptr));
    Check(VNTFileClose(refnum));
    DSDisposeHandle(numbers);
    DSDisposeHandle(doubles);
}
BENCHMARK(ReadOurs)->Name("read 1,000,000 I16 as doubles/ours");

void ReadPeer(benchmark::State& state)
{
    const std::vector<int16_t> numbers(kCount, 5);
    std::vector<double> doubles(kCount);
    for (auto _ : state) {
        for (int32_t i = 0; i < kCount; i++)
            doubles[i] = numbers[i];
        benchmark::DoNotOptimize(doubles.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(ReadPeer)->Name("read 1,000,000 I16 as doubles/peer");

constexpr int32_t kWrites = 100, kBytes = 10000;

void WriteOurs(benchmark::State& state)
{
    const Files files;
    const uint32_t other = files.Open("/c/other.vnt");
    UHandle numbers = NewArray(GetiW(), kBytes / 2);
    for (auto _ : state) {
        const uint32_t refnum = files.Open();
        for (int32_t i = 0; i < kWrites; i++)
            files.Write(refnum, &numbers, kNumbers);
        Check(VNTFileClose(refnum));
        state.PauseTiming();
        std::filesystem::remove(RootFolder() + "/c/run.vnt");
        state.ResumeTiming();
    }
    Check(VNTFileClose(other));
    DSDisposeHandle(numbers);
}
BENCHMARK(WriteOurs)->Name("open, 100 writes of 10 KB, close/ours");

void WritePeer(benchmark::State& state)
{
    const TempRoot root;
    const std::vector<char> data(kBytes);
    const std::string path = root.HostPath() / "run";
    for (auto _ : state) {
        FILE* const file = std::fopen(path.c_str(), "w");
        for (int32_t i = 0; i < kWrites; i++)
            std::fwrite(data.data(), 1, data.size(), file);
        std::fclose(file);
        state.PauseTiming();
        std::filesystem::remove(path);
        state.ResumeTiming();
    }
}
BENCHMARK(WritePeer)->Name("open, 100 writes of 10 KB, close/peer");

void LoadModule(benchmark::State& state)
{
    const Files files;
    for (auto _ : state)
        Check(VNTFileClose(files.Open()));
}
BENCHMARK(LoadModule)->Name("load the module, open a file, close it");

constexpr int32_t kLines = 1000;

void TableOurs(benchmark::State& state)
{
    const Files files;
    const int32_t sizes[] = {kLines, kLines};
    UHandle table[2] = {};  // no transitions
    Check(SetArraySizes(TDRArray(2, GetuB()).Imp(), 2, &table[1], sizes));
    for (auto _ : state) {
        state.PauseTiming();
        const uint32_t refnum = files.Open();
        state.ResumeTiming();
        files.Write(refnum, table, kTable);
        state.PauseTiming();
        Check(VNTFileClose(refnum));
        std::filesystem::remove(RootFolder() + "/c/run.vnt");
        state.ResumeTiming();
    }
    DSDisposeHandle(table[1]);
}
BENCHMARK(TableOurs)->Name("write a digital table of 1000 x 1000/ours");

// Line by line, as the table isn't.
void TablePeer(benchmark::State& state)
{
    const TempRoot root;
    const std::vector<uint8_t> table(kLines * kLines);
    const std::string path = root.HostPath() / "run";
    for (auto _ : state) {
        state.PauseTiming();
        FILE* const file = std::fopen(path.c_str(), "w");
        state.ResumeTiming();
        std::vector<uint8_t> lines(table.size());
        for (int32_t i = 0; i < kLines; i++)
            for (int32_t j = 0; j < kLines; j++)
                lines[j * kLines + i] = table[i * kLines + j];
        for (int32_t i = 0; i < kLines; i++)
            std::fwrite(&lines[i * kLines], 1, kLines, file);
        state.PauseTiming();
        std::fclose(file);
        std::filesystem::remove(path);
        state.ResumeTiming();
    }
}
BENCHMARK(TablePeer)->Name("write a digital table of 1000 x 1000/peer");

}  // namespace
