// Finds the loaded packed library that a name or a unit belongs to. Main thread.
#pragma once
#include "components/Forward.h"
#include <memory>
#include <string>

class LinkIdentity;
class LinkObj;
struct RenamedLibrary;

LinkObj* FindLoadedPackedLibrary(const std::string& library, OrNull<JQContext*> context);  // by the name of the library's file
bool IsKQHiddenInPackedLibrary(const Gexon* unit);  // whether the unit is a member that the library doesn't export
// Returns what is needed to read types and data from a member's file if its library was renamed, else null. Throws the
// error from opening a library.
std::shared_ptr<const RenamedLibrary> FindRenamedLibraryAround(const LinkIdentity& member);
// Adds the types that the members of a packed library share to a member's file, for code that reads that file alone. Does nothing if the file
// has types, or if the unit is in no packed library. After an error *fileInOut is null.
[[nodiscard]] MgErr AddSharedTypes(const LinkIdentity& unit, UHandle* fileInOut);
