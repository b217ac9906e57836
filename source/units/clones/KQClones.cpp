/*
 * Sets a fresh unit up as a clone of an original and later undoes this. CloneKQInit copies flags,
 * texts and data, enters the clone in the original's m_clones and counts its number; CloneKQUninit
 * takes these entries back. Separately, a caller chains the clones given to it from m_calledClones
 * through the next and previous pointers in their records, which GiveCloneTo and Unlist maintain.
 * Further functions end and restore reentrancy, and an interface object passes calls on to the
 * free functions.
 */
#include "units/clones/CloneNames.h"
#include "components/IKQLinkerCallbacks.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/OwnValues.h"
#include "units/clones/ParallelDS.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include "units/KQImports.h"
#include "units/testset/TestSet.h"

MgErr Gexon::CloneKQInit(Gexon* original, int32_t cloneNumber)
{
    m_library = original->m_library;
    return ::CloneKQInit(original, this, cloneNumber);
}

void Gexon::CloneKQUninit() { ::CloneKQUninit(this); }

bool Gexon::HasClones() const { return !IsClone() && m_clones && m_clones->Count(); }

static void TakeFlags(Gexon* original, Gexon* clone)
{
    if (original->m_instrState & kKQNotReady)
        DBG_REPORT(kDWarn, "Cloning:  \"" << original << "\" (" << original->GetContext() << ") " << *original->m_identity.GetRawPath());
    clone->m_persistFlags1 = original->m_persistFlags1 & ~kKQReentrant;
    clone->m_persistFlags2 = original->m_persistFlags2 & ~(kKQShownWhenSaved | kKQNotForClones);
    clone->m_flags3 = (original->m_flags3 & kKQRemoteDebugged) | kKQClone;
    clone->m_flags5 = original->m_flags5 & ~kKQOriginalOnly;
    clone->m_instrState = (original->m_instrState & ~(kKQEditing | kKQHeldByEditor | kKQAfterProbesOn)) | kKQRunMode;
}

static void CopyTexts(Gexon* original, Gexon* clone)
{
    OrThrow(DSCopyHandle(clone->m_title.Slot(), original->m_title));
    OrThrow(DSCopyHandle(clone->m_auxiliary.Slot(), original->m_auxiliary));
}

static DSLinkObj* LinkObjOf(DataSpace* dataSpace)
{
    const Gexon* const unit = dataSpace->Header()->unit;
    return unit && unit->m_linkObj ? FindDSLinkObjForKQ(dataSpace) : nullptr;
}

// Copies the current defaults. Clients and hosts may have changed them since the unit was loaded.
static void TakeDefaults(DataSpace* from, DataSpace* to)
{
    // Offsets from the source's table are applied to the target's data, so both must have the same
    // layout. An element for which OwnValues finds nothing keeps the value that cloning gave it.
    DSHeader* const header = from->Header();
    const OwnValues own(header);
    for (int32_t i = 0; DSFPElements(header) && i < header->fpElementCount; i++) {
        const FPDCOInfoTableEntry& element = DSFPElements(header)[i];
        if (const void* const value = own.Find(&element))
            OrThrow(CopyDCOValue(header, &element, value, DSData(to->Header(), element.dataOffset)));
    }
}

static void CloneData(Gexon* original, Gexon* clone)
{
    DataSpace* const own = original->m_execution.dataBlock;
    if (!own)
        return;
    // The link object may supply a separate data space to copy from. Its defaults can be older
    // than those in the unit's own data, so they are brought up to date afterwards.
    const DSLinkObj* const object = LinkObjOf(own);
    DataSpace* const source = object ? object->DataForClones() : own;
    MgErr err = kNoErr;
    clone->m_execution.dataBlock = DataSpaceClone(&err, clone, source);
    OrThrow(err);
    if (source != own)
        TakeDefaults(own, clone->m_execution.dataBlock);
}

void KeepDataForClones(DataSpace* dataSpace)
{
    // Acts just for the original's own data space; for clones, units that aren't reentrant and
    // additional data spaces it does nothing.
    const Gexon* const unit = dataSpace->Header()->unit;
    if (!unit || unit->IsClone() || !unit->IsReentrant() || dataSpace != unit->m_execution.dataBlock)
        return;
    if (DSLinkObj* const object = LinkObjOf(dataSpace))
        object->KeepDataForClones();
}

MgErr CloneKQInit(Gexon* original, Gexon* clone, int32_t cloneNumber)
{
    // A failing step throws, and CodeOf turns that into the returned error. Steps already done are
    // not taken back here; removing the list entry and the number is the work of CloneKQUninit.
    return CodeOf([&] {
        TakeFlags(original, clone);
        clone->m_clone.original = original;
        clone->m_clone.caller = nullptr;
        clone->m_clone.number = cloneNumber;
        clone->SetExecState(kKQIdle, false);
        CopyTexts(original, clone);
        if (!original->m_clones)
            original->m_clones = std::make_unique<GenericList<Gexon*>>();
        OrThrow(original->m_clones->Insert(clone, kListEnd));
        // Counted after the insertion has succeeded, so that a listed clone and a counted number
        // go together; CloneKQUninit relies on this pairing.
        CountCloneNumber(original, cloneNumber, true);
        clone->m_fpObservers = Component<IRemotePanel>::Get().NewLocalFPObserver(true);
        CloneData(original, clone);
        OrThrow(Component<IKQLinkerCallbacks>::Get().CreateKQLinkObj(clone, clone->m_identity, kKQLinkObjType));
        AddKQToTestSet(clone);
    });
}

