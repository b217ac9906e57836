#include "types/kinds/texts/TDCStr.h"
#include "types/core/descriptors/TDVisitor.h"

void TDCStrImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRCStr, TDWCStr>(this, visitor); }
void TDPStrImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRPStr, TDWPStr>(this, visitor); }
