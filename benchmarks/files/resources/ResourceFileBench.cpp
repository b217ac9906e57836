// How opening a resource file and fetching from it grow with the number of resources, and listing a folder.
#include "core/memory/MemoryManager.h"
#include "core/ServiceRegistry.h"
#include "core/threads/ThMutex.h"
#include "files/manager/FListDir.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "platform/FileSystem.h"
#include "support/TempRoot.h"
#include <benchmark/benchmark.h>
#include <filesystem>

namespace {

constexpr QuadChar kType = MakeQuadChar("TYPE");

// The core services run already.
TempRoot& Root()
{
    static TempRoot root;
    // The root is made first, then the path manager, and the resource manager only if that one
    // started. All are static, so later calls just return the root.
    static const MgErr err = PathManager_Service::Instance()->Init() ? kFailureErr : ResourceManagerService()->Init();
    if (err)
        abort();
    return root;
}

// Gives the path of a file that holds the ids from 1 to count. The file stays in the root, so a
// benchmark that asks for the same count again does not pay for filling it.
PathRef FileOf(int32_t count)
{
    Root();
    PathRef path("/c/" + std::to_string(count) + ".rsc", PathRef::kStringUnix);
    if (path.Exists())
        return path;
    ResFile* file = nullptr;
    if (ResFileFactory::RCreateFile(&path, 1, kType, kType, 0) || ResFileFactory::ROpenFile(&path, kFMReadWrite, &file, nullptr, nullptr))
        abort();
    for (int32_t id = 1; id <= count; id++) {
        std::string name = "_name" + std::to_string(id);
        // Turns the text into a Pascal string by writing the length over the placeholder: "_name7"
        // has 6 characters, so the first byte becomes 5.
        name[0] = char(name.size() - 1);
        if (file->RAddPtr("data", 4, kType, id, reinterpret_cast<ConstPStr>(name.data())))
            abort();
    }
    // The file is closed before its object is deleted, and the benchmarks open it anew by its
    // path.
    if (file->RCloseFile())
        abort();
    delete file;
    return path;
}

// A turn is an opening and a closing, so that no open files pile up while it is measured.
void OpenFile(benchmark::State& state)
{
    PathRef path = FileOf(int32_t(state.range(0)));
    for (auto _ : state) {
        int32_t refnum = 0;
        if (ROpenFile(&path, kFMReadOnly, &refnum, nullptr, nullptr))
            state.SkipWithError("cannot open");
        RCloseFile(refnum);
    }
}

void FetchById(benchmark::State& state)
{
    PathRef path = FileOf(int32_t(state.range(0)));
    int32_t refnum = 0, id = 0;
    UHandle handle = nullptr;
    if (ROpenFile(&path, kFMReadOnly, &refnum, nullptr, nullptr))
        state.SkipWithError("cannot open");
    for (auto _ : state) {
        // Walks through the ids in a circle: with 10 resources it goes 1, 2, up to 10, and back to
        // 1. Id 0 is skipped, as FileOf adds none.
        id = id % int32_t(state.range(0)) + 1;
        benchmark::DoNotOptimize(RGet(refnum, kType, id, &handle));
        RRelease(handle);
    }
    RCloseFile(refnum);
}

void FetchByName(benchmark::State& state)
{
    PathRef path = FileOf(int32_t(state.range(0)));
    int32_t refnum = 0;
    UHandle handle = nullptr;
    // The first byte is the length of "name7". Resource 7 exists even in the smallest file, which
    // has 10.
    static const uint8_t name[] = "\x05name7";
    // One fetch comes before the loop, so that every turn has a handle to release before it
    // fetches the name again.
    if (ROpenFile(&path, kFMReadOnly, &refnum, nullptr, nullptr) || RGetNamed(refnum, kType, name, &handle))
        state.SkipWithError("cannot open");
    for (auto _ : state) {
        RRelease(handle);
        benchmark::DoNotOptimize(RGetNamed(refnum, kType, name, &handle));
    }
    RCloseFile(refnum);
}

std::filesystem::path FullFolder()
{
    std::filesystem::path folder = Root().HostPath() / "c" / "full";
    // create_directory is true only when it has made the folder, so the 10,000 files are written
    // by the first caller and found by the next.
    if (std::filesystem::create_directory(folder))
        for (int i = 0; i < 10'000; i++)
            std::fclose(std::fopen((folder / ("entry" + std::to_string(i))).c_str(), "w"));
    return folder;
}

void ListOurs(benchmark::State& state)
{
    FullFolder();
    PathRef path("/c/full", PathRef::kStringUnix);
    // One handle serves all turns, while the peer below starts each turn with a new vector.
    UHandle names = DSNewHandle(0);
    for (auto _ : state)
        if (FListDir(&path, names, nullptr))
            state.SkipWithError("cannot list");
}

void ListPeer(benchmark::State& state)
{
    FullFolder();
    for (auto _ : state) {
        std::vector<std::string> names;
        target::Folder* folder = target::opendir("/c/full");
        // The end of the folder shows as a null name with a result of 0, so both have to be
        // tested; an error ends the loop as well.
        for (const char* name; target::readdir(folder, &name) == 0 && name;)
            names.push_back(name);
        target::closedir(folder);
        benchmark::DoNotOptimize(names);
    }
}

}  // namespace

BENCHMARK(OpenFile)->Name("open a resource file")->Arg(10)->Arg(1000)->Arg(10'000);
BENCHMARK(FetchById)->Name("fetch a resource by id")->Arg(10)->Arg(1000)->Arg(10'000);
BENCHMARK(FetchByName)->Name("fetch a resource by name")->Arg(10)->Arg(1000)->Arg(10'000);
BENCHMARK(ListOurs)->Name("list a folder of 10000 entries/ours");
BENCHMARK(ListPeer)->Name("list a folder of 10000 entries/peer");
