/*
 * Keeps the registry of user-defined classes: it finds them by name and context, registers them
 * once they are complete, and replaces them while values of the old class still exist. A new class
 * passes through Build, where only the thread that builds it can find it, and then enters m_byName
 * and the list of the base manager. A replaced class moves to m_zombies, its values are converted
 * to its successor, and it is dropped when none are left. Entries change under the lock of the
 * classes, and each such change increases s_changes, which makes the lookups remembered in type
 * ids stale.
 */
#include "classes/objects/OMUDClassMgr.h"
#include "classes/library/ReplaceClassData.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/ClassTypes.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/ReplaceData.h"
#include "components/Alert.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "exec/dataspace/DataSpace.h"
#include "files/resources/ResourceManager.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LoadState.h"
#include "objects/IsARefnum.h"
#include "objects/ObjManagers.h"
#include "units/Gexon.h"
#include <algorithm>

OMUDClassMgr* OMUDClassMgr::MMgr;

static OMUDClass* UDClassAt(const OMRefList<OMClass*>& list, int32_t i) { return static_cast<OMUDClass*>(list.At(i)); }
static bool IsAnyContext(OrNull<const JQContext*> context) { return context == AnyContext(); }

// Position 0 belongs to the ultimate base class because Init adds it before any other class and
// the destructor removes it last. The result is null while there is no manager.
OMUDClass* UltimateBaseClass() { return OMUDClassMgr::MMgr ? static_cast<OMUDClass*>(OMUDClassMgr::MMgr->ClassAt(0)) : nullptr; }

// -- Start and end

static void AlertNoClasses(MgErr err)
{
    constexpr int32_t kTexts = 15600;
    uint8_t text[256] = {};
    // Lack of memory isn't reported to the debug stream and gets the first text; other errors get
    // the second.
    if (err != kMemErr)
        DBG_REPORT(kDWarn, "Cannot initialize UDClass ultimate parent. All UDClass functionality will be unavailable. Error " << err);
    (void)RGetIndString(gRsrcFiles[0], text, kTexts, err == kMemErr ? 1 : 2);  // the text is empty after an error
    AlertUser(text);
}

MgErr OMUDClassMgr::Init()
{
    // A second call after success does nothing, but a call after a failure tries again.
    if (m_isInitialized)
        return kNoErr;
    if (const MgErr err = LoadName(kUDClassesName))
        return err;
    // Set before the class is made, so that UltimateBaseClass() works as soon as AddClass has run.
    // It is reset below if anything fails, and lookups then find nothing.
    MMgr = this;
    const MgErr err = CodeOf([&]() -> MgErr {
        // The reference from new ends with this scope; after that the manager's own reference
        // keeps the class alive.
        const AutoRelease<OMUDClass> ultimate(new OMUDClass);
        const MgErr failed = ultimate->InitAsUltimateBaseClass();
        return failed ? failed : AddClass(ultimate.Get());
    });
    m_isInitialized = !err;
    if (err) {
        MMgr = nullptr;
        AlertNoClasses(err);
    }
    return err;
}

OMUDClassMgr::~OMUDClassMgr()
{
    gUltimateBaseAlreadyInitialized = false;
    // Takes whatever stands at position 1 until only position 0 is left. With the list U, A, B it
    // removes A, then B, then U, so the ultimate base class outlasts the classes that descend from
    // it.
    while (OMClass* const last = ClassAt(1) ? ClassAt(1) : ClassAt(0))
        (void)RemoveClass(last);
    // After a failed Init the pointer is null already, and it must not be cleared if it belongs to
    // another manager.
    if (MMgr == this)
        MMgr = nullptr;
}

// Registered for kRefUDClassInst only to have an answer: values of classes aren't refnums, so a
// call is reported and the result is 0.
static int32_t IsUDClassInstRefNum(JQContext*, int32_t, int32_t)
{
    DBG_REPORT(kDWarnInternal, "Should not be passing UDClass to FPIsARefnum ");
    return 0;
}

MgErr InitUDClassObjMgr()
{
    // The manager list takes over the new manager; the function for the refnum kind is registered
    // only if that succeeded.
    MgErr err = CodeOf([] { return ObjManagers::AddClassMgr(std::make_unique<OMUDClassMgr>()); });
    if (!err)
        err = RegisterIsARefnumFunction(kRefUDClassInst, IsUDClassInstRefNum);
    if (err)
        DBG_REPORT(kDAbort, "Cannot initialize UDClass object manager. err = " << err);
    return err;
}

