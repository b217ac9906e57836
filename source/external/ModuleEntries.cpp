#include "external/ModuleEntries.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"

MgErr OpenModuleOfResDir(const char* name, ExtLib_t** library)
{
    return CodeOf([&] {
        const std::string file = name;
        return LoadExternalLibFromResDir((file.find('.') == std::string::npos ? file + ".out" : file).c_str(), library);
    });
}

MgErr OpenModuleAnywhere(const char* name, ExtLib_t** library) { return LoadExternalLib(name, library); }

static MgErr FindEntries(const ModuleEntryName* names, size_t count, void** entries, ExtLib_t* library)
{
    for (size_t i = 0; i < count; i++) {
        entries[i] = FindExternalFunc(names[i].name, library);
        if (!entries[i] && names[i].need == kNeededEntry) {
            DBG_REPORT(kDPrintf, "Load Error: no " << names[i].name);
            return kResourceNotFoundErr;
        }
    }
    return kNoErr;
}

MgErr BindModule(const char* name, ModuleOpener open, const ModuleEntryName* names, size_t count, void** entries, ExtLib_t** library)
{
    *library = nullptr;
    MgErr err = open(name, library);
    if (!err && (err = FindEntries(names, count, entries, *library)))
        UnloadExternalLib(std::exchange(*library, nullptr));
    return err;
}
