/*
 * Measures String and WString beside std::string and std::u16string, and the conversion from
 * UTF-16 to UTF-8 beside the standard codec. The string benchmarks are templates that use only
 * what all four classes offer, so PAIR can register each of them for a class of ours and for the
 * peer that PeerOf names.
 */
#include "hyx/StringBase.h"
#include "hyx/Utf8.h"
#include <benchmark/benchmark.h>
#include <codecvt>
#include <locale>
#include <string>

using namespace fq::hyx;

namespace {

constexpr size_t kShort = 12, kLong = 10'000;

// The peer of each string, and how text is appended to either.
template <class Text> struct PeerOf { using Type = std::string; };
template <> struct PeerOf<WString> { using Type = std::u16string; };

// The characters run through 20 letters and start over: 22 of them end in "tab".
template <class Text> Text Filled(size_t size, char c = 'a')
{
    Text text;
    for (size_t i = 0; i < size; ++i)
        text.append(1, c + i % 20);
    return text;
}

template <class Text> void AppendText(benchmark::State& state)  // of some length, so many times
{
    const Text piece = Filled<Text>(state.range(0));
    for (auto _ : state) {
        // A new text each turn, so that its growth from empty is part of the time.
        Text text;
        for (int64_t i = 0; i < state.range(1); ++i)
            text.append(piece);
        benchmark::DoNotOptimize(text);
    }
}

template <class Text> void AppendCharacters(benchmark::State& state)
{
    for (auto _ : state) {
        Text text;
        for (int64_t i = 0; i < state.range(0); ++i)
            text.append(1, 'x');
        benchmark::DoNotOptimize(text);
    }
}

template <class Text> void Compare(benchmark::State& state)
{
    const Text a = Filled<Text>(state.range(0)), b(a);
    for (auto _ : state) {
        benchmark::DoNotOptimize(a.compare(b));
        // Makes the compiler assume that memory has changed, so it cannot compare once and reuse
        // the answer.
        benchmark::ClobberMemory();
    }
}

template <class Text> void CompareDifferent(benchmark::State& state)  // at the end, as paths and names do
{
    Text a = Filled<Text>(state.range(0)), b(a);
    // The different ends are added after the copy, so a comparison has to pass over all the equal
    // characters first.
    a.append(1, 'x');
    b.append(1, 'y');
    for (auto _ : state) {
        benchmark::DoNotOptimize(a.compare(b));
        benchmark::ClobberMemory();
    }
}

std::u16string Mixed(size_t size)  // mostly Latin letters, some accents, some beyond
{
    std::u16string text;
    // Of ten characters, one takes 2 bytes in UTF-8, one takes 3 and eight take 1. A text of 12
    // thus becomes 10 + 2 + 3 = 15 bytes.
    for (size_t i = 0; i < size; ++i)
        text += i % 10 == 3 ? u'\u00E9' : i % 10 == 7 ? u'\u20AC' : char16_t('a' + i % 20);
    return text;
}

void ToUtf8Ours(benchmark::State& state)
{
    const std::u16string source = Mixed(state.range(0));
    // Built from a pointer, so the text ends at the first zero; Mixed makes none.
    const WString text(source.c_str());
    for (auto _ : state)
        benchmark::DoNotOptimize(ConvertWideToUtf8(text.begin(), text.end()));
}

void ToUtf8Peer(benchmark::State& state)
{
    const std::u16string text = Mixed(state.range(0));
    std::codecvt_utf8<char16_t> codec;
    for (auto _ : state) {
        // No single UTF-16 unit needs more than 3 bytes, so the output always fits. For 12 units
        // 36 bytes are made, and resize cuts them down to the 15 written.
        std::string bytes(text.size() * 3, '\0');
        std::mbstate_t conversion{};
        const char16_t* from = nullptr;
        char* to = nullptr;
        codec.out(conversion, text.data(), text.data() + text.size(), from, bytes.data(), bytes.data() + bytes.size(), to);
        bytes.resize(to - bytes.data());
        benchmark::DoNotOptimize(bytes);
    }
}

// What follows the name is pasted behind both registrations, so ours and peer get the same
// arguments.
#define PAIR(Function, Text, name, ...)                                    \
    BENCHMARK(Function<Text>)->Name(name "/ours")__VA_ARGS__;              \
    BENCHMARK(Function<PeerOf<Text>::Type>)->Name(name "/peer")__VA_ARGS__;
// Length and number of pieces: 24 characters in all, then 12,000 from many short pieces, then
// 50,000 from a few long ones.
#define APPENDED ->Args({kShort, 2})->Args({kShort, 1000})->Args({kLong, 5})
#define SHORT_AND_LONG ->Arg(kShort)->Arg(kLong)
PAIR(AppendText, String, "append text, narrow", APPENDED)
PAIR(AppendText, WString, "append text, wide", APPENDED)
PAIR(AppendCharacters, String, "append characters, narrow", SHORT_AND_LONG)
PAIR(AppendCharacters, WString, "append characters, wide", SHORT_AND_LONG)
PAIR(Compare, String, "compare equal, narrow", SHORT_AND_LONG)
PAIR(Compare, WString, "compare equal, wide", SHORT_AND_LONG)
PAIR(CompareDifferent, String, "compare different, narrow", SHORT_AND_LONG)
PAIR(CompareDifferent, WString, "compare different, wide", SHORT_AND_LONG)
BENCHMARK(ToUtf8Ours)->Name("to UTF-8/ours") SHORT_AND_LONG;
BENCHMARK(ToUtf8Peer)->Name("to UTF-8/peer") SHORT_AND_LONG;

}  // namespace
