/*
 * Gives the units that use a shared variable one object in the link graph, and an instance that
 * matches the data they were compiled for. Load finds the object or creates it with its first
 * instance. InstanceFor serves units with other data and remembers their instances in m_others,
 * from which MakeAnew later promotes one. References to typedefs hang on the object, so a typedef
 * that can't be loaded makes the variable bad.
 */
#include "variables/links/RunTimeInfoLinkObj.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "variables/links/VariablePath.h"

using fq::variable::SmartPtr;
using fq::variable::VariableInstance;

// -- Typedefs that the variable's type uses

namespace {
class VariableRunTimeInfoToTypedefLinkRef final : public LinkKind<NonKQNonHeapToTypedefLinkRef, MakeQuadChar("VRTC")> {
public:
    using LinkKind::LinkKind;
    // The qualified call is needed: a plain call would end in the override below, which ignores
    // the type.
    void SetTypedefType(const TDR& type) { (void)NonKQNonHeapToTypedefLinkRef::InternalRefeeChanged(type); }

protected:
    MgErr InternalRefeeChanged(const TDR&) override { return kNoErr; }
};
}  // namespace

static VariableRunTimeInfoToTypedefLinkRef* FindTypedefRef(LinkObj* variable, const LinkIdentity& typedefKQ)
{
    constexpr QuadChar kType = VariableRunTimeInfoToTypedefLinkRef::kType;
    return static_cast<VariableRunTimeInfoToTypedefLinkRef*>(FindLinkRefInList(variable->GetRefs(), typedefKQ, kType, false));
}

static void MakeTypedefRef(LinkObj* variable, const LinkIdentity& typedefKQ, const TDR& type, OrNull<LoadState*> load, OrNull<const char*> doing)
{
    auto* const ref = new VariableRunTimeInfoToTypedefLinkRef(typedefKQ, variable, type);
    if (const MgErr err = LinkRef::CompleteCreation(ref, load, !variable->HasFlags(kObjIncomplete)))
        throw JQExcept(err, doing, __FILE__, __LINE__);
}

void VariableRunTimeInfoLinkObj::TypedefHelper::UpdateTDR(const TDR&) { DBG_REPORT(kDWarn, "Not Implemented"); }

void VariableRunTimeInfoLinkObj::TypedefHelper::CreateTypedefLinkRef(const LinkIdentity& typedefKQ, const TDR& type)
{
    // A second call for the same typedef changes the type of the existing reference, unlike
    // LinkToTypedef, which keeps the first type and reports the duplicate.
    if (auto* const ref = FindTypedefRef(m_owner, typedefKQ))
        ref->SetTypedefType(type);
    else
        MakeTypedefRef(m_owner, typedefKQ, type, nullptr, "Creating VariableRunTimeInfoToTypedefLinkRef");
}

void VariableRunTimeInfoLinkObj::LinkToTypedef(const NonKQNonHeapToTypedefSaveInfo& saved, OrNull<LoadState*> load)
{
    const LinkIdentity typedefKQ = LinkIdentity::LinkIdentityOrEmptyPath(saved.name, Identity().GetContext(), &saved.path);
    if (const LinkRef* const ref = FindTypedefRef(this, typedefKQ))
        DBG_REPORT(kDWarn, "Redundant " << DbgFmtQuadChar(ref->GetType()) << " reference from " << Identity() << " to " << ref->Identity());
    else
        MakeTypedefRef(this, typedefKQ, saved.typedefType, load, "UnFlatten");
}

// -- The variable