// -- Looking up

static bool IsInContext(const OMUDClass& cls, OrNull<const JQContext*> context)
{
    // A null context matches every class, and AnyContext() on either side matches too. Otherwise
    // both must be the same context object.
    const JQContext* const own = cls.GetIdentity().GetContext();
    return !context || own == context || IsAnyContext(own) || IsAnyContext(context);
}

OMClass* OMUDClassMgr::DAZuExists(const TDROMId& idOrNone, OrNull<const JQContext*> contextOrOwn)
{
    if (!TDRUDClassInstDAZu(idOrNone)) {
        DBG_REPORT(kDWarn, "Only TDRUDClassInstDAZu should be passed to OMUDClassMgr::DAZuExists");
        return nullptr;
    }
    // An unusable context is replaced by the one in the id. If that is invalid too, this is
    // reported, but the search still takes place with it.
    if (!IsAnyContext(contextOrOwn) && !JQContext::IsValidContext(contextOrOwn)) {
        contextOrOwn = idOrNone.GetContext();
        if (contextOrOwn && !IsAnyContext(contextOrOwn) && !JQContext::IsValidContext(contextOrOwn))
            DBG_REPORT(kDWarn, "FixContextForDAZu : We are requesting UDClass for an invalid context.");
    }
    // Classes under construction aren't searched here, and the caller gets no reference, so it
    // needs the lock or a reference of its own to keep the result.
    return SearchRegistered(TDRUDClassInstDAZu(idOrNone).GetQualifiedName(), contextOrOwn);
}

// Also true if both ids lead to the same class, because CheckIsSameOrDescendant then returns no
// error. The lookups add no references, so the lock is held until the comparison is done.
bool OMUDClassMgr::IsParent(const TDROMId& ancestorOrNone, const TDROMId& id)
{
    const ThMutexHolder lock(GetOMClassesMutex());  // placeholders may be added or removed on other threads
    const auto* const above = static_cast<OMUDClass*>(DAZuExists(ancestorOrNone, nullptr));
    const auto* const cls = static_cast<OMUDClass*>(DAZuExists(id, nullptr));
    return above && cls && !cls->CheckIsSameOrDescendant(above);
}

static bool Fits(const OMUDClass& cls, const QualifiedName& name, OrNull<const JQContext*> context)
{
    return IsInContext(cls, context) && cls.GetIdentity().GetName().Equals(name);
}

OMUDClass* OMUDClassMgr::SearchRegistered(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny) const
{
    // The map is keyed by a hash, so each entry's full name still has to be compared. A present
    // name wins over a former one: if class A was renamed to B and a new class A was added, a
    // search for A returns the new class in whatever order the entries come. The renamed class is
    // returned only if the loop ends without a present match.
    const ThMutexHolder lock(GetOMClassesMutex());
    OMUDClass* renamed = nullptr;
    for (auto [each, end] = m_byName.equal_range(LinkIdentityBucketHash(nameOrNone)); each != end; ++each) {
        OMUDClass* const cls = each->second;
        if (Fits(*cls, nameOrNone, contextOrAny))
            return cls;
        if (!renamed && IsInContext(*cls, contextOrAny) && cls->WasCalled(nameOrNone))
            renamed = cls;
    }
    return renamed;
}

OMUDClass* OMUDClassMgr::Search(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny) const
{
    // A class being set up may refer to itself before it is registered, so the building thread
    // looks here first. Other threads' entries are skipped because their classes are unfinished.
    // The caller holds the lock, since the list is walked without taking it.
    for (const Construction* each = m_underConstruction; each; each = each->next)
        if (each->thread == std::this_thread::get_id() && Fits(*each->cls, nameOrNone, contextOrAny))
            return each->cls;
    return SearchRegistered(nameOrNone, contextOrAny);
}

OMUDClassMgr::Construction::Construction(OMUDClassMgr* manager, OMUDClass* cls) : cls(cls), m_manager(manager)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    // Lookups remembered so far become stale; otherwise this thread could get an older class of
    // the same name instead of the one it is building.
    s_changes++;
    // Put in front, so that with nested constructions the innermost one is found first.
    next = std::exchange(manager->m_underConstruction, this);
}

