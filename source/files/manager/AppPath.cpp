#include "core/MGAppInterface.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/UnixPath.h"
#include "platform/Host.h"
#include "platform/Modules.h"
#include "text/strings/StringFmtPrint.h"
#include <algorithm>
#include <cctype>
#include <cstring>
#include <new>

std::string (*gStartupAppSetting)();

// Returns the start-up application's file if the settings name one that exists.
static std::string ConfiguredApp()
{
    if (!gStartupAppSetting || NoAppEnabled())
        return {};
    std::string text = gStartupAppSetting();
    Path path = nullptr;
    bool there = FTextToPath(text.data(), int32_t(text.size()), &path) == kNoErr && FExists(path) == kFileThere;
    FDestroyPath(&path);
    if (!there)
        return {};
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    return text;
}

MgErr FAppCStr(char* buffer, int32_t size)
try {
    std::string text = ConfiguredApp();
    if (text.empty() && gMGApp)
        text = gMGApp->GetAppFileName();
    if (!buffer || size <= int32_t(text.size()))
        return kArgErr;
    std::memcpy(buffer, text.c_str(), text.size() + 1);
    return kNoErr;
} catch (const std::bad_alloc&) {
    return kMemErr;
}

MgErr FGetAppPath(Path* path)
{
    static char application[kMaxUnixPath];
    static bool known = false;
    if (!path)
        return kArgErr;
    if (!known)
        if (MgErr err = FAppCStr(application, sizeof(application)))
            return err;
    known = true;
    return FFileSystemCStrToPath(application, path);
}

MgErr FAppPath(Path* path)
{
    MgErr err = FGetAppPath(path);
    return err ? err : FDirName(*path, *path);
}

int32_t FindModulePathOfAddress(OrNull<char*> buffer, const void* address)
{
    MODULE_ID modules[64];
    int32_t count = moduleIdListGet(modules, std::size(modules));
    for (int32_t i = 0; i < count; i++) {
        MODULE_INFO info;
        if (moduleInfoGet(modules[i], &info) || uint32_t(address) - uint32_t(info.textAddress) >= info.textSize)
            continue;
        SNPrintf(buffer, kMaxUnixPath, info.path[0] ? "%s/%s" : "%s%s", info.path, info.name);
        return 1;
    }
    return count < 0 ? count : 0;
}
