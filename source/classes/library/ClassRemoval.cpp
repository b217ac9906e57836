// Unloads the libraries of classes. If there are still data of a class, a placeholder keeps them until the class is loaded again.
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/library/ReplaceClassData.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "classes/objects/ReplaceData.h"
#include "components/IJQMain.h"
#include "components/IUDClass.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "libraries/LibraryRefs.h"
#include "linker/close/CloseOperation.h"
#include "units/CallerCalleeIter.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include <algorithm>

void UDClassLibrary::GeneologyUnload()
{
    if (m_class)
        m_class->HistoryCache().Clear();
}

void UDClassLibrary::ReplaceAllWithPlaceHolder(OMUDClass* loadedClass, bool keep)
{
    if (!loadedClass || loadedClass->IsPlaceholder()) {
        DBG_REPORT(kDWarn, (loadedClass ? "Should not pass a place holder class to UDClassLibrary::ReplaceAllWithPlaceHolder"
                                        : "NULL udClassPtr passed to UDClassLibrary::ReplaceAllWithPlaceHolder"));
        return;
    }
    constexpr int32_t kByPlaceholder = 1;
    OMUDClass* made = nullptr;
    const MgErr err = OMUDClassMgr::MMgr->SummonZombie(loadedClass, OMUDClassMgr::SummonMode(kByPlaceholder), nullptr, nullptr, nullptr, &made);
    const FoundClass placeholder(made);
    if (err || !made || !made->IsPlaceholder()) {
        DBG_REPORT(kDAbort, "placeHolderUDClassPtr is not a placeholder class.");
        return;
    }
    if (!keep)
        made->SetRemoveWhenUnused();
    if (const MgErr replaceErr = ReplaceClassDataEverywhere(loadedClass))
        DBG_REPORT(kDAbort, "(1) Cannot support error during cross-context sync. Error=" << replaceErr);
}

// Sets the library's class. The old class is removed from the class manager, because it would block the name for another library. If it
// still has values, a placeholder takes them over.
void UDClassLibrary::SetClass(OrNull<OMUDClass*> cls)
{
    OMUDClass* const old = std::exchange(m_class, cls);
    if (!old || old == cls)
        return;
    const AutoRelease<OMUDClass> held(old);
    old->AddRef();
    old->HistoryCache().Clear();
    if (old->InflationCount() <= 0) {
        (void)OMUDClassMgr::MMgr->RemoveClass(old);
    } else if (!old->IsPlaceholder()) {
        ReplaceAllWithPlaceHolder(old, false);
        (void)RemoveZombie(old);
    }
    old->Outlive(this);
    for (UDClassLibrary* const child : ChildLibraries())
        if (child->m_parentClass == old && !child->m_class)
            child->m_parentClass = cls;  // children with a class of their own keep the old parent
}

MgErr UDClassLibrary::RemoveCore(bool recurse)
{
    if (!HasFlags(kObjUnlisted)) {
        m_apis.RemoveAll();
        ClearAliasSet();
        SetClass(nullptr);
    }
    return recurse ? JQLibrary::RemoveRecurse() : JQLibrary::RemoveNoRecurse();
}

// -- When a class can be unloaded

// Counts the values of `cls` in the private data control and the default value of this library's class.
int32_t UDClassLibrary::CountInClassData(OrNull<OMUDClass*> cls) const
{
    const int32_t inDefault = CountClassValues(cls, m_class->GetAllLvlTDR(), m_class->GetDefaultData());
    return inDefault + (m_privateDataUnit ? CountClassValuesInKQ(m_privateDataUnit, cls) : 0);
}

// Counts the values that classes in a circle hold of each other. Without this, they would keep each other loaded for ever.
void UDClassLibrary::UpdateClassHoldingInflationCounts()
{
    if (!m_class)
        return;
    int32_t held = 0;
    for (const UDClassLibrary* const holder : m_dependencies.Circle())
        if (holder->m_class && !holder->m_class->IsPlaceholder())
            held += holder->CountInClassData(m_class);
    m_class->SetHeldByClasses(held);
}

// Returns true if the method has a caller that is neither a member of a class nor being closed.
static bool HasCallers(Gexon* method)
{
    std::vector<Gexon*> callers;
    Component<IUDClass>::Get().GetDispatchedCallers(method, &callers);
    for (CallerListIter it(method); Gexon* const caller = it.GetKQ(); it.NextKQ())
        callers.push_back(caller);
    return std::ranges::any_of(callers, [](const Gexon* caller) {
        return !caller->IsClassMember() && caller->m_linkObj && !caller->m_linkObj->HasFlags(kObjNeedsRemove | kObjBeingRemoved);
    });
}

static int32_t CountAtRest(Gexon* unit, const OMUDClass* cls)
{
    return IsInUse(unit->m_execution.GetKQExecState()) ? 0 : CountClassValuesInKQ(unit, cls);
}

// Counts the values of `cls` that methods hold while they aren't running. Reentrant methods have clones with data of their own.
template <class Choose> static int32_t CountInMethods(UDClassLibrary* library, const OMUDClass* cls, Choose choose)
{
    int32_t held = 0;
    for (LinkRefIterator it(library->GetRefdBy(), KQToLibRef::kType); it.More(); it.Next()) {
        Gexon* const unit = GetKQFromLinkObj(it.Current()->GetRefer());
        if (!unit || !choose(unit))
            continue;
        held += CountAtRest(unit, cls);
        if (unit->HasClones())
            for (Gexon* const clone : *unit->m_clones)
                held += CountAtRest(clone, cls);
    }
    return held;
}

