#include "types/core/descriptors/TDVisitor.h"

// Every reference to a descriptor is one word, whatever its kind; TDAcceptAs checks that. So a reference can be cast to that of
// its parent kind, and a writable one to a read-only one, without a copy and without including the kinds here.
#define TD_VISIT(kind, parent)                                                                                \
    void TDVisitor::Visit(const TDR##kind& td) { Visit(reinterpret_cast<const TDR##parent&>(td)); } \
    void TDVisitor::Visit(TDW##kind& td) { Visit(reinterpret_cast<const TDR##kind&>(td)); }
TD_DESCRIPTOR_KINDS(TD_VISIT)
TD_OMID_KINDS(TD_VISIT)
#undef TD_VISIT

void TDVisitor::Visit(TDW& td) { Visit(td.View()); }
void TDVisitor::Visit(const TDROMId&) {}
void TDVisitor::Visit(TDWOMId& id) { Visit(reinterpret_cast<const TDROMId&>(id)); }
