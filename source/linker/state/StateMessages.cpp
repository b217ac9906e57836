#include "core/JQExcept.h"
#include "linker/graph/LinkRef.h"

uint32_t gGoodBadPassCount = 0;

// -- Questions

static bool HasOther(const LinkObjSet& objects, OrNull<LinkObj*> disregarded) { return objects.size() > size_t(objects.contains(disregarded)); }

bool LinkObj::HasOwnErrors(OrNull<LinkObj*> disregarded) const
{
    return !IsInert() && (m_errorReport.ownError || HasOther(m_errorReport.ownErrorObjs, disregarded));
}

bool LinkObj::IsSelfBad(OrNull<LinkObj*> disregarded) const
{
    return !IsInert() && (m_errorReport.secondaryError || HasOwnErrors(disregarded));
}

bool LinkObj::HasBadSubObjs(OrNull<LinkObj*> disregarded) const
{
    return !IsInert() && HasOther(m_errorReport.badSubObjs.Members(), disregarded);
}

bool LinkObj::IsBadByErrors(OrNull<LinkObj*> disregarded) const { return HasOwnErrors(disregarded) || HasBadSubObjs(disregarded); }
bool LinkObj::IsBad(OrNull<LinkObj*> disregarded) const { return IsSelfBad(disregarded) || HasBadSubObjs(disregarded); }

void LinkObj::FreezeGoodBadStateIfGood()
{
    if (!IsBad())
        SetFlags(kObjFrozen);
}

int32_t LinkObj::SetSelfErrorsCORE(OrNull<LinkObjSet*>, OrNull<bool*> secondary) const
{
    if (secondary)
        *secondary = false;
    return 0;
}

// -- News about one object travels to all that depend on it. Each broadcast has its own number, which marks the objects that it has
// reached. An exception on the way becomes an error code where the broadcast began, because a broadcast may reach thousands of objects.

MgErr LinkObj::TellRefersIAmGood()
{
    gGoodBadPassCount++;
    return CodeOf([&] { return TellRefersThatSubObjStateChanged(this, kLinkObjGood); });
}

MgErr LinkObj::TellRefersIAmBad()
{
    gGoodBadPassCount++;
    return CodeOf([&] { return TellRefersThatSubObjStateChanged(this, kLinkObjBad); });
}

namespace {
class InFlight {
public:
    InFlight(LinkObjBadExternSet& set, OrNull<LinkObj*> subObj) : m_set(set) { m_set.SetInFlight(subObj); }
    ~InFlight() { m_set.SetInFlight(nullptr); }
    InFlight(const InFlight&) = delete;
    InFlight& operator=(const InFlight&) = delete;

private:
    LinkObjBadExternSet& m_set;
};
}

// Aligned so that each of the two functions lies within one page of memory: on a PC every jump into another page is looked up, and news
// pass here by the thousand.
[[gnu::aligned(1024)]] MgErr LinkObj::HandleSubObjStateChange(LinkObj* subObj, LinkObjBadEnum state)
{
    if (HasFlags(kObjRecalcPending) || subObj->HasFlags(kObjRecalcPending) || m_goodBadPass == gGoodBadPassCount)
        return kNoErr;
    SetGoodBadPassCount(gGoodBadPassCount, state);
    LinkObjBadExternSet& badSubObjs = m_errorReport.badSubObjs;
    const LinkObjBadEnum before = badSubObjs.Members().empty() ? kLinkObjGood : kLinkObjBad;
    const bool changed = state == kLinkObjBad ? badSubObjs.Add(subObj) : badSubObjs.Remove(subObj);
    if (changed)
        if (const MgErr err = ReactInternallyToPossibleSubObjStateChange(subObj, before, state))
            return err;
    const InFlight passingOn(badSubObjs, subObj);
    return TellRefersThatSubObjStateChanged(subObj, state);
}