OMUDClassMgr::Construction::~Construction()
{
    const ThMutexHolder lock(GetOMClassesMutex());
    // Another thread may have added its entry since, so this one needn't be the first. The pointer
    // to the link lets the head and later entries be removed in the same way. s_changes can stay
    // as it is, because FindById remembers nothing while the list has entries.
    Construction** link = &m_manager->m_underConstruction;
    while (*link != this)
        link = &(*link)->next;
    *link = next;
}

static constexpr int32_t kPlaceholdersCount = 1;  // a flag of ClassLookup

static void Give(OMUDClass* cls, OrNull<OMUDClass**> out)
{
    // Callers that only ask whether a class exists pass null and get no reference.
    if (!out)
        return;
    cls->AddRef();
    *out = cls;
}

static bool IsUltimateName(const QualifiedName& name) { return name.GetNumParts() == 1 && name.GetLastPart() == g_kUltBaseClassLinkNameC; }

bool FindClassByName(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny, OrNull<OMUDClass**> found, ClassLookup lookup)
{
    OMUDClassMgr* const manager = OMUDClassMgr::MMgr;
    if (!manager)
        return false;
    // Held until Give has added the reference; otherwise another thread could remove a placeholder
    // between the search and that step.
    const ThMutexHolder lock(GetOMClassesMutex());
    // The ultimate base class is the answer for AnyContext() and for its own name in every
    // context, so neither needs a search.
    OMUDClass* const cls = IsAnyContext(contextOrAny) || IsUltimateName(nameOrNone) ? UltimateBaseClass() : manager->Search(nameOrNone, contextOrAny);
    // Without the flag, a placeholder counts as not found, although it is registered under that
    // name.
    if (!cls || (cls->IsPlaceholder() && !(lookup & kPlaceholdersCount)))
        return false;
    Give(cls, found);
    return true;
}

bool OMUDClassMgr::FindById(const TDUDClassInstDAZuImp& id, OMUDClass** found, ClassLookup lookup)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    TDUDClassInstDAZuImp::KnownClass& known = id.Known();
    // The remembered pointer holds no reference, so it may be followed only after the counts have
    // been found equal: removing a class increases s_changes. If a class was remembered at count 7
    // and another is then added, the count is 8 and the next call searches again.
    if (known.cls && known.changes == s_changes && (!known.cls->IsPlaceholder() || lookup & kPlaceholdersCount))
        return Give(known.cls, found), true;
    if (!FindClassByName(id.GetQualifiedName(), id.GetContext(), found, lookup))
        return false;
    if (!MMgr->m_underConstruction)  // during construction other threads may find another class
        known = {*found, s_changes};
    return true;
}

MgErr FindClassByIdentity(const LinkIdentity& identity, OrNull<OMUDClass**> found)
{
    (void)FindClassByName(identity.GetName(), identity.GetContext(), found, kFindClass);
    // Finding nothing isn't an error. *found is then left as it was, so the caller has to set it
    // to null beforehand.
    return kNoErr;
}

static MgErr MakePlaceholderLike(const QualifiedName& name, const JQContext* context, OMUDClass** made)
{
    // The null context searches all contexts. A class of this name elsewhere lends its path to the
    // placeholder; without one the path is null.
    OMUDClass* elsewhere = nullptr;
    (void)FindClassByName(name, nullptr, &elsewhere, kFindClass);
    // Keeps that class alive while its path is in use, and releases it on return.
    const FoundClass held(elsewhere);
    const ConstPath path = elsewhere ? elsewhere->GetIdentity().GetPath() : nullptr;
    const MgErr err = CodeOf([&] { return AddPlaceholderClass(LinkIdentity::LinkIdentityOrEmptyPath(name, const_cast<JQContext*>(context), path), nullptr, made, true); });
    // *made may be a real class that another thread has registered meanwhile, and that one must
    // not be marked.
    if (!err && (*made)->IsPlaceholder())
        (*made)->SetRemoveWhenUnused();  // so that a peer that sends any number of names can't fill the memory
    return err;
}

