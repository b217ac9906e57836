// Implements operations that depend on a descriptor's kind. A descriptor that accepts a visitor calls the Visit for
// its own most specific kind, with a read-only reference if it is checked in and a writable one otherwise.
#pragma once
#include "types/core/descriptors/TDKinds.h"
#include "types/core/descriptors/TDR.h"
#include <type_traits>

class ITDVisitor {
public:
    virtual void Visit(const TDR& td) = 0;
#define TD_VISIT(kind, parent) virtual void Visit(const TDR##kind& td) = 0;
    TD_DESCRIPTOR_KINDS(TD_VISIT)
    virtual void Visit(const TDROMId& id) = 0;
    TD_OMID_KINDS(TD_VISIT)
#undef TD_VISIT

    virtual void Visit(TDW& td) = 0;
#define TD_VISIT(kind, parent) virtual void Visit(TDW##kind& td) = 0;
    TD_DESCRIPTOR_KINDS(TD_VISIT)
    virtual void Visit(TDWOMId& id) = 0;
    TD_OMID_KINDS(TD_VISIT)
#undef TD_VISIT

protected:
    ~ITDVisitor() = default;
};

// A visitor that treats each kind like its parent, up to the plain descriptor, and a writable reference like a
// read-only one. It ignores OM ids. Derived visitors must override Visit(const TDR&), and the kinds that they treat
// specially; "using TDVisitor::Visit;" keeps the other overloads callable. To include the parent's treatment, call
// Visit with the reference cast to the parent's type.
class TDVisitor : public ITDVisitor {
public:
    using ITDVisitor::Visit;
#define TD_VISIT(kind, parent)           \
    void Visit(const TDR##kind& td) override; \
    void Visit(TDW##kind& td) override;
    TD_DESCRIPTOR_KINDS(TD_VISIT)
    TD_OMID_KINDS(TD_VISIT)
#undef TD_VISIT
    void Visit(TDW& td) override;
    void Visit(const TDROMId& id) override;
    void Visit(TDWOMId& id) override;

protected:
    ~TDVisitor() = default;
};

// Implements Accept for a kind: TDAcceptAs<TDRCluster, TDWCluster>(this, visitor).
template <class Reader, class Writer> void TDAcceptAs(TDImp* td, ITDVisitor* visitor)
{
    static_assert(std::is_base_of_v<TDR, Reader> && sizeof(Reader) == sizeof(TDR) && std::is_standard_layout_v<Reader>);
    static_assert(std::is_base_of_v<TDW, Writer> && sizeof(Writer) == sizeof(TDW) && std::is_standard_layout_v<Writer>);
    const TDImpPtr held(td);
    if (td->IsCheckedIn())
        return visitor->Visit(Reader(held, true));
    Writer writer(held, true);
    visitor->Visit(writer);
}
