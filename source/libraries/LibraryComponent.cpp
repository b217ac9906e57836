/*
 * Passes requests from units, the linker and the server on to libraries through one shared object
 * without state. Callers hand over general link objects or units, so most entries first test for
 * null and for the right type, and answer with a neutral value where nothing fits. Access results
 * travel as plain integers and are turned back into AccessResult where a yes or no is needed.
 */
#include "libraries/LibraryComponent.h"
#include "context/JQContext.h"
#include "libraries/JQLibrary.h"
#include "libraries/LibraryDataItem.h"
#include "libraries/LibraryLoader.h"
#include "libraries/LibraryRefs.h"
#include "loading/containers/PackedLibraryAccess.h"
#include "loading/containers/PackedLibraryFile.h"
#include "units/Gexon.h"

namespace {

// The type test makes the static_cast valid and also accepts classes and other libraries derived
// from JQLibrary. Anything else becomes null.
JQLibrary* AsLibrary(OrNull<LinkObj*> object) { return object && object->InheritsFrom(JQLibrary::kType) ? static_cast<JQLibrary*>(object) : nullptr; }

struct JQLibraryInterface : IJQLibrary {
    // Converted by number, so the interface's Scope and ItemPosition must keep the same values.
    IJQLibrary::Scope GetScopeOfAccessControlledItem(JQLibrary* library, LinkObj* item) override { return IJQLibrary::Scope(library->GetScopeOfAccessControlledItem(*item)); }
    bool NeedsFriendedToReachCommunityScope(JQLibrary* library, LinkObj* accessor) override
    {
        return library->NeedsFriendedToReachCommunityScope(*accessor);
    }
    LinkObj* LinkObjOf(JQLibrary* library) override { return library; }

    int32_t CheckKQAccessScope(OrNull<Gexon*> caller, OrNull<Gexon*> callee) override
    {
        if (!callee)
            return kMayUse;
        // Without a link object there is no library to ask. Both answers allow the call, but
        // kNotControlled tells that the callee does belong to a library.
        if (!callee->m_linkObj)
            return callee->IsInLibrary() ? kNotControlled : kMayUse;
        // A caller without a link object is passed as null and so counts as code outside of all
        // libraries.
        return CheckForAccessControllingLibraryRestrictions(caller ? caller->m_linkObj : nullptr, callee->m_linkObj);
    }
    int32_t CheckForAccessControllingLibraryRestrictions(OrNull<LinkObj*> accessor, OrNull<LinkObj*> object) override
    {
        return JQLibrary::CheckForAccessControllingLibraryRestrictions(accessor, object);
    }

    // Returns the scope under which the library lists the unit.
    int32_t GetScopeOfMember(OrNull<LinkObj*> object, const LinkIdentity& member) override
    {
        JQLibrary* const library = AsLibrary(object);
        const LibraryItem* const item = library ? library->FindKQItem(member) : nullptr;
        // -1 covers a null object, an object that isn't a library and a unit that the library
        // doesn't list.
        return item ? int32_t(item->GetScope()) : -1;
    }
    LibVersion GetVersion(OrNull<LinkObj*> object) override
    {
        const JQLibrary* const library = AsLibrary(object);
        return library ? library->Version() : LibVersion();
    }
    bool HasAdaptiveInplaceness(const PathRef& packedLibrary) override
    {
        // Searched by file name, so the folder in the path plays no part. If no such library is
        // found, or it has no packed file, the answer is false.
        LinkObj* const object = FindLoadedPackedLibrary(packedLibrary.Name(), gMyComputerJQContext);
        const PackedLibraryFile* const file = object ? object->GetPackedFile() : nullptr;
        return file && file->BuildSettings().find("<AdaptiveInplaceness>1<AdaptiveInplaceness/>") != std::string::npos;
    }
    // The leading colons select the free function. Without them the method would call itself, and
    // the same holds for the forwarding methods below.
    bool IsKQHiddenInPackedLibrary(const Gexon* unit) override { return ::IsKQHiddenInPackedLibrary(unit); }
    LinkObj* FindLibraryDataItemLinkObj(MgErr* err, const LinkIdentity& identity, LoadState* load) override
    {
        return ::FindLibraryDataItemLinkObj(err, identity, load);
    }
    const JqVariant* GetItemData(OrNull<const LinkObj*> dataItem) override
    {
        // Null means either that this isn't a data item or that the item has no value.
        return dataItem && dataItem->InheritsFrom(LibraryDataItemLinkObj::kType) ? static_cast<const LibraryDataItemLinkObj*>(dataItem)->GetItemData() : nullptr;
    }
    MgErr LoadPackedLibraryFor(const LinkIdentity& packed, LoadState* load, const std::function<bool()>& isThere, OrNull<LinkObjWatcher*> made) override
    {
        return ::LoadPackedLibraryFor(packed, load, isThere, made);
    }
    void DiscardLibrary(LinkObj* library) override { ::DiscardLibrary(library); }
};

}  // namespace

IJQLibrary* GetJQLibraryInterface()
{
    // Initialized at compile time, so it can be used at any moment during startup.
    static constinit JQLibraryInterface libraries;
    return &libraries;
}

bool KQNotInAccessScope(OrNull<Gexon*> caller, OrNull<Gexon*> callee)
{
    // For example, kDeniedPrivate gives true, while kNotControlled gives false, so a call into a
    // library that isn't loaded yet isn't refused.
    return !IsAllowed(AccessResult(GetJQLibraryInterface()->CheckKQAccessScope(caller, callee)));
}
