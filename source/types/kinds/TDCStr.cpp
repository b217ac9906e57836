/*
 * Each Accept presents its string type to the visitor as its own kind.
 */
#include "types/kinds/TDCStr.h"
#include "types/core/TDVisitor.h"

void TDCStrImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRCStr, TDWCStr>(this, visitor); }
void TDPStrImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRPStr, TDWPStr>(this, visitor); }
