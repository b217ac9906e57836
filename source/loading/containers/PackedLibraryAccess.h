// Files inside packed libraries, as if they lay on the disk; and the loaded library that a name, an identity or a unit
// belongs to. Of a loaded library the open file answers, of others it is opened for the one question. Main thread.
#pragma once
#include "headless/interfaces/Forward.h"
#include "loading/containers/PackedLibraryFile.h"

class LinkObj;

LinkObj* FindLoadedPackedLibrary(const std::string& library, JQContext* context);  // by its file's name
LinkObj* IsIdentityInPackedLibrary(const LinkIdentity& identity);
LinkObj* GetPackedLibraryOfKQ(const Gexon* unit);  // the unit may be null
bool IsKQHiddenInPackedLibrary(const Gexon* unit);  // it lies in one, and isn't exported

// Each answers kArgErr for a path that isn't absolute or runs into no packed library, kNotFoundErr for a file that isn't
// there. An identity's file is found by its name, too.
[[nodiscard]] MgErr FileInJQLibp(const PathRef& path);
// kNotFoundErr also when a library of that name is loaded from elsewhere. The library's own path opens nothing: kNoErr.
[[nodiscard]] MgErr ROpenFileUseContainer(const PathRef& path, JQContext* context, ConstPath destination, bool asBytes, ContainedData* out);
[[nodiscard]] MgErr ROpenFileUseContainerForIdentity(const LinkIdentity& identity, ConstPath destination, bool asBytes, ContainedData* out);
[[nodiscard]] MgErr JQLibpGetFileInfo(const PathRef& path, CFInfoRec* info, JQContext* context);
[[nodiscard]] MgErr JQLibpGetFileInfoForIdentity(const LinkIdentity& identity, CFInfoRec* info);