[[gnu::aligned(512)]] MgErr LinkObj::TellRefersThroughRefdBy(LinkObj* subObj, LinkObjBadEnum state)
{
    for (int32_t i = 0; i < m_refers.Count(); i++) {
        LinkObj* const refer = m_refers.begin()[i];
        if (refer->m_goodBadPass == gGoodBadPassCount)
            continue;  // most objects have been told already
        const LinkRef* const ref = m_refdBy.begin()[i];
        if (ref->HasFlags(kRefExcluded) || !ref->DoesBadRefeeCauseBadRefer())
            continue;
        if (LinkObj* const real = refer->GetRealLinkObjForErrReport())
            if (MgErr err = real->HandleSubObjStateChange(subObj, state))
                return err;
    }
    return kNoErr;
}

// -- Telling again: first the bad news is sent, but not through the excluded refer and reference. Then the good news follows with the same
// number, so it stops at all objects that the bad news has reached. Only the others forget the bad object: it could reach them no other
// way.

static LinkRef* ReciprocatingRef(const LinkRef* ref)
{
    const QuadChar type = ref->GetReciprocatingLinkRefTypeForGoodBadState();
    return type && ref->GetRefee() ? FindLinkRefInList(ref->GetRefee()->GetRefs(), ref->GetRefer()->Identity(), type, false) : nullptr;
}

static MgErr TellGood(OrNull<LinkObj*> end, LinkObj* subObj)
{
    LinkObj* real = end ? end->GetRealLinkObjForErrReport() : nullptr;
    return real ? real->HandleSubObjStateChange(subObj, kLinkObjGood) : kNoErr;
}

// While in scope, no news reaches the refer or passes through the references.
namespace {
class Exclusion {
public:
    Exclusion(LinkObj* refer, LinkRef* ref, LinkRef* reciprocating) : m_refer(refer), m_refs{ref, reciprocating}
    {
        if (m_refer)
            m_refer->SetFlags(kObjRecalcPending);
        for (LinkRef* each : m_refs)
            if (each)
                each->SetFlags(kRefExcluded);
    }
    ~Exclusion()
    {
        if (m_refer)
            m_refer->ClearFlags(kObjRecalcPending);
        for (LinkRef* each : m_refs)
            if (each)
                each->ClearFlags(kRefExcluded);
    }
    Exclusion(const Exclusion&) = delete;
    Exclusion& operator=(const Exclusion&) = delete;

private:
    LinkObj* m_refer;
    LinkRef* m_refs[2];
};
}

static MgErr TellAgain(LinkObj* bad, OrNull<LinkObj*> refer, OrNull<LinkRef*> ref)
{
    LinkRef* reciprocating = ref ? ReciprocatingRef(ref) : nullptr;
    {
        Exclusion exclusion(refer, ref, reciprocating);
        if (MgErr err = bad->TellRefersIAmBad())
            return err;
    }
    if (refer)
        if (MgErr err = refer->HandleSubObjStateChange(bad, kLinkObjGood))
            return err;
    if (!ref)
        return kNoErr;
    MgErr err = TellGood(ref->GetRefer(), bad);
    if (ref->DoesBadReferCauseBadRefee())
        if (MgErr refeeErr = TellGood(ref->GetRefee(), bad))
            err = refeeErr;
    return !err && reciprocating ? TellGood(reciprocating->GetRefer(), bad) : err;
}

MgErr LinkObj::RedoTellRefersThatIAmBad(OrNull<LinkObj*> refer, OrNull<LinkRef*> ref)
{
    static constinit bool running = false;
    if (running) {
        DBG_REPORT(kDWarn, "Recursive calls to RedoTellRefersThatIAmBad are not allowed.");
        return kFailureErr;
    }
    if (!IsSelfBad()) {
        DBG_REPORT(kDWarn, Identity() << " is NOT a bad subObj! Why are we propagating the myth that it is bad?");
        return kNoErr;
    }
    running = true;
    const MgErr err = CodeOf([&] { return TellAgain(this, refer, ref); });
    running = false;
    return err;
}

MgErr LinkObj::RedoTellRefersForEach(const LinkObjSet& objects, OrNull<LinkObj*> refer, OrNull<LinkRef*> ref)
{
    for (LinkObj* object : objects)
        if (MgErr err = object->RedoTellRefersThatIAmBad(refer, ref))
            return err;
    return kNoErr;
}
