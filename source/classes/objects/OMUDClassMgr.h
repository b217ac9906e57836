// Owns the user-defined classes of all contexts: first the ultimate base class, from which all others descend, then the
// classes of libraries and placeholders. Replaced classes are kept in a list of their own as long as data of them may
// be in use. Main thread.
//
// Functions that return a class give the caller a reference to it.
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

// How to search for a class by name. Functions return kNotFoundErr if there is none.
enum ClassLookup : int32_t {
    kFindLoadedClass = 0,
    kFindClass = 1,               // also finds placeholders
    kFindOrMakePlaceholder = 3,
    kFindClassOnly = 7,           // same as kFindClass
};

class OMUDClassMgr final : public OMClassMgr {
public:
    static OMUDClassMgr* MMgr;  // null until started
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
    // A class counts as its own parent. Returns false if either class isn't found.
    bool IsParent(const TDROMId& ancestorOrNone, const TDROMId& cls) override;

    // Replaces a class of which data exist. The old class is kept until RemoveZombie. Replacing a placeholder needs an
    // identity, or a library. Replacing any other class with kByClass needs parent and control, and no identity.
    [[nodiscard]] MgErr SummonZombie(OMUDClass* old, SummonMode mode, OrNull<const LinkIdentity*> identity, OrNull<OMUDClass*> parent,
                                     OrNull<Gexon*> control, OMUDClass** made);

    // Also converts data that waited for a class of the new name.
    [[nodiscard]] MgErr RenameClass(OMUDClass* cls, const LinkIdentity& identity);
    // If there is a placeholder of this class's name, converts its data to the class.
    MgErr TakePlaceOfPlaceholder(OMUDClass* cls);

    // Data spaces that were running while a class was replaced. They keep values of the old class until they are
    // reserved for their next run. Some may have been deleted since.
    std::set<const DataSpace*>& LeftOut() { return m_leftOut; }
    void ReplaceOldValues(DataSpace* dataSpace);  // does nothing for other data spaces

    // Like FindClassByName, but faster: the id remembers the class that was found. Every value that is read, copied or
    // made searches for the class of its type.
    static bool FindById(const TDUDClassInstDAZuImp& id, OMUDClass** found, ClassLookup lookup);

    // Removes the class unless it has values or is referenced elsewhere. Takes over the caller's reference.
    static void RemoveUnused(OMUDClass* cls);

private:
    friend MgErr RemoveZombie(OMUDClass* cls);
    friend MgErr ReplaceClassDataInContext(OMUDClass* old);
    friend MgErr RegisterLibraryClass(UDClassLibrary* library, OrNull<OMUDClass**> made);
    friend MgErr AddPlaceholderClass(const LinkIdentity& identity, OrNull<Gexon*> control, OrNull<OMUDClass**> made, bool goesWhenUnused);
    friend MgErr ReplaceLoadedClass(OMUDClass* old, const LinkIdentity& identity, OrNull<OMUDClass*> parent, OrNull<Gexon*> control,
                                    OMUDClass** made);
    friend bool FindClassByName(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny, OrNull<OMUDClass**> found, ClassLookup lookup);

    // A class under construction. Only the thread that builds it can find it.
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
    // `setup` returns a MgErr
    template <class Setup> MgErr Build(OMUDClass* cls, OMUDClass* parent, OrNull<OMUDClass**> made, Setup setup);
    enum Wanted : bool { kAnyClass, kPlaceholder };
    OMUDClass* RegisteredAs(const LinkIdentity& identity, Wanted wanted) const;  // null if there is none
    MgErr Enter(OMUDClass* cls, AutoRelease<OMUDClass>* entered);
    MgErr MakeSuccessor(OrNull<UDClassLibrary*> library, SummonMode mode, const LinkIdentity& identity, OrNull<OMUDClass*> parent,
                        OrNull<Gexon*> control, OrNull<OMUDClass**> made);  // kByClass with a library also needs a parent

    // Counts changes after which a name may stand for another class, so that ids know whether the class they remember
    // is out of date. Guarded by the lock of the classes. Static, so that it continues if the manager is made anew.
    static inline uint32_t s_changes = 0;

    std::multimap<int32_t, OMUDClass*> m_byName;  // by LinkIdentityBucketHash of each present and former name
    OMRefList<OMClass*> m_zombies;
    Construction* m_underConstruction = nullptr;
    std::set<const DataSpace*> m_leftOut;
    std::vector<LinkIdentity> m_failedSummons;
    bool m_isInitialized = false;
};

// Releases the caller's reference. If the class has no values left, the main thread checks whether it can be removed.
// Any thread.
void ReleaseUnused(OMUDClass* cls);
// Posts a check to the main thread, which unloads the class with its relatives if it has no users.
void LookWhoNeeds(OMUDClass* cls);

// Holds a class that was found by a search. A placeholder that was made by the search is removed again if it has no
// values.
struct FoundClassDeletor {
    void operator()(OMUDClass* cls) const;
};
using FoundClass = AutoRelease<OMUDClass, FoundClassDeletor>;

OMUDClass* UltimateBaseClass();  // the caller gets no reference
bool FindClassByName(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny, OrNull<OMUDClass**> found, ClassLookup lookup);
// Always returns kNoErr. *found doesn't change if there is no such class.
MgErr FindClassByIdentity(const LinkIdentity& identity, OrNull<OMUDClass**> found);
[[nodiscard]] MgErr AddOrGetClass(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny, OMUDClass** found, ClassLookup lookup);
// These search by an id or by a type. A null id stands for no class.
[[nodiscard]] MgErr AddOrGetClass(OrNull<const TDUDClassInstDAZuImp*> id, OrNull<const JQContext*> contextOrOwn, OMUDClass** found,
                                  ClassLookup lookup);
[[nodiscard]] MgErr AddOrGetClass(const TDR& classType, OrNull<const JQContext*> contextOrOwn, OMUDClass** found, ClassLookup lookup);
// Makes the class of a library. The library must have its parent class and its control.
[[nodiscard]] MgErr RegisterLibraryClass(UDClassLibrary* library, OrNull<OMUDClass**> made);
// If another thread has loaded the class meanwhile, returns that class instead.
[[nodiscard]] MgErr AddPlaceholderClass(const LinkIdentity& identity, OrNull<Gexon*> control, OrNull<OMUDClass**> made, bool goesWhenUnused = false);
[[nodiscard]] MgErr ReplaceLoadedClass(OMUDClass* old, const LinkIdentity& identity, OrNull<OMUDClass*> parent, OrNull<Gexon*> control,
                                       OMUDClass** made);  // parent and control may only be null for a placeholder
// Returns kArgErr if the class isn't a replaced one. If it still has values, it is removed with the last of them.
MgErr RemoveZombie(OMUDClass* cls);
MgErr ReplaceClassDataInContext(OMUDClass* old);

[[nodiscard]] MgErr InitUDClassObjMgr();  // call after the object managers have started; they own the class manager
