#include "platform/Modules.h"
#include "platform/FileSystem.h"
#include "platform/Kernel.h"
#include "platform/TextConversion.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <dlfcn.h>
#include <functional>
#include <iterator>
#include <link.h>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <sys/mman.h>
#include <unistd.h>
#include <utility>
#include <vector>

static constexpr char kSystemFolder[] = "/c/fq-rt/system", kStartupFolder[] = "/c/fq-rt/startup", kExtension[] = ".out";

struct Module {
    std::string name;
    std::string folder;
    void* handle;
    size_t digest;  // of the module's file
    int loads;  // 0 if it is no longer in use, but stays in memory
    std::vector<Module*> needed;  // modules to which it is linked, and which it keeps loaded
    std::vector<Module*> toRelease{};  // the same, for the last release, which has to work without memory
    bool hasLastingCalls = false;  // its threads or timers may go on when no program uses it
    bool cleansUp = false;         // has a clean-up function
    bool mayBeCalled = false;      // although no program uses it, as FindWhichMayBeCalled last found
    uintptr_t begin = 0, size = 0;  // place in memory; unknown for the engine

    bool Holds(const void* address) const { return uintptr_t(address) - begin < size; }
};

// Routines that a target may lack and that are therefore looked up by name.
struct OptionalRoutine {
    const char* name;
    void* address;
};
static const OptionalRoutine kOptionalRoutines[] = {
    {"MultiByteToWideChar", reinterpret_cast<void*>(MultiByteToWideChar)},
    {"WideCharToMultiByte", reinterpret_cast<void*>(WideCharToMultiByte)},
};

struct SymbolTable {};
static SymbolTable gSymbols;
SymbolTable* const sysSymTbl = &gSymbols;

// Recursive, because a module's start-up code may load and look up other modules.
static constinit RecursiveWordLock gModulesLock;

// In the order of loading, the engine first. The list is never destroyed: a crash report may need it while the process
// ends, for example because a library has called exit.
static std::vector<Module*>& Modules()
{
    static auto& modules = *new std::vector<Module*>{new Module{program_invocation_short_name, "", dlopen(nullptr, RTLD_NOW), 0, 1, {}}};
    return modules;
}

int32_t moduleIdListGet(MODULE_ID* modules, int32_t capacity)
{
    std::lock_guard lock(gModulesLock);
    int32_t count = std::min(capacity, int32_t(Modules().size()));
    std::copy_n(Modules().begin(), count, modules);
    return count;
}

static bool HandlesSignals(const Module* module)
{
    for (int signal = 1; signal < NSIG; signal++)
        if (struct sigaction present {}; sigaction(signal, nullptr, &present) == 0 && module->Holds(reinterpret_cast<void*>(present.sa_handler)))
            return true;
    return false;
}

// Finds the libraries whose code may be called although no program uses them. If one is linked to another, that
// one's threads may call both, unless a clean-up function ends that.
static void FindWhichMayBeCalled()
{
    for (Module* const module : Modules())  // each comes behind those to which it is linked
        module->mayBeCalled = module->hasLastingCalls || HandlesSignals(module) ||
                              (!module->cleansUp && std::ranges::any_of(module->needed, &Module::mayBeCalled));
}

bool DoesAnyModuleStay()
{
    FindWhichMayBeCalled();
    return std::ranges::any_of(Modules(), &Module::mayBeCalled);
}

static bool IsLoaded(MODULE_ID module) { return std::count(Modules().begin(), Modules().end(), module); }

struct TextSearch {
    const link_map* module;
    MODULE_INFO* info;
};

static int NoteText(dl_phdr_info* loaded, size_t, void* argument)
{
    auto* search = static_cast<TextSearch*>(argument);
    if (loaded->dlpi_addr != search->module->l_addr || strcmp(loaded->dlpi_name, search->module->l_name))
        return 0;
    for (int i = 0; i < loaded->dlpi_phnum; ++i) {
        const ElfW(Phdr)& segment = loaded->dlpi_phdr[i];
        if (segment.p_type == PT_LOAD && segment.p_flags & PF_X) {
            search->info->textAddress = reinterpret_cast<void*>(loaded->dlpi_addr + segment.p_vaddr);
            search->info->textSize = segment.p_memsz;
        }
    }
    return 1;
}

