// Clones: a reentrant unit has one for each place that calls it, so that the calls can run at the same time. A clone
// shares the code and types of its original, and its own data space is chained behind the original's. Its name is the
// original's name and a number, which belongs to the calling place as long as that place is known. Main thread.
#pragma once
#include "units/Gexon.h"

class DSLinkObj;
class IJQClone;
class JQDataReader;

// A place that calls a reentrant unit, and the clone that belongs to it.
struct KQNameMap {
    KQNameMap() = default;
    KQNameMap(const LinkIdentity& whoCalls, int32_t itsCallerCloneNumberOrNone, int32_t itsNode)
        : callerCloneNumber(itsCallerCloneNumberOrNone), node(itsNode), caller(whoCalls)
    {
    }

    bool patched = false;           // the caller is using the clone now
    int32_t cloneNumber = 0;
    int32_t callerCloneNumber = 0;  // 0: the caller is no clone
    int32_t node = 0;               // the place within the caller; negative: temporary
    LinkIdentity caller;            // the caller, or its original if it is a clone
    Gexon* cachedClone = nullptr;   // a clone kept for the next use of the place
};
using KQNameMapList = GenericList<KQNameMap*>;

// -- Clones for places

// Returns the clone for a place: the one that was kept for it, or a new one. `object` belongs to the original's data
// space; if null, it is looked up. Returns null if there is no memory or the unit can't be cloned.
Gexon* NewCloneKQ(Gexon* original, const LinkIdentity& caller, int32_t callerCloneNumberOrNone, int32_t node, OrNull<DSLinkObj*> object,
                  bool preallocated);
// Call when a place stops using its clone. A clone passed in cloneGivenAway is kept for the place and belongs to the
// name map from then on; if that is null, the caller disposes of the clone. A place for which no clone is kept is
// forgotten if it is temporary, or if `forget` is set.
void UnpatchCloneName(Gexon* original, int32_t cloneNumber, const LinkIdentity& caller, int32_t callerCloneNumberOrNone, int32_t node,
                      OrNull<Gexon*> cloneGivenAway, bool forget);
// Forgets all places that use no clone; with onlyClones, only disposes of the clones that are kept for places.
void PurgeNameMap(Gexon* original, bool onlyClones);
void ForgetNameMap(Gexon* original);                  // forgets all places and deletes the map

// Assigns the clone to a caller, whose place uses it from then on; null if no place does.
void GiveCloneTo(Gexon* clone, OrNull<Gexon*> caller);
void UnlistCalledClones(Gexon* caller);  // call before the caller is deleted

// -- Names

void RenameClones(Gexon* original, Bool32 onlyFlagged);  // call after the original was renamed
void CallerNameHasChanged(Gexon* original, const LinkIdentity& oldCaller, const LinkIdentity& newCaller);

// Reads the places and their clone numbers from the unit's file; does nothing if the file has none. After kCorruptErr
// or kMemErr the unit has no places.
[[nodiscard]] MgErr LoadCloneNames(Gexon* unit, LoadInstrumentSource* source);
[[nodiscard]] MgErr UnflattenNameMap(std::unique_ptr<KQNameMapList>* emptyMap, JQDataReader* reader, const LinkIdentity& unit);
// Replaces the unit's places with those that a development host knows. Entries that aren't needed are deleted with
// newMap. Returns kFailureErr, and changes nothing, if newMap lacks a place whose clone is in use, or gives it another
// number.
[[nodiscard]] MgErr MergeNameMapFromHost(std::unique_ptr<KQNameMapList> newMap, Gexon* original);

// -- Reentrancy

void ReCloneAfterCompile(Gexon* unit);   // makes the unit reentrant if that was requested and is possible now
void DropReentrantClones(Gexon* unit);   // ends reentrancy until the next ReCloneAfterCompile

// -- Called for clones of every kind: flags, types, data space, link object, test set

[[nodiscard]] MgErr CloneKQInit(Gexon* original, Gexon* clone, int32_t cloneNumber);
void CloneKQUninit(Gexon* clone);
void KeepDataForClones(DataSpace* dataSpace);  // call before a reentrant unit runs by itself

IJQClone* GetJQCloneInterface();
