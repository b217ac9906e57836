#include "types/core/descriptors/ReleaseData.h"
#include "types/core/descriptors/TDTraverse.h"

bool HoldsObjects(const TDR& type)
{
    const auto isObject = [](TDImp* td, void*, TDImpPtr*) -> TDTraverseValue { return td->IsUDClassInst(); };
    return type && TraverseTDImp(type.GetTDImpPtr().Get(), isObject, nullptr, TDShouldRecurse_Always);
}

void EmptyDatum(const TDR& type, void* datum)
{
    if (datum)
        (void)type.DeflateDatum(datum, !HoldsObjects(type));  // what is only emptied gets its default
}
