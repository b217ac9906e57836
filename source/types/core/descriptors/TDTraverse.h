// Ready-made visits and predicates for TDImp::TraverseTD, TDR::Traverse and TDW::Traverse.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

// TraverseTD without interest in a replacement.
TDTraverseValue TraverseTDImp(TDImp* td, TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse);

bool TDShouldRecurse_Always(TDImp* td, void* argument);

// Gives take the elements of a container one by one, until it answers false.
template <class Take> void ForEachElement(const TDImp* container, Take takeElement)  // bool takeElement(const TDImp* element)
{
    struct Walk {
        const TDImp* container;
        Take& take;
    } walk{container, takeElement};
    TraverseTDImp(
        const_cast<TDImp*>(container),
        [](TDImp* td, void* data, TDImpPtr*) -> TDTraverseValue {
            const auto& walk = *static_cast<Walk*>(data);
            if (td == walk.container)
                return kTDTraverseOn;
            return walk.take(td) ? kTDTraverseSkip : 1;
        },
        &walk, TDShouldRecurse_Always);
}

bool TDRShouldRecurse_Always(const TDR& td);
OUTSIDE_API bool TDRShouldRecurse_Never(const TDR& td);
bool TDWShouldRecurse_Always(TDW& td);

TDTraverseValue TDSetContextRecursive(TDImp* td, OrNull<void*> context, TDImpPtr* replacement);  // a const JQContext*
TDTraverseValue TDHoldsContextRecursive(TDImp* td, void* boolOut, TDImpPtr* replacement);  // a bool that becomes true
TDTraverseValue TDContainsTypedef(TDImp* td, void* unused, TDImpPtr* replacement);  // 1 at the first typedef
TDTraverseValue TDContainsBooleanTD(TDImp* td, void* unused, TDImpPtr* replacement);  // 1 at the first boolean

// The first context that the descriptor or one inside it belongs to, or null.
const JQContext* TDRGetContextIfAvailable(const TDR& td);
TDTraverseValue TDRGetContextIfAvailableHelper(const TDR& td, void* context);  // a const JQContext*
