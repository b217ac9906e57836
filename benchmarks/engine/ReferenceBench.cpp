// References to one unit: 2,000 opened, then released. Those of a program have a clone each, those of clients a data space of their proxy.
// Beside as many in groups of 125, so that one more costs the same, however many there are.
#include "Engine.h"
#include "server/refs/KQRef.h"
#include "support/UnitFiles.h"

static MgErr OpenAndRelease(size_t count, KQRefOptions ofWhom)
{
    const PathRef path("/c/addsown.kq", PathRef::kStringUnix);
    std::vector<uint32_t> refs(count);
    for (uint32_t& ref : refs)
        if (const MgErr err = KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefReserve | ofWhom}, &ref))
            return err;
    for (const uint32_t ref : refs)
        if (const MgErr err = KQRefRelease(ref))
            return err;
    return kNoErr;
}

template <KQRefOptions kOfWhom, size_t kGroup> static void OpenInGroups(benchmark::State& state)
{
    constexpr size_t kAll = 2000;
    if (!StartEngine(state))
        return;
    std::filesystem::copy_file(UNIT_FILES "/addsown.kq", EngineRoot() / "c/addsown.kq", std::filesystem::copy_options::skip_existing);
    for (auto _ : state)
        for (size_t done = 0; done < kAll; done += kGroup)
            if (OpenAndRelease(kGroup, kOfWhom))
                return state.SkipWithError("there is no reference");
}
BENCHMARK_TEMPLATE(OpenInGroups, kKQRefClonesHere, 2000)->Name("2,000 references to one unit/ours")->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK_TEMPLATE(OpenInGroups, kKQRefClonesHere, 125)->Name("2,000 references to one unit/peer")->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK_TEMPLATE(OpenInGroups, kKQRefPlain, 2000)->Name("2,000 references of clients to one unit/ours")->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK_TEMPLATE(OpenInGroups, kKQRefPlain, 125)->Name("2,000 references of clients to one unit/peer")->Iterations(1)->Unit(benchmark::kMillisecond);
