#include "external/ModuleEntries.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include <cstring>
#include <span>

MgErr OpenModuleOfResDir(const char* bareName, ExtLib_t** library)
{
    return CodeOf([&] {
        const std::string file = bareName;
        return LoadExternalLibFromResDir((file.find('.') == std::string::npos ? file + ".out" : file).c_str(), library);
    });
}

MgErr OpenModuleAnywhere(const char* name, ExtLib_t** library) { return LoadExternalLib(name, library); }

static MgErr FindEntries(const char* module, const ModuleEntry* rows, size_t count, void* entries, ExtLib_t* library)
{
    for (const ModuleEntry& row : std::span(rows, count)) {
        void* const found = FindExternalFunc(row.name, library);
        if (!found && row.need == kNeededEntry) {
            DBG_REPORT(kDWarn, "Load Error: the module " << module << " has no function " << row.name);
            return kResourceNotFoundErr;
        }
        std::memcpy(static_cast<char*>(entries) + row.member, &found, sizeof found);
    }
    return kNoErr;
}

MgErr BindModule(const char* name, ModuleOpener open, const ModuleEntry* rows, size_t count, void* entries, ExtLib_t** library)
{
    *library = nullptr;
    MgErr err = open(name, library);
    if (!err && (err = FindEntries(name, rows, count, entries, *library)))
        UnloadExternalLib(std::exchange(*library, nullptr));
    return err;
}