void FoundClassDeletor::operator()(OMUDClass* cls) const
{
    // A plain Release would leave the manager's reference, and with it the placeholder, in place.
    if (cls->IsPlaceholder() && cls->IsRemovedWhenUnused())
        ReleaseUnused(cls);
    else
        cls->Release();
}

MgErr AddOrGetClass(const QualifiedName& nameOrNone, OrNull<const JQContext*> contextOrAny, OMUDClass** found, ClassLookup lookup)
{
    *found = nullptr;
    // This request is reported and then treated like kFindOrMakePlaceholder; nothing is loaded
    // here.
    if (lookup == 4) {
        DBG_REPORT(kDWarn, "AddOrGetClass (" << nameOrNone.GetLastPart().c_str() << ") called for loading with insufficient information");
        lookup = kFindOrMakePlaceholder;
    }
    if (FindClassByName(nameOrNone, contextOrAny, found, lookup))
        return kNoErr;
    // Without a manager no placeholder can be made, so the result is kNotFoundErr for every kind
    // of lookup.
    return lookup == kFindOrMakePlaceholder && OMUDClassMgr::MMgr ? MakePlaceholderLike(nameOrNone, contextOrAny, found) : kNotFoundErr;
}

MgErr AddOrGetClass(OrNull<const TDUDClassInstDAZuImp*> id, OrNull<const JQContext*> contextOrOwn, OMUDClass** found, ClassLookup lookup)
{
    *found = nullptr;
    const JQContext* const own = id ? id->GetContext() : nullptr;
    // The id's own context is used if the caller gave none or if the id fits any context. If two
    // contexts disagree, this is reported and the caller's wins.
    if (!contextOrOwn || IsAnyContext(own))
        contextOrOwn = own;
    else if (contextOrOwn != own)
        DBG_REPORT(kDWarn, "Context mismatch between expectation " << contextOrOwn << " and the ctxt embedded in dazu " << own);
    // FindById searches in the id's own context and remembers the result there, so it is used only
    // if that is the context wanted. Otherwise, or if it finds nothing, the search goes by name.
    if (id && contextOrOwn == own && OMUDClassMgr::FindById(*id, found, lookup))
        return kNoErr;
    return AddOrGetClass(id ? id->GetQualifiedName() : QualifiedName::kEmpty, contextOrOwn, found, lookup);
}

MgErr AddOrGetClass(const TDR& classType, OrNull<const JQContext*> contextOrOwn, OMUDClass** found, ClassLookup lookup)
{
    return AddOrGetClass(ClassIdOf(classType), contextOrOwn, found, lookup);
}

// -- Registering

MgErr OMUDClassMgr::AddClass(OMClass* ownClass)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    s_changes++;
    auto* const own = static_cast<OMUDClass*>(ownClass);
    MgErr err = OMClassMgr::AddClass(ownClass);
    if (err)
        return err;
    // The class gets one entry for its present name and one for each former name, which
    // SearchRegistered needs to find renamed classes.
    err = CodeOf([&] {
        m_byName.emplace(own->GetIdentity().GetBucket(), own);
        for (const LinkIdentity& former : own->FormerIdentities())
            m_byName.emplace(former.GetBucket(), own);
    });
    // RemoveClass undoes a partial entry: it takes the class off the list and erases the names
    // added so far. After success only a class without former names is marked as found by its id;
    // for others IsFoundBy is false and FlatHead is empty.
    if (err)
        (void)RemoveClass(ownClass);
    else
        own->SetFoundById(own->FormerIdentities().empty());
    return err;
}

// Looks only at entries with the same hash value: a peer's data may have created thousands of classes, and removing each must not search
// all of them.
static void ForgetName(std::multimap<int32_t, OMUDClass*>& byName, const LinkIdentity& name, const OMUDClass* cls)
{
    // erase returns the next entry, so the loop goes on without using the erased one. Entries of
    // other classes with the same hash stay.
    for (auto [each, end] = byName.equal_range(name.GetBucket()); each != end;)
        each = each->second == cls ? byName.erase(each) : std::next(each);
}

MgErr OMUDClassMgr::RemoveClass(OMClass* cls)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    s_changes++;
    auto* const own = static_cast<OMUDClass*>(cls);
    own->SetFoundById(false);
    ForgetName(m_byName, own->GetIdentity(), own);
    for (const LinkIdentity& former : own->FormerIdentities())
        ForgetName(m_byName, former, own);
    // Called last, because it may give up the last reference to the class, whose names are read
    // above.
    return OMClassMgr::RemoveClass(cls);
}

