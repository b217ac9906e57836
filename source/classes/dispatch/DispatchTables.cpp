/*
 * Builds, completes and clears the dispatch tables of a class hierarchy, and keeps the indices
 * stored in the APIs in step with them. A request for an index first searches the class's table.
 * On the main thread a miss leads to the APIs, builds the tables from the ancestors down, and lets
 * the introducing class assign a place, which then spreads to the overriding APIs. The tables are
 * read and changed here under one mutex, so InitDispatchTableMutex has to run first. Running out
 * of memory on the way ends in StopForMemory.
 */
#include "classes/dispatch/DispatchTables.h"
#include "classes/api/MemberLinkRefs.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/Gexon.h"

// A recursive lock: searching an index may build tables, which takes the lock again.
static ThMutex gDispatchTableMutex;

// A second call keeps the existing mutex.
void InitDispatchTableMutex()
{
    if (!gDispatchTableMutex && ThMutexCreate(&gDispatchTableMutex, "DispatchTables"))
        DBG_REPORT(kDAbort, "Insufficient memory to launch Quormex.");
}

// The global is set to null before the mutex is destroyed, so that a later InitDispatchTableMutex
// creates a new one.
void UninitDispatchTableMutex() { ThMutexDestroy(std::exchange(gDispatchTableMutex, nullptr)); }

// Stops the engine when there is no memory for the tables: some classes would have them, and others not.
static void StopForMemory()
{
    DBG_REPORT(kDAbort, "Quormex ran out of memory trying to begin execution of this KQ and left the execution system in an unrecoverable state.");
}

// -- APIs

void SetDispatchIndexRecursively(UDClassAPILinkObj* api, DispatchPlace indexOrNone)
{
    api->SetDispatchIndex(indexOrNone);
    for (UDClassAPILinkObj* const child : api->ChildAPIs())
        SetDispatchIndexRecursively(child, indexOrNone);
}

// Converts a usage to the member usage that FindMemberKQ expects.
static int32_t IdentInvokeUsageToMemberKQUsage(InvokeUsage usage)
{
    // Indexed by the usage: usage 2, for example, gives 6. The unsigned comparison also keeps
    // negative values out of the array. Whatever lies beyond the eight entries is reported and
    // becomes 0.
    static constexpr int8_t kMemberUsages[] = {5, 3, 6, 7, 3, 3, 1, 1};  // a dispatched accessor is found like a method
    if (uint32_t(usage) < std::size(kMemberUsages))
        return kMemberUsages[usage];
    if (usage == kAPIOldProperty)
        DBG_REPORT(kDWarnInternal, "kAPIPropertyNoCareRW, kAPIPropertyReadable, and kAPIPropertyWritable are no longer used!");
    else if (usage == kAPI_LASTITEM)
        DBG_REPORT(kDWarnInternal, "UDClassAPILinkObj::IdentInvokeUsageToMemberKQUsage: IdentToInvokeUsage was kAPI_LASTITEM, that is bad.");
    else
        DBG_REPORT(kDWarnInternal, "UDClassAPILinkObj::IdentInvokeUsageToMemberKQUsage: IdentToInvokeUsage returned new value (" << usage
                                                                                                                       << "), what should we do here?");
    return 0;
}

void ResolveImplementingUnit(UDClassAPILinkObj* api)
{
    // Without a library or its class the API's unit is set to null, so an earlier unit doesn't
    // remain.
    const UDClassLibrary* const library = api->GetClassLibrary();
    const OMUDClass* const cls = library ? library->GetClass() : nullptr;
    api->SetKQ(cls ? cls->FindMemberKQ(IdentInvokeUsageToMemberKQUsage(api->Usage()), api->MemberName()) : nullptr);
}

int32_t DynamicDispatchTerminalIndex(OrNull<const Gexon*> unit)
{
    const TDRFunction pane(unit ? const_cast<Gexon*>(unit)->GetCPTM() : TDR());
    for (uint32_t i = 0; i < pane.NumTerminals(); i++)
        if (pane.IsInputTerminal(i) && pane.IsDynamicDispatchTerminal(i))
            return i;
    return -1;
}

Gexon* FindDynamicDispatchMember(OrNull<const UDClassLibrary*> library, const std::string& fileName)
{
    for (; library; library = library->GetParentClassLibrary())
        for (LinkRefIterator refs(const_cast<UDClassLibrary*>(library)->GetRefs(), UDClassLibToMemberKQLinkRef::kType); refs.More(); refs.Next())
            if (refs.Current()->Identity().FileName() == fileName) {
                // The first member with this name decides. If it isn't dispatched, the search
                // doesn't go on to an ancestor, whose member of that name it hides.
                Gexon* const unit = GetKQFromLinkObj(refs.Current()->GetRefee());
                return DynamicDispatchTerminalIndex(unit) < 0 ? nullptr : unit;
            }
    return nullptr;
}

