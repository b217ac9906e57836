// The name map of a reentrant unit: the places that call it, sorted by caller. Only for the files about clones.
#pragma once
#include "units/clones/KQClones.h"

// Compares two places and returns -1, 0 or 1: first by caller (ignoring its path), then by the caller's clone number,
// then by node, and if withNumber is set also by clone number.
int32_t KQNMCallerKQAndNodeCompare(const KQNameMap& a, const KQNameMap& b, bool withNumber);
// Returns the place's index, or the complement of the index where it belongs. Ignores the clone number unless
// `byNumber`.
int32_t FindPlace(const KQNameMapList& map, const KQNameMap& place, bool byNumber = false);
void SortNameMap(KQNameMapList* map);
KQNameMapList& NameMapOf(Gexon* original);             // throws std::bad_alloc
void DisposeCachedClone(KQNameMap* place);             // does nothing if the place keeps no clone
void ForgetPlace(Gexon* original, KQNameMapList* map, int32_t index);  // also disposes of the clone kept for the place
void CountCloneNumber(Gexon* original, int32_t number, bool isTaken);  // call when a clone or place gets or loses its number
