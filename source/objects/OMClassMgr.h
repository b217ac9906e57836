// A class manager keeps the classes of one kind of refnum. Which manager is asked for an OM id: objects/ObjManagers.h.
//
// Any thread may ask and add. A class that was found stays until it is removed from its manager; who needs it longer takes
// a reference.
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

    virtual MgErr Init() = 0;  // once, when it joins the others
    virtual bool IdBelongsTo(const TDROMId& id) const { return EqualsKind(id); }
    virtual bool EqualsKind(RefnumKind kind) const = 0;
    virtual bool EqualsKind(const TDROMId& id) const { return EqualsKind(id.GetKind()); }
    virtual bool ProviderExists(const TDROMId& id, OrNull<const JQContext*> context) { return false; }  // of objects of the kind
    virtual bool LinkerMgrExists() const { return false; }
    virtual OMLinkerMgr* CreateLinkerMgr() { return nullptr; }  // the caller releases it
    virtual bool MayHaveClasses() const { return true; }
    // What the classes take over that leave it out; null unless libraries define the kind.
    virtual const OMRCGenTypeProps* GetRCProps() const { return nullptr; }

    // The class that is there, without making one. Null: none.
    virtual OMClass* DAZuExists(const TDROMId& idOrNone, OrNull<const JQContext*> contextOrOwn);
    // May make the class of an id that has none. An error: it must not be looked up again.
    virtual MgErr CreateCacheForId(const TDROMId& id) { return kNoErr; }
    // The class of the id, made if need be; null. *created says that the manager was asked to make it, which can come to nothing.
    OMClass* FindClass(const TDROMId& idOrNone, OrNull<const JQContext*> context = nullptr, OrNull<Bool32*> created = nullptr);

    // Appends; the caller's reference stays his. kArgErr: it belongs to another manager.
    [[nodiscard]] virtual MgErr AddClass(OMClass* ownClass);
    // Makes the id's class, unless it is there.
    [[nodiscard]] virtual MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone) = 0;
    virtual MgErr RemoveClass(OMClass* cls);  // kArgErr: not in the list
    OMClass* ClassAt(int32_t index) const;  // null outside the list

    // Makes a class a child of another, unless it descends from it already. kArgErr: it would be its own ancestor.
    [[nodiscard]] MgErr AddParentForClass(OMClass* cls, OMClass* parent, OMParentMark mark);
    [[nodiscard]] MgErr AddParentForClassId(const TDROMId& cls, const TDROMId& parent, OMParentMark mark);  // kArgErr also: unknown classes
    virtual bool IsParent(const TDROMId& ancestorOrNone, const TDROMId& cls);  // any ancestor; not the class itself. False without a class
    bool IsMarkedParent(const TDR& cls, const TDR& parent);              // of refnum types: a class implements the other
    [[nodiscard]] MgErr GetFirstParentId(const TDROMId& id, TDROMId* out);  // null at the top. kArgErr: an unknown class
    static MgErr GetRootClass(OMClass* cls, OMClass** root);                // along the first parents. kArgErr: there is none

    // These append to the caller's list.
    virtual MgErr GetClassList(OMRefList<OMClass*>* classesInOut);  // the visible ones
    virtual MgErr GetChildren(OMClass* parent, OMRefList<OMClass*>* childrenInOut);

    virtual MgErr GetClassDataName(const TDROMId& id, std::string* name);  // kArgErr, kNoOMClassErr
    const std::string& GetName() const { return m_name; }

protected:
    // Numbers of the managers' names.
    enum ManagerName : int32_t { kJQObjectsName = 1, kUDClassesName = 8, kEventRegistrationsName = 11 };
    MgErr LoadName(ManagerName index);

    // What AddClass does: makes the id's class of that type, unless the id has one.
    template <class Class, class... Args>
    [[nodiscard]] MgErr AddMissingClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone,
                                        const std::string& dataNameOrNone, Args... args)  // args: for the class's constructor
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
