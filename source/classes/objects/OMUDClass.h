// A user-defined class at run time: the types of its private data, its default value, its members, and its place among
// the other classes. Its library makes the class once everything that it needs is loaded. Data whose class isn't in
// memory belong to a placeholder class, which keeps them in their stored form.
//
// Classes are made and changed on the main thread. Any thread may have values of a class.
#pragma once
#include "classes/data/ClassMutation.h"
#include "classes/dispatch/ClassReservation.h"
#include "classes/dispatch/DispatchTables.h"
#include "classes/library/MemberList.h"
#include "classes/objects/UDClassInst.h"
#include "objects/OMClass.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include <array>
#include <atomic>
#include <deque>

class ITargetPlatformAlignment;
class UDClassLibrary;
class UDClassReader;
class XMLDataWriter;

class OMUDClass final : public OMClass {
public:
    enum DataLevel : int32_t { kNotKnownYet = -2, kNoLevel = -1 };  // other values: position of the class's level in the type of all levels

    OMUDClass();                                      // for InitAsUltimateBaseClass
    explicit OMUDClass(const LinkIdentity& identity);  // a placeholder
    explicit OMUDClass(UDClassLibrary* library);

    // -- Building. Call each function once. After an error the class can't be used.
    [[nodiscard]] MgErr InitAsUltimateBaseClass();
    [[nodiscard]] MgErr SetupFromLibrary();
    [[nodiscard]] MgErr SetupAsPlaceholder(const LinkIdentity& identity, OrNull<Gexon*> control);
    [[nodiscard]] MgErr ComputeInstanceSize();
    [[nodiscard]] MgErr SetParentClass(OMUDClass* parent);  // adds itself to the parent's children
    [[nodiscard]] MgErr ComputeFlatHead();                  // call last

    // -- What it is
    const LinkIdentity& GetIdentity() const { return m_identity; }
    // Types that use a former name still find this class, unless another class has that name now.
    [[nodiscard]] MgErr Rename(const LinkIdentity& identity);
    // Call under the lock of the classes.
    bool WasCalled(const QualifiedName& name) const;
    const std::deque<LinkIdentity>& FormerIdentities() const { return m_formerIdentities; }
    const LibVersion& GetVersion() const { return m_version; }
    UDClassLibrary* GetLibrary() const { return m_library; }  // null for a placeholder and for the ultimate base class
    void SetLibrary(OrNull<UDClassLibrary*> library) { m_library = library, m_hasLibrary = library; }
    // Call when the library is deleted: forgets the library and its members. The class may remain, because data of it
    // still exists.
    void Outlive(const UDClassLibrary* library);
    // The control whose type is the private data. Null if the class has no library.
    Gexon* GetControlKQ() const { return m_control; }
    // Gives threads other than the main one access to the control, which isn't deleted before the end of the scope.
    class ControlUse {
    public:
        explicit ControlUse(const OMUDClass& cls) : m_users(cls.m_controlUsers)
        {
            m_users++;  // first, because Outlive clears the control and then waits for the users
            control = __atomic_load_n(&cls.m_control, __ATOMIC_SEQ_CST);
        }
        ~ControlUse() { m_users--; }
        ControlUse(const ControlUse&) = delete;
        ControlUse& operator=(const ControlUse&) = delete;
        Gexon* control;

    private:
        std::atomic<int32_t>& m_users;
    };
    bool IsPlaceholder() const { return m_isPlaceholder; }
    OMUDClass* GetReplacement() const { return m_replacement; }  // the class that took its place, or null
    void SetReplacement(OMUDClass* cls) { m_replacement = cls; }
    OMUDClass* Successor() { return m_replacement ? m_replacement : this; }
    bool IsRemovedWhenUnused() const { return m_removeWhenUnused; }
    void SetRemoveWhenUnused() { m_removeWhenUnused = true; }
    [[nodiscard]] MgErr CheckResolved() const;  // returns kNotResolvedErr or kBadClassErr
    bool IsPrivateDataHidden() const { return true; }  // every library hides it in this engine
    bool IsAncestryOpaque() const { return true; }
    bool IsClassNameVisibleInProbe() const;
    bool Equals(const TDROMId& id) const override;
    // Returns whether a search by that id would find this class. So code that has a value of the class needn't search.
    bool IsFoundBy(OrNull<const TDUDClassInstDAZuImp*> id) const { return IsFoundById() && id == GetId().GetDAZuImpPtr().Get(); }
    void SetFoundById(bool found) { m_isFoundById.store(found, std::memory_order_relaxed); }  // call under the lock of the classes

