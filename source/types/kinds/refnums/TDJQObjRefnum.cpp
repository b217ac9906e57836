/*
 * Shows these refnums to visitors as their own kind and leaves the recursion test to the OM id.
 */
#include "types/kinds/refnums/TDJQObjRefnum.h"

void TDJQObjRefnumImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRJQObjRefnum, TDWJQObjRefnum>(this, visitor); }

bool TDJQObjRefnumImp::IsRecursiveType() const { return GetDAZu() && static_cast<const TDJQObjDAZuImp&>(*GetDAZu()).IsRecursiveType(); }
