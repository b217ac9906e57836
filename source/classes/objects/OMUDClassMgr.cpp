#include "classes/objects/OMUDClassMgr.h"
#include "classes/library/ReplaceClassData.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/ClassTypes.h"
#include "classes/objects/OMUDClass.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/resources/ResourceManager.h"
#include "headless/interfaces/IEditor.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LoadState.h"
#include "objects/ObjManagers.h"
#include <algorithm>

OMUDClassMgr* OMUDClassMgr::MMgr;

static OMUDClass* UDClassAt(const OMRefList<OMClass*>& list, int32_t i) { return static_cast<OMUDClass*>(list.At(i)); }
static bool IsAnyContext(const JQContext* context) { return context == AnyContext(); }

OMUDClass* UltimateBaseClass() { return OMUDClassMgr::MMgr ? static_cast<OMUDClass*>(OMUDClassMgr::MMgr->ClassAt(0)) : nullptr; }

// -- Start and end

static void AlertNoClasses(MgErr err)
{
    constexpr int32_t kTexts = 15600, kNoPlace = 32767;
    uint8_t text[256] = {};
    if (err != kMemErr)
        DBG_REPORT(kDWarnInternal, "Cannot initialize UDClass ultimate parent. All UDClass functionality will be unavailable. Error " << err);
    (void)RGetIndString(gRsrcFiles[0], text, kTexts, err == kMemErr ? 1 : 2);  // empty after an error
    (void)Component<IEditor>::Get().OneButtonAlert(53, text, nullptr, kNoPlace, kNoPlace, nullptr);
}