int32_t moduleInfoGet(MODULE_ID module, MODULE_INFO* info)
{
    std::lock_guard lock(gModulesLock);
    if (!IsLoaded(module))
        return Fail(kObjIdError);
    *info = {};
    snprintf(info->name, sizeof info->name, "%s", module->name.c_str());
    snprintf(info->path, sizeof info->path, "%s", module->folder.c_str());
    TextSearch search{nullptr, info};
    dlinfo(module->handle, RTLD_DI_LINKMAP, &search.module);
    dl_iterate_phdr(NoteText, &search);
    return 0;
}

uintptr_t NameLibraryAt(const void* address, char* name, size_t size)
{
    for (const Module* const module : Modules())
        if (module->Holds(address)) {
            snprintf(name, size, "%s", module->name.c_str());
            return module->begin;
        }
    return 0;
}

std::string NameFunctionAt(const void* address)
{
    const std::lock_guard lock(gModulesLock);
    char library[sizeof MODULE_INFO::name] = "";
    Dl_info found{};
    const bool isKnown = NameLibraryAt(address, library, sizeof library) && dladdr(address, &found) && found.dli_sname;
    return isKnown ? std::string(found.dli_sname) + " in " + library : library;
}

MODULE_ID moduleFindByName(const char* pathOrName)
{
    std::lock_guard lock(gModulesLock);
    for (Module* module : Modules())
        if (module->loads && (module->name == pathOrName || module->folder + "/" + module->name == pathOrName))
            return module;
    Fail(kObjIdError);
    return nullptr;
}

static void* FindSymbol(const char* name)
{
    for (size_t i = Modules().size(); --i > 0;)
        if (void* address = dlsym(Modules()[i]->handle, name))
            return address;
    for (const OptionalRoutine& routine : kOptionalRoutines)
        if (!strcmp(routine.name, name))
            return routine.address;
    return dlsym(RTLD_DEFAULT, name);
}

int32_t symFindByName(SymbolTable*, const char* name, char** value, OrNull<uint8_t*> type)
{
    std::lock_guard lock(gModulesLock);
    void* address = FindSymbol(name);
    if (!address)
        return Fail(0x8000 + ENOENT);
    *value = static_cast<char*>(address);
    if (type) {
        Dl_info found;
        const ElfW(Sym)* symbol = nullptr;
        dladdr1(address, &found, reinterpret_cast<void**>(const_cast<ElfW(Sym)**>(&symbol)), RTLD_DL_SYMENT);
        *type = symbol && ELF32_ST_TYPE(symbol->st_info) == STT_OBJECT ? kSymbolData : kSymbolText;
    }
    return 0;
}

static std::vector<std::string>& FoldersWithModules()
{
    static std::vector<std::string> folders{kSystemFolder};
    return folders;
}

// Returns the folders in which to look for the library. A name without a folder stands for the module of that
// name that is already loaded, from whatever folder. Otherwise there would be two copies of the data that a
// library keeps for all its users.
static std::vector<std::string> FoldersFor(const std::string& name)
{
    std::vector<std::string> folders;
    for (size_t i = Modules().size(); --i > 0;)
        if (Modules()[i]->loads && Modules()[i]->name == name)
            folders.push_back(Modules()[i]->folder);
    folders.insert(folders.end(), FoldersWithModules().begin(), FoldersWithModules().end());
    return folders;
}

void AddLibraryFolder(const char* absoluteFolder)
{
    std::lock_guard lock(gModulesLock);
    std::erase(FoldersWithModules(), absoluteFolder);
    FoldersWithModules().insert(FoldersWithModules().begin(), absoluteFolder);
}

namespace {

struct OpenFile {
    ~OpenFile()
    {
        if (number >= 0)
            target::close(number);
    }
    int number;
};

}  // namespace

// Reads the library from the first folder that has it, and stores that folder. Returns an empty text if no
// folder has it or it can't be read.
static std::string ReadLibrary(const std::vector<std::string>& folders, const std::string& name, std::string* folder)
{
    for (const std::string& candidate : folders) {
        const OpenFile file{target::open((candidate + "/" + name).c_str(), target::kReadOnly | target::kOnlyRegular, 0)};
        if (file.number < 0)
            continue;
        *folder = candidate;
        std::string bytes;
        char block[0x4000];
        for (ssize_t count; (count = read(file.number, block, sizeof block)) > 0;)
            bytes.append(block, size_t(count));
        return bytes;
    }
    return "";
}

