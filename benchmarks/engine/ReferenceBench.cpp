// References to one reentrant unit, each with a clone of its own: 2,000 opened, then released. Beside as many in groups of 125, so that one
// more costs the same, however many there are.
#include "Engine.h"
#include "server/refs/KQRef.h"
#include "support/UnitFiles.h"

static MgErr OpenAndRelease(size_t count)
{
    const PathRef path("/c/addsown.kq", PathRef::kStringUnix);
    std::vector<uint32_t> refs(count);
    for (uint32_t& ref : refs)
        if (const MgErr err = KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefReserve | kKQRefClonesHere}, &ref))
            return err;
    for (const uint32_t ref : refs)
        if (const MgErr err = KQRefRelease(ref))
            return err;
    return kNoErr;
}

static void OpenInGroups(benchmark::State& state)
{
    constexpr size_t kAll = 2000;
    if (!StartEngine(state))
        return;
    std::filesystem::copy_file(UNIT_FILES "/addsown.kq", EngineRoot() / "c/addsown.kq", std::filesystem::copy_options::skip_existing);
    for (auto _ : state)
        for (size_t done = 0; done < kAll; done += size_t(state.range(0)))
            if (OpenAndRelease(size_t(state.range(0))))
                return state.SkipWithError("there is no reference");
}
BENCHMARK(OpenInGroups)->Name("2,000 references to one unit/ours")->Arg(2000)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(OpenInGroups)->Name("2,000 references to one unit/peer")->Arg(125)->Iterations(1)->Unit(benchmark::kMillisecond);
