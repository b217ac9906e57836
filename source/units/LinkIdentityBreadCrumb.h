// Says in failure reports which unit an operation was busy with.
#pragma once
#include "diagnostics/BreadCrumbs.h"
#include "linker/graph/LinkIdentity.h"

class LinkIdentityBreadCrumb final : public DbgInfoBreadCrumb {
public:
    LinkIdentityBreadCrumb(const char* operation, const LinkIdentity& identity) : m_operation(operation), m_identity(identity) {}
    void Dump(StringOutput* output) const override
    {
        DumpField(output, m_identity.GetPath(), m_identity.GetDelimitedName().c_str(), m_operation);
    }

private:
    const char* m_operation;
    LinkIdentity m_identity;
};
