// A count of seconds as a date in local time, and back. Reading changes those fields of an earlier time that the
// text has, so both begin by taking that time apart.
#include "core/memory/MemoryManager.h"
#include "text/times/TimeText.h"
#include <benchmark/benchmark.h>
#include <cstdlib>
#include <cstring>

constexpr const char* kFormat = "%Y-%m-%d %H:%M:%S";
constexpr time_t kAfternoon = 1236258305;  // 2009-03-05 13:05:05 UTC

static void SetUp()
{
    // Central European time: one hour ahead of UTC, two from the last Sunday of March to the last
    // of October. So 13:05:05 UTC on 5 March is 14:05:05 here, the time that the reading rows use.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    // After setenv, as localtime_r need not look at TZ by itself.
    tzset();
    TimeMgrInit();
}

static void PrintDate(benchmark::State& state)
{
    SetUp();
    const JQSubString format(kFormat);
    LStrHandle text = nullptr;
    for (auto _ : state) {
        const ATime128 t = k1970Time + ATime128(int32_t(kAfternoon));
        benchmark::DoNotOptimize(AbsTimeToText(format, &t, &text, 0, 0, 0));
    }
    DSDisposeHandle(text);
}

static void PrintDatePeer(benchmark::State& state)
{
    SetUp();
    char text[64];
    for (auto _ : state) {
        struct tm fields;
        localtime_r(&kAfternoon, &fields);
        benchmark::DoNotOptimize(strftime(text, sizeof text, kFormat, &fields));
    }
}

static void ReadDate(benchmark::State& state)
{
    SetUp();
    const JQSubString format(kFormat), text("2009-03-05 14:05:05");
    for (auto _ : state) {
        // Set back in each round, because the call is given its address and changes it.
        ATime128 t = k1970Time;
        int32_t offset = 0;
        benchmark::DoNotOptimize(TextToAbsTime(format, text, &offset, &t, 0));
    }
}

static void ReadDatePeer(benchmark::State& state)
{
    SetUp();
    const time_t before = 0;
    for (auto _ : state) {
        struct tm fields;
        localtime_r(&before, &fields);
        strptime("2009-03-05 14:05:05", kFormat, &fields);
        // Lets mktime find out whether summer time holds; the value left from January 1970 would
        // say that it does not, and a summer date would come out an hour off.
        fields.tm_isdst = -1;
        benchmark::DoNotOptimize(mktime(&fields));
    }
}

BENCHMARK(PrintDate)->Name("date to text/ours");
BENCHMARK(PrintDatePeer)->Name("date to text/peer");
BENCHMARK(ReadDate)->Name("text to date/ours");
BENCHMARK(ReadDatePeer)->Name("text to date/peer");
