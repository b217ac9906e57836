// The library of a user-defined class. Its file lists the class's member units, the control whose type is the private
// data, the folders of its properties, and its history. Loading the library makes its references and items. The class
// itself is made later (ClassCreation), after the classes that its data needs (ClassDependencies).
//
// The entry points of the class, which child classes may override, have link objects of their own, called APIs. Main
// thread.
#pragma once
#include "classes/library/ClassAPIs.h"
#include "classes/library/ClassCreation.h"
#include "classes/library/ClassDependencies.h"
#include "classes/library/MemberList.h"
#include "core/Flags.h"
#include "libraries/JQLibrary.h"
#include <array>

class OMUDClass;
class PropertyDefItem;
class UDClassLibInheritsLinkRef;
class UDClassLibToPrivDataCtlLinkRef;
struct RenamedLibrary;

enum UDClassLibFlag : uint32_t {
    kClassNeedsRetest = 0x2,           // check whether it is good or bad before making its class
    kClassRefreshesAPIs = 0x8,
    kClassWasCopied = 0x10,            // its file was renamed outside of this system: it starts a new history
    kClassNotPatched = 0x20,
    kClassReserving = 0x40,
    kClassNotAvailable = 0x200,        // no class data can be made yet
    kClassParentReserved = 0x400,
    kClassCollected = 0x800,           // by the pass that makes classes
    kClassForcedBad = 0x2000,
    kClassRefsToSelfLimited = 0x4000,      // only members may make references to data of this class
    kClassRefsToChildrenLimited = 0x8000,  // only members may make references to data of child classes
    kClassDodgedRemoval = 0x10000,     // remains loaded because data of the class still exists
    kClassLoadsRefees = 0x20000,
    kClassIncomplete = 0x40000,        // until a load ends that had enough memory
};
FLAGS(UDClassLibFlag)

class UDClassLibrary final : public JQLibrary {
public:
    static constexpr QuadChar kType = kClassLinkObjType;

    UDClassLibrary(const LinkIdentity& identity, uint32_t fileVersion, bool listed);
    static std::vector<UDClassLibrary*> All();

    ClassAPIs& APIs() { return m_apis; }
    const ClassAPIs& APIs() const { return m_apis; }
    ClassCreation& Creation() { return m_creation; }
    ClassDependencies& Dependencies() { return m_dependencies; }
    const ClassDependencies& Dependencies() const { return m_dependencies; }

    // -- Flags, and attributes from its file
    bool HasClassFlags(UDClassLibFlag anyOf) const { return m_classFlags & anyOf; }
    void SetClassFlags(UDClassLibFlag flags) { m_classFlags |= flags; }
    void ClearClassFlags(UDClassLibFlag flags) { m_classFlags &= ~flags; }
    void SetReservedFlag(bool on);  // marks the link object as reserved
    const std::string& FlattenedPrivateDataCTL() const { return m_privateDataImage; }  // the control's file as bytes; empty: there is none
    // Returns whether another version of the class's file describes the same data. Units that were compiled for that one can use this one then.
    bool HasDataLike(const char* file, uint32_t size) const;
    bool IsClassNameVisibleInProbe() const { return m_isNameVisibleInProbe; }
    bool IsTransferClass() const { return m_isTransferClass; }  // its children may implement what it must override
    const std::string& Genealogy() const { return m_genealogy; }  // history of the class as text; empty: none
    void SetGenealogy(std::string textOrNone) { m_genealogy = std::move(textOrNone); }
    // The renamed packed library around this one; needed to read the genealogy.
    const std::shared_ptr<const RenamedLibrary>& RenamedPackedLibrary() const { return m_renamed; }

    // -- The class. Null until it is made. The class manager owns it.
    OMUDClass* GetClass() const { return m_class; }
    // The old class is removed from the manager. If data of it still exists, a placeholder class takes that over.
    void SetClass(OrNull<OMUDClass*> cls);
    void ForgetClass() { m_class = nullptr; }
    OMUDClass* GetParentClass() const { return m_parentClass; }
    void SetParentClass(OrNull<OMUDClass*> parent) { m_parentClass = parent; }
    UDClassLibrary* GetParentClassLibrary() const;  // null if this is the topmost class, or the parent isn't in memory
    bool InheritsFromLibrary(const UDClassLibrary* ancestor) const;  // true also for the library itself
    std::vector<UDClassLibrary*> ChildLibraries();
    UDClassLibInheritsLinkRef* GetInheritsRef() const { return m_inheritsRef; }  // null: topmost class
    void InheritsBy(UDClassLibInheritsLinkRef* ref);  // uses the first reference of several, until that is removed
    MgErr CreateInheritsRef(const LinkIdentity& parent, LoadState* load);
    UDClassLibToPrivDataCtlLinkRef* GetPrivDataCtlRef() const;
    Gexon* GetPrivDataCtlUnit() const { return m_privateDataUnit; }
    void SetPrivDataCtlUnit(OrNull<Gexon*> control) { m_privateDataUnit = control; }

    // -- Members
    std::vector<LinkIdentity>& MemberIdentities(MemberList list) { return m_members[list]; }
    [[nodiscard]] MgErr RebuildMemberIdentityLists();
    std::vector<PropertyDefItem*>& PropertyDefs() { return m_propertyDefs; }
    PropertyDefItem* FindPropertyDefByName(const std::string& longName) const;
    bool HasMemberKQNamed(const std::string& fileName) const;  // only finds units in memory
    MgErr AddPropertyDef(PropertyDefItem* folder);
    void RemovePropertyDef(PropertyDefItem* folder);
    MgErr PropertyDefChanged(PropertyDefItem* folder, bool notifyAPIs);

