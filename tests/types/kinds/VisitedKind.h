// Returns which function of a visitor a type or an OM id calls: "String", or "String writable".
#pragma once
#include "types/core/descriptors/TDVisitor.h"
#include <string>

class VisitedKind : public TDVisitor {
public:
    using TDVisitor::Visit;
#define TD_VISIT(kind, parent)                                           \
    void Visit(const TDR##kind&) override { m_seen = #kind; }            \
    void Visit(TDW##kind&) override { m_seen = #kind " writable"; }
    TD_DESCRIPTOR_KINDS(TD_VISIT)
    TD_OMID_KINDS(TD_VISIT)
#undef TD_VISIT
    void Visit(const TDR&) override { m_seen = "any"; }

    template <class Reference> static std::string Of(const Reference& visited)
    {
        VisitedKind visitor;
        visited.Accept(&visitor);
        return visitor.m_seen;
    }

private:
    std::string m_seen;
};
