// What programs ask of published items, while the listing of their folder is remembered.
#include "support/TempRoot.h"
#include "variables/StandIn.h"
#include "variables/StartedVariables.h"
#include "variables/pubsub/BrowseCache.h"
#include "variables/pubsub/KavloBrowser.h"
#include <benchmark/benchmark.h>
#include <map>
#include <mutex>

using namespace fq::variable;

namespace {

constexpr int32_t kItems = 100;

// A machine that publishes some items.
struct Server {
    Server()
    {
        (void)InitExtCode();
        InstallModule("kavlort.out");
        StartVariables();
        JQStatus status;
        (void)AutoKavloBrowser(fq::hyx::KavloURL(u"\\\\"), status);  // the module stays loaded
        TellModule("kavlort.out", "BrowserAdd", "\\\\rig", "plant", 2, 0, 0, '\0');
        for (int32_t i = 0; i < kItems; i++)
            TellModule("kavlort.out", "BrowserAdd", "\\\\rig\\plant", ("item" + std::to_string(i)).c_str(), 5, 1, 3, '\0');
    }
};

std::unique_ptr<URL> Item(int32_t i)
{
    JQStatus status;
    return createURL("fq.var.wsq://rig/plant/item" + std::to_string(i), status);
}

}  // namespace

static void AskCache(benchmark::State& state)
{
    static const auto* const root [[maybe_unused]] = new TempRoot;  // the module outlives it
    const SettingsServices services;
    static const Server server;
    const BrowsePlace place(*Item(50));  // as an open item has it
    for (auto _ : state) {
        JQStatus status;
        uint32_t access = 0;
        (void)getBrowseAttributes(place, nullptr, &access, nullptr, status);
        if (access != 3)
            state.SkipWithError("nothing is there");
    }
}
BENCHMARK(AskCache)->Name("cached browse query/ours");

static void AskCache_Map(benchmark::State& state)
{
    static std::mutex lock;
    std::map<fq::hyx::String, uint32_t> items;
    for (int32_t i = 0; i < kItems; i++)
        items[fq::hyx::String(Item(i)->text())] = 3;
    const fq::hyx::String address(Item(50)->text());
    for (auto _ : state) {
        const std::lock_guard hold(lock);
        benchmark::DoNotOptimize(items.find(address)->second);
    }
}
BENCHMARK(AskCache_Map)->Name("cached browse query/peer");
