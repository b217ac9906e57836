#include "libraries/LibraryDocItems.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "libraries/JQLibrary.h"
#include "linker/graph/LinkIdentityBreadCrumb.h"
#include "linker/graph/LoadState.h"
#include "units/Gexon.h"
#include <utility>

// -- References

LibraryDocItem::~LibraryDocItem() { RemoveLinkRef(); }

void LibraryDocItem::RemoveLinkRef()
{
    if (LibraryLinkRef* const ref = std::exchange(m_linkRef, nullptr))
        (void)ref->RemoveRecurse();  // asks this item to forget the reference, which it has done already
}

void LibraryDocItem::ForgetLinkRef(const LibraryLinkRef* ref)
{
    if (m_linkRef == ref)
        m_linkRef = nullptr;
}

const LinkIdentity& LibraryDocItem::GetIdentity() const
{
    static const LinkIdentity kNone;
    return m_linkRef ? m_linkRef->Identity() : kNone;
}

LinkObj* LibraryDocItem::LibraryLinkObj() const { return OwningLibrary(); }

MgErr LibraryDocItem::CompleteLinkRef(LoadState* load, LibraryLinkRef* ref)
{
    m_linkRef = ref;  // if the reference is merged into another, the item is told
    const LinkRefWatcher watcher(ref);
    const MgErr err = LinkRef::CompleteCreation(ref, load, false);
    if (!err && watcher.Get())
        (void)ref->PossiblyLoadRefeeIfReferComplete(load);
    return err;
}

MgErr LibraryFileItem::InitLinkRef(LoadState* load, const LinkIdentity& identity)
{
    return CodeOf([&] {
        const QualifiedName name = NameInLibrary(OwningLibrary()->Identity().GetName(), identity.FileName());
        return LibraryDocItemOf::InitLinkRef(load, LinkIdentity::LinkIdentityRenamed(identity, name));
    });
}

LibrarySubLibItem::LibrarySubLibItem(JQLibrary* library, const _GUID& guid, Scope scopeOrNone) : LibraryDocItemOf(library, guid)
{
    (void)SetScope(scopeOrNone ? scopeOrNone : kPublic);  // the item is in no folder yet
}

MgErr PropertyKQItem::InitLinkRef(LoadState*, const LinkIdentity& identity)
{
    DBG_REPORT(kDWarnInternal, "Add your own linkref here for [loading] " << identity);
    return kArgErr;
}

// -- Units

Gexon* LibraryAbstractKQItem::GetKQ(bool load, bool search)
{
    LibraryLinkRef* const ref = GetLinkRef();
    if (ref && !ref->GetRefee() && load) {
        ScopedLoadState state(GetIdentity(), search ? LoadStateFlags::kNone : LoadStateFlags::kNoSearch, true, 1, gLoadState);
        (void)ref->LoadRefee(state.Get());
    }
    return GetLinkRef() && GetLinkRef()->GetRefee() ? GetKQFromLinkObj(GetLinkRef()->GetRefee()) : nullptr;
}

// -- Deletion

MgErr LibraryDocItem::Delete(bool loadIfMissing)
{
    JQLibrary* const library = OwningLibrary();
    const LibraryHold hold(library);
    const bool wasMissing = !m_linkRef || !m_linkRef->GetRefee();
    const MgErr err = LibraryItem::Delete(loadIfMissing);
    return err || !wasMissing ? err : library->TestIfSelfChangedGoodBadState();
}

MgErr LibraryAbstractKQItem::Delete(bool loadIfMissing)
{
    // Tells a member that is in memory that it has left the library.
    const bool isWaiting = GetLinkRef() && !GetLinkRef()->GetRefee();
    if (!isWaiting || !FindOriginalKQByIdentity(GetIdentity()))
        (void)GetKQ(loadIfMissing);
    return LibraryDocItem::Delete(loadIfMissing);
}

MgErr PropertyKQItem::Delete(bool loadIfMissing)
{
    JQLibrary* const library = OwningLibrary();
    const LibraryHold hold(library);
    const MgErr err = LibraryAbstractKQItem::Delete(loadIfMissing);
    (void)library->TestIfSelfChangedGoodBadState();
    return err;
}