static std::vector<std::string> LibrariesIn(const std::string& path)  // sorted by name
{
    std::vector<std::string> names;
    target::Folder* const folder = target::opendir(path.c_str());
    if (!folder)
        return names;
    for (const char* name; target::readdir(folder, &name) == 0 && name;)
        if (std::string_view(name).ends_with(kExtension))
            names.push_back(name);
    target::closedir(folder);
    std::sort(names.begin(), names.end());
    return names;
}

template <class T> static T* At(std::string& library, size_t offset)
{
    const bool isInside = offset <= library.size() && library.size() - offset >= sizeof(T) && offset % alignof(T) == 0;
    return isInside ? reinterpret_cast<T*>(&library[offset]) : nullptr;
}

// Marks the library to use its own symbols first. Without this mark the host's loader would replace them by
// symbols of the engine and of earlier libraries that have equal names.
static void PreferOwnNames(std::string& library)
{
    using Entry = ElfW(Dyn);
    const ElfW(Ehdr)* const header = At<ElfW(Ehdr)>(library, 0);
    for (size_t i = 0; header && i < header->e_phnum; i++) {
        const ElfW(Phdr)* const segment = At<ElfW(Phdr)>(library, header->e_phoff + i * sizeof(ElfW(Phdr)));
        if (!segment || segment->p_type != PT_DYNAMIC)
            continue;
        size_t place = segment->p_offset;
        Entry* entry = At<Entry>(library, place);
        while (entry && entry->d_tag != DT_FLAGS && entry->d_tag != DT_NULL)
            entry = At<Entry>(library, place += sizeof(Entry));
        const Entry* const next = At<Entry>(library, place + sizeof(Entry));
        if (entry && entry->d_tag == DT_FLAGS)
            entry->d_un.d_val |= DF_SYMBOLIC;
        else if (entry && next && next->d_tag == DT_NULL && place + 2 * sizeof(Entry) <= segment->p_offset + segment->p_filesz)
            entry->d_tag = DT_SYMBOLIC;  // replaces an empty entry: linkers leave some at the end
        return;
    }
}

static const char* TextAt(const std::string& library, size_t offset) { return offset < library.size() ? library.c_str() + offset : ""; }

// Calls the action with each section of that type and the offset of the section's texts. The offset lies
// beyond the library's end if the section has no texts.
template <class Action> static void ForEachSection(std::string& library, uint32_t type, Action action)
{
    const ElfW(Ehdr)* const header = At<ElfW(Ehdr)>(library, 0);
    const auto sectionAt = [&](size_t i) { return At<ElfW(Shdr)>(library, header->e_shoff + i * sizeof(ElfW(Shdr))); };
    for (size_t i = 0; header && i < header->e_shnum; i++)
        if (const ElfW(Shdr)* const section = sectionAt(i); section && section->sh_type == type) {
            const ElfW(Shdr)* const texts = sectionAt(section->sh_link);
            action(*section, texts ? texts->sh_offset : library.size());
        }
}

// Calls the action with each symbol that the library exports or imports.
template <class Action> static void ForEachSymbol(std::string& library, Action action)
{
    ForEachSection(library, SHT_DYNSYM, [&](const ElfW(Shdr)& section, size_t texts) {
        for (size_t left = section.sh_size / sizeof(ElfW(Sym)), place = section.sh_offset; left; left--, place += sizeof(ElfW(Sym))) {
            ElfW(Sym)* const symbol = At<ElfW(Sym)>(library, place);
            if (!symbol)
                break;  // the file is cut off, or isn't a library
            action(*symbol, TextAt(library, texts + symbol->st_name));
        }
    });
}

// Marks "unique" symbols, such as inline variables, as ordinary ones. For unique symbols the host's loader
// gives all libraries the variable of the first, even that of a library's own former version. Here each
// library keeps the variables with which it was built.
static void KeepOwnVariables(std::string& library)
{
    constexpr uint8_t kGlobal = STB_GLOBAL << 4, kKind = 0xF;
    ForEachSymbol(library, [](ElfW(Sym)& symbol, const char*) {
        if (symbol.st_info >> 4 == STB_GNU_UNIQUE)
            symbol.st_info = kGlobal | (symbol.st_info & kKind);
    });
}

