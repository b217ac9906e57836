// Clones: a reentrant unit has one for each place that calls it, so that the calls can run side by side. A clone shares its
// original's code and types, and has a data space of its own behind the original's. It is named by its original and a
// number, which its place keeps as long as it is known. Main thread.
#pragma once
#include "units/Gexon.h"

using CallPlace = int32_t;  // tells a caller's places apart: any number but 0; below 0, the place is only for a while

class DSLinkObj;
class IJQClone;
class JQDataReader;

// A place that calls a reentrant unit, and the clone that belongs to it.
struct KQNameMap {
    KQNameMap() = default;
    KQNameMap(const LinkIdentity& whoCalls, int32_t itsCallerCloneNumberOrNone, CallPlace itsNode)
        : callerCloneNumber(itsCallerCloneNumberOrNone), node(itsNode), caller(whoCalls)
    {
    }

    bool patched = false;           // the caller uses the clone now
    int32_t cloneNumber = 0;
    int32_t callerCloneNumber = 0;  // 0: the caller is no clone
    int32_t node = 0;               // the place within the caller; negative: only for a while
    LinkIdentity caller;            // of its original
    Gexon* cachedClone = nullptr;   // kept while nobody uses it
};
using KQNameMapList = GenericList<KQNameMap*>;

// -- Clones for places

// The clone for a place: the one that was kept for it, or a new one. The object is that of the original's data space; null:
// it is looked up. Null: there was no memory, or the unit can't be cloned.
Gexon* NewCloneKQ(Gexon* original, const LinkIdentity& caller, int32_t callerCloneNumberOrNone, CallPlace node, OrNull<DSLinkObj*> object,
                  bool preallocated);
// The place uses its clone no more. cacheClone is kept for it, and belongs to the name map from now on; null: the caller
// disposes of the clone. A place without clone is forgotten if it was only for a while, or with forget.
void UnpatchCloneName(Gexon* original, int32_t cloneNumber, const LinkIdentity& caller, int32_t callerCloneNumberOrNone, CallPlace node,
                      OrNull<Gexon*> cloneGivenAway, bool forget);
void PurgeNameMap(Gexon* original, bool onlyClones);  // forgets places that use no clone, or only what is kept for them
void ForgetNameMap(Gexon* original);                  // the end of it

// A place of the caller has the clone from now on; null: none has.
void GiveCloneTo(Gexon* clone, OrNull<Gexon*> caller);
void UnlistCalledClones(Gexon* caller);  // it ends

// -- Names

void RenameClones(Gexon* original, Bool32 onlyFlagged);  // after their original
void CallerNameHasChanged(Gexon* original, const LinkIdentity& oldCaller, const LinkIdentity& newCaller);

// Places keep their numbers in the unit's file. Without them there, nothing happens. kCorruptErr, kMemErr: the unit has none.
[[nodiscard]] MgErr LoadCloneNames(Gexon* unit, LoadInstrumentSource* source);
[[nodiscard]] MgErr UnflattenNameMap(std::unique_ptr<KQNameMapList>* emptyMap, JQDataReader* reader, const LinkIdentity& unit);
// The places that a development host knows, instead of those of the unit; what is left in the map is deleted. kFailureErr: it lacks or
// renumbers one whose clone is in use, and nothing changes.
[[nodiscard]] MgErr MergeNameMapFromHost(std::unique_ptr<KQNameMapList> newMap, Gexon* original);

// -- Reentrancy

void ReCloneAfterCompile(Gexon* unit);   // a unit that can be cloned now, and should be, becomes reentrant
void DropReentrantClones(Gexon* unit);   // and is it no more, until then

// -- What the kinds call for every clone: flags, types, data space, link object, test set

[[nodiscard]] MgErr CloneKQInit(Gexon* original, Gexon* clone, int32_t cloneNumber);
void CloneKQUninit(Gexon* clone);
void KeepDataForClones(DataSpace* dataSpace);  // before a reentrant unit runs itself

IJQClone* GetJQCloneInterface();         // the component
