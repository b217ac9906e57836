#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "units/clones/CloneNames.h"
#include "units/clones/CloneNumbers.h"
#include "units/clones/ParallelDS.h"
#include "units/graph/DSLinkObj.h"
#include "units/RenameUnit.h"

// -- The name map

static int32_t Compare(int32_t a, int32_t b) { return a < b ? -1 : a > b; }

int32_t KQNMCallerKQAndNodeCompare(const KQNameMap& a, const KQNameMap& b, bool withNumber)
{
    if (const int32_t callers = a.caller.CompareIgnoringPath(b.caller))
        return callers < 0 ? -1 : 1;
    if (const int32_t clones = Compare(a.callerCloneNumber, b.callerCloneNumber))
        return clones;
    if (const int32_t nodes = Compare(a.node, b.node))
        return nodes;
    return withNumber ? Compare(a.cloneNumber, b.cloneNumber) : 0;
}

int32_t FindPlace(const KQNameMapList& map, const KQNameMap& place, bool byNumber)
{
    return map.BinarySearch(&place, [](const KQNameMap* key, KQNameMap* const* slot, bool withNumber) {
        return KQNMCallerKQAndNodeCompare(*key, **slot, withNumber);
    }, byNumber);
}

void SortNameMap(KQNameMapList* map)
{
    map->Sort([](KQNameMap* const* a, KQNameMap* const* b, bool withNumber) {
        return KQNMCallerKQAndNodeCompare(**a, **b, withNumber);
    }, true);
}

KQNameMapList& NameMapOf(Gexon* original)
{
    if (!original->m_nameMap)
        original->m_nameMap = std::make_unique<KQNameMapList>();
    return *original->m_nameMap;
}

static LinkIdentity CloneIdentity(const Gexon* original, int32_t number)
{
    QualifiedName name = original->m_identity.GetName();
    OrThrow(name.InsertPart(std::to_string(number), name.GetNumParts()));
    return LinkIdentity::LinkIdentityRenamed(original->m_identity, name);
}

static std::unique_ptr<CloneNumbers> CountNumbers(const Gexon* original)
{
    auto numbers = std::make_unique<CloneNumbers>();
    for (const KQNameMap* place : *original->m_nameMap)
        numbers->Take(place->cloneNumber);
    if (original->m_clones)
        for (const Gexon* clone : *original->m_clones)
            numbers->Take(clone->m_clone.number);
    return numbers;
}

static int32_t SmallestFreeNumber(Gexon* original)
{
    if (!original->m_cloneNumbers)
        original->m_cloneNumbers = CountNumbers(original);
    return original->m_cloneNumbers->SmallestFree();
}

void CountCloneNumber(Gexon* original, int32_t number, bool isTaken)
{
    CloneNumbers* const numbers = original->m_cloneNumbers.get();
    const auto count = [=] { isTaken ? numbers->Take(number) : numbers->Release(number); };
    if (numbers && CodeOf(count))
        original->m_cloneNumbers = nullptr;  // without memory for the numbers they are counted again
}

static KQNameMap* PlaceFor(Gexon* original, const KQNameMap& wanted)
{
    KQNameMapList& map = NameMapOf(original);
    const int32_t index = FindPlace(map, wanted);
    if (index >= 0)
        return map.At(index);
    auto place = std::make_unique<KQNameMap>(wanted);
    place->cloneNumber = SmallestFreeNumber(original);
    OrThrow(map.Insert(place.get(), ~index));
    CountCloneNumber(original, place->cloneNumber, true);
    return place.release();
}

// -- Clones that are kept

void DisposeCachedClone(KQNameMap* place)
{
    Gexon* const clone = std::exchange(place->cachedClone, nullptr);
    if (!clone)
        return;
    clone->m_flags3 &= ~kKQCached;
    if (!(clone->m_flags3 & kKQGaveUpHold))
        clone->SetPurgeability(true);
    if (!clone->IsPurgeable())
        DBG_REPORT(kDPrintf, "Get RID of this DAMN KQ!!");
    DisposeParallelDS(clone->m_execution.dataBlock, nullptr);
}

void ForgetPlace(Gexon* original, KQNameMapList* map, int32_t index)
{
    const std::unique_ptr<KQNameMap> place(map->At(index));
    map->Delete(index);
    CountCloneNumber(original, place->cloneNumber, false);
    DisposeCachedClone(place.get());
}

static Gexon* TakeCachedClone(KQNameMap* place)
{
    Gexon* const clone = std::exchange(place->cachedClone, nullptr);
    if (!clone)
        return nullptr;
    if (!(clone->m_flags3 & kKQCached))
        DBG_REPORT(kDWarn, "cached clone not marked as such! \"" << clone << "\"");
    if (clone->m_flags3 & kKQGaveUpHold)
        clone->SetPurgeability(false);
    clone->m_flags3 &= ~(kKQCached | kKQGaveUpHold);
    return clone;
}

