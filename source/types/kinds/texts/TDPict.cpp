/*
 * Supplies the shared default picture type, visitor dispatch and a comparison that accepts only
 * pictures and reports differing declared sizes.
 */
#include "types/kinds/texts/TDPict.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDVisitor.h"

const TDR& GetPictTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRPict(nullptr); });
}

void TDPictImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRPict, TDWPict>(this, visitor); }
uint32_t TDPictImp::CmpTD(const TDImp* other, int32_t, uint32_t) const { return CmpOwnKind(other); }