// -- Tables

static OMUDClass* ParentWithTable(const OMUDClass* cls)
{
    // A class without a parent of its own doesn't count as a parent with a table. If A derives
    // from such a root and B from A, A's table has one column and B's has two.
    OMUDClass* const parent = cls->GetParentClass();
    return parent && parent->GetParentClass() ? parent : nullptr;
}

static Gexon* UnitOf(UDClassAPILinkObj* api)
{
    // Looks for the unit only if the API has none; a unit that is already set is kept.
    if (!api->GetKQ())
        ResolveImplementingUnit(api);
    return api->GetKQ();
}

static void SetOverridingUnit(DispatchTable* table, const DispatchTable& above, UDClassAPILinkObj* api, UDClassAPILinkObj* parentAPI)
{
    // The copied columns already contain the parent's unit, so only a different one has to be
    // entered. If this class has no unit, the inherited one is cleared.
    Gexon *const unit = UnitOf(api), *const parentUnit = parentAPI->GetKQ();
    if (unit == parentUnit)
        return;
    const int32_t known = parentAPI->DispatchIndex();
    // The two units differ, so at least one of them isn't null. The name serves to find the place
    // when the parent's API has no index. If that fails too, SetDispatchEntry ignores the
    // resulting kNoIndex.
    const std::string& name = (unit ? unit : parentUnit)->m_identity.SimpleName();
    table->SetDispatchEntry(known == DispatchTable::kNoIndex ? above.FindDispatchIndexByName(name) : known, unit);
}

void UpdateDispatchEntry(UDClassAPILinkObj* api)
{
    OMUDClass* const cls = api->GetClassLibrary()->GetClass();
    if (!cls)
        return;
    const ThMutexHolder lock(gDispatchTableMutex);
    if (CodeOf([=] { cls->GetDispatchTable().SetDispatchEntry(api->DispatchIndex(), api->GetKQ()); }))
        StopForMemory();
}

DispatchPlace FindKnownIndex(UDClassAPILinkObj* newAPI)
{
    // Only methods have entries in the tables, so other usages get kNoIndex.
    OMUDClass* const cls = newAPI->Usage() == kAPIMethod ? newAPI->GetClassLibrary()->GetClass() : nullptr;
    if (!cls)
        return DispatchTable::kNoIndex;
    const ThMutexHolder lock(gDispatchTableMutex);
    return cls->GetDispatchTable().FindMethod(newAPI->MemberName());
}

static void BuildOwnDispatchTable(OMUDClass* cls)
{
    UDClassLibrary* const library = cls->GetLibrary();
    // An existing table is left as it is. To build it anew, ClearDispatchTables has to come first.
    if (!cls->GetDispatchTable().IsEmpty() || !library)
        return;
    OMUDClass* const parent = ParentWithTable(cls);
    // Filled apart from the class and moved into it at the end. If memory runs out midway, the
    // class's table is still empty, not half filled.
    DispatchTable table;
    if (parent)
        table.CopyColumnsOf(parent->GetDispatchTable());
    int32_t introduced = 0;
    std::vector<UDClassAPILinkObj*> known;  // known to units that have asked for their index
    for (UDClassAPILinkObj* const api : library->APIs().All()) {
        if (api->Usage() != kAPIMethod)
            continue;
        UDClassAPILinkObj* const parentAPI = parent ? api->GetParentAPI() : nullptr;
        // Takes the parent's index even if that is kNoIndex. Such a method gets its place on the
        // first request, through MakeIndexFor.
        if (parentAPI)
            api->SetDispatchIndex(parentAPI->DispatchIndex());
        // Methods without a parent API are only counted, to size the class's own column. In a bad
        // library the overriding units aren't entered, and the copied columns keep those of the
        // parent.
        if (!parentAPI)
            introduced++;
        else if (!library->IsBad())
            SetOverridingUnit(&table, parent->GetDispatchTable(), api, parentAPI);
        if (!parentAPI && api->DispatchIndex() != DispatchTable::kNoIndex)
            known.push_back(api);
    }
    // The column has to exist before the known methods are entered, since SetDispatchEntry ignores
    // an index whose column is missing. Three introduced methods give three free entries, and one
    // that already had an index returns to its old place, with nodes added if it lies further
    // back.
    table.AddColumn(introduced);
    for (UDClassAPILinkObj* const api : known)
        table.SetDispatchEntry(api->DispatchIndex(), UnitOf(api));
    cls->GetDispatchTable() = std::move(table);
}