// Returns whether the file is complete. The host's loader trusts a library's headers, and ends the process if
// the rest of the file isn't there yet.
static bool IsWhole(std::string& library)
{
    const ElfW(Ehdr)* const header = At<ElfW(Ehdr)>(library, 0);
    const auto isThere = [&](uint64_t offset, uint64_t size) { return offset + size <= library.size(); };
    if (!isThere(header->e_phoff, header->e_phnum * sizeof(ElfW(Phdr))) || !isThere(header->e_shoff, header->e_shnum * sizeof(ElfW(Shdr))))
        return false;
    for (size_t i = 0; i < header->e_phnum; i++)
        if (const ElfW(Phdr)* const segment = At<ElfW(Phdr)>(library, header->e_phoff + i * sizeof(ElfW(Phdr)));
            segment && segment->p_type == PT_LOAD && !isThere(segment->p_offset, segment->p_filesz))
            return false;
    // Some copying programs reserve the whole size first. The names of the sections are among the last bytes
    // of the file, so check that they have arrived.
    const ElfW(Shdr)* const names = At<ElfW(Shdr)>(library, header->e_shoff + header->e_shstrndx * sizeof(ElfW(Shdr)));
    return !header->e_shnum || (names && names->sh_type == SHT_STRTAB);
}

static bool Exports(std::string& library, const std::string& wanted)
{
    bool does = false;
    ForEachSymbol(library, [&](const ElfW(Sym)& symbol, const char* name) { does = does || (symbol.st_shndx != SHN_UNDEF && wanted == name); });
    return does;
}

// Returns whether the library needs symbol versions of the library with that name. If that one is missing,
// the host's loader ends the process.
static bool NeedsVersionsOf(std::string& library, size_t name)
{
    bool does = false;
    ForEachSection(library, SHT_GNU_verneed, [&](const ElfW(Shdr)& section, size_t) {
        size_t place = section.sh_offset;
        for (size_t left = section.sh_info; left; left--) {
            const ElfW(Verneed)* const need = At<ElfW(Verneed)>(library, place);
            if (!need)
                break;
            does = does || need->vn_file == name;
            place += need->vn_next;
        }
    });
    return does;
}

// Returns what is wrong with the library, or "". Files that are no library, or are built for another
// processor, are left to the loader, which reports them.
static std::string WhatIsWrongWith(std::string& library)
{
    const ElfW(Ehdr)* const header = At<ElfW(Ehdr)>(library, 0);
    if (!header || memcmp(header->e_ident, ELFMAG, SELFMAG) || header->e_ident[EI_CLASS] != ELFCLASS32 || header->e_ident[EI_DATA] != ELFDATA2MSB)
        return "";
    if (!IsWhole(library))
        return "the file is incomplete. Is it still being copied?";
    return header->e_type == ET_DYN ? "" : "it is no shared library. Link it with -shared, as docs/libraries.md shows";
}

// Calls the action with each library to which this one is linked.
template <class Action> static void ForEachNeeded(std::string& library, Action action)
{
    ForEachSection(library, SHT_DYNAMIC, [&](const ElfW(Shdr)& section, size_t texts) {
        size_t place = section.sh_offset;
        for (ElfW(Dyn)* entry; (entry = At<ElfW(Dyn)>(library, place)) && entry->d_tag != DT_NULL; place += sizeof(ElfW(Dyn)))
            if (entry->d_tag == DT_NEEDED)
                action(*entry, std::string(TextAt(library, texts + entry->d_un.d_val)));
    });
}

// Removes the name from the libraries that the host's loader looks for.
static void ForgetNeeded(std::string& library, const std::string& name)
{
    constexpr int32_t kUnknownTag = DT_LOOS;
    ForEachNeeded(library, [&](ElfW(Dyn)& entry, const std::string& needed) {
        if (needed == name && !NeedsVersionsOf(library, entry.d_un.d_val))
            entry.d_tag = kUnknownTag;
    });
}

// -- Resolving symbols

// Looks for the symbol in the libraries, and then in those to which they are linked. Returns null if none has
// it.
static void* FindIn(std::span<Module* const> libraries, const char* name)
{
    for (const Module* const library : libraries)
        if (void* const address = dlsym(library->handle, name); address && library->Holds(address))
            return address;
    for (const Module* const library : libraries)
        if (void* const address = FindIn(library->needed, name))
            return address;
    return nullptr;
}

