// 10,000 names sorted into their groups and filtered, beside a sort of pairs of group and folded name.
#include "instruments/TagLists.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <random>

static std::vector<TagRec> Records()
{
    // The fixed seed gives both benchmarks the same records in every run.
    std::mt19937 random(1);
    std::vector<TagRec> records(10000);
    for (TagRec& record : records) {
        record.name = "Dev" + std::to_string(random() % 100) + "/Channel" + std::to_string(random() % 100000);
        // The shift yields 0x1000, 0x2000, 0x4000 or 0x8000. The filter 0x7000 of FilledList holds
        // the first three bits, so records with 0x8000 share none with it.
        record.flags = kTagAvailable | 0x1000u << random() % 4;
    }
    return records;
}

class FilledList : public TagList {
public:
    FilledList() : TagList({.tagType = kSampraTaskTag, .displayFilter = 0x7000}, reinterpret_cast<ConstPStr>("")) {}
    void Fill(const std::vector<TagRec>& records) { ChangeMaster() = records; }
};

static void Ours(benchmark::State& state)
{
    const std::vector<TagRec> records = Records();
    FilledList list;
    for (auto _ : state) {
        state.PauseTiming();
        // Sorting works on the list itself, so each round gets the unsorted records again,
        // untimed. Otherwise later rounds would sort what is already in order.
        list.Fill(records);
        state.ResumeTiming();
        list.Master_Sort();
        benchmark::DoNotOptimize(list.FilterCount());
    }
}
BENCHMARK(Ours)->Name("sort and filter 10,000 names/ours")->Unit(benchmark::kMillisecond);

static void Peer(benchmark::State& state)
{
    std::vector<std::pair<uint32_t, std::string>> pairs;
    for (const TagRec& record : Records()) {
        // Pairs compare by flags first and by name second, so the order is by group and then by
        // folded name. Folding is done here once and is not timed.
        pairs.emplace_back(record.flags, record.name);
        for (char& c : pairs.back().second)
            c = char(tolower(c));
    }
    for (auto _ : state) {
        state.PauseTiming();
        auto sorted = pairs;
        state.ResumeTiming();
        std::sort(sorted.begin(), sorted.end());
        benchmark::DoNotOptimize(sorted.data());
    }
}
BENCHMARK(Peer)->Name("sort and filter 10,000 names/peer")->Unit(benchmark::kMillisecond);
