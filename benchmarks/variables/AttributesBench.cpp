// An attribute of a configured variable that has all those of alarms.
#include "variables/packs/AttributePacks.h"
#include <benchmark/benchmark.h>
#include <map>

using namespace fq::variable;
using fq::hyx::String;

static std::vector<String> AlarmNames()
{
    std::vector<String> names;
    for (const PackAttribute& attribute : AlarmingFeaturePack().attributes())
        names.push_back(String("Alarming:") + String(attribute.name));
    return names;
}

static void ReadAttribute(benchmark::State& state)
{
    const std::vector<String> names = AlarmNames();
    Variable variable("Network");
    for (const String& name : names)
        variable.setAttribute(name, "True");
    String value;
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(variable.getAttribute(names[i++ % names.size()], value));
}
BENCHMARK(ReadAttribute)->Name("read an attribute among 79/ours");

static void ReadAttribute_Map(benchmark::State& state)
{
    const std::vector<String> names = AlarmNames();
    std::map<String, String> attributes;
    for (const String& name : names)
        attributes[name] = "True";
    String value;
    size_t i = 0;
    for (auto _ : state) {
        const auto found = attributes.find(names[i++ % names.size()]);
        benchmark::DoNotOptimize(value = found->second);
    }
}
BENCHMARK(ReadAttribute_Map)->Name("read an attribute among 79/peer");