MgErr OMUDClassMgr::Init()
{
    if (m_isInitialized)
        return kNoErr;
    if (const MgErr err = LoadName(kUDClassesName))
        return err;
    MMgr = this;
    const MgErr err = CodeOf([&]() -> MgErr {
        const AutoRelease<OMUDClass> ultimate(new OMUDClass);
        const MgErr failed = ultimate->InitAsUltimateBaseClass();
        return failed ? failed : OMClassMgr::AddClass(ultimate.Get());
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
    while (OMClass* const last = ClassAt(1) ? ClassAt(1) : ClassAt(0))
        (void)RemoveClass(last);
    if (MMgr == this)
        MMgr = nullptr;
}

MgErr InitUDClassObjMgr()
{
    const MgErr err = CodeOf([] { return ObjManagers::AddClassMgr(std::make_unique<OMUDClassMgr>()); });
    if (err)
        DBG_REPORT(kDAbort, "Cannot initialize UDClass object manager. err = " << err);
    return err;
}

// -- Looking up

static bool IsInContext(const OMUDClass& cls, const JQContext* context) { return !context || cls.GetIdentity().GetContext() == context; }

OMClass* OMUDClassMgr::DAZuExists(const TDROMId& id, const JQContext* context)
{
    if (!TDRUDClassInstDAZu(id)) {
        DBG_REPORT(kDWarnInternal, "Only TDRUDClassInstDAZu should be passed to OMUDClassMgr::DAZuExists");
        return nullptr;
    }
    if (!IsAnyContext(context) && !JQContext::IsValidContext(context)) {
        context = id.GetContext();
        if (context && !IsAnyContext(context) && !JQContext::IsValidContext(context))
            DBG_REPORT(kDWarnInternal, "FixContextForDAZu : We are requesting UDClass for an invalid context.");
    }
    const ThMutexHolder lock(GetOMClassesMutex());
    for (int32_t i = 0; OMClass* const cls = ClassAt(i); i++) {
        const JQContext* const own = static_cast<OMUDClass*>(cls)->GetIdentity().GetContext();
        if ((!context || own == context || IsAnyContext(own) || IsAnyContext(context)) && cls->Equals(id))
            return cls;
    }
    return nullptr;
}

bool OMUDClassMgr::IsParent(const TDROMId& ancestor, const TDROMId& id)
{
    const auto* const above = static_cast<OMUDClass*>(DAZuExists(ancestor, nullptr));
    const auto* const cls = static_cast<OMUDClass*>(DAZuExists(id, nullptr));
    return above && cls && !cls->CheckIsSameOrDescendant(above);
}

OMUDClass* OMUDClassMgr::Search(const QualifiedName& name, const JQContext* context) const
{
    const auto fits = [&](const OMUDClass* cls) { return IsInContext(*cls, context) && cls->GetIdentity().GetName().Equals(name); };
    for (int32_t i = 0; i < m_underConstruction.Count(); i++)
        if (fits(UDClassAt(m_underConstruction, i)))
            return UDClassAt(m_underConstruction, i);
    for (int32_t i = 0; OMClass* const cls = ClassAt(i); i++)
        if (fits(static_cast<OMUDClass*>(cls)))
            return static_cast<OMUDClass*>(cls);
    return nullptr;
}

static void Give(OMUDClass* cls, OMUDClass** out)
{
    if (!out)
        return;
    cls->AddRef();
    *out = cls;
}

static bool IsUltimateName(const QualifiedName& name) { return name.GetNumParts() == 1 && name.GetLastPart() == g_kUltBaseClassLinkNameC; }

bool FindClassByName(const QualifiedName& name, const JQContext* context, OMUDClass** found, int32_t lookup)
{
    constexpr int32_t kPlaceholdersCount = 1;
    OMUDClassMgr* const manager = OMUDClassMgr::MMgr;
    if (!manager)
        return false;
    const ThMutexHolder lock(GetOMClassesMutex());
    OMUDClass* const cls = IsAnyContext(context) || IsUltimateName(name) ? UltimateBaseClass() : manager->Search(name, context);
    if (!cls || (cls->IsPlaceholder() && !(lookup & kPlaceholdersCount)))
        return false;
    Give(cls, found);
    return true;
}

MgErr FindClassByIdentity(const LinkIdentity& identity, OMUDClass** found)
{
    (void)FindClassByName(identity.GetName(), identity.GetContext(), found, kFindClass);
    return kNoErr;
}

static MgErr MakePlaceholderLike(const QualifiedName& name, const JQContext* context, OMUDClass** made)
{
    OMUDClass* elsewhere = nullptr;
    (void)FindClassByName(name, nullptr, &elsewhere, kFindClass);
    const AutoRelease<OMUDClass> held(elsewhere);
    const ConstPath path = elsewhere ? elsewhere->GetIdentity().GetPath() : nullptr;
    return CodeOf([&] { return AddPlaceholderClass(LinkIdentity::LinkIdentityOrEmptyPath(name, const_cast<JQContext*>(context), path), nullptr, made); });
}

MgErr AddOrGetClass(const QualifiedName& name, const JQContext* context, OMUDClass** found, int32_t lookup)
{
    *found = nullptr;
    if (lookup == 4) {
        DBG_REPORT(kDWarnInternal, "AddOrGetClass (" << name.GetLastPart().c_str() << ") called for loading with insufficient information");
        lookup = kFindOrMakePlaceholder;
    }
    if (FindClassByName(name, context, found, lookup))
        return kNoErr;
    return lookup == kFindOrMakePlaceholder && OMUDClassMgr::MMgr ? MakePlaceholderLike(name, context, found) : kNotFoundErr;
}

MgErr AddOrGetClass(const TDRUDClassInstDAZu& id, const JQContext* context, OMUDClass** found, int32_t lookup)
{
    *found = nullptr;
    const JQContext* const own = id.GetContext();
    if (!context || IsAnyContext(own))
        context = own;
    else if (context != own)
        DBG_REPORT(kDWarnInternal, "Context mismatch between expectation " << context << " and the ctxt embedded in dazu " << own);
    return AddOrGetClass(id.GetQualifiedName(), context, found, lookup);
}

MgErr AddOrGetClass(const TDR& type, const JQContext* context, OMUDClass** found, int32_t lookup)
{
    return AddOrGetClass(TDRUDClassInst(type).GetDAZu(), context, found, lookup);
}

// -- Registering

// The class leaves the list of those under construction. *made takes the reference of its maker.
MgErr OMUDClassMgr::FinishRegistration(OMUDClass* cls, OMUDClass* parent, OMUDClass** made, MgErr err)
{
    const AutoRelease<OMUDClass> held(cls);
    if (!err)
        err = OMClassMgr::AddClass(cls);
    const bool isRegistered = !err;
    if (!err && parent) {
        err = AddParentForClass(cls, parent, kOMDerives);
        if (!err)
            parent->AddChild(cls);
    }
    if (!err && !cls->IsPlaceholder()) {
        err = cls->ComputeInstanceSize();
        if (!err)
            err = cls->FillMemberKQLists();
    }
    (void)m_underConstruction.Remove(cls);
    if (!err && cls->GetLibrary() && cls->GetLibrary()->HasClassFlags(kClassWasCopied)) {
        err = EnsureCurrentMutationHistory(cls);
        if (!err)
            err = StoreClassGenealogy(cls);
    }
    if (err && isRegistered)
        (void)RemoveClass(cls);  // nobody may find half a class
    if (!err)
        Give(cls, made);
    return err;
}

MgErr RegisterLibraryClass(UDClassLibrary* library, OMUDClass** made)
{
    if (!library->GetParentClass() || !library->GetPrivDataCtlUnit()) {
        DBG_REPORT(kDAbort, "These should never be NULL for any UDClass other than ultimate base class");
        return kFailureErr;
    }
    return CodeOf([&] {
        OMUDClassMgr& manager = *OMUDClassMgr::MMgr;
        auto* const cls = new OMUDClass(library);
        MgErr err = manager.m_underConstruction.Append(cls);
        if (!err)
            err = cls->SetupFromLibrary();
        return manager.FinishRegistration(cls, library->GetParentClass(), made, err);
    });
}

MgErr AddPlaceholderClass(const LinkIdentity& identity, Gexon* control, OMUDClass** made)
{
    return CodeOf([&] {
        OMUDClassMgr& manager = *OMUDClassMgr::MMgr;
        auto* const cls = new OMUDClass(identity);
        MgErr err = manager.m_underConstruction.Append(cls);
        if (!err)
            err = cls->SetupAsPlaceholder(identity, control);
        return manager.FinishRegistration(cls, UltimateBaseClass(), made, err);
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
    return err;
}

MgErr OMUDClassMgr::MakeSuccessor(UDClassLibrary* library, int32_t mode, const LinkIdentity& identity, OMUDClass* parent, Gexon* control, OMUDClass** made)
{
    MgErr err = kNoErr;
    if (mode == kByClass && !library)
        err = LoadClassOf(identity, &library);
    else if (mode == kByClass)
        err = library->ChangeParentClass(parent, control);
    if (err)
        return err;
    if (mode == kByClass && library && !library->GetClass())
        return RegisterLibraryClass(library, made);
    if (mode == kByClass && library)
        return Give(library->GetClass(), made), kNoErr;
    return AddPlaceholderClass(identity, control, made);
}

MgErr OMUDClassMgr::SummonZombie(OMUDClass* old, int32_t mode, const LinkIdentity* identity, OMUDClass* parent, Gexon* control, OMUDClass** made)
{
    if (!old || !made) {
        DBG_REPORT(kDWarnInternal, "Do not pass NULL to SummonZombie");
        return kFailureErr;
    }
    *made = nullptr;
    UDClassLibrary* const library = old->GetLibrary();
    const LinkIdentity own = old->GetIdentity();
    const bool fits = old->IsPlaceholder() ? library || identity : mode != kByClass || (parent && control && !identity);
    if (!fits) {
        DBG_REPORT(kDWarnInternal, "Bad parameters for OMUDClassMgr::SummonZombie");
        return kFailureErr;
    }
    if (!old->IsPlaceholder() && mode == kByClass)
        if (const MgErr err = EnsureCurrentMutationHistory(old))
            return err;
    if (const MgErr err = m_zombies.Append(old))
        return err;
    if (library)
        library->ForgetClass();
    (void)RemoveClass(old);
    MgErr err = MakeSuccessor(library, mode, identity ? *identity : own, parent, control, made);
    if (!err && !(*made)->IsPlaceholder() && !old->IsPlaceholder())
        err = EnsureCurrentMutationHistory(*made);
    if (!err) {
        old->SetReplacement(*made);
        old->HistoryCache().Clear();
        return kNoErr;
    }
    if (OMClassMgr::AddClass(old) || m_zombies.Remove(old)) {
        DBG_REPORT(kDWarnInternal, "Failed to make Zombie, and then failed to rollback change! Error = " << err);
        return kFailureErr;
    }
    return err;
}

// Not all values lie where a replacement finds them: some wait in queues.
MgErr RemoveZombie(OMUDClass* cls)
{
    cls->HistoryCache().Clear();
    cls->SetRemoveWhenUnused();
    const ThMutexHolder lock(GetOMClassesMutex());
    return cls->InflationCount() > 0 ? kNoErr : OMUDClassMgr::MMgr->m_zombies.Remove(cls);
}

void OMUDClassMgr::RemoveUnused(OMUDClass* cls)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    if (m_zombies.Remove(cls))
        (void)RemoveClass(cls);  // a placeholder
}

MgErr ReplaceLoadedClass(OMUDClass* old, const LinkIdentity& identity, OMUDClass* parent, Gexon* control, OMUDClass** made)
{
    OMUDClassMgr& manager = *OMUDClassMgr::MMgr;
    std::vector<LinkIdentity>& failed = manager.m_failedSummons;
    const MgErr err = manager.SummonZombie(old, OMUDClassMgr::kByClass, old->IsPlaceholder() ? &identity : nullptr, parent, control, made);
    if (!err) {
        (void)ReplaceClassDataEverywhere(old);
        (void)RemoveZombie(old);
        std::erase(failed, identity);
        return kNoErr;
    }
    if (std::find(failed.begin(), failed.end(), identity) != failed.end())
        return err;
    return CodeOf([&] { failed.push_back(identity); });  // the first failure is forgiven
}

MgErr ReplaceClassDataInContext(OMUDClass* old)
{
    MgErr first = kNoErr;
    const auto replaceIn = [&](OMUDClass* cls) {
        if (cls->GetIdentity().GetContext() != old->GetIdentity().GetContext())
            return;
        const MgErr err = ReplaceClassDataInRecord(cls->GetAllLvlTDR(), cls->GetDefaultData(), old);
        first = first ? first : err;
        ApplyClassMutationHistory(cls, old);
    };
    const OMUDClassMgr& manager = *OMUDClassMgr::MMgr;
    const OMUDClass* const successor = old->GetReplacement() ? old->GetReplacement() : old;
    for (int32_t i = 0; OMClass* const cls = manager.ClassAt(i); i++)
        if (cls != successor)
            replaceIn(static_cast<OMUDClass*>(cls));
    for (int32_t i = 0; i < manager.m_zombies.Count(); i++)
        if (!UDClassAt(manager.m_zombies, i)->IsPlaceholder())
            replaceIn(UDClassAt(manager.m_zombies, i));
    return first;
}