int32_t moduleSymbolFind(MODULE_ID module, const char* name, char** value)
{
    std::lock_guard lock(gModulesLock);
    void* address = IsLoaded(module) ? FindIn({&module, 1}, name) : nullptr;
    if (!address && IsLoaded(module))
        address = dlsym(module->handle, name);  // in the engine, or in a library of the host
    if (!address)
        return Fail(0x8000 + ENOENT);
    *value = static_cast<char*>(address);
    return 0;
}

// Writes the addresses of imported symbols into the library's file. Otherwise the host's loader would search
// the engine and all earlier libraries before those to which this one is linked. Linked libraries also share
// their inline variables, as parts of one program do.
static void BindToNeeded(std::string& library, const std::vector<Module*>& needed)
{
    constexpr uint8_t kOfNoKind = STB_GLOBAL << 4 | STT_NOTYPE, kKind = 0xF;
    ForEachSymbol(library, [&](ElfW(Sym)& symbol, const char* name) {
        const bool isWanted = symbol.st_shndx == SHN_UNDEF || symbol.st_info >> 4 == STB_GNU_UNIQUE;
        if (!*name || !isWanted || (symbol.st_info & kKind) == STT_TLS)
            return;
        if (void* const address = FindIn(needed, name)) {
            symbol.st_info = kOfNoKind;
            symbol.st_other = STV_HIDDEN;  // the loader doesn't look for it elsewhere
            symbol.st_shndx = SHN_ABS;
            symbol.st_value = ElfW(Addr)(address);
        }
    });
}

// Returns a name for the open file that no other file ever gets. The loader keeps some libraries for good,
// and would take a later library of an equal name for the earlier one.
static std::string UniqueName(int file)
{
    static uint32_t gNames;
    std::string name = "/proc/self/fd";
    for (uint32_t digits = ++gNames; digits; digits /= 2)
        name += digits % 2 ? "/." : "/";
    return name + "/" + std::to_string(file);
}

namespace {

// Marks that this thread loads or unloads a library, and may run its code. A task that waits for this thread
// may be the one for which the library waits.
class Change {
public:
    explicit Change(const std::string& name) : m_name(name), m_task(taskIdSelf())
    {
        const std::lock_guard hold(s_lock);
        m_number = ++s_changes;
        m_former = std::exchange(s_latest, this);
        m_outer = std::exchange(s_own, this);
    }
    ~Change()
    {
        const std::lock_guard hold(s_lock);
        const Change** link = &s_latest;
        while (*link != this)
            link = &(*link)->m_former;
        *link = m_former;
        s_own = m_outer;
    }
    Change(const Change&) = delete;

    static LibraryChange In(int32_t task)
    {
        const std::lock_guard hold(s_lock);
        const Change* change = s_latest;
        while (change && task != kAnyTask && change->m_task != task)
            change = change->m_former;
        return change ? LibraryChange{change->m_number, change->m_name} : LibraryChange();
    }
    static OrNull<const char*> OwnLibrary() { return s_own ? s_own->m_name.c_str() : nullptr; }

private:
    static inline constinit WordLock s_lock;
    static inline uint32_t s_changes = 0;
    static inline constinit const Change* s_latest = nullptr;  // of any thread
    static inline constinit thread_local const Change* s_own = nullptr;

    const std::string m_name;
    const int32_t m_task;
    uint32_t m_number;
    mutable const Change* m_former;
    const Change* m_outer;  // the code of the library that this thread changes may load another one
};

}  // namespace

LibraryChange LibraryChangeIn(int32_t task) { return Change::In(task); }
OrNull<const char*> LibraryChangedHere() { return Change::OwnLibrary(); }

// Loads the library from a copy in memory, because its file may be rewritten while it is in use.
static void* LoadCopy(const std::string& library, const std::string& name, std::string* reason)
{
    constexpr size_t kLongestMemoryName = 200;
    const OpenFile copy{memfd_create(name.substr(0, kLongestMemoryName).c_str(), MFD_CLOEXEC)};
    if (copy.number < 0 || write(copy.number, library.data(), library.size()) != ssize_t(library.size())) {
        *reason = strerror(errno);
        return nullptr;
    }
    const std::string copyName = UniqueName(copy.number);
    const OutsideCall scope;
    const Change start(name);
    void* const handle = dlopen(copyName.c_str(), RTLD_NOW | RTLD_GLOBAL);
    if (const char* const text = handle ? nullptr : dlerror()) {
        const std::string ownPrefix = copyName + ": ";
        *reason = text + (strncmp(text, ownPrefix.c_str(), ownPrefix.size()) ? 0 : ownPrefix.size());
    }
    return handle;
}

