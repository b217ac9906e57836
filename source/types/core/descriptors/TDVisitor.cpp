#include "types/core/descriptors/TDVisitor.h"

// A reference is one word whatever its kind; TDAcceptAs sees to it. So one of a kind serves as one of its
// parent, and a writable one as a read-only one, without a copy and without this file knowing the kinds.
#define TD_VISIT(kind, parent)                                                                                \
    void TDVisitor::Visit(const TDR##kind& td) { Visit(reinterpret_cast<const TDR##parent&>(td)); } \
    void TDVisitor::Visit(TDW##kind& td) { Visit(reinterpret_cast<const TDR##kind&>(td)); }
TD_DESCRIPTOR_KINDS(TD_VISIT)
TD_OMID_KINDS(TD_VISIT)
#undef TD_VISIT

void TDVisitor::Visit(TDW& td) { Visit(td.View()); }
void TDVisitor::Visit(const TDROMId&) {}
void TDVisitor::Visit(TDWOMId& id) { Visit(reinterpret_cast<const TDROMId&>(id)); }
