/*
 * Keeps a table of machine names and their addresses, filled from an alias file, and answers
 * questions from it. GetDefaultMachineAliasNameProvider finds the file, loads it into a store and
 * publishes the store and its provider in two globals. I/O controls ask the provider, while
 * FindMachineAddress goes straight to the global store. The store guards its table with a mutex;
 * the globals have no lock. When the default provider is deleted, it clears both globals and
 * deletes the store.
 */
#include "net/MachineAliases.h"
#include "components/IAppServerExec.h"
#include "config/ConfigTypes.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "libraries/project/ProjectText.h"
#include <utility>

using fq::hyx::String;
using fq::hyx::WString;

// -- The file

MgErr MakeAliasFilePath(ConstPath appFile, Path out)
{
    if (!appFile || !out)
        return kArgErr;
    return CodeOf([&] {
        if (appFile->Depth() <= 0)
            return kArgErr;
        const std::string& name = appFile->Name();
        // Built in a local variable, because `out` may be appFile itself, and `name` refers to
        // text inside that.
        PathRef aliases = appFile->Parent();
        // Only the last extension is replaced: "a.b.exe" gives "a.b.aliases". Without a dot, rfind
        // returns npos and the whole name stays: "main" gives "main.aliases".
        aliases.Append(name.substr(0, name.rfind('.')) + ".aliases");
        *out = aliases;
        return kNoErr;
    });
}

static void FindBoundAliasFile(const JQContext& context, PathRef* found)
{
    PathRef bound, aliases;
    Path boundPath = &bound;
    // Only contexts for remote debugging that have a bound file go on. In all other cases, and if
    // no alias file is there, `found` stays as it was and the caller falls back to the
    // application.
    if (!(context.Flags() & kRemoteDebugContext) || !context.GetBoundFile() || context.GetBoundFilePath(&boundPath))
        return;
    if (!MakeAliasFilePath(&bound, &aliases) && FExists(&aliases) == kFileThere)
        *found = aliases;
}

MgErr GetAliasFilePath(OrNull<JQContext*> context, Path out)
{
    PathRef found(PathRef::kAbsolute);
    // The bound file is tried only if the setting is absent; a path in the setting wins even if no
    // such file exists.
    if (context && context->CfgGetDefault(kCfgPath, "AliasFilePath", &found) == kConfigNotSetErr)
        FindBoundAliasFile(*context, &found);
    PathRef application;
    Path applicationPath = &application;
    // An empty path means that neither the setting nor the bound file gave one.
    if (found.Depth() <= 0 && !FGetAppPath(&applicationPath))
        if (const MgErr err = MakeAliasFilePath(&application, &found))
            return err;
    return FPathCpy(out, &found);
}

// -- The store

MachineAliasStore::MachineAliasStore(OrNull<ConstPath> file) : m_ini(OrThrow(IniNew(true)))
{
    OrThrow(ThMutexCreate(&m_mutex, "MachineAliasStore"));
    // The destructor doesn't run for an object whose constructor throws, so the mutex has to be
    // destroyed here. m_ini, a complete member by then, cleans up after itself.
    try {
        Load(file);
    } catch (...) {
        ThMutexDestroy(m_mutex);
        throw;
    }
}

void MachineAliasStore::Load(OrNull<ConstPath> file)
{
    std::string name;
    // Without a file, or if its path can't be written as text, the store just stays empty.
    if (!file || file->ToStringCore(&name, PathRef::kStringUnix))
        return;
    if (name.empty() || file->Depth() <= 0) {
        DBG_REPORT(kDPrintf, "Missing file name for aliases");
    } else if (IniLoadFile(m_ini.get(), name.c_str()) == kIniOk) {
        // Whether the file exists is asked only after loading has failed: a missing file leaves an
        // empty store, while one that is there but can't be loaded makes the constructor throw.
        DBG_REPORT(kDPrintf, "no Aliases = " << IniGetNumSections(m_ini.get()));
    } else if (FExists(file) == kFileThere) {
        DBG_REPORT(kDWarnInternal, "Failed to load alias file " << name.c_str());
        throw JQExcept(kIOErr, nullptr, _fileName_, __LINE__);
    } else {
        DBG_REPORT(kDPrintf, "File " << name.c_str() << " does not exist");
    }
}