    // -- Its relatives
    OMUDClass* GetParentClass() const { return m_parent; }  // null: ultimate base class
    std::vector<OMUDClass*> Children() const;  // a copy, because any thread may add placeholders
    OMUDClass* GetTopmostClass();  // the ancestor just below the ultimate base class
    bool IsAncestorOf(OrNull<const OMUDClass*> cls) const;  // false for the class itself
    // Returns null if a class is null or a placeholder.
    static OMUDClass* CommonAncestor(OrNull<OMUDClass*> a, OrNull<OMUDClass*> b);
    static OMUDClass* ChildOnPathTo(const OMUDClass* ancestor, OrNull<OMUDClass*> cls);
    [[nodiscard]] MgErr CheckIsSameOrDescendant(OrNull<const OMUDClass*> target) const;  // returns kWrongClassErr

    // -- Its data
    const TDRUDClassInst& GetInstanceType() const { return m_instanceType; }
    const TDRCluster& GetOneLvlTDR() const { return m_oneLvlTDR; }
    const TDRCluster& GetAllLvlTDR() const { return m_allLvlTDR; }
    int32_t OneLvlDataOfst() const { return mOneLvlDataOfst; }
    const void* GetOneLvlData(const void* allLevels) const { return static_cast<const uint8_t*>(allLevels) + mOneLvlDataOfst; }
    void* GetOneLvlData(void* allLevels) const { return static_cast<uint8_t*>(allLevels) + mOneLvlDataOfst; }
    int32_t OneLvlDataOfst(OrNull<ITargetPlatformAlignment*> target) const;
    int32_t LevelIndex() const { return m_levelIndex; }
    bool HasInheritedLevels() const { return m_allLvlTDR.GetNumElts() > (m_levelIndex == kNoLevel ? 0u : 1u); }
    int32_t DefinedTypeAnswer() const { return m_definedType; }
    const UDClassInstPtr& DefaultDefault() const { return m_defaultDefault; }
    void* GetDefaultData() const { return m_defaultDefault.GetData(); }
    int32_t InstanceSize() const { return m_instanceSize; }
    [[nodiscard]] MgErr CopyLevels(const void* from, void* to) const;
    bool LevelsEqual(const void* a, const void* b) const;
    static TDRCluster OneLvlTDRIfNeeded(const TDR& type);
    static int32_t OffsetOfOneLvlDataOfst();  // for compiled code

    int32_t InflationCount() const { return m_inflationCount; }  // number of values of this class
    // InflationCount without the values in the class's own methods and in classes that contain each other's values. The
    // number of these is the one last set.
    int32_t ClassHoldingInflationCount() const { return m_inflationCount - m_heldByClasses - m_heldByMethods; }
    void SetHeldByClasses(int32_t count) { m_heldByClasses = count; }
    void SetHeldByMethods(int32_t count) { m_heldByMethods = count; }
    // Count the values of the class; while there are any, they hold a reference to the class. The caller needs a
    // reference of its own, because the class may just have been removed when its first value is made.
    void CountInflation()
    {
        if (m_inflationCount++ == 0)
            AddRef();
    }
    int32_t CountDeflation()
    {
        const int32_t left = --m_inflationCount;
        if (left == 0)
            Release();
        return left;
    }
    bool HasLibrary() const { return m_hasLibrary; }  // any thread
    bool BeginUnloading() { return !m_isUnloading.exchange(true); }  // returns false if unloading has begun already
    void EndUnloading() { m_isUnloading = false; }

    UDClassHistoryCache& HistoryCache() { return m_history; }
    const UDClassHistoryCache& HistoryCache() const { return m_history; }

