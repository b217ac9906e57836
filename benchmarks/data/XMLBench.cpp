// Numbers written as XML and read again.
#include "core/memory/MemoryManager.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "text/strings/StringUtils.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <expat.h>
#include <utility>
#include <vector>

// Times 10,000 doubles on their way to XML and back, against snprintf for writing and expat for
// reading. PeerText is the writing peer and also supplies the elements that both readers parse, so
// the two readers see the same numbers.
static constexpr int32_t kDoubles = 10000;
// The values are multiples of a quarter, which a double holds exactly: Value(3) is 4.25.
static double Value(int32_t i) { return i * 1.25 + 0.5; }

static const TDR& Doubles()
{
    SetDSAlignment(8);
    static const TDR type = TDRArray(1, GetfD());
    return type;
}

static std::string PeerText()
{
    std::string text;
    // The length that snprintf returns is used as it is, so an element has to fit. The longest,
    // for 12499.25, takes 39 characters of markup and 20 of digits, and one more byte for the
    // terminator.
    char element[80];
    for (int32_t i = 0; i < kDoubles; i++)
        text.append(element, std::snprintf(element, sizeof element, "<DBL>\n<Name></Name>\n<Val>%.14f</Val>\n</DBL>\n", Value(i)));
    return text;
}

static void WriteXML_ours(benchmark::State& state)
{
    UHandle array = nullptr;
    if (Set1DArraySizeFromTDR(GetfD(), &array, kDoubles))
        abort();
    for (int32_t i = 0; i < kDoubles; i++)
        reinterpret_cast<double*>(*array + 8)[i] = Value(i);
    LStrHandle text = nullptr;
    for (auto _ : state)
        if (FlattenJQXML(&text, Doubles(), &array))
            abort();
    DSDisposeHandle(reinterpret_cast<UHandle>(text));
    DSDisposeHandle(array);
}
static void WriteXML_peer(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(PeerText());
}

static void ReadXML_ours(benchmark::State& state)
{
    // This reader gets the number of elements in Dimsize. The peer's text goes without it, as that
    // reader just collects what comes.
    LStrHandle text = NewLStrFromStdString("<Array>\n<Name></Name>\n<Dimsize>" + std::to_string(kDoubles) + "</Dimsize>\n" + PeerText() + "</Array>\n");
    for (auto _ : state) {
        // A null handle in each pass makes the reader build the array anew, as the peer does with
        // its vector.
        UHandle array = nullptr;
        if (UnFlattenJQXML(text, Doubles(), &array, nullptr, nullptr))
            abort();
        DSDisposeHandle(array);
    }
    DSDisposeHandle(reinterpret_cast<UHandle>(text));
}
static void ReadXML_peer(benchmark::State& state)
{
    struct Values {
        std::vector<double> numbers;
        std::string text;
        bool isInside = false;
    };
    const std::string text = "<Array>\n" + PeerText() + "</Array>\n";
    for (auto _ : state) {
        Values values;
        const XML_Parser parser = XML_ParserCreate(nullptr);
        XML_SetUserData(parser, &values);
        // Lambdas without captures convert to the function pointers that expat takes, so they
        // reach their state through the user data. Each start tag sets the flag anew, and just Val
        // turns it on.
        XML_SetElementHandler(
            parser, [](void* to, const char* name, const char**) { static_cast<Values*>(to)->isInside = !std::strcmp(name, "Val"); },
            [](void* to, const char*) {
                auto& values = *static_cast<Values*>(to);
                // Takes the number at the end of Val and clears the flag, so the closing DBL that
                // follows adds nothing.
                if (std::exchange(values.isInside, false))
                    values.numbers.push_back(std::strtod(values.text.c_str(), nullptr));
                values.text.clear();
            });
        // Expat may hand over the text of one element in several parts, so they are collected here
        // and converted at the end tag.
        XML_SetCharacterDataHandler(parser, [](void* to, const char* part, int size) {
            auto& values = *static_cast<Values*>(to);
            if (values.isInside)
                values.text.append(part, size);
        });
        if (XML_Parse(parser, text.data(), int(text.size()), true) != XML_STATUS_OK || values.numbers.size() != kDoubles)
            abort();
        XML_ParserFree(parser);
    }
}

BENCHMARK(WriteXML_ours)->Name("10,000 doubles to XML/ours");
BENCHMARK(WriteXML_peer)->Name("10,000 doubles to XML/peer");
BENCHMARK(ReadXML_ours)->Name("10,000 doubles from XML/ours");
BENCHMARK(ReadXML_peer)->Name("10,000 doubles from XML/peer");
