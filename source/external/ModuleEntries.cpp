/*
 * Opens modules for programs, binds their routines to a struct of pointers, and tells the user
 * about missing files. The openers pass the result of LoadExternalLib straight to IsModuleMissing,
 * because that check also reads errno, which later calls may change.
 */
#include "external/ModuleEntries.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugTools.h"
#include "external/ExtCodeRules.h"
#include <cerrno>
#include <cstring>
#include <set>
#include <span>

void ReportMissingModule(const std::string& file)
{
    static constinit Lock<"missing modules"> lock;
    static std::set<std::string> reported;
    {
        // The lock covers only the set, so a thread that is showing the message doesn't hold up
        // others.
        const std::lock_guard hold(lock);
        if (!reported.insert(file).second)
            return;
    }
    // The advice is given only for a bare name; a name with a folder already tells where the file
    // is expected.
    TellUser("A program needs the module " + file + ", which is missing" + (IsBareFileName(file) ? ". Copy it to /c/fq-rt/system" : ""), kDWarn);
}

// Both tests are needed: Load returns kNotFoundErr for any library that the loader refuses, even
// if the file exists.
bool IsModuleMissing(MgErr err) { return err == kNotFoundErr && errnoGet() == 0x8000 + ENOENT; }

static MgErr ReportIfMissing(const std::string& file, MgErr err)
{
    if (IsModuleMissing(err))
        ReportMissingModule(file);
    return err;
}

MgErr OpenModuleOfResDir(const char* bareName, ExtLib_t** library)
{
    return CodeOf([&] {
        std::string file = bareName;
        // Any dot counts as an extension: "fqmodule" becomes "fqmodule.out", but "fq.mod" stays.
        file += file.find('.') == std::string::npos ? ".out" : "";
        return ReportIfMissing(file, LoadExternalLibFromResDir(file.c_str(), library));
    });
}

MgErr OpenModuleAnywhere(const char* name, ExtLib_t** library)
{
    return CodeOf([=] { return ReportIfMissing(name, LoadExternalLib(name, library)); });
}

MgErr OpenModuleAt(const PathRef& file, ExtLib_t** library)
{
    const MgErr err = LoadExternalLib(&file, library);
    if (IsModuleMissing(err))
        ReportMissingModule(file.ToString(PathRef::kStringUnix));
    return err;
}

static MgErr FindEntries(const char* module, const ModuleEntry* rows, size_t count, void* entries, ExtLib_t* library)
{
    for (const ModuleEntry& row : std::span(rows, count)) {
        void* const found = FindExternalFunc(row.name, library);
        if (!found && row.need == kNeededEntry) {
            DBG_REPORT(kDWarn, "Load Error: the module " << module << " has no function " << row.name);
            return kResourceNotFoundErr;
        }
        // Also stores null for a missing optional routine, so callers must test that pointer
        // before using it.
        std::memcpy(static_cast<char*>(entries) + row.member, &found, sizeof found);
    }
    return kNoErr;
}

MgErr BindModule(const char* name, ModuleOpener open, const ModuleEntry* rows, size_t count, void* entries, ExtLib_t** library)
{
    *library = nullptr;
    MgErr err = open(name, library);
    // The handle is cleared along with the unloading. Entries may be partly filled by then and
    // must not be used; ModuleEntries publishes them only after success.
    if (!err && (err = FindEntries(name, rows, count, entries, *library)))
        UnloadExternalLib(std::exchange(*library, nullptr));
    return err;
}
