// An outside module that is loaded when it is first needed, and its routines as one table. Any thread may ask.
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

enum ModuleEntryNeed : uint8_t { kNeededEntry, kOptionalEntry };  // an optional one may be null in the table

struct ModuleEntry {
    size_t member;     // of the table: its offset
    const char* name;  // of the module's routine
    ModuleEntryNeed need = kNeededEntry;
};

// Finds the module and loads it: the name, and a module or an error.
using ModuleOpener = MgErr (*)(const char* name, ExtLib_t** library);
// The default: a bare name in the resource folder. ".out" is added to a name without an extension.
[[nodiscard]] MgErr OpenModuleOfResDir(const char* bareName, ExtLib_t** library);
// Also beside the application, and wherever else libraries of programs are found.
[[nodiscard]] MgErr OpenModuleAnywhere(const char* name, ExtLib_t** library);

// Loads a module and looks the names up in that one only. kResourceNotFoundErr: it lacks one that is needed. After a
// failure nothing stays loaded.
[[nodiscard]] MgErr BindModule(const char* name, ModuleOpener open, const ModuleEntry* rows, size_t count, void* entries, ExtLib_t** library);

template <class Entries> class ModuleEntries {
    static_assert(std::is_trivially_copyable_v<Entries> && sizeof(Entries) % sizeof(void*) == 0);
    static constexpr size_t kCount = sizeof(Entries) / sizeof(void*);

public:
    // What the module wants to be told before anybody else calls it. An error unloads it.
    using Start = MgErr (*)(const Entries&);

    // One row for each member.
    constexpr ModuleEntries(const char* nameToKeep, const ModuleEntry (&rowsToKeep)[kCount], OrNull<Start> start = nullptr,
                            ModuleOpener open = OpenModuleOfResDir)
        : m_name(nameToKeep), m_rows(rowsToKeep), m_start(start), m_open(open)
    {
        for (size_t i = 0; i < kCount; i++)
            for (size_t j = 0; j < i; j++)
                if (rowsToKeep[i].member == rowsToKeep[j].member)
                    std::abort();  // so the compiler refuses a table with constinit
    }

    // Loads the module at the first call. Null: *err, which may be null, says why, and the next call tries again.
    const Entries* Get(OrNull<MgErr*> err = nullptr)
    {
        const Entries* entries = m_published.load(std::memory_order_acquire);
        const MgErr result = entries ? kNoErr : Load(&entries);
        if (err)
            *err = result;
        return entries;
    }
    const Entries* GetIfLoaded() const { return m_published.load(std::memory_order_acquire); }

    // Nobody may be calling. The next Get loads it anew.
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

// A call into an outside module, whose exceptions end here: they give that answer.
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
