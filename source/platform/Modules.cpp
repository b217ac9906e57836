#include "platform/Modules.h"
#include "platform/FileSystem.h"
#include "platform/Kernel.h"
#include "platform/TextConversion.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <dlfcn.h>
#include <functional>
#include <link.h>
#include <memory>
#include <mutex>
#include <string>
#include <sys/mman.h>
#include <unistd.h>
#include <vector>

static constexpr char kSystemFolder[] = "/c/fq-rt/system", kStartupFolder[] = "/c/fq-rt/startup", kExtension[] = ".out";

struct Module {
    std::string name;
    std::string folder;
    void* handle;
    size_t digest;  // of its file
    int loads;
    std::vector<Module*> needed;  // it keeps them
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

// A module's own start-up code may load and look up others.
static constinit RecursiveWordLock gModulesLock;

static std::vector<Module*>& Modules()  // in the order of their loading, the engine first
{
    static std::vector<Module*> modules{new Module{program_invocation_short_name, "", dlopen(nullptr, RTLD_NOW), 0, 1, {}}};
    return modules;
}

int32_t moduleIdListGet(MODULE_ID* modules, int32_t capacity)
{
    std::lock_guard lock(gModulesLock);
    int32_t count = std::min(capacity, int32_t(Modules().size()));
    std::copy_n(Modules().begin(), count, modules);
    return count;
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

MODULE_ID moduleFindByName(const char* pathOrName)
{
    std::lock_guard lock(gModulesLock);
    for (Module* module : Modules())
        if (module->name == pathOrName || module->folder + "/" + module->name == pathOrName)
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

int32_t moduleSymbolFind(MODULE_ID module, const char* name, char** value)
{
    std::lock_guard lock(gModulesLock);
    void* address = IsLoaded(module) ? dlsym(module->handle, name) : nullptr;
    if (!address)
        return Fail(0x8000 + ENOENT);
    *value = static_cast<char*>(address);
    return 0;
}

static std::vector<std::string>& FoldersWithModules()
{
    static std::vector<std::string> folders{kSystemFolder};
    return folders;
}

// A name without a folder stands for the module that is loaded, wherever that came from. Else there would be two of what a library
// keeps for all who use it.
static std::vector<std::string> FoldersFor(const std::string& name)
{
    std::vector<std::string> folders;
    for (size_t i = Modules().size(); --i > 0;)
        if (Modules()[i]->name == name)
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

// From the first folder that has it, which is stored. Empty: none has, or it can't be read.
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

static std::vector<std::string> LibrariesIn(const std::string& path)  // by name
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

// The host's loader would give a library the names of the engine and of earlier libraries in place of its own ones, unless it is marked.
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
            entry->d_tag = DT_SYMBOLIC;  // linkers leave some room at the end
        return;
    }
}

static const char* TextAt(const std::string& library, size_t offset) { return offset < library.size() ? library.c_str() + offset : ""; }

// With where the texts of that section begin; beyond the library's end: it has none.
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

// The names that a library exports or looks for elsewhere.
template <class Action> static void ForEachSymbol(std::string& library, Action action)
{
    ForEachSection(library, SHT_DYNSYM, [&](const ElfW(Shdr)& section, size_t texts) {
        for (size_t left = section.sh_size / sizeof(ElfW(Sym)), place = section.sh_offset; left; left--, place += sizeof(ElfW(Sym))) {
            ElfW(Sym)* const symbol = At<ElfW(Sym)>(library, place);
            if (!symbol)
                break;  // the file is cut off, or none
            action(*symbol, TextAt(library, texts + symbol->st_name));
        }
    });
}

// Inline variables and the like are "unique" to the host's loader: all libraries get those of the first one, also those of its own
// former version. Here each has what it was built with.
static void KeepOwnVariables(std::string& library)
{
    constexpr uint8_t kGlobal = STB_GLOBAL << 4, kKind = 0xF;
    ForEachSymbol(library, [](ElfW(Sym)& symbol, const char*) {
        if (symbol.st_info >> 4 == STB_GNU_UNIQUE)
            symbol.st_info = kGlobal | (symbol.st_info & kKind);
    });
}

static bool Exports(std::string& library, const std::string& wanted)
{
    bool does = false;
    ForEachSymbol(library, [&](const ElfW(Sym)& symbol, const char* name) { does = does || (symbol.st_shndx != SHN_UNDEF && wanted == name); });
    return does;
}

// The host's loader ends the process when such a library isn't there.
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

// From now on the host's loader doesn't look for the library of that name. False: it wasn't needed.
static bool ForgetNeeded(std::string& library, const std::string& name)
{
    constexpr int32_t kUnknownTag = DT_LOOS;
    bool wasNeeded = false;
    ForEachSection(library, SHT_DYNAMIC, [&](const ElfW(Shdr)& section, size_t texts) {
        size_t place = section.sh_offset;
        for (ElfW(Dyn)* entry; (entry = At<ElfW(Dyn)>(library, place)) && entry->d_tag != DT_NULL; place += sizeof(ElfW(Dyn)))
            if (entry->d_tag == DT_NEEDED && TextAt(library, texts + entry->d_un.d_val) == name && !NeedsVersionsOf(library, entry->d_un.d_val)) {
                entry->d_tag = kUnknownTag;
                wasNeeded = true;
            }
    });
    return wasNeeded;
}

// A name for an open file that no other one gets. The loader keeps some libraries for good, and takes whatever comes under the
// name of one for that one.
static std::string UniqueName(int file)
{
    static uint32_t gNames;
    std::string name = "/proc/self/fd";
    for (uint32_t digits = ++gNames; digits; digits /= 2)
        name += digits % 2 ? "/." : "/";
    return name + "/" + std::to_string(file);
}

// From memory: its file may be written anew while it is used.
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
    void* const handle = dlopen(copyName.c_str(), RTLD_NOW | RTLD_GLOBAL);
    if (const char* const text = handle ? nullptr : dlerror()) {
        const std::string ownPrefix = copyName + ": ";
        *reason = text + (strncmp(text, ownPrefix.c_str(), ownPrefix.size()) ? 0 : ownPrefix.size());
    }
    return handle;
}

namespace {

// One library, with those that it calls. Libraries are often built without a word about these: on a controller they are loaded already.
// Here they may come later.
class Loader {
public:
    ~Loader()
    {
        for (Module* const module : m_unneeded)
            VxFreeLibrary(module, 0);
    }
    MODULE_ID Load(const std::string& path, std::string* reason);

private:
    void* LoadWithNeeded(std::string& library, const std::string& name, std::vector<Module*>* needed, std::string* reason);
    MODULE_ID LoadMissing(const std::string& reason);
    MODULE_ID LoadWhoExports(const std::string& symbol);