MgErr OMUDClassMgr::RenameClass(OMUDClass* cls, const LinkIdentity& identity)
{
    const MgErr err = CodeOf([&]() -> MgErr {
        const ThMutexHolder lock(GetOMClassesMutex());
        s_changes++;
        // Entered before the class changes: if this fails, the class still has its old name, and
        // if Rename fails, only this entry is erased. The entry for the old name stays, so that
        // name still leads here.
        const auto entry = m_byName.emplace(identity.GetBucket(), cls);
        const MgErr failed = cls->Rename(identity);
        if (failed)
            m_byName.erase(entry);
        return failed;
    });
    // A placeholder may have kept data under the new name; the class takes them over now, after
    // the lock is released.
    return err ? err : TakePlaceOfPlaceholder(cls);
}

OMUDClass* OMUDClassMgr::RegisteredAs(const LinkIdentity& identity, Wanted wanted) const
{
    // Compares present names only, takes no lock and adds no reference, so callers hold the lock
    // while they use the result.
    for (auto [each, end] = m_byName.equal_range(identity.GetBucket()); each != end; ++each)
        if ((wanted == kAnyClass || each->second->IsPlaceholder()) && Fits(*each->second, identity.GetName(), identity.GetContext()))
            return each->second;
    return nullptr;
}

// Registers a class. If it is a placeholder, and another thread has registered a class or placeholder of that name meanwhile, *entered
// becomes that one instead: a placeholder beside the real class would never be replaced.
MgErr OMUDClassMgr::Enter(OMUDClass* cls, AutoRelease<OMUDClass>* entered)
{
    // Search and entry happen under one lock; otherwise two threads could both find nothing and
    // both register a placeholder.
    const ThMutexHolder lock(GetOMClassesMutex());
    // A real class isn't compared here: it is registered beside a placeholder of its name, whose
    // place it takes afterwards.
    OMUDClass* const known = cls->IsPlaceholder() ? RegisteredAs(cls->GetIdentity(), kAnyClass) : nullptr;
    const MgErr err = known ? kNoErr : AddClass(cls);
    if (!err)
        Give(known ? known : cls, entered->Slot());
    return err;
}

// Gives the class the data that a placeholder of its name has kept. Values that don't fit become defaults. If there is an error, nothing
// has changed.
MgErr OMUDClassMgr::TakePlaceOfPlaceholder(OMUDClass* cls)
{
    OMUDClass* placeholder = nullptr;
    {
        const ThMutexHolder lock(GetOMClassesMutex());
        placeholder = RegisteredAs(cls->GetIdentity(), kPlaceholder);
        // Appended before it is removed from the registry, so that it stays alive until its values
        // are replaced. If that fails nothing has changed, and without a placeholder the result is
        // kNoErr.
        if (const MgErr err = placeholder ? m_zombies.Append(placeholder) : kNoErr; err || !placeholder)
            return err;
        // Successor() of the placeholder leads to the real class from now on, before any values
        // are replaced.
        placeholder->SetReplacement(cls);
        (void)RemoveClass(placeholder);
    }
    (void)CodeOf([=] { return ReplaceClassDataEverywhere(placeholder); });
    (void)RemoveZombie(placeholder);
    // The class is registered and the placeholder is gone from the registry, so errors in
    // replacing values are not passed on.
    return kNoErr;
}

