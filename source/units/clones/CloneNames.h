// The name map of a reentrant unit: the places that call it, in the order of their callers. For the files about clones.
#pragma once
#include "units/clones/KQClones.h"

// -1, 0 or 1: callers without their paths, then their clones, then the places, and with the number also that.
int32_t KQNMCallerKQAndNodeCompare(const KQNameMap& a, const KQNameMap& b, bool withNumber);
// Without the number unless it is asked for. Negative: the complement of where it belongs.
int32_t FindPlace(const KQNameMapList& map, const KQNameMap& place, bool byNumber = false);
void SortNameMap(KQNameMapList* map);
KQNameMapList& NameMapOf(Gexon* original);             // throws std::bad_alloc
void DisposeCachedClone(KQNameMap* place);             // if it keeps one
void ForgetPlace(Gexon* original, KQNameMapList* map, int32_t index);  // and disposes of what is kept for it
void CountCloneNumber(Gexon* original, int32_t number, bool isTaken);  // a clone or a place has come with it, or gone
