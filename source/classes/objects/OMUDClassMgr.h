// Keeps all user-defined classes that are in memory, of all contexts: first the one that all others descend from, then those of
// libraries, and placeholders. Classes that were replaced stay aside as long as data of them may be in use. Main thread.
//
// Whoever gets a class from here gets a reference to it.
#pragma once
#include "objects/OMClassMgr.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include <map>
#include <set>
#include <thread>
#include <vector>

class DataSpace;
class Gexon;
class LinkIdentity;
class OMUDClass;
class UDClassLibrary;

// How a class is looked for by name. kNotFoundErr: there is none.
enum ClassLookup : int32_t {
    kFindLoadedClass = 0,
    kFindClass = 1,               // placeholders count
    kFindOrMakePlaceholder = 3,
    kFindClassOnly = 7,           // as kFindClass
};

class OMUDClassMgr final : public OMClassMgr {
public:
    static OMUDClassMgr* MMgr;  // null until it has started
    enum SummonMode : int32_t { kByClass = 0, kByPlaceholder = 1 };

    ~OMUDClassMgr() override;
    MgErr Init() override;
    bool EqualsKind(RefnumKind kind) const override { return kind == kRefUDClassInst; }
    bool EqualsKind(const TDROMId& id) const override { return EqualsKind(id.GetKind()); }
    bool ProviderExists(const TDROMId& id, OrNull<const JQContext*> context) override { return !Init(); }
    OMClass* DAZuExists(const TDROMId& idOrNone, OrNull<const JQContext*> contextOrOwn) override;
    MgErr CreateCacheForId(const TDROMId& id) override { return kNotSupportedErr; }
    MgErr AddClass(OMClass* ownClass) override;
    MgErr RemoveClass(OMClass* cls) override;
    MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone) override { return kArgErr; }
    bool IsParent(const TDROMId& ancestorOrNone, const TDROMId& cls) override;  // a class counts as its own. False without a class

    // Puts another class in the place of one that has data. The old one is kept until RemoveZombie.
    [[nodiscard]] MgErr SummonZombie(OMUDClass* old, SummonMode mode, OrNull<const LinkIdentity*> identity, OrNull<OMUDClass*> parent,
                                     OrNull<Gexon*> control, OMUDClass** made);  // a placeholder needs an identity; kByClass of others parent and control, and no identity

    // Data that waited for a class of that name are of this one from now on.
    [[nodiscard]] MgErr RenameClass(OMUDClass* cls, const LinkIdentity& identity);
    // Data of a placeholder by that class's name become data of the class. Without one nothing happens.
    MgErr TakePlaceOfPlaceholder(OMUDClass* cls);

    // Data spaces that ran while a class was replaced, and keep its old values until they are reserved for their next run. Some may
    // have gone since.
    std::set<const DataSpace*>& LeftOut() { return m_leftOut; }
    void ReplaceOldValues(DataSpace* dataSpace);  // if it is one of these

    // As FindClassByName. Ids remember what was found, since every value that is read, copied or made asks for the class of its
    // type.
    static bool FindById(const TDUDClassInstDAZuImp& id, OMUDClass** found, ClassLookup lookup);

    static void RemoveUnused(OMUDClass* cls);  // unless somebody else has it, or values of it. Takes the caller's reference

