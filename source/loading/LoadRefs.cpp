#include "core/DebugStream.h"
#include "linker/graph/LinkObj.h"
#include "loading/LoadSteps.h"
#include "units/graph/BadRefs.h"

// While in scope, bad references aren't judged yet: they count only when all references are loaded.
namespace {
class LoadingRefsScope {
public:
    explicit LoadingRefsScope(Gexon* unit) : m_unit(unit) { m_unit->m_flags5 |= kKQLoadingRefs; }
    ~LoadingRefsScope() { m_unit->m_flags5 &= ~kKQLoadingRefs; }

private:
    Gexon* m_unit;
};
}  // namespace

MgErr LoadKQRefs(Gexon* unit, LoadState* load)
{
    LinkObj* const object = unit->m_linkObj;
    if (!object)
        return kNoErr;
    {
        const LoadingRefsScope loading(unit);
        (void)object->LoadRefees(load, true, 0);  // what is missing makes the unit bad, not the load
    }
    RecheckKQBaseRefs(unit, true);  // while they were loaded, calls may have seemed to go in circles
    return object->RecalculateGoodBadState();
}

void ReportLoadFailure(const LinkIdentity& identity, LoadError error, const std::string& why)
{
    DBG_REPORT(kDPrintf, "can't load kq:" << identity << ", error code= " << DbgFmtHex(error.load) << ", mgerr= " << error.system << ", " << why.c_str());
}