    // -- Its members, in the order of the library's lists. Returns kArgErr if there is no such position, and
    // kFailureErr if the lists of class and library differ.
    [[nodiscard]] MgErr FillMemberKQLists();
    [[nodiscard]] MgErr ConfirmLists(MemberList listOrAll) const;
    [[nodiscard]] MgErr SetMemberKQ(OrNull<Gexon*> unit, int32_t index, MemberList list);
    void InsertMemberKQ(OrNull<Gexon*> unit, MemberList list) { m_members[list].push_back(unit); }
    void ClearMemberKQ(Gexon* unit);
    // Finds a member unit by name. `usage` selects the members to search. 0: all; 1: the control of the private data;
    // 2: dynamic ones; 3: the one that calls are dispatched to; 4: static ones; 5: static ones, those of ancestors
    // first; 6 to 9: none.
    Gexon* FindMemberKQ(int32_t usage, const std::string& fileNameOrNone) const;  // see IdentInvokeUsageToMemberKQUsage

    // -- Dispatch and reservation (classes/dispatch)
    int32_t GetDispatchIndex(const std::string& fileName);
    DispatchTable& GetDispatchTable() { return m_dispatchTable; }
    bool AreTablesBuilt() const { return m_tablesBuilt; }
    void SetTablesBuilt(bool built) { m_tablesBuilt = built; }
    ClassReservationState& Reservation() { return m_reservation; }
    int32_t ReservationCount() const { return m_reservation.count; }

    // -- Stored values (classes/data)
    [[nodiscard]] static MgErr Flatten(JQDataWriter* writer, const TDR& classType, OrNull<const UDClassInstPtr*> value, OrNull<uint32_t*> size);
    static uint32_t FlattenXML(OrNull<XMLDataWriter*> writer, ConstPStr label, OrNull<const UDClassInstPtr*> value);
    // The bytes that precede the data of a value in its present stored form. Empty if a search by the class's name
    // might find another class.
    std::string_view FlatHead() const { return IsFoundById() ? m_flatHead : std::string_view(); }
    [[nodiscard]] static MgErr Unflatten(OrNull<OMUDClass*> foundOrNone, uint16_t flags, OrNull<UDClassInstPtr*> values, int32_t count,
                                         UDClassReader* reader);

private:
    ~OMUDClass() override;
    bool IsFoundById() const { return m_isFoundById.load(std::memory_order_relaxed); }

    MgErr SetupControlKQ();
    MgErr ReadOneLvlType(TDR* type);
    MgErr SetupTDs(OMUDClass* parent);
    MgErr TakeTypes(const TDR& oneLevel, const TDR& allLevels);
    void UpdateHasDefinedData(OrNull<const OMUDClass*> parent);
    MgErr SetupClassIdentity();

    int32_t mOneLvlDataOfst = 0;  // read by compiled code at this offset
    TDRUDClassInst m_instanceType;
    TDRCluster m_oneLvlTDR, m_allLvlTDR;
    int32_t m_levelIndex = kNotKnownYet;
    bool m_hasDefinedData = true;
    int32_t m_definedType = 1;  // while the class is set up, its own data may contain it
    UDClassInstPtr m_defaultDefault;
    int32_t m_instanceSize = 0;
    std::string m_flatHead;
    UDClassLibrary* m_library = nullptr;
    LinkIdentity m_identity;
    std::deque<LinkIdentity> m_formerIdentities;  // a deque, because other threads may still read the last element
    Gexon* m_control = nullptr;
    mutable std::atomic<int32_t> m_controlUsers = 0;
    std::atomic<int32_t> m_inflationCount = 0, m_heldByClasses = 0, m_heldByMethods = 0;
    std::atomic<bool> m_hasLibrary = m_library, m_isUnloading = false;
    bool m_isPlaceholder = true;
    std::atomic<bool> m_removeWhenUnused = false, m_isFoundById = false;
    OMUDClass* m_replacement = nullptr;
    OMUDClass* m_parent = nullptr;  // m_parent is kept alive by the list of parents
    std::vector<OMUDClass*> m_children;  // guarded by the lock of the classes
    DispatchTable m_dispatchTable;
    bool m_tablesBuilt = false;
    ClassReservationState m_reservation;
    std::array<std::vector<Gexon*>, kMemberLists> m_members;
    UDClassHistoryCache m_history;
    LibVersion m_version{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
};
