// Finds a library for whoever refers to it: in memory, with the development host that downloads it, or in its file. Main
// thread.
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

// What a caller may know or want beside the identity.
struct LibraryLoadOptions {
    FileLocator* locator = nullptr;  // finds the file in its own way
    const char* bytes = nullptr;     // the file itself
    uint32_t size = 0;
    ReadLibLinkInfoRec* rec = nullptr;  // only links are read, into an object that nobody else finds
    bool byItself = false;              // without the library that contains it, under the name that it is asked for
    LinkObjWatcher* made = nullptr;     // learns which library has come by this load: the one asked for, or the packed one around it
};

// Null: *err says why. kNotFoundErr: there is none, or it belongs to another library than the identity says. kCorruptErr:
// it is damaged, or failed before in this load. kCancelledErr. kSignatureErr and the codes above: it is refused.
LinkObj* LoadLibraryForRef(MgErr* err, const LinkIdentity& identity, LoadState* load, const LibraryLoadOptions& options = {});

// Loads a packed library for the sake of one of its members. If isThere() doesn't find that, the library goes again.
[[nodiscard]] MgErr LoadPackedLibraryFor(const LinkIdentity& packed, LoadState* load, const std::function<bool()>& isThere, OrNull<LinkObjWatcher*> made);

// For whoever has just loaded a library that isn't whole. It goes at once, a packed one with its members: until the end of the load
// others could find it, and would keep it. Who has waited for it waits again.
void DiscardLibrary(LinkObj* library);

// Makes the libraries of classes. Null: kCorruptErr for all of them.
using NewClassLibraryProc = JQLibrary* (*)(const LinkIdentity& identity, uint32_t version, bool listed, MgErr* err);
extern NewClassLibraryProc gNewClassLibrary;