namespace {

// Loads one library, and those to which it is linked.
class Loader {
public:
    ~Loader()
    {
        for (Module* const module : m_unneeded)
            VxFreeLibrary(module, 0);
    }
    MODULE_ID Load(const std::string& path, std::string* reason);
    // things that the library's author may not have intended; empty if there are none
    const std::string& Surprises() const { return m_surprises; }

private:
    void LoadNeeded(std::string& library, std::vector<Module*>* needed, std::string* reason);
    MODULE_ID Take(const Module& wanted, std::string& library, std::string* reason);
    void NoteSurprises(std::string& library);

    std::map<std::string, MODULE_ID> m_loaded;  // by path; null while it is being loaded: two may need each other
    std::vector<Module*> m_unneeded;            // loaded for libraries that failed, or had them. Released after the lock is released.
    std::string m_surprises;
};

}  // namespace

static std::vector<std::string> FoldersOfNeeded()
{
    std::vector<std::string> folders = FoldersWithModules();
    folders.push_back(kStartupFolder);  // its libraries are loaded one after another
    return folders;
}

// Returns the rest of the loader's reason after the given text, or "" if the reason doesn't contain that
// text.
static std::string After(const std::string& reason, std::string_view text)
{
    const size_t place = reason.find(text);
    if (place == std::string::npos)
        return "";
    const size_t first = place + text.size();
    return reason.substr(first, reason.find_first_of(":, \t", first) - first);
}

static constexpr char kMissedSymbol[] = "undefined symbol: ";

// Suggests the library to which the author may have forgotten to link. Returns "" if no library has the
// symbol.
static std::string AdviceFor(const std::string& missedSymbol)
{
    if (missedSymbol.empty())
        return "";
    for (const std::string& folder : FoldersOfNeeded())
        for (const std::string& name : LibrariesIn(folder)) {
            std::string found;
            std::string library = ReadLibrary({folder}, name, &found);
            if (Exports(library, missedSymbol))
                return ". " + folder + "/" + name + " has it: link the library to that one, or load that one first";
        }
    return "";
}

static std::string FileNameOf(const std::string& path) { return path.substr(path.rfind('/') + 1); }

