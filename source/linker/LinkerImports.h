// What the linker asks of components that lie above it or beside it, with the answers of an engine without them.
// The interfaces of server, editor, host, panels and classes lie in components, those of units and paths in
// context. All are called on the linker's thread.
#pragma once
#include "components/Forward.h"
#include "components/IGexon.h"
#include "components/IJQArchive.h"
#include "context/ILinker.h"
#include "linker/saved/SaveInfo.h"
#include <functional>

class DSLinkObj;
class JQLibrary;
class JqVariant;
class LinkObjWatcher;
class LoadState;

// Shows how far a load is. The delay is in milliseconds, -1: never. The result goes to UninstallLoadProgressProc.
class IProgressProc {
public:
    // What somebody who watches wants. Looking for a file, kEndSearch and kBrowse end only that.
    enum Answer : int32_t { kGoOn = 1, kEndSearch = 3, kBrowse = 4, kCancelLoad = 5, kEndLoad = 6 };
    virtual int32_t InstallLoadProgressProc(int32_t delayMsOrNever) { return 0; }  // -1: never
    virtual void UninstallLoadProgressProc(int32_t tokenOrNone) {}
    virtual Answer LoadProgress(const std::string& name, OrNull<ConstPath> file, QuadChar fileTypeOrAny) { return kGoOn; }  // any unit: 'KQ* '
    virtual Answer SearchProgress(ConstPath folder, QuadChar fileTypeOrAny) { return kGoOn; }  // any unit: 'KQ* '
};

// Projects: they may refuse that everything is closed, and close each object in their own way.
class IProject {
public:
    virtual MgErr MayCloseAll(const CloseOptions& options) { return kNoErr; }
    virtual void CloseLinkObj(LinkObj* object, const CloseOptions& options) {}
};

// Script nodes run in servers of their own.
class IScriptServers {
public:
    // Makes the link object of that server, unless there is one.
    virtual MgErr LoadScriptDLLObj(const LinkIdentity& identity, OrNull<LoadState*> load) { return kNotFoundErr; }
};

// Clones carry the names of their original and of who calls them.
class IJQClone {
public:
    // The clone for one place that calls the unit: callerCloneNumberOrNone is the number of the calling clone, else 0; the place's own
    // number tells it from others. Null: none could be made.
    virtual Gexon* NewCloneKQ(Gexon* original, const LinkIdentity& caller, int32_t callerCloneNumberOrNone, int32_t callPlace,
                              OrNull<DSLinkObj*> object, bool preallocated)  // callPlace: any number but 0
    {
        return nullptr;
    }
    // That place uses its clone no more. The clone to keep for it, or null; forget: so is the place itself.
    virtual void UnpatchCloneName(Gexon* original, int32_t cloneNumber, const LinkIdentity& caller, int32_t callerCloneNumberOrNone,
                                  int32_t callPlace, OrNull<Gexon*> cloneGivenAway, bool forget)  // callPlace: any number but 0
    {
    }
    virtual void CallerNameHasChanged(Gexon* original, const LinkIdentity& oldCaller, const LinkIdentity& newCaller) {}
    virtual void RenameClones(Gexon* original, Bool32 onlyFlagged) {}
};

// Libraries.
class IJQLibrary {
public:
    enum Scope : int32_t { kPublic = 0, kCommunity = 3, kNoAccess = 4 };
    virtual Scope GetScopeOfAccessControlledItem(JQLibrary* library, LinkObj* item) { return kPublic; }
    virtual bool NeedsFriendedToReachCommunityScope(JQLibrary* library, LinkObj* accessor) { return false; }
    virtual LinkObj* LinkObjOf(JQLibrary* library) { return nullptr; }
    virtual int32_t ValidateMember(LinkObj* library, Gexon* member) { return 0; }  // 0, or why the library refuses it
    virtual int32_t GetScopeOfMember(OrNull<LinkObj*> library, const LinkIdentity& member) { return -1; }  // -1: no item of it
    virtual int32_t CheckKQAccessScope(OrNull<Gexon*> caller, OrNull<Gexon*> callee) { return 0; }  // 0: it may; 1 to 4: not; 5, 7: nobody knows yet
    virtual LibVersion GetVersion(OrNull<LinkObj*> library) { return {}; }
    // The units of that packed library were compiled for other types than callers outside of it see.
    virtual bool HasAdaptiveInplaceness(const PathRef& packedLibrary) { return false; }
    virtual bool IsKQHiddenInPackedLibrary(const Gexon* unit) { return false; }
    // How the object may be used by the accessor, given the library that controls access to it: 0, or why not; 5, 7: nobody knows yet.
    virtual int32_t CheckForAccessControllingLibraryRestrictions(OrNull<LinkObj*> accessor, OrNull<LinkObj*> object) { return 0; }
    // The link object ('LDLO') of a library's data item, which may load the library. Null: *err says why.
    virtual LinkObj* FindLibraryDataItemLinkObj(MgErr* err, const LinkIdentity& identity, LoadState* load)
    {
        *err = kNotFoundErr;
        return nullptr;
    }
    virtual const JqVariant* GetItemData(OrNull<const LinkObj*> dataItem) { return nullptr; }  // null: an empty variant
    // Loads a packed library for the sake of one of its members. If isThere() doesn't find that, the library goes again.
    virtual MgErr LoadPackedLibraryFor(const LinkIdentity& packed, LoadState* load, const std::function<bool()>& isThere, OrNull<LinkObjWatcher*> made)
    {
        return kNotFoundErr;
    }
    virtual void DiscardLibrary(LinkObj* library) {}  // one that has just been loaded, and isn't whole
};
