// Renames a program unit, with its data space, its clones and all references to it. Main thread.
#pragma once
#include "linker/graph/LinkIdentity.h"
#include "platform/OutsideApi.h"

class Gexon;

// `onlyFlagged` tells the references and clones the kind of rename: kRefsFollowFlagged if true, else kRefsFollow (see
// LinkObj::ReferAction).
void ChangeKQName(Gexon* unit, const LinkIdentity& newIdentity, Bool32 onlyFlagged, int32_t unused);
// Replaces the last part of the name; the unit remains in its library.
void ChangeKQNameByName(Gexon* unit, const std::string& newName, OrNull<ConstPath> newPath, bool onlyFlagged, int32_t unused);
CPP_API void ChangeKQNameWrapper(uint32_t unitRef, const std::string& newName, OrNull<ConstPath> newPath);  // for a client's reference
// Gives the unit's link objects its identity. Call after the identity was changed without ChangeKQName.
CPP_API void SyncKQLinkObjNames(Gexon* unit);
LinkIdentity MakeRenamedKQIdentity(Gexon* unit, const std::string& newName, OrNull<ConstPath> newPath);
