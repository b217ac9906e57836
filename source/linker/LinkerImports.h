// What the linker asks of components that lie above it or beside it, with the answers of an engine without them.
// The interfaces of server, editor, host, panels and classes lie in headless/interfaces, those of contexts and paths in
// context. All are called on the linker's thread.
#pragma once
#include "headless/interfaces/Component.h"
#include "headless/interfaces/Forward.h"
#include "headless/interfaces/IGexon.h"
#include "headless/interfaces/IJQArchive.h"

class JQLibrary;
class LoadState;
class LinkRef;
class PathRef;

// A loader that reads files ahead on other threads. This engine loads on one thread.
class IMultiThreadLoad {
public:
    constexpr virtual ~IMultiThreadLoad() = default;
    virtual int32_t DoingMultiThreadLoad() { return 0; }
    virtual void FileWillBeLoaded(const PathRef*, JQContext*, int32_t, void** cookie) {}  // null path: the batch ends
    virtual bool HasFileCacheOpenedFile(const PathRef*) { return false; }
};

// Shows how far a load is. The delay is in milliseconds, -1: never. The result goes to UninstallLoadProgressProc.
class IProgressProc {
public:
    constexpr virtual ~IProgressProc() = default;
    virtual int32_t InstallLoadProgressProc(int32_t delay) { return 0; }
    virtual void UninstallLoadProgressProc(int32_t) {}
};

// Projects: they may refuse that everything is closed, and close each object in their own way.
class IProject {
public:
    constexpr virtual ~IProject() = default;
    virtual MgErr MayCloseAll(bool, bool, bool project) { return kNoErr; }
    virtual void CloseLinkObj(LinkObj*, bool, bool) {}
};

// Libraries.
class IJQLibrary {
public:
    constexpr virtual ~IJQLibrary() = default;
    enum Scope : int32_t { kPublic = 0, kCommunity = 3, kNoAccess = 4 };
    virtual int32_t GetScopeOfAccessControlledItem(JQLibrary*, LinkObj* item) { return kPublic; }
    virtual bool NeedsFriendedToReachCommunityScope(JQLibrary*, LinkObj* accessor) { return false; }
    virtual LinkObj* LinkObjOf(JQLibrary*) { return nullptr; }
};