// Returns the module that the host's loader takes for that name; null if there is none.
static void* FindByHost(const std::string& name)
{
    void* const handle = dlopen(name.c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (handle)
        dlclose(handle);
    return handle;
}

// Returns the module that is loaded under that name, be it the name of its file or the one in the library
// itself. Null if there is none.
static void* FindLoaded(const std::string& name)
{
    const auto ofFile = std::ranges::find(Modules(), name, &Module::name);
    return ofFile != Modules().end() ? (*ofFile)->handle : FindByHost(name);
}

// Loads the needed libraries that are in the site's folders. The host's loader finds the others.
void Loader::LoadNeeded(std::string& library, std::vector<Module*>* needed, std::string* reason)
{
    std::vector<std::string> names;
    ForEachNeeded(library, [&](const ElfW(Dyn)&, const std::string& name) { names.push_back(name); });
    for (const std::string& path : names) {
        const std::string name = FileNameOf(path);
        void* const loaded = FindLoaded(name);
        const auto own = std::ranges::find(Modules(), loaded, &Module::handle);
        if (loaded && own == Modules().end())
            continue;  // a library of the host, which the engine uses too
        needed->reserve(needed->size() + 1);
        MODULE_ID module = Load(loaded && (*own)->loads ? (*own)->name : name, reason);
        if (!module && reason->empty())
            module = Load(std::string(kStartupFolder) + "/" + name, reason);
        if (module)
            needed->push_back(module);
        else if (!reason->empty())
            *reason = "it needs " + name + ", which can't be loaded: " + *reason;
        if (!reason->empty())
            return;
        if (module && FindByHost(path) != module->handle)
            ForgetNeeded(library, path);  // it was built without a name of its own, or a former version is loaded, too
    }
}

// Notes functions that the library may get from a library of another maker because their names are equal.
// Which one it gets depends on what else is loaded.
void Loader::NoteSurprises(std::string& library)
{
    constexpr uint8_t kKind = 0xF;
    if (Modules().size() == 1)
        return;  // only the engine is loaded
    ForEachSymbol(library, [&](const ElfW(Sym)& symbol, const char* name) {
        const bool isElsewhere = *name && symbol.st_shndx == SHN_UNDEF && (symbol.st_info & kKind) != STT_TLS;
        void* const address = isElsewhere ? dlsym(RTLD_DEFAULT, name) : nullptr;
        const auto owner = std::ranges::find_if(Modules(), [=](const Module* module) { return module->Holds(address); });
        if (owner != Modules().end())
            m_surprises += (m_surprises.empty() ? "" : ", ") + std::string(name) + " of " + (*owner)->name;
    });
}

static void NotePlace(Module* module, std::string& library)
{
    const link_map* map = nullptr;
    if (dlinfo(module->handle, RTLD_DI_LINKMAP, &map))
        return;
    const ElfW(Ehdr)* const header = At<ElfW(Ehdr)>(library, 0);
    for (size_t i = 0; i < header->e_phnum; i++)
        if (const ElfW(Phdr)* const segment = At<ElfW(Phdr)>(library, header->e_phoff + i * sizeof(ElfW(Phdr))); segment && segment->p_type == PT_LOAD)
            module->size = std::max<uintptr_t>(module->size, segment->p_vaddr + segment->p_memsz);
    module->begin = map->l_addr;
}

// Notes whether the library's code may be called after its last user has released it: by a thread of its own, by a
// timer, or when a thread ends for which it keeps a value. Libraries that wait for their threads in a clean-up
// function have to be unloaded, because only that ends the threads. Most static objects don't wait for any.
static void NoteLastingCalls(Module* module, std::string& library)
{
    // OpenMP (GOMP) keeps its threads for further work. Nothing ends them.
    constexpr std::string_view kLasting[] = {"timer_create", "pthread_key_create", "tss_create", "__cxa_thread_atexit", "GOMP_parallel"};
    constexpr std::string_view kStarts[] = {"pthread_create", "thrd_create", "_ZNSt6thread15_M_start_thread"};
    constexpr std::string_view kWaits[] = {"pthread_join", "thrd_join", "_ZNSt6thread4joinEv"};
    bool lasts = false, starts = false, waits = false;
    ForEachSymbol(library, [&](const ElfW(Sym)& symbol, std::string_view name) {
        const auto isUsed = [&](std::string_view beginning) { return symbol.st_shndx == SHN_UNDEF && name.starts_with(beginning); };
        lasts = lasts || std::ranges::any_of(kLasting, isUsed);
        starts = starts || std::ranges::any_of(kStarts, isUsed);
        waits = waits || std::ranges::any_of(kWaits, isUsed);
    });
    ForEachSection(library, SHT_FINI_ARRAY, [&](const ElfW(Shdr)& section, size_t) {
        module->cleansUp = section.sh_size > sizeof(void*);  // the compiler's own function is always there
    });
    module->hasLastingCalls = lasts || (starts && !(waits && module->cleansUp));
}

// Returns the library that is in memory already if it comes from the same file and is linked to the very same
// libraries. Otherwise loads the file beside it.
MODULE_ID Loader::Take(const Module& wanted, std::string& library, std::string* reason)
{
    for (Module* const module : Modules())
        if (module->name == wanted.name && module->folder == wanted.folder && module->digest == wanted.digest && module->needed == wanted.needed) {
            module->toRelease = module->needed;
            module->loads++;
            return module;
        }
    PreferOwnNames(library);
    // Allocate first: if memory ran out after loading, the library could never be unloaded.
    std::unique_ptr<Module> made(new Module(wanted));
    made->toRelease = made->needed;
    Modules().reserve(Modules().size() + 1);
    BindToNeeded(library, made->needed);
    KeepOwnVariables(library);
    made->handle = LoadCopy(library, made->name, reason);
    if (!made->handle) {
        *reason += AdviceFor(After(*reason, kMissedSymbol));
        return nullptr;
    }
    NotePlace(made.get(), library);
    NoteSurprises(library);
    NoteLastingCalls(made.get(), library);
    Modules().push_back(made.get());
    return made.release();
}

MODULE_ID Loader::Load(const std::string& path, std::string* reason)
{
    const size_t slash = path.rfind('/');
    const std::string name = path.substr(slash + 1);
    std::lock_guard lock(gModulesLock);
    std::string folder;
    std::string library = ReadLibrary(slash == std::string::npos ? FoldersFor(name) : std::vector{path.substr(0, slash)}, name, &folder);
    if (folder.empty() && library.empty())
        return nullptr;
    const auto [place, isFirst] = m_loaded.try_emplace(folder + "/" + name);
    MODULE_ID& module = place->second;
    if (!isFirst) {
        if (module)
            module->loads++;
        return module;
    }
    *reason = WhatIsWrongWith(library);
    Module wanted{name, folder, nullptr, std::hash<std::string>{}(library), 1, {}};
    if (reason->empty())
        LoadNeeded(library, &wanted.needed, reason);
    m_unneeded.reserve(m_unneeded.size() + wanted.needed.size());
    if (reason->empty())
        module = Take(wanted, library, reason);
    if (!module || module->loads > 1)  // its first load has counted them
        m_unneeded.insert(m_unneeded.end(), wanted.needed.begin(), wanted.needed.end());
    return module;
}

static ModuleReport gModuleReport;
void SetModuleReport(OrNull<ModuleReport> report) { gModuleReport = report; }

static void Report(const std::string& path, const Loader& loader, const std::string& reason)
{
    if (gModuleReport && !loader.Surprises().empty())
        gModuleReport(path.c_str(), ("it uses " + loader.Surprises() + ", without being linked to that").c_str(), true);
    if (gModuleReport && !reason.empty())
        gModuleReport(path.c_str(), reason.c_str(), false);
}

MODULE_ID VxLoadLibraryFromPath(const char* pathOrName, int32_t)
{
    std::string reason;
    Loader loader;
    const MODULE_ID module = loader.Load(pathOrName, &reason);
    Report(pathOrName, loader, reason);
    if (!module)
        Fail(0x8000 + (reason.empty() ? ENOENT : ENOEXEC));
    return module;
}

static ModuleLeaving gLeaving;
void SetModuleLeaving(OrNull<ModuleLeaving> leaving) { gLeaving = leaving; }

int32_t VxFreeLibrary(MODULE_ID module, int32_t)
{
    MODULE_INFO info;
    std::vector<Module*> needed;
    std::unique_ptr<Module> unloaded;
    {
        std::lock_guard lock(gModulesLock);
        if (!IsLoaded(module) || !module->loads || module == Modules().front())
            return Fail(kObjIdError);
        if (--module->loads)
            return 0;
        (void)moduleInfoGet(module, &info);
        needed.swap(module->toRelease);
        const auto isLinked = [=](const Module* other) { return std::ranges::count(other->needed, module); };
        FindWhichMayBeCalled();
        if (!module->mayBeCalled && std::ranges::none_of(Modules(), isLinked)) {
            std::erase(Modules(), module);
            unloaded.reset(module);
        }
    }
    if (gLeaving)
        gLeaving(info);
    const OutsideCall scope;
    if (unloaded) {
        const Change end(module->name);
        dlclose(module->handle);
    }
    for (Module* const library : needed)
        VxFreeLibrary(library, 0);
    return 0;
}

// Loads all start-up libraries. Some were built without naming the libraries that they need, which come later
// in the order of names.
void LoadStartupLibraries()
{
    std::vector<std::string> left = LibrariesIn(kStartupFolder);
    const auto hasToWait = [](const std::string& name) {
        const std::string path = std::string(kStartupFolder) + "/" + name;
        std::string reason;
        Loader loader;
        if (!loader.Load(path, &reason) && reason.find(kMissedSymbol) != std::string::npos)
            return true;
        Report(path, loader, reason);
        return false;
    };
    for (size_t before = left.size() + 1; left.size() < before;) {
        before = left.size();
        std::vector<std::string> waiting;
        std::ranges::copy_if(left, std::back_inserter(waiting), hasToWait);
        left.swap(waiting);
    }
    for (const std::string& name : left)
        VxLoadLibraryFromPath((std::string(kStartupFolder) + "/" + name).c_str(), 0);  // reports missing symbols
}
