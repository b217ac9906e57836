// Keeps the classes of one kind of refnum. objects/ObjManagers.h finds the manager of an OM id.
//
// Any thread may look up and add classes. A class exists until it is removed from its manager; take a reference to
// use it longer.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "objects/OMClass.h"
#include "objects/OMClassIndex.h"

class JQContext;
class OMLinkerMgr;
class OMRCGenTypeProps;

class OMClassMgr {
public:
    OMClassMgr() = default;
    OMClassMgr(const OMClassMgr&) = delete;
    OMClassMgr& operator=(const OMClassMgr&) = delete;
    virtual ~OMClassMgr();

    virtual MgErr Init() = 0;  // called once, when the manager is added
    virtual bool IdBelongsTo(const TDROMId& id) const { return EqualsKind(id); }
    virtual bool EqualsKind(RefnumKind kind) const = 0;
    virtual bool EqualsKind(const TDROMId& id) const { return EqualsKind(id.GetKind()); }
    // Whether objects of the kind can be provided.
    virtual bool ProviderExists(const TDROMId& id, OrNull<const JQContext*> context) { return false; }
    virtual bool LinkerMgrExists() const { return false; }
    virtual OMLinkerMgr* CreateLinkerMgr() { return nullptr; }  // the caller must release it
    virtual bool MayHaveClasses() const { return true; }
    // Defaults for classes that lack a property of their own. Null unless libraries define the kind.
    virtual const OMRCGenTypeProps* GetRCProps() const { return nullptr; }

    // Returns the class if it exists, else null; never makes one.
    virtual OMClass* DAZuExists(const TDROMId& idOrNone, OrNull<const JQContext*> contextOrOwn);
    // May make the class of an id that has none. After an error the id must not be looked up again.
    virtual MgErr CreateCacheForId(const TDROMId& id) { return kNoErr; }
    // Returns the class of the id, and makes it if necessary; may return null. *created tells whether the manager
    // tried to make it, even if that failed.
    OMClass* FindClass(const TDROMId& idOrNone, OrNull<const JQContext*> context = nullptr, OrNull<Bool32*> created = nullptr);

    // Adds a class, with a reference of its own. Returns kArgErr if the class belongs to another manager.
    [[nodiscard]] virtual MgErr AddClass(OMClass* ownClass);
    // Makes the id's class, unless it exists.
    [[nodiscard]] virtual MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone) = 0;
    virtual MgErr RemoveClass(OMClass* cls);  // returns kArgErr if it isn't in the list
    OMClass* ClassAt(int32_t index) const;  // null if the index is outside the list

    // Makes one class the parent of another, unless it is an ancestor already. Returns kArgErr if a class would
    // become its own ancestor; AddParentForClassId also for unknown classes.
    [[nodiscard]] MgErr AddParentForClass(OMClass* cls, OMClass* parent, OMParentMark mark);
    [[nodiscard]] MgErr AddParentForClassId(const TDROMId& cls, const TDROMId& parent, OMParentMark mark);
    // True for any ancestor, but not for the class itself, nor without a class.
    virtual bool IsParent(const TDROMId& ancestorOrNone, const TDROMId& cls);
    bool IsMarkedParent(const TDR& cls, const TDR& parent);              // for refnum types: true if cls implements parent
    // *out is null for a class without parents; returns kArgErr for an unknown class.
    [[nodiscard]] MgErr GetFirstParentId(const TDROMId& id, TDROMId* out);
    static MgErr GetRootClass(OMClass* cls, OMClass** root);  // Follows the first parents to the top. Returns kArgErr if there is no class.

    // These functions append to the caller's list. GetClassList only gives visible classes.
    virtual MgErr GetClassList(OMRefList<OMClass*>* classesInOut);
    virtual MgErr GetChildren(OMClass* parent, OMRefList<OMClass*>* childrenInOut);

    virtual MgErr GetClassDataName(const TDROMId& id, std::string* name);  // returns kArgErr or kNoOMClassErr on failure
    const std::string& GetName() const { return m_name; }

protected:
    // Numbers of the managers' names.
    enum ManagerName : int32_t { kJQObjectsName = 1, kUDClassesName = 8, kEventRegistrationsName = 11 };
    MgErr LoadName(ManagerName index);

    // Implements AddClass: makes the id's class with the type Class, unless it exists. args are passed to the
    // constructor.
    template <class Class, class... Args>
    [[nodiscard]] MgErr AddMissingClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone,
                                        const std::string& dataNameOrNone, Args... args)
    {
        return CodeOf([&]() -> MgErr {
            const ThMutexHolder lock(GetOMClassesMutex());
            if (DAZuExists(id, nullptr))
                return kNoErr;
            const AutoRelease<OMClass> made(new Class(args...));
            const MgErr err = made->Init(id, name, localNameOrNone, dataNameOrNone);
            return err ? err : AddClass(made);
        });
    }

private:
    OMRefList<OMClass*> m_classes;
    OMClassIndex m_index;
    std::string m_name;
};