// Completes the class before it is registered, so that other threads never find an unfinished one. *made gets a reference.
template <class Setup> MgErr OMUDClassMgr::Build(OMUDClass* cls, OMUDClass* parent, OrNull<OMUDClass**> made, Setup setup)
{
    // Takes over the reference from new, so every early return below deletes a class that was
    // never registered.
    const AutoRelease<OMUDClass> held(cls);
    // Lets this thread find the class during its setup. Declared after the reference, so the entry
    // is unlinked before the class can be deleted.
    const Construction underConstruction(this, cls);
    MgErr err = setup();
    if (!err)
        err = cls->SetParentClass(parent);
    if (!err && !cls->IsPlaceholder()) {
        err = cls->ComputeInstanceSize();
        if (!err)
            err = cls->ComputeFlatHead();
        if (!err)
            err = cls->FillMemberKQLists();
    }
    // For a placeholder this may become a class that another thread has registered, so *made is
    // filled from here and not from cls.
    AutoRelease<OMUDClass> entered;
    if (!err)
        err = Enter(cls, &entered);
    if (err)
        return err;
    err = CodeOf([&] {
        // The flag is in the library, so a class without one counts as not copied and skips the
        // mutation history and genealogy.
        const bool wasCopied = cls->GetLibrary() && cls->GetLibrary()->HasClassFlags(kClassWasCopied);
        MgErr err = wasCopied ? EnsureCurrentMutationHistory(cls) : kNoErr;
        if (!err && wasCopied)
            err = StoreClassGenealogy(cls);
        return err || cls->IsPlaceholder() ? err : TakePlaceOfPlaceholder(cls);  // called last, since the values can't be given back
    });
    if (err)  // the class's library is about to be deleted
        return (void)RemoveClass(cls), err;
    if (made)
        *made = entered.Detach();
    return kNoErr;
}

MgErr RegisterLibraryClass(UDClassLibrary* library, OrNull<OMUDClass**> made)
{
    // Both are needed: the parent for SetParentClass, and the control as the source of the private
    // data.
    if (!library->GetParentClass() || !library->GetPrivDataCtlUnit()) {
        DBG_REPORT(kDAbort, "These should never be NULL for any UDClass other than ultimate base class");
        return kFailureErr;
    }
    return CodeOf([&] {
        // Build owns the new class from its first line, so it isn't deleted here after an error.
        auto* const cls = new OMUDClass(library);
        return OMUDClassMgr::MMgr->Build(cls, library->GetParentClass(), made, [&] { return cls->SetupFromLibrary(); });
    });
}

MgErr AddPlaceholderClass(const LinkIdentity& identity, OrNull<Gexon*> control, OrNull<OMUDClass**> made, bool goesWhenUnused)
{
    return CodeOf([&] {
        auto* const cls = new OMUDClass(identity);
        if (goesWhenUnused)
            cls->SetRemoveWhenUnused();  // set before other threads can find the class, as they may release it at once
        // The ultimate base class is the parent of every placeholder. *made may be a class other
        // than the new one if another thread was faster.
        return OMUDClassMgr::MMgr->Build(cls, UltimateBaseClass(), made, [&] { return cls->SetupAsPlaceholder(identity, control); });
    });
}

// -- Replacing

static MgErr LoadClassOf(const LinkIdentity& identity, UDClassLibrary** library)
{
    const ScopedLoadState load(identity, LoadStateFlags::kNone, true, 0, gLoadState);
    MgErr err = kNoErr;
    LinkObj* const loaded = LoadLibraryForRef(&err, identity, load.Get());
    if (!err && loaded && loaded->InheritsFrom(UDClassLibrary::kType))
        *library = static_cast<UDClassLibrary*>(loaded);
    // If something other than a class library was loaded, there is no error and *library stays
    // null; MakeSuccessor then makes a placeholder.
    return err;
}

MgErr OMUDClassMgr::MakeSuccessor(OrNull<UDClassLibrary*> library, SummonMode mode, const LinkIdentity& identity, OrNull<OMUDClass*> parent,
                                  OrNull<Gexon*> control, OrNull<OMUDClass**> made)
{
    if (mode == kByClass && !library) {
        const MgErr err = LoadClassOf(identity, &library);
        // Loading may already have made the class. Only a library that has none yet needs
        // RegisterLibraryClass.
        if (err || (library && !library->GetClass()))
            return err ? err : RegisterLibraryClass(library, made);
    } else if (mode == kByClass) {
        if (const MgErr err = library->Creation().ChangeParentClass(parent, control))
            return err;
    }
    // Reached after loading or after a change of parent; in both cases the library's present class
    // is the successor.
    if (mode == kByClass && library && library->GetClass())
        return Give(library->GetClass(), made), kNoErr;
    // The fallback for other modes, and for kByClass when no library or class came of it: the
    // values are kept in a placeholder.
    return AddPlaceholderClass(identity, control, made);
}