VariableRunTimeInfoLinkObj* VariableRunTimeInfoLinkObj::Load(MgErr* err, const LinkIdentity& identity, bool relative, const VariableLinkerInfo& info,
                                                             const TypedefSaveInfos& typedefs, OrNull<LoadState*> load)
{
    // An existing object is returned even if info describes other data, so the caller has to
    // compare the data or ask InstanceFor. err is written only after a failure, so it must be
    // initialized before the call.
    if (LinkObj* const there = LinkObjFindByName(identity, kType))
        return static_cast<VariableRunTimeInfoLinkObj*>(there);
    VariableRunTimeInfoLinkObj* object = nullptr;
    try {
        // The instance comes first because its constructor can throw. Then object is still null,
        // while a failure after the object exists returns it together with the error.
        const SmartPtr<VariableInstance> instance(new VariableInstance(info, identity.GetContext(), BuildVariablePath(identity, relative)));
        object = new VariableRunTimeInfoLinkObj(identity, relative, info, instance);
        // CompleteCreationTail loads the references that the object has by then, so those to
        // typedefs are made before creation is completed.
        for (const auto& saved : typedefs)
            object->LinkToTypedef(*saved, load);
        if (const MgErr completionErr = LinkObj::CompleteCreation(object, load))
            throw JQExcept(completionErr, "VRTILO::Load: calling CallCompleteCreation", __FILE__, __LINE__);
    } catch (...) {
        const JQExcept failure = GetExceptionInCatch(__FILE__, __LINE__);
        *err = failure.err();
        DBG_REPORT(kDPrintf, "VRTILO::Load: Failed:");
        DBG_REPORT(kDPrintf, failure.diag());
    }
    return object;
}

SmartPtr<VariableInstance> VariableRunTimeInfoLinkObj::InstanceFor(const VariableLinkerInfo& info)
{
    if (info.HasSameData(m_info))
        return m_instance;
    for (const OtherInstance& other : m_others)
        if (info.HasSameData(other.info))
            return other.instance;
    // If the constructor throws, m_others is unchanged. Once stored, the instance also serves the
    // next unit with the same data.
    const SmartPtr<VariableInstance> instance(new VariableInstance(info, Identity().GetContext(), BuildVariablePath(Identity(), m_relative)));
    m_others.push_back({info, instance});
    return instance;
}

MgErr VariableRunTimeInfoLinkObj::MakeAnew(const VariableLinkerInfo& info, const TypedefSaveInfos& typedefs)
{
    return CodeOf([&] {
        // The instance and the copy are made before anything is replaced, so if either throws,
        // m_info, m_instance and the references are still the old ones.
        const SmartPtr<VariableInstance> instance = InstanceFor(info);
        VariableLinkerInfo copy(info);
        for (const LinkRefWatcher& typedefRef : WatchRefs(GetRefs()))
            if (typedefRef.Get())
                (void)typedefRef.Get()->RemoveNoRecurse();
        std::swap(m_info, copy);
        m_instance = instance;
        // For example, if m_info is A and m_others has B and C, changing to B leaves only C in
        // m_others. The object drops its instance for A, which lives on while nodes or records
        // still hold it.
        std::erase_if(m_others, [&](const OtherInstance& other) { return other.instance == instance; });
        for (const auto& saved : typedefs)
            LinkToTypedef(*saved, nullptr);
        // Users are told last, when GetInfo and GetInstance already return the new data.
        for (const LinkRefWatcher& user : WatchRefs(GetRefdBy()))
            if (user.Get() && !user.Get()->IsBeingRemoved())
                (void)user.Get()->RefeeChanged();
    });
}

LinkObj::ContainingLibraryResult VariableRunTimeInfoLinkObj::CheckContainingLibrary(LinkObj::ContainingLibraryType, OrNull<JQLibrary**> library,
                                                                                    OrNull<const LinkIdentity**> identity)
{
    if (library)
        *library = nullptr;
    if (identity)
        *identity = nullptr;
    return kInNoLibrary;
}

MgErr VariableRunTimeInfoLinkObj::CompleteCreationTail(OrNull<LoadState*> load)
{
    for (const LinkRefWatcher& ref : WatchRefs(GetRefs()))
        if (ref.Get())
            (void)ref.Get()->LoadRefee(load);  // if the typedef can't be loaded, the variable is marked bad
    return LinkKind::CompleteCreationTail(load);
}

// -- Marking variables good or bad

int32_t VariableRunTimeInfoLinkObj::SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const
{
    // A broken typedef counts as an error of the variable itself. It is only looked for if the
    // base class found no error, and the result is 0 or 1.
    return LinkKind::SetSelfErrorsCORE(ownErrorObjs, secondary) || m_typedefs.HasBrokenTypedefRefs(m_typedefs.GetLinkObj());
}

MgErr VariableRunTimeInfoLinkObj::TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state)
{
    const MgErr err = LinkKind::TellRefersThatSubObjStateChanged(subObj, state);
    return err ? err : TellRefersThroughRefdBy(subObj, state);
}
