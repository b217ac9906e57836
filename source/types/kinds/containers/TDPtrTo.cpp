/*
 * Supplies one shared descriptor of a reference without an element, and the dispatch to visitors.
 */
#include "types/kinds/containers/TDPtrTo.h"
#include "types/core/descriptors/StaticTD.h"

const TDR& GetPtrToTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRPtrTo(nullptr); });
}

void TDPtrToImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRPtrTo, TDWPtrTo>(this, visitor); }
