#include "types/core/descriptors/TDTraverse.h"
#include "types/kinds/containers/TDCluster.h"

TDTraverseValue TraverseTDImp(TDImp* td, TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse)
{
    TDImpPtr replacement;
    return td->TraverseTD(visit, argument, shouldRecurse, &replacement);
}

bool TDShouldRecurse_Always(TDImp*, void*) { return true; }
bool TDRShouldRecurse_Always(const TDR&) { return true; }
bool TDRShouldRecurse_Never(const TDR&) { return false; }
bool TDWShouldRecurse_Always(TDW&) { return true; }

// Traversals with a caller's own procedure, which is given references to the types.

namespace {
struct ReadVisit {
    TDRTraverseProc visit;
    TDRShouldRecurseProc shouldRecurse;
    void* data;
};
struct WriteVisit {
    TDWTraverseProc visit;
    TDWShouldRecurseProc shouldRecurse;
    void* data;
};
}  // namespace

TDTraverseValue TDR::Traverse(TDRTraverseProc visit, OrNull<void*> argument, TDRShouldRecurseProc shouldRecurse) const
{
    if (!m_td)
        return kTDTraverseOn;
    ReadVisit own{visit, shouldRecurse, argument};
    return TraverseTDImp(
        m_td.Get(),
        [](TDImp* td, void* data, TDImpPtr*) {
            const auto* own = static_cast<ReadVisit*>(data);
            return own->visit(TDR(td), own->data);
        },
        &own, [](TDImp* td, void* data) { return static_cast<ReadVisit*>(data)->shouldRecurse(TDR(td)); });
}

TDTraverseValue TDW::Traverse(TDWTraverseProc visit, OrNull<void*> argument, TDWShouldRecurseProc shouldRecurse)
{
    if (!m_td)
        return kTDTraverseOn;
    WriteVisit own{visit, shouldRecurse, argument};
    TDImpPtr replacement;
    const TDTraverseValue result = m_td->TraverseTD(
        [](TDImp* td, void* data, TDImpPtr* replacement) {
            const auto* own = static_cast<WriteVisit*>(data);
            TDW visited{TDImpPtr(td)};
            bool replaced = false;
            const TDTraverseValue result = own->visit(visited, own->data, replaced);
            if (replaced)
                *replacement = visited.GetTDImpPtr();
            return result;
        },
        &own,
        [](TDImp* td, void* data) {
            TDW visited{TDImpPtr(td)};
            return static_cast<WriteVisit*>(data)->shouldRecurse(visited);
        },
        &replacement);
    if (replacement)
        m_td = replacement;
    return result;
}

// Contexts and typedefs

TDTraverseValue TDSetContextRecursive(TDImp* td, OrNull<void*> context, TDImpPtr* replacement)
{
    td->SetContext(static_cast<const JQContext*>(context));
    return kTDTraverseOn;
}

TDTraverseValue TDHoldsContextRecursive(TDImp* td, void* boolOut, TDImpPtr* replacement)
{
    const bool holdsContext = td->IsClust() ? static_cast<const TDClusterImp*>(td)->HasTrait(TDClusterImp::kHoldsContext) : td->HoldsContext();
    if (!holdsContext)
        return td->IsClust() ? kTDTraverseSkip : kTDTraverseOn;
    *static_cast<bool*>(boolOut) = true;
    return 1;
}

TDTraverseValue TDContainsTypedef(TDImp* td, void* unused, TDImpPtr* replacement) { return td->IsTypedef(); }
TDTraverseValue TDContainsBooleanTD(TDImp* td, void* unused, TDImpPtr* replacement) { return td->IsBool(); }

bool TDR::ContainsTypedef() const
{
    return m_td && TraverseTDImp(m_td.Get(), TDContainsTypedef, nullptr, TDShouldRecurse_Always);
}

void TDR::SetContextRecursive(OrNull<const JQContext*> context) const
{
    if (m_td)
        TraverseTDImp(m_td.Get(), TDSetContextRecursive, const_cast<JQContext*>(context), TDShouldRecurse_Always);
}

bool TDR::HoldsContext() const
{
    bool holds = false;
    if (m_td)
        TraverseTDImp(m_td.Get(), TDHoldsContextRecursive, &holds, TDShouldRecurse_Always);
    return holds;
}

TDTraverseValue TDRGetContextIfAvailableHelper(const TDR& td, void* found)
{
    const JQContext* context = td.GetContext();
    if (!context || reinterpret_cast<uintptr_t>(context) == UINTPTR_MAX)
        return kTDTraverseOn;
    *static_cast<const JQContext**>(found) = context;
    return 1;
}

const JQContext* TDRGetContextIfAvailable(const TDR& td)
{
    const JQContext* context = nullptr;
    if (td.HoldsContext())
        td.Traverse(TDRGetContextIfAvailableHelper, &context, TDRShouldRecurse_Always);
    return context;
}
