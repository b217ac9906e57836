// A value on its way to the data exchange and back, beside the same value as XML.
#include "core/memory/MemoryManager.h"
#include "support/StartedTypes.h"
#include "types/core/variants/FlexData.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstdlib>
#include <expat.h>
#include <string>

static constexpr int32_t kFields = 20;

static void FlexData_ours(benchmark::State& state)
{
    if (gStarted)
        abort();
    TDWCluster cluster("numbers");
    double values[kFields];
    for (int32_t i = 0; i < kFields; i++) {
        cluster << GetfD();
        values[i] = i * 1.1;
    }
    JqVariant variant;
    if (variant.SetContents(values, TDR(cluster), kVariantPlain))
        abort();
    JqVariant* read = nullptr;
    for (auto _ : state) {
        void* block = nullptr;
        int32_t size = 0;
        if (JqVarToHYXFlex(&variant, &block, &size) || HYXFlexToJqVar(static_cast<uint8_t*>(block), uint32_t(size), &read))
            abort();
        DSDisposePtr(block);
    }
    delete read;
}

static void FlexData_peer(benchmark::State& state)
{
    struct Reader {
        double values[kFields];
        int32_t count = 0;
        std::string text;
    };
    double values[kFields];
    for (int32_t i = 0; i < kFields; i++)
        values[i] = i * 1.1;
    for (auto _ : state) {
        std::string xml = "<numbers>";
        for (const double value : values) {
            char field[64];
            snprintf(field, sizeof field, "<DBL><Val>%.17g</Val></DBL>", value);
            xml += field;
        }
        xml += "</numbers>";
        Reader reader;
        const XML_Parser parser = XML_ParserCreate("UTF-8");
        XML_SetUserData(parser, &reader);
        XML_SetElementHandler(
            parser, [](void* data, const char*, const char**) { static_cast<Reader*>(data)->text.clear(); },
            [](void* data, const char* name) {
                auto& reader = *static_cast<Reader*>(data);
                if (*name == 'V')
                    reader.values[reader.count++] = strtod(reader.text.c_str(), nullptr);
            });
        XML_SetCharacterDataHandler(parser, [](void* data, const char* text, int length) { static_cast<Reader*>(data)->text.append(text, size_t(length)); });
        if (!XML_Parse(parser, xml.data(), int(xml.size()), 1) || reader.count != kFields)
            abort();
        XML_ParserFree(parser);
    }
}
BENCHMARK(FlexData_ours)->Name("FlexData/ours");
BENCHMARK(FlexData_peer)->Name("FlexData/peer");
