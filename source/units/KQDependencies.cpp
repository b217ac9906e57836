/*
 * Collects the units that a unit depends on, as identities, link objects or both. The search runs
 * breadth first over a queue of link objects: for each one it looks at the calls, taken from the
 * data space or the callee list, and at the references in the link graph, and sorts out by the
 * options what the client wants. Whatever passes goes through Add, which records it and, in a
 * recursive search, queues it. The set of identities is result and memory of the search at once,
 * so it must be empty at the start and is needed even if the client asks only for objects.
 */
#include "units/KQDependencies.h"
#include "components/IKQLinkerCallbacks.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/graph/LinkRef.h"
#include "units/CallerCalleeIter.h"
#include "units/graph/KQLinkObj.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/KQImports.h"
#include <deque>

namespace {

// Holds the state of one search. It keeps references to the client's options and set, so it must
// not outlive the call that made it.
class DependencyWalk {
public:
    DependencyWalk(OrNull<KQIdentities*> identities, std::set<LinkObj*>* objects, const KQDependencyOptions& options)
        : m_identities(identities ? *identities : m_ownIdentities), m_objects(objects), m_options(options)
    {
    }
    MgErr Run(LinkObj* start);  // returns the error of the last method whose unit couldn't be determined

private:
    void Add(Gexon* unit);
    void AddCallee(Gexon* callee);
    void AddCalledUnits(LinkObj* object, Gexon* unit);
    void AddCalledDataSpaces(DSHeader* header);
    MgErr AddReferences(LinkObj* object);
    MgErr AddReference(const LinkRef* ref, LinkObj* refee);
    MgErr AddMissing(const LinkRef* ref);
    MgErr AddMissingMethod(const LinkIdentity& method);
    MgErr AddMethod(const LinkRef* ref, LinkObj* method);
    MgErr AddUnitOfMethod(LinkObj* method, const LinkIdentity& identity, bool mayHide);

    bool IsWanted(const Gexon* unit, bool isStatic) const;
    bool MayShow(const Gexon* unit) const { return m_options.hiddenUnits || !Component<IJQLibrary>::Get().IsKQHiddenInPackedLibrary(unit); }

