// Ready-made visits and predicates for TDImp::TraverseTD, TDR::Traverse and TDW::Traverse.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

// Calls TraverseTD for callers that don't use the replacement.
TDTraverseValue TraverseTDImp(TDImp* td, TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse);

bool TDShouldRecurse_Always(TDImp* td, void* argument);

// Calls takeElement for each element of a container, until a call returns false.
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
CPP_API bool TDRShouldRecurse_Never(const TDR& td);
bool TDWShouldRecurse_Always(TDW& td);

TDTraverseValue TDSetContextRecursive(TDImp* td, OrNull<void*> context, TDImpPtr* replacement);  // `context` is a const JQContext*
// `boolOut` points to a bool, which is set to true if a descriptor holds a context.
TDTraverseValue TDHoldsContextRecursive(TDImp* td, void* boolOut, TDImpPtr* replacement);
TDTraverseValue TDContainsTypedef(TDImp* td, void* unused, TDImpPtr* replacement);  // returns 1 at the first typedef
TDTraverseValue TDContainsBooleanTD(TDImp* td, void* unused, TDImpPtr* replacement);  // returns 1 at the first boolean

// Returns the first context found in the descriptor and those inside it, or null.
const JQContext* TDRGetContextIfAvailable(const TDR& td);
// `context` points to a const JQContext*, which is set to the first context found.
TDTraverseValue TDRGetContextIfAvailableHelper(const TDR& td, void* context);