    // -- Class data that still exists when the class is unloaded
    static void ReplaceAllWithPlaceHolder(OMUDClass* loadedClass, bool keep);
    // Returns whether there are values of this class, of its descendants, or of classes in a cycle with one of these
    // (see ClassDependencies::Circle). A close operation gets the same answer during a whole pass.
    bool DataInstOfHeritageExists();
    void UpdateClassHoldingInflationCounts();
    // Counts the class values that methods hold. Slow: call only to find out whether the class is still needed
    // elsewhere.
    void UpdateHeldByMethods();
    // Returns whether the class itself, or one of its members, is at fault. All classes of a family are bad if one is.
    bool IsAtFault() const;
    // Returns whether units other than class members use the class or a descendant.
    bool HasUsers();
    void PurgeFamily();  // purges all libraries of the hierarchy; call within a close operation

    // -- Names and access
    JQGuidType GetFriendshipGUID(const QualifiedName& library) const;  // the null GUID if none is recorded for that library

    // -- JQLibrary
    void SetLocalName(const std::string& nameOrDefault) override;
    MgErr Load(IjqProjectDataItem* root, bool reload, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec) override;
    MgErr LoadAttribute(const std::string& name, const JqVariant& value, OrNull<ReadLibLinkInfoRec*> rec) override;
    QuadChar PersistentGUIDToLibItemType(const _GUID& guid) const override;
    LinkIdentity AdaptItemIdentity(const LinkIdentity& identity, QuadChar type) override;
    bool ValidateItemIdent(const LinkIdentity& identity, QuadChar type, MgErr* err) const override;
    std::unique_ptr<LibraryDocItem> NewSpecialDocItem(QuadChar type, const _GUID& guid, MgErr* err) override;
    std::unique_ptr<LibraryFolder> NewPropertyDefFolder(const std::string& name, const _GUID& guid, MgErr* err) override;
    AccessResult CheckAccessScope(LibraryItem::Scope scope, OrNull<const LinkObj*> caller) const override;  // `scope`: any but kNoScope
    JQLibrary::ItemPosition GetScopeOfAccessControlledItem(const LinkObj& item) override;

    // -- LinkObj
    bool InheritsFrom(KindCode type) const override { return type == kType || JQLibrary::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    void UnlinkMyRef(LinkRef* ref) override;
    MgErr CompleteCreationHead(OrNull<LoadState*> load) override;
    int32_t FinishPartialLoad(LoadState* load) override;
    MgErr UpdateNameSelfHead(const LinkIdentity& newIdentity, ReferAction action) override;
    MgErr UpdateNameSelfTail(const LinkIdentity& newIdentity, ReferAction action) override;
    MgErr RemoveRecurse() override { return RemoveCore(true); }
    MgErr RemoveNoRecurse() override { return RemoveCore(false); }
    uint32_t QueuePriority() override;
    bool CloseOpCompare(LinkObj* object) override;
    bool ShouldDodgeRemoval() override;
    void HasDodgedRemoval() override { SetClassFlags(kClassDodgedRemoval); }
    void GeneologyUnload() override;
    int32_t SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const override;
    MgErr ReactInternallyToPossibleSelfStateChange(LinkObjBadEnum before) override { return kNoErr; }
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;
    MgErr RecalculateSetOfBadSubObjs() override;
    MgErr TellRefersIChanged() override;
    MgErr TellRefersMyAccessScopeChanged() override;

private:
    ~UDClassLibrary() override;

    class Gestation;
    int32_t CountInClassData(OrNull<OMUDClass*> cls) const;
    void CountData();
    UDClassLibrary* GetTopmostLibrary();
    void AddWhoStaysWith(std::set<UDClassLibrary*>* libraries);
    static std::set<UDClassLibrary*>& GestationSet();  // libraries that are looking for their parents
    bool IsGestatingChildOf(const UDClassLibrary& library);
    AccessResult CheckProtectedAccess(OrNull<const LinkObj*> caller) const;

    LinkRef* FirstRefOfType(KindCode type) const;
    MgErr RemoveCore(bool recurse);
    MgErr CompleteMembers(LoadState* load);
    MgErr ReadParentIdentity(LinkIdentity* parent) const;
    MgErr FindParent(const LinkIdentity& parent, LoadState* load);

    UDClassLibInheritsLinkRef* m_inheritsRef = nullptr;  // kept here because members may ask for it thousands of times
    ClassAPIs m_apis{this};
    ClassCreation m_creation{this};
    ClassDependencies m_dependencies{this};
    UDClassLibFlag m_classFlags = kClassNeedsRetest | kClassNotPatched | kClassNotAvailable | kClassIncomplete;
    std::array<std::vector<LinkIdentity>, kMemberLists> m_members;
    Gexon* m_privateDataUnit = nullptr;
    std::string m_privateDataImage;
    std::string m_parentLinkInfo;
    LinkIdentity m_gestationParent;  // set only while the library looks for its parent
    OMUDClass* m_parentClass = nullptr;
    OMUDClass* m_class = nullptr;
    uint32_t m_dataCountedIn = 0;  // number of the close operation's pass
    bool m_hasData = false;
    std::vector<PropertyDefItem*> m_propertyDefs;  // in the order of their registration
    std::string m_genealogy;
    std::shared_ptr<const RenamedLibrary> m_renamed;
    bool m_isNameVisibleInProbe = true;
    bool m_isTransferClass = false;
};

JQLibrary* NewUDClassLibrary(const LinkIdentity& identity, uint32_t version, bool listed, MgErr* err);  // for the library loader