MgErr OMUDClassMgr::SummonZombie(OMUDClass* old, SummonMode mode, OrNull<const LinkIdentity*> identity, OrNull<OMUDClass*> parent,
                                 OrNull<Gexon*> control, OMUDClass** made)
{
    if (!old || !made) {
        DBG_REPORT(kDWarn, "Do not pass NULL to SummonZombie");
        return kFailureErr;
    }
    *made = nullptr;
    UDClassLibrary* const library = old->GetLibrary();
    const LinkIdentity own = old->GetIdentity();
    // A placeholder needs a library or an identity to tell what replaces it. A real class replaced
    // by kByClass needs a new parent and control and may not get another identity; in other modes
    // it fits as it is.
    const bool fits = old->IsPlaceholder() ? library || identity : mode != kByClass || (parent && control && !identity);
    if (!fits) {
        DBG_REPORT(kDWarn, "Bad parameters for OMUDClassMgr::SummonZombie");
        return kFailureErr;
    }
    // Done before anything is changed, so an error can be returned without a rollback.
    if (!old->IsPlaceholder() && mode == kByClass)
        if (const MgErr err = EnsureCurrentMutationHistory(old))
            return err;
    // This reference keeps the old class alive once it leaves the registry, both for its remaining
    // values and for a rollback.
    if (const MgErr err = m_zombies.Append(old))
        return err;
    // Must come before MakeSuccessor, which would otherwise find the old class in the library and
    // return it as its own successor.
    if (library)
        library->ForgetClass();
    (void)RemoveClass(old);
    const MgErr err = CodeOf([&] {
        const MgErr failed = MakeSuccessor(library, mode, identity ? *identity : own, parent, control, made);
        // Only a change from one real class to another needs the new history; placeholders on
        // either side are skipped.
        return failed || (*made)->IsPlaceholder() || old->IsPlaceholder() ? failed : EnsureCurrentMutationHistory(*made);
    });
    if (!err) {
        old->SetReplacement(*made);
        old->HistoryCache().Clear();
        return kNoErr;
    }
    const LettingGo reserve;  // reserves memory so that the old class can be restored
    // The reference from MakeSuccessor is given up first, and *made is null again for the caller.
    if (*made)
        std::exchange(*made, nullptr)->Release();
    if (library)
        library->SetClass(old);  // also removes the new class
    // Registered again before it leaves m_zombies, so the old class has a reference throughout. If
    // either step fails, the result is kFailureErr instead of the first error.
    if (AddClass(old) || m_zombies.Remove(old)) {
        DBG_REPORT(kDWarn, "Failed to make Zombie, and then failed to rollback change! Error = " << err);
        return kFailureErr;
    }
    return err;
}

// Replaces old values by values of the class that has this name now. The class that first replaced the old one may be unloaded already:
// then a placeholder keeps the values until it is loaded again.
static bool ReplaceByClassOfToday(DataSpace* dataSpace, OMUDClass* old)
{
    const LinkIdentity& identity = old->GetIdentity();
    if (identity.GetContext() != dataSpace->Header()->unit->GetContext())
        return true;  // classes of other contexts have no values here
    OMUDClass* now = nullptr;
    const MgErr err = AddOrGetClass(identity.GetName(), identity.GetContext(), &now, kFindOrMakePlaceholder);
    // After an error the values stay, and false keeps the data space in m_leftOut for another try.
    // The temporary holds the found class until the replacement is done.
    return !err && ReplaceClassValuesInDS(dataSpace, old, FoundClass(now));
}

void OMUDClassMgr::ReplaceOldValues(DataSpace* dataSpace)
{
    if (!m_leftOut.contains(dataSpace))
        return;
    bool isThrough = true, anyLeft = false;
    for (int32_t i = 0; i < m_zombies.Count(); i++)
        if (OMUDClass* const old = UDClassAt(m_zombies, i); old->InflationCount() > 0) {
            // The call stands before isThrough, so later classes are tried even if an earlier one
            // failed.
            isThrough = ReplaceByClassOfToday(dataSpace, old) && isThrough;
            // The count is read again after the replacement, and it covers values in all data
            // spaces, not just this one.
            anyLeft |= old->InflationCount() > 0;
        }
    if (isThrough)
        m_leftOut.erase(dataSpace);
    // With no old values anywhere, no other data space needs a replacement either, so the whole
    // list is emptied.
    if (!anyLeft)
        m_leftOut.clear();
}

