// Functions that the linker needs from components above or beside it. The default results are those of an engine
// without the component. The interfaces of server, editor, host, panels and classes are in the folder components,
// those of units and paths in the folder context. All functions are called on the linker's thread.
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

// Displays the progress of a load. Pass the result of InstallLoadProgressProc to UninstallLoadProgressProc.
class IProgressProc {
public:
    // The decision of the user. During a search for a file, kEndSearch and kBrowse end only the search.
    enum Answer : int32_t { kGoOn = 1, kEndSearch = 3, kBrowse = 4, kCancelLoad = 5, kEndLoad = 6 };
    // The display appears after delayMsOrNever milliseconds; -1: never.
    virtual int32_t InstallLoadProgressProc(int32_t delayMsOrNever) { return 0; }
    virtual void UninstallLoadProgressProc(int32_t tokenOrNone) {}
    // 'KQ* ' stands for any unit.
    virtual Answer LoadProgress(const std::string& name, OrNull<ConstPath> file, QuadChar fileTypeOrAny) { return kGoOn; }
    virtual Answer SearchProgress(ConstPath folder, QuadChar fileTypeOrAny) { return kGoOn; }  // 'KQ* ' stands for any unit
};

// Projects. A project can refuse a request to close everything, and closes its objects in its own way.
class IProject {
public:
    virtual MgErr MayCloseAll(const CloseOptions& options) { return kNoErr; }
    virtual void CloseLinkObj(LinkObj* object, const CloseOptions& options) {}
};

// Script nodes run in separate servers.
class IScriptServers {
public:
    // Creates the link object of the server, unless it exists.
    virtual MgErr LoadScriptDLLObj(const LinkIdentity& identity, OrNull<LoadState*> load) { return kNotFoundErr; }
};

// Clones are named after their original and their caller.
class IJQClone {
public:
    // Returns the clone for one place that calls the unit, or null if it couldn't be created. callerCloneNumberOrNone
    // is the number of the calling clone, or 0. callPlace, which isn't 0, distinguishes the places in one caller.
    virtual Gexon* NewCloneKQ(Gexon* original, const LinkIdentity& caller, int32_t callerCloneNumberOrNone, int32_t callPlace,
                              OrNull<DSLinkObj*> object, bool preallocated)
    {
        return nullptr;
    }
    // Called when a calling place no longer uses its clone. cloneGivenAway is a clone to keep for the place, or null.
    // With `forget`, the place itself is deleted, too. callPlace isn't 0.
    virtual void UnpatchCloneName(Gexon* original, int32_t cloneNumber, const LinkIdentity& caller, int32_t callerCloneNumberOrNone,
                                  int32_t callPlace, OrNull<Gexon*> cloneGivenAway, bool forget)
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
    virtual int32_t ValidateMember(LinkObj* library, Gexon* member) { return 0; }  // 0, or the reason why the library refuses the member
    // -1: not a member of the library.
    virtual int32_t GetScopeOfMember(OrNull<LinkObj*> library, const LinkIdentity& member) { return -1; }
    // Returns 0 if the caller may call the callee, 1 to 4 if not, and 5 or 7 if this isn't known yet.
    virtual int32_t CheckKQAccessScope(OrNull<Gexon*> caller, OrNull<Gexon*> callee) { return 0; }
    virtual LibVersion GetVersion(OrNull<LinkObj*> library) { return {}; }
    // Returns whether the units of the packed library were compiled for other types than those that callers outside
    // of it see.
    virtual bool HasAdaptiveInplaceness(const PathRef& packedLibrary) { return false; }
    virtual bool IsKQHiddenInPackedLibrary(const Gexon* unit) { return false; }
    // Returns 0 if the library that controls access to object lets accessor use it, 5 or 7 if this isn't known yet,
    // and otherwise the reason for the refusal.
    virtual int32_t CheckForAccessControllingLibraryRestrictions(OrNull<LinkObj*> accessor, OrNull<LinkObj*> object) { return 0; }
    // Returns the link object ('LDLO') of a data item in a library, which may be loaded for this. Returns null after
    // an error, which is stored in *err.
    virtual LinkObj* FindLibraryDataItemLinkObj(MgErr* err, const LinkIdentity& identity, LoadState* load)
    {
        *err = kNotFoundErr;
        return nullptr;
    }
    virtual const JqVariant* GetItemData(OrNull<const LinkObj*> dataItem) { return nullptr; }  // null: an empty variant
    // Loads a packed library in order to use one of its members. If isThere() returns false afterwards, the member is
    // missing and the library is unloaded again.
    virtual MgErr LoadPackedLibraryFor(const LinkIdentity& packed, LoadState* load, const std::function<bool()>& isThere, OrNull<LinkObjWatcher*> made)
    {
        return kNotFoundErr;
    }
    virtual void DiscardLibrary(LinkObj* library) {}  // discards a library that was just loaded and is incomplete
};
