#include "external/CodeResource.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "external/ExtCodeRules.h"
#include "external/ObjectLinker.h"
#include "platform/FileSystem.h"
#include "external/ExtCode.h"
#include "platform/Modules.h"
#include "platform/Processor.h"
#include "platform/Tasks.h"
#include "text/strings/StringUtils.h"

// Sets the entry point, which a header of an old version already has.
static bool SetEntry(MODULE_ID module, EXT_CODE_HEADER* header)
{
    void* entry = FindExternalFunc(EntrySymbol(header->version), module);
    if (entry || header->version > 3)
        header->entry = entry;
    return header->entry;
}

static void Unload(MODULE_ID module)
{
    if (!MayUnloadExtCode())
        DBG_REPORT(kDPrintf, "DLL unloading inhibited.");
    else if (VxFreeLibrary(module, 0))
        DBG_REPORT(kDPrintf, "ReleaseExternalCode: ERROR " << errnoGet());
}

static MgErr LoadAsModule(const std::string& name, EXT_CODE_HEADER** header)
{
    MODULE_ID module = IsBareFileName(name) ? VxLoadLibraryFromPath((name + ".out").c_str(), 8) : nullptr;
    auto found = module ? static_cast<EXT_CODE_HEADER*>(FindExternalFunc("JQSBHead", module)) : nullptr;
    if (!found || !SetEntry(module, found)) {
        DBG_REPORT(kDPrintf, "Load Error: " << errnoGet());
        if (module)
            Unload(module);
        return kNotFoundErr;
    }
    found->reserved6 = found->reserved9 = 0;
    found->temporaryFile = nullptr;
    found->data = module;
    found->text = nullptr;
    *header = found;
    return kNoErr;
}

MgErr PrepExternalCode(const void* code, int32_t size, EXT_CODE_HEADER** header, OrNull<ConstPStr> nameOrNone, const void*, int32_t)
{
    if (!header)
        return kArgErr;
    *header = nullptr;
    if (!code || size <= 0)
        return kArgErr;
    if (nameOrNone && nameOrNone[0] && CodeOf([&] { return LoadAsModule(StdStringFromPStr(nameOrNone), header); }) == kNoErr)
        return kNoErr;
    return PrepElfResource(code, uint32_t(size), header);
}

void ReleaseExternalCode(OrNull<EXT_CODE_HEADER*> header)
{
    if (!header)
        return;
    void *data = header->data, *text = header->text;  // read first: unloading the code frees the header
    char* file = header->temporaryFile;
    if (text) {
        DSDisposePtr(data);
        CodeMemoryDispose(text);
    } else {
        Unload(static_cast<MODULE_ID>(data));
    }
    if (file) {
        target::remove(file);
        DSDisposePtr(file);
    }
}
