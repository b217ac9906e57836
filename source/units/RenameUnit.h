// A program unit gets another name, with its data space, its clones, and whatever refers to it. Main thread.
#pragma once
#include "linker/graph/LinkIdentity.h"
#include "platform/OutsideApi.h"

class Gexon;

// The flag reaches the references and the clones, which may tell what kind of rename it is.
void ChangeKQName(Gexon* unit, const LinkIdentity& newIdentity, Bool32 onlyFlagged, int32_t unused);
// The new name replaces the last part; the unit stays in its library.
void ChangeKQNameByName(Gexon* unit, const std::string& newName, OrNull<ConstPath> newPath, bool onlyFlagged, int32_t unused);
OUTSIDE_API void ChangeKQNameWrapper(uint32_t unitRef, const std::string& newName, OrNull<ConstPath> newPath);  // of a client
OUTSIDE_API void SyncKQLinkObjNames(Gexon* unit);  // after somebody has given the unit another identity: its link objects follow
LinkIdentity MakeRenamedKQIdentity(Gexon* unit, const std::string& newName, OrNull<ConstPath> newPath);
