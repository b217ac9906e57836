// The loaded library that a name or a unit belongs to. Main thread.
#pragma once
#include "components/Forward.h"
#include <memory>
#include <string>

class LinkIdentity;
class LinkObj;
struct RenamedLibrary;

LinkObj* FindLoadedPackedLibrary(const std::string& library, OrNull<JQContext*> context);  // by its file's name
bool IsKQHiddenInPackedLibrary(const Gexon* unit);                                 // it lies in one, and isn't exported
// What readers of types and data in a member's file need; null: it lies in no library that was renamed. Throws what opening one met.
std::shared_ptr<const RenamedLibrary> FindRenamedLibraryAround(const LinkIdentity& member);
