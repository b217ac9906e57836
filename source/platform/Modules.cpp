#include "platform/Modules.h"
#include "platform/FileSystem.h"
#include "platform/Kernel.h"
#include "platform/TextConversion.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <dlfcn.h>
#include <link.h>
#include <memory>
#include <mutex>
#include <string>
#include <sys/stat.h>
#include <vector>

static constexpr char kSystemFolder[] = "/c/fq-rt/system", kStartupFolder[] = "/c/fq-rt/startup", kExtension[] = ".out";

struct Module {
    std::string name;
    std::string folder;
    void* handle;
    int file;  // stays open: the host's loader knows the module by the name that goes with it
    int loads;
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
static constinit struct {
    void lock()
    {
        if (m_owner != taskIdSelf()) {
            m_lock.lock();
            m_owner = taskIdSelf();
        }
        ++m_depth;
    }
    void unlock()
    {
        if (--m_depth)
            return;
        m_owner = 0;
        m_lock.unlock();
    }

private:
    WordLock m_lock;
    std::atomic<int32_t> m_owner = 0;
    int32_t m_depth = 0;
} gModulesLock;

static std::vector<Module*>& Modules()  // in the order of their loading, the engine first
{
    static std::vector<Module*> modules{new Module{program_invocation_short_name, "", dlopen(nullptr, RTLD_NOW), -1, 1}};
    return modules;
}

int32_t moduleIdListGet(MODULE_ID* modules, int32_t room)
{
    std::lock_guard lock(gModulesLock);
    int32_t count = std::min(room, int32_t(Modules().size()));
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

MODULE_ID moduleFindByName(const char* name)
{
    std::lock_guard lock(gModulesLock);
    for (Module* module : Modules())
        if (module->name == name || module->folder + "/" + module->name == name)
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

int32_t symFindByName(SymbolTable*, const char* name, char** value, uint8_t* type)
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

static Module* FindByFile(int file)
{
    struct stat wanted, own;
    if (fstat(file, &wanted))
        return nullptr;
    for (Module* module : Modules())
        if (module->file >= 0 && !fstat(module->file, &own) && own.st_dev == wanted.st_dev && own.st_ino == wanted.st_ino)
            return module;
    return nullptr;
}

static std::vector<std::string>& Folders()
{
    static std::vector<std::string> folders{kSystemFolder};
    return folders;
}

void AddLibraryFolder(const char* folder)
{
    std::lock_guard lock(gModulesLock);
    std::erase(Folders(), folder);
    Folders().insert(Folders().begin(), folder);
}

// In the first folder that has it, which is stored.
static int OpenLibrary(const std::vector<std::string>& folders, const std::string& name, std::string* folder)
{
    for (const std::string& candidate : folders)
        if (const int file = target::open((candidate + "/" + name).c_str(), target::kReadOnly, 0); file >= 0) {
            *folder = candidate;
            return file;
        }
    return -1;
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

MODULE_ID VxLoadLibraryFromPath(const char* path, int32_t)
{
    const char* slash = strrchr(path, '/');
    const std::string name = slash ? slash + 1 : path;
    std::lock_guard lock(gModulesLock);
    std::string folder;
    OpenFile file{OpenLibrary(slash ? std::vector{std::string(path, slash)} : Folders(), name, &folder)};
    if (file.number < 0)
        return nullptr;
    // A loaded module keeps to its first name: the next file that is opened gets the number of this one.
    Module* module = FindByFile(file.number);
    std::unique_ptr<Module> made;  // first: without memory for it, the library would be there for good
    if (!module) {
        made.reset(new Module{name, folder, nullptr, file.number, 0});
        Modules().reserve(Modules().size() + 1);
    }
    // By its open file: the host's loader would take a path for one of the host.
    void* handle = dlopen(("/proc/self/fd/" + std::to_string(module ? module->file : file.number)).c_str(), RTLD_NOW | RTLD_GLOBAL);
    if (!handle) {
        Fail(0x8000 + ENOEXEC);
        return nullptr;
    }
    if (made) {
        made->handle = handle;
        file.number = -1;
        Modules().push_back(module = made.release());
    }
    ++module->loads;
    return module;
}

int32_t VxFreeLibrary(MODULE_ID module, int32_t)
{
    std::lock_guard lock(gModulesLock);
    if (!IsLoaded(module) || module == Modules().front())
        return Fail(kObjIdError);
    dlclose(module->handle);
    if (--module->loads)
        return 0;
    target::close(module->file);
    std::erase(Modules(), module);
    delete module;
    return 0;
}

void LoadStartupLibraries()
{
    target::Folder* folder = target::opendir(kStartupFolder);
    if (!folder)
        return;
    std::vector<std::string> names;
    while (const char* name = target::readdir(folder))
        if (std::string_view(name).ends_with(kExtension))
            names.push_back(name);
    target::closedir(folder);
    std::sort(names.begin(), names.end());
    for (const std::string& name : names)
        VxLoadLibraryFromPath((std::string(kStartupFolder) + "/" + name).c_str(), 0);
}