private:
    friend MgErr RemoveZombie(OMUDClass* cls);
    friend MgErr ReplaceClassDataInContext(OMUDClass* old);
    friend MgErr RegisterLibraryClass(UDClassLibrary* library, OrNull<OMUDClass**> made);
    friend MgErr AddPlaceholderClass(const LinkIdentity& identity, OrNull<Gexon*> control, OrNull<OMUDClass**> made, bool goesWhenUnused);
    friend MgErr ReplaceLoadedClass(OMUDClass* old, const LinkIdentity& identity, OrNull<OMUDClass*> parent, OrNull<Gexon*> control,
                                    OMUDClass** made);
    friend bool FindClassByName(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny, OrNull<OMUDClass**> found, ClassLookup lookup);

    // A class that isn't whole yet is found by the thread that builds it, and by nobody else.
    struct Construction {
        Construction(OMUDClassMgr* manager, OMUDClass* cls);
        ~Construction();
        Construction(const Construction&) = delete;
        Construction& operator=(const Construction&) = delete;

        OMUDClass* const cls;
        const std::thread::id thread = std::this_thread::get_id();
        Construction* next;

    private:
        OMUDClassMgr* const m_manager;
    };

    OMUDClass* Search(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny) const;
    OMUDClass* SearchRegistered(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny) const;
    template <class Setup> MgErr Build(OMUDClass* cls, OMUDClass* parent, OrNull<OMUDClass**> made, Setup setup);  // setup: gives a MgErr
    enum Wanted : bool { kAnyClass, kPlaceholder };
    OMUDClass* RegisteredAs(const LinkIdentity& identity, Wanted wanted) const;  // null: none
    MgErr Enter(OMUDClass* cls, AutoRelease<OMUDClass>* entered);
    MgErr MakeSuccessor(OrNull<UDClassLibrary*> library, SummonMode mode, const LinkIdentity& identity, OrNull<OMUDClass*> parent,
                        OrNull<Gexon*> control, OrNull<OMUDClass**> made);  // kByClass with a library: a parent, too

    // How often a name may have come to mean another class: what ids remember from before is out of date. Under the lock of the
    // classes; it goes on when another manager follows.
    static inline uint32_t s_changes = 0;

    std::multimap<int32_t, OMUDClass*> m_byName;  // by the buckets of all names that the classes have and had
    OMRefList<OMClass*> m_zombies;
    Construction* m_underConstruction = nullptr;
    std::set<const DataSpace*> m_leftOut;
    std::vector<LinkIdentity> m_failedSummons;
    bool m_isInitialized = false;
};

// Takes the caller's reference. If nobody has values of the class, the main thread sees whether it can go. Any thread
void ReleaseUnused(OMUDClass* cls);  // takes the caller's reference
void LookWhoNeeds(OMUDClass* cls);   // soon, on the main thread: without any user its family is unloaded

// For who looks classes up: a placeholder that came of that goes again if nobody has made a value of it.
struct FoundClassDeletor {
    void operator()(OMUDClass* cls) const;
};
using FoundClass = AutoRelease<OMUDClass, FoundClassDeletor>;

OMUDClass* UltimateBaseClass();  // without a reference for the caller
bool FindClassByName(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny, OrNull<OMUDClass**> found, ClassLookup lookup);
MgErr FindClassByIdentity(const LinkIdentity& identity, OrNull<OMUDClass**> found);  // always kNoErr; without a class *found stays
[[nodiscard]] MgErr AddOrGetClass(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny, OMUDClass** found, ClassLookup lookup);
// A null id is one of no class.
[[nodiscard]] MgErr AddOrGetClass(OrNull<const TDUDClassInstDAZuImp*> id, OrNull<const JQContext*> contextOrOwn, OMUDClass** found,
                                  ClassLookup lookup);
[[nodiscard]] MgErr AddOrGetClass(const TDR& classType, OrNull<const JQContext*> contextOrOwn, OMUDClass** found, ClassLookup lookup);
[[nodiscard]] MgErr RegisterLibraryClass(UDClassLibrary* library, OrNull<OMUDClass**> made);  // the library has its parent class and its control already
// Gives the class itself if somebody has loaded it meanwhile.
[[nodiscard]] MgErr AddPlaceholderClass(const LinkIdentity& identity, OrNull<Gexon*> control, OrNull<OMUDClass**> made, bool goesWhenUnused = false);
[[nodiscard]] MgErr ReplaceLoadedClass(OMUDClass* old, const LinkIdentity& identity, OrNull<OMUDClass*> parent, OrNull<Gexon*> control,
                                       OMUDClass** made);  // only a placeholder may lack parent and control
MgErr RemoveZombie(OMUDClass* cls);  // kArgErr: it is none. One that still has values goes with the last of them
MgErr ReplaceClassDataInContext(OMUDClass* old);

[[nodiscard]] MgErr InitUDClassObjMgr();  // once the object managers are there, who own it then
