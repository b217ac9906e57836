/*
 * Loads shared libraries through the platform's module loader and finds their routines by name.
 * InitExtCode must run first: it fills gJQHandle, by which loading, unloading and lookup recognise
 * the engine's own module and treat it differently. The variants for a path and for the resource
 * folder turn their argument into text and end in the same Load. Failures of the loader become
 * MgErr codes, and the outputs are cleared before any work starts.
 */
#include "external/ExtCode.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/MGAppInterface.h"
#include "external/ExtCodeRules.h"
#include "files/paths/PathFunctions.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/UnixPath.h"
#include <cstring>

ExtLib_t* gJQHandle;
int32_t gAllowUndefinedSymbols;

static constexpr char kEngineName[] = "Quormex";

static MayUnloadProc gMayUnloadProc;
void SetMayUnloadProc(OrNull<MayUnloadProc> proc) { gMayUnloadProc = proc; }
bool MayUnloadExtCode() { return !gMayUnloadProc || gMayUnloadProc(); }

bool IsBareFileName(const std::string& text)
{
    // The two dot names contain no slash but still lead to a folder, so they are compared
    // separately. "a.out" passes; "../a.out", "a\b" and an empty text don't.
    return !text.empty() && text != "." && text != ".." && text.find_first_of("/\\") == text.npos;
}

// -- The engine's own module

static ExtLib_t* FindOwnModule()
{
    // The address of a function in this module leads to the file it was loaded from, whatever that
    // file is called. Only if this gives no path is the application's file name tried.
    char path[kMaxUnixPath];
    if (FindModulePathOfAddress(path, reinterpret_cast<const void*>(InitExtCode)) > 0)
        return moduleFindByName(path);
    std::string file = gMGApp ? gMGApp->GetAppFileName() : "";
    // Without a slash find_last_of gives npos, and npos + 1 is 0, so a bare name is kept whole.
    // "/c/fq/app.out" becomes "app.out".
    return moduleFindByName(file.substr(file.find_last_of("/\\") + 1).c_str());
}

static void ReportLibrary(const char* path, const char* text, bool isLoaded) { DBG_REPORT(kDWarn, (isLoaded ? "" : "can't load ") << path << ": " << text); }

MgErr InitExtCode()
{
    SetModuleReport(ReportLibrary);
    // ObjectLinker tests this copy and doesn't read the setting itself.
    gAllowUndefinedSymbols = ReadSetting("AllowUndefinedSymbols");
    gJQHandle = FindOwnModule();
    // This is only a warning, because other libraries can be loaded without the handle.
    if (!gJQHandle)
        DBG_REPORT(kDWarn, "JQ's MODULE ID is NULL.  JQ Callbacks may not function correctly.");
    return kNoErr;
}

// -- Libraries

static MgErr Load(const char* name, ExtLib_t** library)
{
    // The comparison is exact. "Quormex.out" or "quormex" goes to the loader like any other file.
    if (!strcmp(name, kEngineName)) {
        *library = gJQHandle;
        if (gJQHandle)
            return kNoErr;
        DBG_REPORT(kDPrintf, "Can't open program handle \"" << kEngineName << "\"");
        return kNotSupportedErr;
    }
    *library = VxLoadLibraryFromPath(name, 8);
    return *library ? kNoErr : kNotFoundErr;
}

MgErr LoadExternalLib(const char* nameOrPath, ExtLib_t** library, OrNull<LStrHandle*> newErrorText, bool)
{
    // Cleared before the arguments are checked, so that the caller can look at it after any
    // result, even kArgErr.
    if (newErrorText)
        *newErrorText = nullptr;
    if (!library)
        return kArgErr;
    *library = nullptr;
    return nameOrPath ? Load(nameOrPath, library) : kArgErr;
}

MgErr LoadExternalLib(ConstPath path, ExtLib_t** library, OrNull<LStrHandle*> newErrorText, bool mayAsk)
{
    std::string text;
    bool hasText = path && path->ToStringCore(&text, PathRef::kStringUnix) == kNoErr;
    // Called even without a text, because the call with null clears both outputs. Its kArgErr
    // stays for a null path and is replaced by kMemErr if a path was given but couldn't be
    // converted.
    MgErr err = LoadExternalLib(hasText ? text.c_str() : nullptr, library, newErrorText, mayAsk);
    return path && !hasText ? kMemErr : err;
}

MgErr LoadExternalLibFromResDir(const char* bareName, ExtLib_t** library)
{
    if (!library)
        return kArgErr;
    *library = nullptr;
    if (!bareName || !IsBareFileName(bareName))
        return kArgErr;
    Path folder = nullptr;
    if (MgErr err = FResDir(&folder))
        return err;
    PathRef file(folder);
    FDestroyPath(&folder);
    MgErr err = file.TryAppend(bareName);
    return err ? err : LoadExternalLib(&file, library);
}

void UnloadExternalLib(OrNull<ExtLib_t*> library)
{
    // The order matters: VxFreeLibrary has the effect, so it comes after all the checks. If
    // unloading isn't allowed, the library stays loaded and nothing is reported. A non-zero result
    // means failure.
    if (library && library != gJQHandle && MayUnloadExtCode() && VxFreeLibrary(library, 1))
        DBG_REPORT(kDPrintf, "error unloading module\n");
}

// -- Routines of libraries

MgErr LoadExternalFunc(const char* name, ExtLib_t* const* filledLibrary, void** function)
{
    if (!function)
        return kArgErr;
    *function = nullptr;
    char* address = nullptr;
    if (!name || !filledLibrary || !*filledLibrary)
        return kResourceNotFoundErr;
    const bool mayBeElsewhere = *filledLibrary == gJQHandle;
    // Both searches return 0 on success. The system's table is searched only for the engine and
    // only after its module lacks the name, so the engine's own routine wins over another of the
    // same name.
    if (moduleSymbolFind(*filledLibrary, name, &address) && !(mayBeElsewhere && symFindByName(sysSymTbl, name, &address, nullptr) == 0)) {
        DBG_REPORT(kDPrintf, "Load Error: " << errnoGet());
        return kResourceNotFoundErr;
    }
    *function = address;
    return kNoErr;
}

// Reports nothing if the name is missing, so callers can probe for optional routines, as
// FindEntries does.
void* FindExternalFunc(const char* name, ExtLib_t* library)
{
    char* address = nullptr;
    return moduleSymbolFind(library, name, &address) ? nullptr : address;
}

MgErr ExtLibGetExportList(const char* name, UHandle* newAliases, UHandle* newExports)
{
    *newAliases = *newExports = nullptr;
    // Success also leaves both handles null, so callers must take null as an empty list.
    return name && *name ? kNoErr : kNotFoundErr;
}
