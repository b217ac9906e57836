// Names for the network addresses of machines. They are read from an alias file beside the application:
//
//     [Rig]
//     Rig=10.0.0.7
//
// and the host may add some while the engine runs; those are never written to the file.
#pragma once
#include "components/NameProvider.h"
#include "config/IniFile.h"
#include "core/memory/Counted.h"
#include "core/threads/ThMutex.h"
#include "files/paths/PathRef.h"
#include "hyx/StringBase.h"

class JQContext;

// Gives the path of the alias file that belongs to a file: "/c/app/main.aliases" for "/c/app/main.rtexe". `out` may be
// the same path object as appFile.
[[nodiscard]] MgErr MakeAliasFilePath(ConstPath appFile, Path out);
// Gives the path in the setting "AliasFilePath"; without it, the alias file beside the context's bound file if there
// is one, else that of the application. The context may be null. The path is empty if even the application's own path
// is unknown.
[[nodiscard]] MgErr GetAliasFilePath(OrNull<JQContext*> context, Path out);

// Any thread may use a store. Names match regardless of case. Its functions throw when memory is short.
class MachineAliasStore {
public:
    explicit MachineAliasStore(OrNull<ConstPath> file);  // throws JQExcept kIOErr if the file exists but can't be read
    ~MachineAliasStore() { ThMutexDestroy(m_mutex); }
    MachineAliasStore(const MachineAliasStore&) = delete;
    MachineAliasStore& operator=(const MachineAliasStore&) = delete;

    // Returns 1 if the key was found; *value then holds its value.
    int32_t Lookup(const fq::hyx::WString& section, const fq::hyx::WString& key, LStrHandle* value);
    int32_t Lookup(const fq::hyx::WString& name, LStrHandle* address) { return Lookup(name, name, address); }

    // An empty value removes the key, an empty key the whole section. An empty section changes nothing.
    void Set(const fq::hyx::WString& section, const fq::hyx::WString& keyOrAll, const fq::hyx::WString& valueOrNone);
    void Set(const fq::hyx::WString& name, const fq::hyx::WString& addressOrNone);  // an empty address removes the alias

    [[nodiscard]] MgErr GetNames(LStrArrayHandle* names);  // sorted; an empty list after an error

private:
    void Load(OrNull<ConstPath> file);

    ThMutex m_mutex = nullptr;
    IniFileHolder m_ini;
};

// Returns 0 and the address, or 1 and a copy of the name if it isn't an alias.
int32_t ResolveAlias(MachineAliasStore& store, OrNull<LStrHandle> name, LStrHandle* address);

// Gives the address of a machine: that of an alias, or "localhost" for the name that projects give this machine.
// Returns false for all other names. Any thread may call. Throws when memory is short.
bool FindMachineAddress(const fq::hyx::WString& name, LStrHandle* address);

// Offers the aliases to I/O controls of the class "MachineAlias"; the attribute of a name is its address.
class MachineAliasNameProvider : public NameProvider {
public:
    explicit MachineAliasNameProvider(MachineAliasStore* aliasesToKeep) : m_aliases(aliasesToKeep) {}
    ~MachineAliasNameProvider() override;

    // Returns kNotFoundErr without an application server, or if the names can't be listed.
    MgErr GetIOControlNames(uint32_t appRef, ConstPStr className, _LStrArray*** names, OrNull<JqVariantArray***> details,
                            OrNull<const JqVariant*> filter, int32_t flags, OrNull<void*> argument) override;
    // Returns kArgErr if the name isn't an alias. The name of this machine itself stands for "localhost".
    MgErr GetIOControlAttributes(uint32_t appRef, ConstPStr className, OrNull<LStr**> name, _LStrArray*** attributes,
                                 OrNull<const JqVariant*> filter, OrNull<void*> argument) override;
    void AddRef() override { m_references.Add(); }
    void ReleaseRef() override;

    // GetDefaultMachineAliasNameProvider makes both. They are deleted with the last reference to the provider.
    static inline constinit MachineAliasStore* gDefaultAliases = nullptr;
    static inline constinit MachineAliasNameProvider* gDefaultMachineAliasNameProvider = nullptr;

private:
    MachineAliasStore* const m_aliases;
    ReferenceCount m_references;
};

// Makes the provider on the first call, with the alias file of that call's context. Returns null if no path for the
// file is known or it can't be read; the next call then tries again. Takes no lock: the first call and the last
// release must not run at the same time on two threads.
MachineAliasNameProvider* GetDefaultMachineAliasNameProvider(OrNull<JQContext*> context);