static void Unlist(CloneRecord& clone)
{
    // A null listedBy means the clone is in no list, so a repeated call does nothing. A null
    // previous marks the head, where the caller's m_calledClones must move on instead of a
    // neighbour's next. With A, B, C listed, removing B links A and C; removing A makes B the head
    // with a null previous.
    if (!clone.listedBy)
        return;
    (clone.previous ? clone.previous->m_clone.next : clone.listedBy->m_calledClones) = clone.next;
    if (clone.next)
        clone.next->m_clone.previous = clone.previous;
    clone.listedBy = clone.next = clone.previous = nullptr;
}

void GiveCloneTo(Gexon* clone, OrNull<Gexon*> caller)
{
    // Leaving the old list first keeps a clone in one list at most, and leaves previous null, as
    // the new head needs.
    Unlist(clone->m_clone);
    clone->m_clone.caller = caller;
    if (!caller)
        return;
    clone->m_clone.listedBy = caller;
    clone->m_clone.next = std::exchange(caller->m_calledClones, clone);
    if (Gexon* const next = clone->m_clone.next)
        next->m_clone.previous = clone;
}

void UnlistCalledClones(Gexon* caller)
{
    // Unlist moves the head on to the next clone, which is what ends the loop.
    while (Gexon* const clone = caller->m_calledClones)
        Unlist(clone->m_clone);
}

// Clears the place that the clone was kept for.
static void ForgetPlaceOf(const Gexon* clone)
{
    if (!(clone->m_flags3 & kKQCached))
        return;
    KQNameMapList* const map = clone->m_clone.original->m_nameMap.get();
    for (int32_t i = map ? map->Count() - 1 : -1; i >= 0; i--)
        if (KQNameMap* const place = map->At(i); place->cachedClone == clone) {
            place->cachedClone = nullptr;  // the clone is already being deleted
            return ForgetPlace(clone->m_clone.original, map, i);
        }
}

void CloneKQUninit(Gexon* clone)
{
    if (!clone->IsClone())
        return;
    Gexon* const original = clone->m_clone.original;
    Unlist(clone->m_clone);
    ForgetPlaceOf(clone);
    // Code and types are shared with the original, so the clone just drops its pointers and frees
    // nothing here.
    clone->m_execution.codeBlock = nullptr;
    clone->m_tagData = nullptr;
    clone->m_dstm = nullptr;
    if (original->m_clones && original->m_clones->Remove(clone))
        CountCloneNumber(original, clone->m_clone.number, false);
}

void ReCloneAfterCompile(Gexon* unit)
{
    if (!(unit->m_flags4 & kKQKeepsClones) && unit->m_persistFlags1 & kKQReentrancyRequested)
        SetKQReentrancy(unit, true);
}

void DropReentrantClones(Gexon* unit)
{
    if (!(unit->m_persistFlags1 & kKQReentrant))
        return;
    // With true, the kept clones go but the places and their numbers stay. The request is set last
    // because SetKQReentrancy(unit, false) clears it.
    PurgeNameMap(unit, true);
    SetKQReentrancy(unit, false);
    unit->m_persistFlags1 |= kKQReentrancyRequested;
}

namespace {

class JQCloneInterface final : public IJQClone {
    Gexon* NewCloneKQ(Gexon* original, const LinkIdentity& caller, int32_t callerCloneNumberOrNone, int32_t callPlace, OrNull<DSLinkObj*> object,
                      bool preallocated) override
    {
        // The leading :: is needed in these methods: without it the name would find the method
        // itself, which would call itself endlessly.
        return ::NewCloneKQ(original, caller, callerCloneNumberOrNone, callPlace, object, preallocated);
    }
    void UnpatchCloneName(Gexon* original, int32_t cloneNumber, const LinkIdentity& caller, int32_t callerCloneNumberOrNone, int32_t callPlace,
                          OrNull<Gexon*> cloneGivenAway, bool forget) override
    {
        ::UnpatchCloneName(original, cloneNumber, caller, callerCloneNumberOrNone, callPlace, cloneGivenAway, forget);
    }
    void CallerNameHasChanged(Gexon* original, const LinkIdentity& oldCaller, const LinkIdentity& newCaller) override
    {
        ::CallerNameHasChanged(original, oldCaller, newCaller);
    }
    void RenameClones(Gexon* original, Bool32 onlyFlagged) override { ::RenameClones(original, onlyFlagged); }
};

}  // namespace

IJQClone* GetJQCloneInterface()
{
    // Initialised at compile time, so it can be used even while other static objects are being
    // constructed. Callers share it and don't own it.
    static constinit JQCloneInterface clones;
    return &clones;
}
