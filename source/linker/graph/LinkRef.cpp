/*
 * Manages a reference's entry in the link table and in its refer's list, and answers questions
 * about its refee. The identity is settled first, because the table lists the reference under it.
 * Once a refee is bound, name and path come from the refee instead of the stored identity.
 */
#include "linker/graph/LinkRef.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkTable.h"

LinkRefList LinkRef::mgPropTypeTheseAfterPatch;

LinkRef::LinkRef(const LinkIdentity& refeeIdentity, LinkObj* refer) : m_refer(refer), m_identity(refeeIdentity)
{
    if (!m_identity.GetContext())
        DBG_REPORT(kDPrintf, "creating LinkRef(" << m_identity << ") with no context");
    ResolveRelativeRefeePath(refer);
    AddToLinkTable();
    try {
        refer->LinkMyRef(this);
    } catch (...) {
        // The destructor doesn't run when this constructor throws, so the table entry must be
        // removed here.
        RemoveFromLinkTable();
        throw;
    }
}

// Makes a saved path absolute, which is relative to the refer's file. A bare file name stays as it is: it means that the folder is unknown.
void LinkRef::ResolveRelativeRefeePath(LinkObj* refer)
{
    const ConstPath relative = m_identity.GetPath();
    if (!relative || !relative->IsOfType(PathRef::kRelative) || FDepth(relative) <= 1)
        return;
    PathRef absolute(PathRef::kAbsolute);
    // If the paths can't be joined or the result can't be made absolute, the identity keeps its
    // relative path.
    if (FAddPath(refer->GetPath(), relative, &absolute) || (!FIsAbsPath(&absolute) && FSetPathType(&absolute, kAbsPathCode)))
        return;
    OrThrow(m_identity.SetPathOrEmpty(&absolute));
}

LinkRef::~LinkRef()
{
    if (HasFlags(kRefIncomplete))
        DBG_REPORT(kDWarn, "never called complete for " << m_identity);
    if (m_inLinkTable) {  // true only if a derived class's constructor has failed
        RemoveFromLinkTable();
        m_refer->UnlinkMyRef(this);
    }
    LinkWatcher<LinkRef>::ClearAll(m_watchers);
}

const QualifiedName& LinkRef::Name() const { return (GetRefee() ? GetRefee()->Identity() : m_identity).GetName(); }
ConstPath LinkRef::GetPath() const { return GetRefee() ? GetRefee()->GetPath() : m_identity.GetPath(); }

int32_t LinkRef::CheckLinkErrs(OrNull<LinkObj*> refee)
{
    if (!refee)
        refee = GetRefee();
    if (!refee)
        DBG_REPORT(kDWarn, "Linkref has a null refee.");
    // A missing refee counts as an error. The result is stored in a flag, which the refer's own
    // CheckLinkErrs reads later.
    const int32_t errors = refee ? refee->CheckLinkErrs() : 1;
    errors ? SetFlags(kRefLinkError) : ClearFlags(kRefLinkError);
    return errors;
}

bool LinkRef::BothEndsInRenamePreflight() const
{
    // Aliases are replaced by the objects that they stand for. An unbound refee, or an alias whose
    // object was deleted, gives false.
    const auto follows = [](LinkObj* end) {
        LinkObj* real = end ? end->GetRealLinkObj() : nullptr;
        return real && real->HasFlags(kObjRenameFollower);
    };
    return follows(GetRefer()) && follows(GetRefee());
}
