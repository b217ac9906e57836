// Finds libraries for the objects that refer to them: in memory, by a download from the development host, or in a file.
// Main thread.
#pragma once
#include "libraries/project/ProjectInterfaces.h"
#include "linker/graph/LinkIdentity.h"
#include <functional>

class FileLocator;
class JQLibrary;
class LinkObj;
class LinkObjWatcher;
class LoadState;
class ReadLibLinkInfoRec;

// Optional information for loading a library.
struct LibraryLoadOptions {
    FileLocator* locator = nullptr;  // finds the file instead of the default locator
    const char* bytes = nullptr;     // content of the file, if known
    uint32_t size = 0;
    // Only read links, into an object that searches don't find.
    ReadLibLinkInfoRec* rec = nullptr;
    bool byItself = false;              // ignore the containing library, and keep the requested name
    // Receives the library that this load has made: the requested one, or the packed library around it.
    LinkObjWatcher* made = nullptr;
};

// Returns null after an error, with the reason in *err: kNotFoundErr if there is no such library, or if it belongs to
// another library than the identity says; kCorruptErr if the file is damaged, or has failed before in this load;
// kCancelledErr; or kSignatureErr, kNewerVersionErr, kOlderLibraryErr, kOlderPackedLibraryErr or kOtherPlatformErr if
// the library was refused.
LinkObj* LoadLibraryForRef(MgErr* err, const LinkIdentity& identity, LoadState* load, const LibraryLoadOptions& options = {});

// Loads a packed library because one of its members is needed. If isThere() then returns false, the library is unloaded
// again.
[[nodiscard]] MgErr LoadPackedLibraryFor(const LinkIdentity& packed, LoadState* load, const std::function<bool()>& isThere, OrNull<LinkObjWatcher*> made);

// Removes a library that was loaded incompletely, a packed one with its members. It is removed at once, because other
// objects could find it until the end of the load, and would keep it in memory. References to it wait again.
void DiscardLibrary(LinkObj* library);

// Makes class libraries. If gNewClassLibrary is null, loading any class library fails with kCorruptErr.
using NewClassLibraryProc = JQLibrary* (*)(const LinkIdentity& identity, uint32_t version, bool listed, MgErr* err);
extern NewClassLibraryProc gNewClassLibrary;