static int32_t CountInFamily(UDClassLibrary* library, const UDClassLibrary* without, const OMUDClass* cls)
{
    int32_t held = library == without ? 0 : CountInMethods(library, cls, [](Gexon* method) { return !HasCallers(method); });
    for (UDClassLibrary* const child : library->ChildLibraries())
        held += CountInFamily(child, without, cls);
    return held;
}

// Counts the values that methods hold but no program needs. The terminals of a method keep values of its class, which would keep both
// loaded for ever. Methods in use are left out, since they may need their values.
// Methods of related classes count as well, as they still have the objects of their last call: such classes are unloaded together. But if a
// program can still call one of these methods, its values don't count, since the method may need them.
void UDClassLibrary::UpdateHeldByMethods()
{
    if (!m_class)
        return;
    int32_t held = CountInMethods(this, m_class, [](Gexon*) { return true; });
    m_class->SetHeldByMethods(held);
    if (m_class->ClassHoldingInflationCount() <= 0)
        return;
    held += CountInFamily(GetTopmostLibrary(), this, m_class);
    m_class->SetHeldByMethods(held);
}

UDClassLibrary* UDClassLibrary::GetTopmostLibrary()
{
    UDClassLibrary* top = this;
    while (UDClassLibrary* const parent = top->GetParentClassLibrary())
        top = parent;
    return top;
}

bool UDClassLibrary::HasUsers()
{
    for (UDClassAPILinkObj* const api : m_apis.All())
        for (LinkRefIterator refs(api->GetRefdBy(), KQToUDClassAPILinkRef::kType); refs.More(); refs.Next())
            if (const Gexon* const caller = GetKQFromLinkObj(refs.Current()->GetRefer()); caller && !caller->IsClassMember() && !caller->IsControlKQ())
                return true;
    return std::ranges::any_of(ChildLibraries(), [](UDClassLibrary* child) { return child->HasUsers(); });
}

static void PurgeAll(UDClassLibrary* library)
{
    for (UDClassLibrary* const child : library->ChildLibraries())
        PurgeAll(child);
    (void)library->Purge(0, 0);
}

// Unloads all related classes together: one at a time none could be, since children keep their parents, and the parents' methods may call
// what the children override.
void UDClassLibrary::PurgeFamily() { PurgeAll(GetTopmostLibrary()); }

void UDClassLibrary::AddWhoStaysWith(std::set<UDClassLibrary*>* libraries)
{
    if (!libraries->insert(this).second)
        return;
    for (UDClassLibrary* const other : m_dependencies.Circle())
        other->AddWhoStaysWith(libraries);
    for (UDClassLibrary* const child : ChildLibraries())
        child->AddWhoStaysWith(libraries);
}

// Notes whether there are values of the class. Programs create and release some at any time. So within a pass of the close operation this
// counts only once: a library would otherwise be deleted while its private data control stays, or the other way round.
void UDClassLibrary::CountData()
{
    const uint32_t pass = CloseOperation::GCloseOp().Pass();
    if (pass && std::exchange(m_dataCountedIn, pass) == pass)
        return;
    UpdateClassHoldingInflationCounts();
    UpdateHeldByMethods();
    m_hasData = m_class && m_class->ClassHoldingInflationCount() > 0;
}

bool UDClassLibrary::DataInstOfHeritageExists()
{
    if (!m_class)
        return false;
    std::set<UDClassLibrary*> libraries;
    AddWhoStaysWith(&libraries);
    // Updates all, without stopping at the first one that has values: the counts also decide what happens when the last value is released
    // elsewhere.
    std::ranges::for_each(libraries, &UDClassLibrary::CountData);
    return std::ranges::any_of(libraries, &UDClassLibrary::m_hasData);
}

bool UDClassLibrary::ShouldDodgeRemoval()
{
    const JQContext* const context = Identity().GetContext();
    const bool contextEnds = context && context->StateFlags() & kContextMarked;
    return !contextEnds && !Component<IJQMain>::Get().IsAppExiting() && DataInstOfHeritageExists();
}

bool UDClassLibrary::InheritsFromLibrary(const UDClassLibrary* ancestor) const
{
    if (!ancestor) {
        DBG_REPORT(kDWarn, "UDClassLibrary::InheritsFromLibrary was NULLed");
        return false;
    }
    for (const UDClassLibrary* library = this; library; library = library->GetParentClassLibrary())
        if (library == ancestor)
            return true;
    return false;
}

uint32_t UDClassLibrary::QueuePriority()
{
    constexpr uint32_t kSet = 0x1 | 0x4, kCleared = 0x2 | 0x8;
    return ((JQLibrary::QueuePriority() & ~kCleared) | kSet) & 0xFF;
}

// Returns true if this library is closed before the other one. Children are closed before their parents.
bool UDClassLibrary::CloseOpCompare(LinkObj* object)
{
    const uint32_t own = QueuePriority(), its = object->QueuePriority();
    if (!object->InheritsFrom(kType))
        return own < its;
    const auto* const library = static_cast<const UDClassLibrary*>(object);
    if (library != this && library->InheritsFromLibrary(this))
        return true;
    return own != its ? own < its : m_dependencies.NumDependentClasses() < library->Dependencies().NumDependentClasses();
}
