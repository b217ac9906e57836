// Loads an outside module when it is first needed, and gives its routines as a struct of function pointers.
// Any thread may call.
//
//   struct Entries { int32_t (*open)(const char*); void (*close)(int32_t); MgErr (*trace)(); };
//   constexpr ModuleEntry kEntries[] = {
//       {offsetof(Entries, open), "fqOpen"}, {offsetof(Entries, close), "fqClose"}, {offsetof(Entries, trace), "fqTrace", kOptionalEntry}};
//   constinit ModuleEntries<Entries> gModule("fqmodule", kEntries);
#pragma once
#include "core/threads/Lock.h"
#include "external/ExtCode.h"
#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <type_traits>
#include <utility>

enum ModuleEntryNeed : uint8_t { kNeededEntry, kOptionalEntry };  // the pointer of an optional entry is null if the module lacks it

struct ModuleEntry {
    size_t member;     // offset of the function pointer in the struct
    const char* name;  // name of the routine in the module
    ModuleEntryNeed need = kNeededEntry;
};

// Finds and loads a module by name. Sets *library or returns an error.
using ModuleOpener = MgErr (*)(const char* name, ExtLib_t** library);
// The openers below are for modules that programs ask for. If there is no such file, they call ReportMissingModule.
// Loads a module from the resource folder; the default opener. Adds ".out" to a name without an extension.
[[nodiscard]] MgErr OpenModuleOfResDir(const char* bareName, ExtLib_t** library);
// Like OpenModuleOfResDir, but also searches beside the application and in all other folders for libraries of
// programs.
[[nodiscard]] MgErr OpenModuleAnywhere(const char* name, ExtLib_t** library);
[[nodiscard]] MgErr OpenModuleAt(const PathRef& file, ExtLib_t** library);
// Names the file to the user, once. Call it for a module that the engine has tried to load on its own, when a
// program needs it.
void ReportMissingModule(const std::string& file);
// Returns whether a module couldn't be loaded because there is no such file. Call right after LoadExternalLib, with
// its result. For existing files the loader reports the reason.
bool IsModuleMissing(MgErr err);

// Loads a module and finds its routines, in this module only. Returns kResourceNotFoundErr if a needed
// routine is missing. After a failure the module is unloaded.
[[nodiscard]] MgErr BindModule(const char* name, ModuleOpener open, const ModuleEntry* rows, size_t count, void* entries, ExtLib_t** library);

template <class Entries> class ModuleEntries {
    static_assert(std::is_trivially_copyable_v<Entries> && sizeof(Entries) % sizeof(void*) == 0);
    static constexpr size_t kCount = sizeof(Entries) / sizeof(void*);

public:
    // Called once after loading, before any other call into the module. If it returns an error, the module is
    // unloaded.
    using Start = MgErr (*)(const Entries&);

    // rowsToKeep has one row for each member of Entries.
    constexpr ModuleEntries(const char* nameToKeep, const ModuleEntry (&rowsToKeep)[kCount], OrNull<Start> start = nullptr,
                            ModuleOpener open = OpenModuleOfResDir)
        : m_name(nameToKeep), m_rows(rowsToKeep), m_start(start), m_open(open)
    {
        for (size_t i = 0; i < kCount; i++)
            for (size_t j = 0; j < i; j++)
                if (rowsToKeep[i].member == rowsToKeep[j].member)
                    std::abort();  // makes the compiler reject a constinit table with a duplicate member
    }

    // Returns the module's routines. The first call loads the module. On failure returns null and sets *err,
    // which may be null; the next call tries again.
    const Entries* Get(OrNull<MgErr*> err = nullptr)
    {
        const Entries* entries = m_published.load(std::memory_order_acquire);
        const MgErr result = entries ? kNoErr : Load(&entries);
        if (err)
            *err = result;
        return entries;
    }
    const Entries* GetIfLoaded() const { return m_published.load(std::memory_order_acquire); }

    // Unloads the module; the next Get loads it again. Call only while no thread uses its routines.
    void Unload()
    {
        const std::lock_guard hold(m_loading);
        m_published = nullptr;
        UnloadExternalLib(std::exchange(m_library, nullptr));
    }

private:
    MgErr Load(const Entries** entries)
    {
        const std::lock_guard hold(m_loading);
        if ((*entries = m_published))
            return kNoErr;
        ExtLib_t* library = nullptr;
        MgErr err = BindModule(m_name, m_open, m_rows, kCount, &m_entries, &library);
        if (err)
            return err;
        if (m_start && (err = m_start(m_entries))) {
            UnloadExternalLib(library);
            return err;
        }
        m_library = library;
        m_published.store(*entries = &m_entries, std::memory_order_release);
        return kNoErr;
    }

    const char* m_name;
    const ModuleEntry* m_rows;
    Start m_start;
    ModuleOpener m_open;
    Lock<"module loading"> m_loading;
    std::atomic<const Entries*> m_published = nullptr;
    Entries m_entries{};
    ExtLib_t* m_library = nullptr;
};

// Calls a routine of an outside module. Returns ifItThrows if the routine throws.
template <class Call, class Answer> auto CallModule(Call call, Answer ifItThrows) -> decltype(call())
{
    const OutsideCall scope;
    const int32_t token = TlsSetRTEHandle();
    decltype(call()) answer = ifItThrows;
    try {
        answer = call();
    } catch (...) {
    }
    TlsResetRTEHandle(token);
    return answer;
}