    std::vector<std::string> m_underWay;  // their paths: two may miss each other
    std::vector<Module*> m_unneeded;      // who needed them can't be loaded. They go without the lock
};

}  // namespace

static std::vector<std::string> FoldersOfNeeded()
{
    std::vector<std::string> folders = FoldersWithModules();
    folders.push_back(kStartupFolder);  // whose libraries come one after the other
    return folders;
}

// Null: no file has what the loader misses.
MODULE_ID Loader::LoadWhoExports(const std::string& symbol)
{
    for (const std::string& folder : FoldersOfNeeded())
        for (const std::string& name : LibrariesIn(folder)) {
            std::string found, unused;
            std::string library = ReadLibrary({folder}, name, &found);
            if (Exports(library, symbol))
                if (const MODULE_ID module = Load(folder + "/" + name, &unused))
                    return module;
        }
    return nullptr;
}

// What follows on that text in the loader's reason; "": it has another one.
static std::string After(const std::string& reason, std::string_view text)
{
    const size_t place = reason.find(text);
    if (place == std::string::npos)
        return "";
    const size_t first = place + text.size();
    return reason.substr(first, reason.find_first_of(":, \t", first) - first);
}

static std::string LibraryMissedIn(const std::string& reason)
{
    return reason.find(": cannot open shared object file") == std::string::npos ? "" : After(reason, "");
}

// Null: there is none, or the reason is another one.
MODULE_ID Loader::LoadMissing(const std::string& reason)
{
    const std::string library = LibraryMissedIn(reason), symbol = After(reason, "undefined symbol: ");
    std::string unused;
    if (library.empty())
        return symbol.empty() ? nullptr : LoadWhoExports(symbol);
    const MODULE_ID module = Load(library, &unused);
    return module ? module : Load(std::string(kStartupFolder) + "/" + library, &unused);
}

void* Loader::LoadWithNeeded(std::string& library, const std::string& name, std::vector<Module*>* needed, std::string* reason)
{
    std::string before;
    for (;;) {
        Modules().reserve(Modules().size() + 1);
        needed->reserve(needed->size() + 1);
        if (void* const handle = LoadCopy(library, name, reason)) {
            reason->clear();
            return handle;
        }
        if (*reason == before) {  // it has come, and doesn't know that it has this name
            const std::string missed = LibraryMissedIn(before);
            if (missed.empty() || !ForgetNeeded(library, missed))
                return nullptr;
            continue;
        }
        before = *reason;
        const MODULE_ID module = LoadMissing(before);
        if (!module)
            return nullptr;
        needed->push_back(module);
    }
}

MODULE_ID Loader::Load(const std::string& path, std::string* reason)
{
    const size_t slash = path.rfind('/');
    const std::string name = path.substr(slash + 1);
    std::lock_guard lock(gModulesLock);
    std::string folder;
    std::string library = ReadLibrary(slash == std::string::npos ? FoldersFor(name) : std::vector{path.substr(0, slash)}, name, &folder);
    const std::string place = folder + "/" + name;
    if ((folder.empty() && library.empty()) || std::count(m_underWay.begin(), m_underWay.end(), place))
        return nullptr;
    const size_t digest = std::hash<std::string>{}(library);
    for (Module* module : Modules())
        if (module->name == name && module->folder == folder && module->digest == digest) {
            ++module->loads;
            return module;
        }
    PreferOwnNames(library);
    KeepOwnVariables(library);
    // First: without memory for it, the library would be there for good.
    std::unique_ptr<Module> made(new Module{name, folder, nullptr, digest, 1, {}});
    m_underWay.push_back(place);
    made->handle = LoadWithNeeded(library, name, &made->needed, reason);
    m_underWay.pop_back();
    if (!made->handle) {
        m_unneeded.insert(m_unneeded.end(), made->needed.begin(), made->needed.end());
        return nullptr;
    }
    Modules().push_back(made.get());
    return made.release();
}

static ModuleErrorReport gReportError;
void SetModuleErrorReport(OrNull<ModuleErrorReport> report) { gReportError = report; }

MODULE_ID VxLoadLibraryFromPath(const char* pathOrName, int32_t)
{
    std::string reason;
    const MODULE_ID module = Loader().Load(pathOrName, &reason);
    if (!reason.empty()) {
        if (gReportError)
            gReportError(pathOrName, reason.c_str());
        Fail(0x8000 + ENOEXEC);
    }
    return module;
}

static ModuleLeaving gLeaving;
void SetModuleLeaving(OrNull<ModuleLeaving> leaving) { gLeaving = leaving; }

int32_t VxFreeLibrary(MODULE_ID module, int32_t)
{
    MODULE_INFO info;
    {
        std::lock_guard lock(gModulesLock);
        if (!IsLoaded(module) || module == Modules().front())
            return Fail(kObjIdError);
        if (--module->loads)
            return 0;
        (void)moduleInfoGet(module, &info);
        std::erase(Modules(), module);
    }
    if (gLeaving)
        gLeaving(info);
    const OutsideCall scope;
    dlclose(module->handle);
    for (Module* const needed : module->needed)
        VxFreeLibrary(needed, 0);
    delete module;
    return 0;
}

void LoadStartupLibraries()
{
    for (const std::string& name : LibrariesIn(kStartupFolder))
        VxLoadLibraryFromPath((std::string(kStartupFolder) + "/" + name).c_str(), 0);
}
