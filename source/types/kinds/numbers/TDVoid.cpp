/*
 * Makes the shared void descriptor and lets void convert only to void.
 */
#include "types/kinds/numbers/TDVoid.h"
#include "core/DebugStream.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDVisitor.h"

const TDR& GetVoidTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRVoid(nullptr); });
}

void TDVoidImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRVoid, TDWVoid>(this, visitor); }

MgErr TDVoidImp::CopyDataConvertCore(const TDImp* destinationTD, const void*, void*, int32_t) const
{
    // Succeeds without touching either pointer, as void has no data; other destinations give a
    // warning and kArgErr.
    if (destinationTD->IsVoid())
        return kNoErr;
    DBG_REPORT(kDWarn, "CopyDataConvert:  cannot convert void type to non void type");
    return kArgErr;
}
