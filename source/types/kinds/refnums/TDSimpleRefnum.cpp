/*
 * Gives each simple refnum kind its Accept, which passes the visitor typed references.
 */
#include "types/kinds/refnums/TDSimpleRefnum.h"

#define TD_ACCEPT(name, isKind) \
    void TD##name##RefnumImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDR##name##Refnum, TDW##name##Refnum>(this, visitor); }
TD_SIMPLE_REFNUMS(TD_ACCEPT)
#undef TD_ACCEPT
