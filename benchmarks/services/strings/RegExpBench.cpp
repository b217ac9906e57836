// Searches by regular expressions, beside the library that they use, alone.
#include "core/memory/MemoryManager.h"
#include "services/strings/RegularExpressions.h"
#include "text/strings/LString.h"
#include <benchmark/benchmark.h>
#include <cstring>
#include <string>
// Has to stand before the header: it makes the plain names, such as pcre2_compile, mean the
// functions for 8-bit characters.
#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

static const std::string kLine = "2024-03-05 12:44:01 INFO pump 7 pressure=12.75 bar temperature=41.2 state=ok, next check at 13:00 by operator Smith (id 0042)\n";

static std::string Lines(int count)
{
    std::string text;
    for (int i = 0; i < count; i++)
        text += kLine;
    return text;
}

static void SearchOurs(benchmark::State& state, const char* pattern, int lines)
{
    const std::string text = Lines(lines);
    Int32ArrayHandle offsets = nullptr;
    for (auto _ : state)
        benchmark::DoNotOptimize(RegExpCompileAndMatch(pattern, int32_t(std::strlen(pattern)), text.data(), int32_t(text.size()), 0, 0, 0, &offsets));
    DSDisposeHandle(offsets);
}

// Compiles, searches and frees in every round, since the call for ours is given the pattern as
// text each time, too. Were the code kept between rounds, this row would show the search alone.
static void SearchPeer(benchmark::State& state, const char* pattern, int lines)
{
    const std::string text = Lines(lines);
    for (auto _ : state) {
        int error;
        size_t place;
        pcre2_code* const code = pcre2_compile(reinterpret_cast<PCRE2_SPTR>(pattern), PCRE2_ZERO_TERMINATED, 0, &error, &place, nullptr);
        // Makes room for as many places as the pattern has groups, and one for the whole match:
        // four for the three numbers of a date.
        pcre2_match_data* const match = pcre2_match_data_create_from_pattern(code, nullptr);
        benchmark::DoNotOptimize(pcre2_match(code, reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(), 0, 0, match, nullptr));
        pcre2_match_data_free(match);
        pcre2_code_free(code);
    }
}

// The name becomes text by #name, so it may have spaces but no comma, which would end the
// argument.
#define SEARCH(name, pattern, lines) \
    BENCHMARK_CAPTURE(SearchOurs, name, pattern, lines)->Name("search " #name "/ours"); \
    BENCHMARK_CAPTURE(SearchPeer, name, pattern, lines)->Name("search " #name "/peer")

SEARCH(a value in a line, "state=(\\w+)", 1);
SEARCH(three numbers, "(\\d+)-(\\d+)-(\\d+)", 1);
// The line has the word check but no Miller behind it, so the search ends without a match.
SEARCH(a name that a line lacks, "\\bcheck\\b.*Miller", 1);
SEARCH(a name that 500 lines lack, "\\w+ Miller", 500);
SEARCH(an address that 500 lines lack, "(\\w+)@(\\w+)", 500);
SEARCH(any case in 500 lines, "(?i)miller", 500);
SEARCH(what stands around a name, "(.*)Miller(.*)", 500);