int32_t MachineAliasStore::Lookup(const WString& section, const WString& key, LStrHandle* value)
{
    const String narrowSection(section), narrowKey(key);
    std::string_view found;
    ThMutexHolder held(m_mutex);
    if (narrowSection.empty() || narrowKey.empty() || !IniGetValue(m_ini.get(), narrowSection.view(), narrowKey.view(), &found))
        return 0;
    // `found` only points at the text, so it is copied while the lock is held; a Set on another
    // thread could otherwise change it meanwhile. If nothing was found, *value is left alone.
    OrThrow(LStrFromPtr(value, int32_t(found.size()), found.data()));
    return 1;
}

void MachineAliasStore::Set(const WString& section, const WString& keyOrAll, const WString& valueOrNone)
{
    const String narrowSection(section), narrowKey(keyOrAll), narrowValue(valueOrNone);
    if (narrowSection.empty())
        return;
    ThMutexHolder held(m_mutex);
    // The key is tested before the value, so an empty key removes the section whatever the value
    // is.
    if (narrowKey.empty())
        IniRemoveSection(m_ini.get(), narrowSection.view());
    else if (narrowValue.empty())
        IniRemoveKey(m_ini.get(), narrowSection.view(), narrowKey.view());
    else if (IniWriteString(m_ini.get(), narrowSection.view(), narrowKey.view(), narrowValue.view()))
        DBG_REPORT(kDWarnInternal, "Refused alias " << narrowSection.c_str());
}

void MachineAliasStore::Set(const WString& name, const WString& addressOrNone)
{
    // An alias is a section with a key of the same name. Without an address the key is passed as
    // empty too, which removes the whole section; removing just the key could leave a section that
    // GetNames still lists.
    Set(name, addressOrNone.empty() ? WString() : name, addressOrNone);
}

MgErr MachineAliasStore::GetNames(LStrArrayHandle* names)
{
    // Held over counting and reading, so that the number of sections can't change in between.
    ThMutexHolder held(m_mutex);
    const int32_t count = IniGetNumSections(m_ini.get());
    MgErr err = LStrArrayResize(names, count);
    if (err)
        return err;
    for (int32_t i = 1; i <= count && !err; i++) {
        std::string_view name;
        if (IniGetSectionAt(m_ini.get(), i, &name)) {
            // Sections count from 1 and elements from 0: section 1 goes to elements[0].
            err = LStrFromPtr(&(**names)->elements[i - 1], int32_t(name.size()), name.data());
        } else {
            DBG_REPORT(kDPrintf, "Error reading " << i << " section");
            err = kConfigBadTextErr;
        }
    }
    if (err)
        (void)LStrArrayResize(names, 0);  // can't fail, because the array gets smaller
    return err;
}

static const char* CharsOf(OrNull<LStrHandle> name) { return reinterpret_cast<const char*>(LHStrBuf(name)); }
static WString WideName(OrNull<LStrHandle> name) { return WString(CharsOf(name), size_t(LHStrLen(name))); }

int32_t ResolveAlias(MachineAliasStore& store, OrNull<LStrHandle> name, LStrHandle* address)
{
    // The two results have opposite senses: Lookup returns 1 for a hit, and this function 0.
    if (store.Lookup(WideName(name), address))
        return 0;
    OrThrow(LStrFromPtr(address, LHStrLen(name), CharsOf(name)));
    return 1;
}

// -- The provider

MachineAliasNameProvider::~MachineAliasNameProvider()
{
    // Only the default provider cleans up the globals; the end of another one must not take the
    // shared store away.
    if (this != gDefaultMachineAliasNameProvider)
        return;
    gDefaultMachineAliasNameProvider = nullptr;
    delete std::exchange(gDefaultAliases, nullptr);
}

void MachineAliasNameProvider::ReleaseRef()
{
    if (m_references.Drop() == 0)
        delete this;
}

