// Adds to error reports which unit or library the main thread was working on.
#pragma once
#include "diagnostics/BreadCrumbs.h"
#include "linker/graph/LinkIdentity.h"

class LinkIdentityBreadCrumb final : public DbgInfoBreadCrumb {
public:
    LinkIdentityBreadCrumb(const char* labelToKeep, const LinkIdentity& identity) : m_label(labelToKeep), m_identity(identity) {}
    void Dump(StringOutput* output) const override
    {
        const ConstPath path = m_identity.GetPath();
        DumpField(output, path, path ? nullptr : m_identity.GetDelimitedName().c_str(), m_label);
    }

private:
    const char* m_label;
    LinkIdentity m_identity;
};