static void BuildTables(OMUDClass* cls, Relatives with)
{
    // The parent comes first because a class starts with a copy of its columns. Going up passes
    // only kAncestors, so sister classes aren't built along the way.
    if (OMUDClass* const parent = with & kAncestors ? ParentWithTable(cls) : nullptr)
        BuildTables(parent, kAncestors);
    BuildOwnDispatchTable(cls);
    // The flag stands for the whole subtree, not just for this class's table, so a set flag ends
    // the descent.
    if (!(with & kDescendants) || cls->AreTablesBuilt())
        return;
    for (OMUDClass* const child : cls->Children())
        BuildTables(child, kDescendants);
    // Set only after the children are done. An exception before this leaves it false, and the next
    // call goes through the subtree again, skipping the tables that are already filled.
    cls->SetTablesBuilt(true);
}

bool BuildDispatchTables(OMUDClass* cls, Relatives with)
{
    const ThMutexHolder lock(gDispatchTableMutex);
    const MgErr err = CodeOf([&] { BuildTables(cls, with); });
    if (err)
        StopForMemory();
    return !err;
}

void ClearDispatchTables(OMUDClass* cls, Relatives with)
{
    const ThMutexHolder lock(gDispatchTableMutex);
    // The APIs keep their indices. BuildOwnDispatchTable uses them to put the units back at the
    // places that callers already know.
    cls->GetDispatchTable().Clear();
    cls->SetTablesBuilt(false);
    if (OMUDClass* const parent = with & kAncestors ? ParentWithTable(cls) : nullptr)
        ClearDispatchTables(parent, kAncestors);
    if (with & kDescendants)
        for (OMUDClass* const child : cls->Children())
            ClearDispatchTables(child, kDescendants);
}

// -- The index of a method

static UDClassAPILinkObj* FindMethodAPI(UDClassLibrary* library, const std::string& method)
{
    for (UDClassAPILinkObj* const api : library->APIs().All())
        if (api->Usage() == kAPIMethod && PathRef::StringsEqual(api->MemberName(), method, kIgnoreCase))
            return api;
    return nullptr;
}

static int32_t MakeIndexFor(OMUDClass* cls, const std::string& method)
{
    UDClassAPILinkObj* const api = cls->GetLibrary() ? FindMethodAPI(cls->GetLibrary(), method) : nullptr;
    if (!api)
        return DispatchTable::kNoIndex;
    // Also builds when the index is known but the subtree isn't complete, since classes loaded
    // later may still have no table.
    if (api->DispatchIndex() == DispatchTable::kNoIndex || !cls->AreTablesBuilt())
        BuildTables(cls, kAllRelatives);
    const int32_t index = api->DispatchIndex();
    // Nobody has asked for this method yet. The place must come from the class that introduces it,
    // so that it is the same in all branches: if B and C both override a method of A, a request
    // for B adds it in A's last column and enters the units of B and C there.
    if (index == DispatchTable::kNoIndex) {
        UDClassAPILinkObj* const eldest = GetEldestAPI(api);
        OMUDClass* const introducing = eldest->GetClassLibrary()->GetClass();
        return introducing ? introducing->GetDispatchTable().FindOrAddInLastColumn(method, eldest) : DispatchTable::kNoIndex;
    }
    // The index is known, but the tables of this class and its descendants may lack the unit at
    // that place, so it is entered again from here down.
    cls->GetDispatchTable().SetDispatchEntry(index, api->GetKQ());
    PropagateDispatchEntry(api, index);
    return index;
}

// Returns the index of a method, or kNoIndex. Any thread may call this, but only the main thread builds tables.
// Running units are reserved, so the methods that they call are in the tables already. Their threads must not search the APIs, which the
// main thread may be changing while it loads classes.
// The main thread also completes the tables of this class and its descendants: they may lack a method that was first requested for a sister
// class, or before some of these classes were loaded.
int32_t OMUDClass::GetDispatchIndex(const std::string& fileName)
{
    const ThMutexHolder lock(gDispatchTableMutex);
    const bool mayBuild = ThIsStartUpThread();
    // The main thread trusts a match only if the subtree is complete. Other threads take whatever
    // the table has, and get kNoIndex if it has nothing.
    int32_t index = !mayBuild || m_tablesBuilt ? m_dispatchTable.FindMethod(fileName) : DispatchTable::kNoIndex;
    if (index != DispatchTable::kNoIndex || !mayBuild)
        return index;
    if (const MgErr err = CodeOf([&] { index = MakeIndexFor(this, fileName); }); err) {
        StopForMemory();
        return DispatchTable::kNoIndex;
    }
    return index;
}