// Removes a replaced class once it has no values left. A replacement doesn't find all of them: some wait in queues.
MgErr RemoveZombie(OMUDClass* cls)
{
    cls->HistoryCache().Clear();
    cls->SetRemoveWhenUnused();
    const ThMutexHolder lock(GetOMClassesMutex());
    // With values left, the class stays in m_zombies and there is no error; the mark set above
    // remains.
    return cls->InflationCount() > 0 ? kNoErr : OMUDClassMgr::MMgr->m_zombies.Remove(cls);
}

// Removes a placeholder that has no values and no other references. A thread that has found the placeholder may be about to create its
// first value, but it then holds a reference. So the references are counted before the values.
void OMUDClassMgr::RemoveUnused(OMUDClass* cls)
{
    // One reference belongs to the list and one to the caller, which held takes over and releases
    // at the end. A count of 3 means that another thread has found the class, so it stays
    // registered.
    constexpr int32_t kOfListAndCaller = 2;
    const ThMutexHolder lock(GetOMClassesMutex());
    const AutoRelease<OMUDClass> held(cls);
    cls->EndUnloading();
    const bool hasOthers = cls->GetRefCount() > kOfListAndCaller;
    // Remove returns an error for a class that isn't in m_zombies, and only then is the registry
    // considered. A replaced class just leaves m_zombies, even if others still hold references.
    if (MMgr && cls->InflationCount() <= 0 && MMgr->m_zombies.Remove(cls) && !hasOthers)
        (void)MMgr->RemoveClass(cls);
}

MgErr ReplaceLoadedClass(OMUDClass* old, const LinkIdentity& identity, OrNull<OMUDClass*> parent, OrNull<Gexon*> control, OMUDClass** made)
{
    OMUDClassMgr& manager = *OMUDClassMgr::MMgr;
    std::vector<LinkIdentity>& failed = manager.m_failedSummons;
    // The identity is passed only for a placeholder, because SummonZombie refuses it for a real
    // class in this mode.
    const MgErr err = manager.SummonZombie(old, OMUDClassMgr::kByClass, old->IsPlaceholder() ? &identity : nullptr, parent, control, made);
    if (!err) {
        // Errors don't matter: the new class is registered already, and its library has to get it.
        (void)CodeOf([&] { return ReplaceClassDataEverywhere(old); });
        (void)RemoveZombie(old);
        // Forgets earlier failures, so the next one for this identity counts as the first again.
        std::erase(failed, identity);
        return kNoErr;
    }
    if (std::find(failed.begin(), failed.end(), identity) != failed.end())
        return err;
    // The caller then gets kNoErr with *made null, so it has to check *made as well. A second
    // failure for the same identity returns the error.
    return CodeOf([&] { failed.push_back(identity); });  // the first failure counts as success
}

MgErr ReplaceClassDataInContext(OMUDClass* old)
{
    MgErr first = kNoErr;
    // Works on one class of the same context: values of the old class in its default data are
    // replaced, then the mutation is applied to its history. An error doesn't stop the others;
    // with results 0, 5 and 7 the caller gets 5.
    const auto replaceIn = [&](OMUDClass* cls) {
        if (cls->GetIdentity().GetContext() != old->GetIdentity().GetContext())
            return;
        const MgErr err = ReplaceClassDataInRecord(cls->GetAllLvlTDR(), cls->GetDefaultData(), old);
        first = first ? first : err;
        ApplyClassMutationHistory(cls, old);
    };
    const OMUDClassMgr& manager = *OMUDClassMgr::MMgr;
    // The list ends at the first null. The successor is left out here.
    for (int32_t i = 0; OMClass* const cls = manager.ClassAt(i); i++)
        if (cls != old->Successor())
            replaceIn(static_cast<OMUDClass*>(cls));
    // Replaced classes that still exist have default data of their own, so they are treated too;
    // replaced placeholders are skipped.
    for (int32_t i = 0; i < manager.m_zombies.Count(); i++)
        if (!UDClassAt(manager.m_zombies, i)->IsPlaceholder())
            replaceIn(UDClassAt(manager.m_zombies, i));
    return first;
}