static void KeepClone(KQNameMap* place, Gexon* clone)
{
    if (place->cachedClone && place->cachedClone != clone) {
        DBG_REPORT(kDWarn, "UnpatchCloneName :overwriting cached clone");
        DisposeCachedClone(place);
    }
    if (clone->m_clone.number != place->cloneNumber)
        DBG_REPORT(kDWarn, "UnpatchCloneName: cached clone cNum does not match");
    if (clone->m_flags3 & kKQCached)
        DBG_REPORT(kDWarn, "caching clone already marked as such! \"" << clone << "\"");
    clone->m_flags3 |= kKQCached;
    place->cachedClone = clone;
}

// -- Taking and giving back

static Gexon* MakeClone(Gexon* original, const KQNameMap* place, OrNull<DSLinkObj*> object, bool preallocated)
{
    DataSpace* const dataSpace =
        CreateParallelDS(original, object, CloneIdentity(original, place->cloneNumber), place->cloneNumber, preallocated);
    if (!dataSpace)
        DBG_REPORT(kDWarn, "Reentrant data space could not be Cloned for " << original);
    return dataSpace ? dataSpace->Header()->unit : nullptr;
}

Gexon* NewCloneKQ(Gexon* original, const LinkIdentity& caller, int32_t callerCloneNumberOrNone, int32_t node, OrNull<DSLinkObj*> object,
                  bool preallocated)
{
    if (node == 0)
        DBG_REPORT(kDPrintf, "why is this called with NULL?");
    Gexon* clone = nullptr;
    KQNameMap* place = nullptr;
    const MgErr err = CodeOf([&] {
        place = PlaceFor(original, KQNameMap(caller, callerCloneNumberOrNone, node));
        if (place->patched)
            DBG_REPORT(kDWarn, "NewCloneKQ already patched:  \"" << original << "\"");
        place->patched = true;
        clone = TakeCachedClone(place);
        if (!clone)
            clone = MakeClone(original, place, object, preallocated);
    });
    if (place && (err || !clone))
        place->patched = false;
    return err ? nullptr : clone;
}

// Returns the clone's place in the map. A renamed caller may have two places there: the second is that of a former
// caller with its new name.
static int32_t FindPlaceOfClone(const KQNameMapList& map, KQNameMap place, int32_t cloneNumber)
{
    place.cloneNumber = cloneNumber;
    const int32_t index = FindPlace(map, place, true);
    return index >= 0 ? index : FindPlace(map, place);
}

void UnpatchCloneName(Gexon* original, int32_t cloneNumber, const LinkIdentity& caller, int32_t callerCloneNumberOrNone, int32_t node,
                      OrNull<Gexon*> cloneGivenAway, bool forget)
{
    if (node == 0)
        DBG_REPORT(kDPrintf, "why is this called with NULL?");
    KQNameMapList* const map = original->m_nameMap.get();
    const int32_t index = map ? FindPlaceOfClone(*map, KQNameMap(caller, callerCloneNumberOrNone, node), cloneNumber) : -1;
    if (index < 0) {
        DBG_REPORT(kDWarn, "UnpatchCloneName: didn't find clone for " << caller << ":" << callerCloneNumberOrNone);
        return;
    }
    KQNameMap* const place = map->At(index);
    if (place->cloneNumber != cloneNumber)
        DBG_REPORT(kDWarn, "UnpatchCloneName: m_cNum != cNum");
    if (!place->patched)
        DBG_REPORT(kDWarn, "UnpatchCloneName: not patched");
    place->patched = false;
    if (cloneGivenAway)
        KeepClone(place, cloneGivenAway);
    else if (node <= 0 || forget)
        ForgetPlace(original, map, index);
}

void PurgeNameMap(Gexon* original, bool onlyClones)
{
    KQNameMapList* const map = original->m_nameMap.get();
    for (int32_t i = map ? map->Count() - 1 : -1; i >= 0; i--)
        if (onlyClones)
            DisposeCachedClone(map->At(i));
        else if (!map->At(i)->patched)
            ForgetPlace(original, map, i);
}

void ForgetNameMap(Gexon* original)
{
    if (const std::unique_ptr<KQNameMapList> map = std::move(original->m_nameMap))
        while (map->Count())
            ForgetPlace(original, map.get(), map->Count() - 1);
}

// -- Renaming

void RenameClones(Gexon* original, Bool32 onlyFlagged)
{
    if (!original->IsReentrant() || !original->HasClones())
        return;
    DBG_REPORT(kDPrintf, "RenameClones of kq " << original->m_identity << ", has " << original->m_clones->Count() << " clones");
    const MgErr err = CodeOf([&] {
        for (Gexon* clone : std::vector(original->m_clones->begin(), original->m_clones->end()))
            ChangeKQName(clone, CloneIdentity(original, clone->m_clone.number), onlyFlagged, 0);
    });
    if (err)
        DBG_REPORT(kDWarnInternal, "Out of memory in RenameClones");
}

void CallerNameHasChanged(Gexon* original, const LinkIdentity& oldCaller, const LinkIdentity& newCaller)
{
    KQNameMapList* const map = original->m_nameMap.get();
    if (!map || !original->IsReentrant())
        return;
    bool changed = false;
    for (KQNameMap* place : *map) {
        if (!(place->patched || original->m_flags3 & kKQRemoteDebugged) || !(place->caller == oldCaller))
            continue;
        place->caller = newCaller;
        changed = true;
    }
    if (changed)
        SortNameMap(map);
}