    KQIdentities m_ownIdentities;  // used if the caller gives none: without it a circle of calls would have no end
    KQIdentities& m_identities;
    std::set<LinkObj*>* const m_objects;
    const KQDependencyOptions& m_options;
    // Units whose own calls and references are still to be looked at, in the order in which they
    // were found.
    std::deque<LinkObj*> m_next;
    // Methods whose overrides have been added, so that further calls to the same method don't
    // collect them again.
    std::set<LinkObj*> m_expandedMethods;
};

void DependencyWalk::Add(Gexon* unit)
{
    // A unit that is in the set already is not queued again, which ends circles. If A calls B and
    // B calls A, a search from A adds B, then A, looks at A once more, finds B present and stops.
    // A unit without a link object is reported by its identity only and can't be followed.
    if (!m_identities.insert(unit->m_identity).second || !unit->m_linkObj)
        return;
    if (m_objects)
        m_objects->insert(unit->m_linkObj);
    if (m_options.recursive)
        m_next.push_back(unit->m_linkObj);
}

// Decides about units found through a reference. A standard unit passes only if it is referred to
// by name, since called ones arrive through AddCalledUnits. The private data of a class, too,
// passes only if it is referred to by name.
bool DependencyWalk::IsWanted(const Gexon* unit, bool isStatic) const
{
    if (!MayShow(unit))
        return false;
    switch (unit->Kind()) {
    case kPolyKQ: return m_options.polymorphicUnits;
    case kGlobalKQ: return m_options.globals;
    case kControlKQ: return m_options.controls && (isStatic || !(unit->m_persistFlags2 & kKQClassPrivateData));
    case kStandardKQ: return isStatic && m_options.standardUnits;
    default: return false;
    }
}

// -- What a unit calls

void DependencyWalk::AddCallee(Gexon* callee)
{
    if (callee->Kind() != kStandardKQ || !MayShow(callee))
        return;
    // For a callee that is a clone, kCloneItself adds the clone, kItsOriginal the original, and
    // kCloneAndOriginal both. A callee that is no clone is added whatever the option says.
    if (!callee->IsClone() || m_options.clones != KQDependencyOptions::kItsOriginal)
        Add(callee);
    if (callee->IsClone() && m_options.clones != KQDependencyOptions::kCloneItself)
        Add(callee->GetOriginal());
}

void DependencyWalk::AddCalledDataSpaces(DSHeader* header)
{
    struct Call { DataSpace* dataSpace; uint32_t word; };
    const DSInit* const init = DSInitBlock(header);
    const Call* const calls = DSDatum<Call>(header, init->callOffsets);
    // Entries can lack a data space, and a data space can lack a unit; both are passed over.
    for (int32_t i = 0; i < init->callOffsetCount; i++)
        if (calls[i].dataSpace && calls[i].dataSpace->Header()->unit)
            AddCallee(calls[i].dataSpace->Header()->unit);
}

void DependencyWalk::AddCalledUnits(LinkObj* object, Gexon* unit)
{
    const DataSpace* const dataSpace = unit->m_execution.dataBlock;
    // The call list in the data space can be read only once the data space is initialised. For bad
    // units, polymorphic units and those without an initialised data space, the callee list of the
    // unit serves instead.
    if (!object->IsBad() && unit->Kind() != kPolyKQ && dataSpace && dataSpace->Header()->initialized)
        return AddCalledDataSpaces(dataSpace->Header());
    for (CalleeListIter it(unit, true); Gexon* callee = it.GetKQ(); it.NextKQ())
        if (callee->Kind() == kStandardKQ)
            Add(callee);
}

// -- What a unit refers to

static bool IsMethodOfUnit(const LinkRef* ref)
{
    constexpr char kOther = 7;
    return !ref->Identity().FileName().starts_with(kOther);
}

// Methods are named after their class, but the unit behind a method has an identity of its own.
MgErr DependencyWalk::AddMissingMethod(const LinkIdentity& method)
{
    LinkIdentity unit;
    const MgErr err = Component<IUDClass>::Get().APIIdentToKQIdent(method, &unit);
    if (!err)
        m_identities.insert(unit);
    return err;
}

MgErr DependencyWalk::AddUnitOfMethod(LinkObj* method, const LinkIdentity& identity, bool mayHide)
{
    Gexon* const unit = Component<IKQLinkerCallbacks>::Get().GetKQForLinkObj_ScaryImpending2010Release(method);
    // No unit for the link object means that the unit isn't in memory, so it is reported by
    // identity, and only if the client wants missing ones.
    if (!unit)
        return m_options.missing ? AddMissingMethod(identity) : kNoErr;
    // AddMethod passes false for overrides, which are therefore added even if a packed library
    // hides them.
    if (!mayHide || MayShow(unit))
        Add(unit);
    return kNoErr;
}

MgErr DependencyWalk::AddMethod(const LinkRef* ref, LinkObj* method)
{
    if (m_options.classMethods == KQDependencyOptions::kNoMethods || !IsMethodOfUnit(ref))
        return kNoErr;
    if (const MgErr err = AddUnitOfMethod(method, ref->Identity(), true))
        return err;
    IUDClass& classes = Component<IUDClass>::Get();
    // The insertion stands last on purpose: a call that only goes to the parent must not mark the
    // method as expanded, or a later ordinary call to it would add no overrides.
    if (m_options.classMethods != KQDependencyOptions::kAllOverrides || classes.OnlyCallsParent(ref) || !m_expandedMethods.insert(method).second)
        return kNoErr;
    std::vector<LinkObj*> overrides;
    classes.GetImpliedAPIRefees(method, &overrides);
    for (LinkObj* each : overrides)
        if (const MgErr err = AddUnitOfMethod(each, each->Identity(), false))
            return err;
    return kNoErr;
}

MgErr DependencyWalk::AddMissing(const LinkRef* ref)
{
    if (!m_options.missing)
        return kNoErr;
    if (ref->InheritsFrom(kMethodRef))
        return m_options.classMethods != KQDependencyOptions::kNoMethods && IsMethodOfUnit(ref) ? AddMissingMethod(ref->Identity()) : kNoErr;
    // The kind of a unit that isn't loaded is unknown, so IsWanted can't be asked. A reference by
    // name goes by the option for static calls, any other by the type of object that it expects.
    if (ref->InheritsFrom(KQToStaticKQLinkRef::kType) ? m_options.staticCalls : ref->GetRefeeType() == kAnyKQLinkObjType)
        m_identities.insert(ref->Identity());
    return kNoErr;
}

MgErr DependencyWalk::AddReference(const LinkRef* ref, LinkObj* refee)
{
    if (ref->InheritsFrom(kMethodRef))
        return AddMethod(ref, refee);
    Gexon* const unit = refee->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(refee) : nullptr;
    if (!unit)
        return kNoErr;
    // A disabled call is taken from the reference itself, so that the unit is found even if the
    // calls gathered by AddCalledUnits don't include it.
    const bool isDisabledCall = unit->Kind() == kStandardKQ && m_options.standardUnits && MayShow(unit) && ref->IsRefDisabled(nullptr);
    // The conditional covers the whole rest of the line, so isDisabledCall counts only for
    // references that are not by name.
    if (ref->InheritsFrom(KQToStaticKQLinkRef::kType) ? m_options.staticCalls && IsWanted(unit, true) : IsWanted(unit, false) || isDisabledCall)
        Add(unit);
    return kNoErr;
}

MgErr DependencyWalk::AddReferences(LinkObj* object)
{
    for (AllRefsIterator refs(object->GetRefs()); refs.More(); refs.Next()) {
        LinkObj* const refee = refs.Current()->GetRefee();
        // Without a refee the target isn't in memory. The first error ends the work on this
        // object, but Run goes on with the next one.
        if (const MgErr err = refee ? AddReference(refs.Current(), refee) : AddMissing(refs.Current()))
            return err;
    }
    return kNoErr;
}

MgErr DependencyWalk::Run(LinkObj* start)
{
    MgErr last = kNoErr;
    m_next.push_back(start);
    while (!m_next.empty()) {
        LinkObj* const object = m_next.front();
        m_next.pop_front();
        Gexon* const unit = GetKQFromLinkObj(object);
        if (!unit)
            continue;
        if (m_options.standardUnits)
            AddCalledUnits(object, unit);
        // The references of a clone are read from its original, while its calls above are its own.
        if (LinkObj* const original = unit->GetOriginal()->m_linkObj)
            if (const MgErr err = AddReferences(original))
                last = err;
    }
    return last;
}

}  // namespace

MgErr GetKQDependencies(Gexon* unit, OrNull<KQIdentities*> identities, OrNull<std::set<LinkObj*>*> objects,
                        const KQDependencyOptions& options)
{
    if (!unit)
        return kArgErr;
    if (!identities && !objects) {
        DBG_REPORT(kDWarn, "Do not pass NULL for both calleesIdents and calleesObjs in GetKQDependencies for " << unit->m_identity);
        return kFailureErr;
    }
    // Only a report: the search still runs, with a set of its own that is thrown away at the end.
    if (!identities && options.missing)
        DBG_REPORT(kDWarnInternal, "Why are you claiming to want missing KQs but not asking for the identities to be returned?" << unit->m_identity);
    // Both outputs are emptied before the link object is checked, so a client never finds old
    // entries after kNoErr.
    if (identities)
        identities->clear();
    if (objects)
        objects->clear();
    if (!unit->m_linkObj)
        return kNoErr;
    return CodeOf([&] { return DependencyWalk(identities, objects, options).Run(unit->m_linkObj); });
}
