#include "services/vantrel/VantrelLibrary.h"
#include "config/Settings.h"
#include "external/ModuleEntries.h"
#include "services/vantrel/CallFrame.h"
#include <cstring>
#include <iterator>
#include <utility>

constinit ThMutex gVntMutex = nullptr;
constinit VantrelRoutines gVantrel{};
static constinit ExtLib_t* gVantrelModule = nullptr;

vntException::~vntException() = default;

bool VantrelLibraryIsLoaded() { return gVantrelModule; }

static void VantrelLibraryUnload(ExtLib_t* module)
{
    if (!GetSetting("inhibitDLLUnload") && VxFreeLibrary(module, 0))
        throw vntException(kVntUnloadErr);
}

static bool FindRoutines(ExtLib_t* module)
{
#define VANTREL_NAME(name, ...) #name,
    static constexpr const char* kNames[] = {VANTREL_ROUTINES(VANTREL_NAME, VANTREL_NAME)};
#undef VANTREL_NAME
    void* found[std::size(kNames)];
    static_assert(sizeof found == sizeof gVantrel);
    for (size_t i = 0; i < std::size(kNames); i++)
        if (LoadExternalFunc(kNames[i], &module, &found[i]))
            return false;
    std::memcpy(&gVantrel, found, sizeof gVantrel);
    return true;
}

static void VantrelLibraryLoad()
{
    ExtLib_t* module = nullptr;
    if (OpenModuleAnywhere("vantrel.out", &module))
        throw vntException(kVntNoLibraryErr);
    if (!FindRoutines(module)) {
        VantrelLibraryUnload(module);
        throw vntException(kVntNoLibraryErr);
    }
    gVantrelModule = module;
}

void LoadVantrelLibrary()
{
    constexpr int32_t kFlags = 4;
    if (!gVantrelModule)
        VantrelLibraryLoad();
    gVantrel.VntSetAPIFlags(kFlags);
}

MgErr UnloadVantrelLibraryIfIdle()
{
    if (!gVantrelModule)
        return kNoErr;
    return ResultOfVantrel([] {
        int32_t count = -1;
        gVantrel.VntOpenFilesGetCnt(&count);
        if (count)
            return;
        VantrelLibraryUnload(gVantrelModule);
        gVantrelModule = nullptr;
        gVantrel = {};
    });
}

void FreeVantrelMemory(OrNull<void*> memory) noexcept
{
    if (memory)
        (void)ResultOfVantrel([=] { gVantrel.VntMemFree(memory); });
}
