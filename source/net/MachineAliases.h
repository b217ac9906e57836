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

// The alias file that belongs to a file: "/c/app/main.rtexe" has "/c/app/main.aliases". out may be the path itself.
[[nodiscard]] MgErr MakeAliasFilePath(ConstPath appFile, Path out);
// The setting "AliasFilePath", else an alias file that exists beside the context's bound file, else that of the
// application. The context may be null. An empty path: even the application's own place is unknown.
[[nodiscard]] MgErr GetAliasFilePath(OrNull<JQContext*> context, Path out);

// Any thread may use a store. Names match whatever the case of their letters. Throws when memory is short.
class MachineAliasStore {
public:
    explicit MachineAliasStore(OrNull<ConstPath> file);  // JQExcept kIOErr: the file is there but can't be read
    ~MachineAliasStore() { ThMutexDestroy(m_mutex); }
    MachineAliasStore(const MachineAliasStore&) = delete;
    MachineAliasStore& operator=(const MachineAliasStore&) = delete;

    // 1: found, and *value holds it.
    int32_t Lookup(const fq::hyx::WString& section, const fq::hyx::WString& key, LStrHandle* value);
    int32_t Lookup(const fq::hyx::WString& name, LStrHandle* address) { return Lookup(name, name, address); }

    // An empty value removes the key, an empty key the section. Without a section nothing changes.
    void Set(const fq::hyx::WString& section, const fq::hyx::WString& keyOrAll, const fq::hyx::WString& valueOrNone);
    void Set(const fq::hyx::WString& name, const fq::hyx::WString& addressOrNone);  // an empty address removes the alias

    [[nodiscard]] MgErr GetNames(LStrArrayHandle* names);  // sorted; none after an error

private:
    void Load(OrNull<ConstPath> file);

    ThMutex m_mutex = nullptr;
    IniFileHolder m_ini;
};

// 0 and the address, or 1 and a copy of the name when it is no alias.
int32_t ResolveAlias(MachineAliasStore& store, OrNull<LStrHandle> name, LStrHandle* address);

// The address of a machine that an address names: that of an alias, or "localhost" for the name that projects give this machine.
// Returns false for all other names. Any thread may call. Throws when memory is short.
bool FindMachineAddress(const fq::hyx::WString& name, LStrHandle* address);

// Offers the aliases to I/O controls of the class "MachineAlias"; the attribute of a name is its address.
class MachineAliasNameProvider : public NameProvider {
public:
    explicit MachineAliasNameProvider(MachineAliasStore* aliasesToKeep) : m_aliases(aliasesToKeep) {}
    ~MachineAliasNameProvider() override;

    // kNotFoundErr: no application server, or the names can't be listed.
    MgErr GetIOControlNames(uint32_t appRef, ConstPStr className, _LStrArray*** names, OrNull<JqVariantArray***> details,
                            OrNull<const JqVariant*> filter, TagNameFlags flags, OrNull<void*> argument) override;
    // kArgErr: no alias. The name of this machine itself stands for "localhost".
    MgErr GetIOControlAttributes(uint32_t appRef, ConstPStr className, OrNull<LStr**> name, _LStrArray*** attributes,
                                 OrNull<const JqVariant*> filter, OrNull<void*> argument) override;
    void AddRef() override { m_references.Add(); }
    void ReleaseRef() override;

    // Both are made by GetDefaultMachineAliasNameProvider, and go with that provider's last reference.
    static inline constinit MachineAliasStore* gDefaultAliases = nullptr;
    static inline constinit MachineAliasNameProvider* gDefaultMachineAliasNameProvider = nullptr;

private:
    MachineAliasStore* const m_aliases;
    ReferenceCount m_references;
};

// The first caller's context decides about the file. Null: there is no place for one, or it can't be read; the next
// call tries again. The first call and the last release have no lock, so no two threads make them at one time.
MachineAliasNameProvider* GetDefaultMachineAliasNameProvider(OrNull<JQContext*> context);