MgErr MachineAliasNameProvider::GetIOControlNames(uint32_t, ConstPStr, _LStrArray*** names, OrNull<JqVariantArray***>,
                                                  OrNull<const JqVariant*>, int32_t, OrNull<void*> argument)
{
    // Without the server the store isn't asked, and `names` stays untouched. The store's own error
    // code is dropped.
    return Component<IAppServerExec>::IsProvided() && !m_aliases->GetNames(names) ? kNoErr : kNotFoundErr;
}

// Sets the attributes to a single text, which they then own.
static MgErr GiveAttribute(_LStrArray*** attributes, AutoDSHandle<LStrHandle> text)
{
    // If this fails, `text` still owns its handle and frees it on return.
    if (const MgErr err = LStrArrayResize(attributes, 1))
        return err;
    // Detach hands the handle over to the array, so it isn't freed twice; the element's former
    // handle is disposed of.
    DSDisposeHandle(std::exchange((**attributes)->elements[0], text.Detach()));
    return kNoErr;
}

// Gives the address of this machine if the name is "My Computer", as projects call it. Returns false for other names.
static bool GiveAddressOfThisMachine(const WString& name, LStrHandle* address)
{
    constexpr int32_t kComputerNames = 33400, kMyComputer = 281;
    const CProjectStringHell thisMachine(kComputerNames, kMyComputer);
    // If the text can't be found its length is 0, and it must not match an empty name. Case
    // doesn't matter.
    if (thisMachine.Length() <= 0 || !thisMachine.ToWide().equalsNoCase(name))
        return false;
    OrThrow(CToLHStr("localhost", address));
    return true;
}

bool FindMachineAddress(const WString& name, LStrHandle* address)
{
    MachineAliasStore* const aliases = MachineAliasNameProvider::gDefaultAliases;
    // An alias comes first, so one named like this machine replaces "localhost". Before the
    // default provider exists, only this machine's name is known.
    return (aliases && aliases->Lookup(name, address)) || GiveAddressOfThisMachine(name, address);
}

MgErr MachineAliasNameProvider::GetIOControlAttributes(uint32_t, ConstPStr, OrNull<LStr**> name, _LStrArray*** attributes,
                                                       OrNull<const JqVariant*>, OrNull<void*> argument)
{
    return CodeOf([&]() -> MgErr {
        AutoDSHandle<LStrHandle> address;
        // For an unknown name ResolveAlias leaves a copy of the name in `address`. It is replaced
        // by "localhost" if the name means this machine, and otherwise freed with `address`.
        if (ResolveAlias(*m_aliases, name, address.Slot()) == 0 || GiveAddressOfThisMachine(WideName(name), address.Slot()))
            return GiveAttribute(attributes, std::move(address));
        (void)LStrArrayResize(attributes, 0);  // the name is unknown, so an error here makes no difference
        return kArgErr;
    });
}

// Returns whether the file should be read. Few controllers have one, so a missing file is an error only if the settings name it.
static bool IsWanted(OrNull<JQContext*> context, ConstPath file)
{
    PathRef configured(PathRef::kAbsolute);
    // CfgGetDefault returns 0 if the setting exists, so a file that the settings name is wanted
    // even when it is missing.
    return FExists(file) == kFileThere || (context && !context->CfgGetDefault(kCfgPath, "AliasFilePath", &configured));
}

MachineAliasNameProvider* GetDefaultMachineAliasNameProvider(OrNull<JQContext*> context)
{
    using Provider = MachineAliasNameProvider;
    PathRef file;
    // Once the provider exists, the context no longer matters, and a different alias file in it
    // isn't read.
    if (Provider::gDefaultMachineAliasNameProvider || GetAliasFilePath(context, &file))
        return Provider::gDefaultMachineAliasNameProvider;
    (void)CodeOf([&] {  // the store has already reported what is wrong with the file
        // The unique_ptr keeps the store until the provider has been made. If either step throws,
        // the store is freed and both globals stay null.
        auto aliases = std::make_unique<MachineAliasStore>(IsWanted(context, &file) ? &file : nullptr);
        Provider::gDefaultMachineAliasNameProvider = new Provider(aliases.get());
        Provider::gDefaultAliases = aliases.release();
    });
    return Provider::gDefaultMachineAliasNameProvider;
}
