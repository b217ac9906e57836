#include "components/IKQLinkerCallbacks.h"
#include "core/DebugStream.h"
#include "linker/graph/LinkRef.h"
#include "links/external/DSToExtFuncLinkRef.h"
#include "links/units/KQToKQBaseLinkRef.h"
#include "loading/LoadSteps.h"

constexpr QuadChar kBaseRefs = kLinkBaseType, kExternalFunctionRefs = DSToExtFuncLinkRef::kType;

// Bad references count only when all are there.
namespace {
class LoadingRefsScope {
public:
    explicit LoadingRefsScope(Gexon* unit) : m_unit(unit) { m_unit->m_flags5 |= kKQLoadingRefs; }
    ~LoadingRefsScope() { m_unit->m_flags5 &= ~kKQLoadingRefs; }

private:
    Gexon* m_unit;
};
}  // namespace

static void MarkBadRefs(Gexon* unit)
{
    MarkBadKQRefs(unit, unit->m_linkObj, kBaseRefs);
    MarkBadKQRefs(unit, Component<IKQLinkerCallbacks>::Get().GetLinkObj(unit->m_execution.dataBlock), kExternalFunctionRefs);
}

static bool IsOnIllegalCircle(LinkObj* object)
{
    for (LinkRefIterator refs(object->GetRefs(), KQToXLinkRef::kType); refs.More(); refs.Next())
        if (static_cast<KQToXLinkRef*>(refs.Current())->ClosesIllegalCircle())
            return true;
    return false;
}

MgErr LoadKQRefs(Gexon* unit, LoadState* load)
{
    LinkObj* const object = unit->m_linkObj;
    if (!object)
        return kNoErr;
    {
        const LoadingRefsScope loading(unit);
        (void)object->LoadRefees(load, true, 0);  // what is missing makes the unit bad, not the load
    }
    MarkBadRefs(unit);
    return object->RecalculateGoodBadState();
}

void MarkBadKQRefs(Gexon* unit, LinkObj* object, QuadChar refType)
{
    if (!object || unit->m_flags5 & kKQLoadingRefs || unit->m_persistFlags1 & kKQBadSubKQLink)
        return;
    for (LinkRefIterator refs(object->GetRefs(), refType); refs.More(); refs.Next())
        if (refs.Current()->PatchStatusBad()) {
            unit->m_persistFlags1 |= kKQBadSubKQLink;
            return;
        }
}

void RecheckKQBaseRefs(Gexon* unit, bool quiet)
{
    auto* const object = static_cast<KQLinkObj*>(unit->m_linkObj);
    if (!object || unit->m_flags5 & kKQLoadingRefs || object->IsOutdated())
        return;
    const KQPersistFlags1 before = unit->m_persistFlags1;
    unit->m_persistFlags1 &= ~kKQBadSubKQLink;
    MarkBadRefs(unit);
    if (before & kKQBadSubKQLink && !(unit->m_persistFlags1 & kKQBadSubKQLink) && IsOnIllegalCircle(object))
        unit->m_persistFlags1 |= kKQBadSubKQLink;
    if (!quiet && unit->m_persistFlags1 != before)
        (void)object->TestIfSelfChangedGoodBadState(nullptr);
}

void ReportLoadFailure(const LinkIdentity& identity, LoadError error, const std::string& why)
{
    DBG_REPORT(kDPrintf, "can't load kq:" << identity << ", error code= " << DbgFmtHex(error.load) << ", mgerr= " << error.system << ", " << why.c_str());
}
