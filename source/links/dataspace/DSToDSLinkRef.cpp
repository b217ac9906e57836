#include "links/dataspace/DSToDSLinkRef.h"
#include "components/IKQLinkerCallbacks.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/systems/ESystem.h"
#include "linker/LinkerImports.h"
#include "linker/graph/LinkTable.h"
#include "loading/LoadSteps.h"
#include "units/clones/KQClones.h"
#include "units/KQDisposal.h"

struct DSToDSLinkRef::Place {
    DataSpace* callee;
    int32_t number;  // 0 if the place has never needed a clone
};

static Gexon* UnitOf(const DataSpace* dataSpace) { return dataSpace->Header()->unit; }

// Returns a new, negative number, because positive ones are nodes of a diagram.
static int32_t DrawPlaceNumber()
{
    static int32_t last = 0;
    last = last == INT32_MIN ? -1 : last - 1;
    return last;
}

// -- Places

DSToDSLinkRef::DSToDSLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets)
    : LinkRefKindTo(refee, refer, offsets)
{
    for (int32_t offset : offsets)
        ClearOffset(offset);  // the saved value is meaningless now
}

// Returns the place's number. In proxy units, the word through which they call is followed by other fields of the header.
template <class Place> static int32_t& NumberOf(Place* place, DataSpace* caller)
{
    DSHeader* const header = caller->Header();
    return static_cast<void*>(place) == &header->callerWord ? reinterpret_cast<int32_t&>(header->reservedB[0]) : place->number;
}

// Returns the place at `offset`. Proxy units call through a word of the header.
DSToDSLinkRef::Place* DSToDSLinkRef::PlaceAt(DataSpace* dataSpace, int32_t offset) const
{
    constexpr int32_t kProxyPlace = offsetof(DSHeader, callerWord);
    const bool mayWrite = !DSIsLocked(dataSpace) && (offset == kProxyPlace || DSOffsetInBounds(dataSpace, offset, sizeof(Place)));
    return mayWrite ? DSDatum<Place>(dataSpace->Header(), offset) : nullptr;
}

void DSToDSLinkRef::ClearOffset(int32_t offset)
{
    if (Place* const place = PlaceAt(m_refer->GetDS(), offset))
        place->callee = nullptr;
}

int32_t DSToDSLinkRef::InsertOffset(int32_t offset)
{
    if (m_offsets.Find(offset) < 0)  // otherwise the place may have a clone
        ClearOffset(offset);
    return DataSpaceLinkRef::InsertOffset(offset);
}

void DSToDSLinkRef::AddPreAllocatedOffset(int32_t offset)
{
    if (m_preallocated.Find(offset) >= 0)
        DBG_REPORT(kDWarn, "duplicate pre-allocating offset(" << DbgFmtHex(offset) << ") in DSToDSLinkRef::Create");
    else
        OrThrow(m_preallocated.Insert(offset, kListEnd));
}

MgErr DSToDSLinkRef::MergeRef(LinkRef* otherGivenAway)
{
    for (int32_t offset : static_cast<DSToDSLinkRef*>(otherGivenAway)->m_preallocated)
        AddPreAllocatedOffset(offset);
    return DataSpaceLinkRef::MergeRef(otherGivenAway);
}

DSToDSLinkRef* DSToDSLinkRef::Create(MgErr* err, const LinkIdentity& refee, DSLinkObj* refer, int32_t offset, bool preallocate)
{
    DSToDSLinkRef* ref = static_cast<DSToDSLinkRef*>(FindLinkRefInList(refer->GetRefs(), refee, kType, false));
    *err = CodeOf([&] {
        const bool isNew = !ref;
        GenericList<int32_t> offsets;
        OrThrow(offsets.Insert(offset, kListEnd));
        if (isNew)
            ref = new DSToDSLinkRef(refee, refer, offsets);
        if (preallocate)
            ref->AddPreAllocatedOffset(offset);
        if (isNew)
            return CompleteCreation(ref, nullptr, true);
        ref->InsertOffset(offset);
        return kNoErr;
    });
    return ref;
}

// -- Clones

bool DSToDSLinkRef::NeedsClone(Gexon* callee, DataSpace* caller, int32_t offset, bool* preallocated) const
{
    const bool sharesClones = bool(callee->m_persistFlags1 & kKQSharedClones);
    *preallocated = false;
    // The first data space of a proxy never runs. The data spaces of its clients begin as copies of it, and must not share a clone with it.
    const bool isPattern = UnitOf(caller)->Kind() == kPxCallerKQ && caller == UnitOf(caller)->m_execution.dataBlock;
    if (!(callee->m_persistFlags1 & kKQReentrant) || isPattern)
        return false;
    const bool wantsItsOwn = UnitOf(caller)->m_priority == kTimeCriticalPriority || DSGetLinkerFlag(caller) || m_preallocated.Find(offset) >= 0;
    if (wantsItsOwn && !(sharesClones && Component<IKQLinkerCallbacks>::Get().IsKQStaticlyRecursive(callee)))
        return *preallocated = true;
    return !sharesClones || UnitOf(caller)->Kind() == kPxCallerKQ;
}

namespace {
// Notes that a unit is being cloned, because a unit that calls itself would need endless clones. Takes no memory, since a failure here
// would leave the caller half linked.
class BeingCloned {
public:
    explicit BeingCloned(const Gexon* unit) : m_unit(unit), m_outer(std::exchange(s_innermost, this)) {}
    ~BeingCloned() { s_innermost = m_outer; }
    BeingCloned(const BeingCloned&) = delete;
    BeingCloned& operator=(const BeingCloned&) = delete;
    bool IsFirst() const
    {
        const BeingCloned* other = m_outer;
        while (other && other->m_unit != m_unit)
            other = other->m_outer;
        return !other;
    }

private:
    static constinit inline thread_local const BeingCloned* s_innermost = nullptr;
    const Gexon* const m_unit;
    const BeingCloned* const m_outer;
};
}  // namespace

// Returns null if the place uses the callee's own data space, which it also does when no clone could be made.
DataSpace* DSToDSLinkRef::CloneFor(Place* place, DataSpace* caller, DSLinkObj* refee, int32_t offset)
{
    Gexon* const callee = UnitOf(refee->GetDS());
    Gexon* const callingUnit = UnitOf(caller);
    const bool canBeCloned = KQLoadStateIs(callee, kThisPlatform) && refee->GetDS()->Header()->procs &&
                             !(callee->m_instrState & kKQNotReady);
    bool preallocated;
    if (!canBeCloned || !NeedsClone(callee, caller, offset, &preallocated))
        return nullptr;
    const BeingCloned cloning(callee);
    if (!cloning.IsFirst()) {
        DBG_REPORT(kDWarn, "Clones of \"" << callee << "\" call it again");
        return nullptr;
    }
    int32_t& number = NumberOf(place, caller);
    if (!number)
        number = DrawPlaceNumber();
    Gexon* const clone = Component<IJQClone>::Get().NewCloneKQ(callee, callingUnit->GetOriginal()->m_identity, callingUnit->m_clone.number,
                                                               number, refee, preallocated);
    if (!clone)
        return nullptr;
    GiveCloneTo(clone, callingUnit);
    callee->m_execution.AdjustPriorityOfNew(clone);
    return clone->m_execution.dataBlock;
}

// Gives up the clone of a place. The callee keeps it for the next time that the place is patched, or deletes it.
void DSToDSLinkRef::ReleaseClone(Place* place, DataSpace* caller)
{
    Gexon* const clone = place->callee ? UnitOf(place->callee) : nullptr;
    Gexon* const callingUnit = UnitOf(caller);
    if (!clone || !clone->IsClone() || clone->m_clone.caller != callingUnit)
        return;  // another caller's clone: data spaces of clones begin as copies, with all places
    Gexon* const original = clone->GetOriginal();
    clone->SetPurgeability(true);
    clone->m_flags3 |= kKQGaveUpHold;
    const bool keeps = original->m_flags3 & kKQCached || !clone->IsPurgeable();
    if (keeps && original->m_flags3 & kKQKeepsNoClones)
        DBG_REPORT(kDWarn, "Clone which should not be cached is not purgeable?\"" << clone << "\"");
    Component<IJQClone>::Get().UnpatchCloneName(original, clone->m_clone.number, callingUnit->GetOriginal()->m_identity, callingUnit->m_clone.number,
                                                NumberOf(place, caller), keeps ? clone : nullptr, bool(original->m_persistFlags1 & kKQSharedClones));
    GiveCloneTo(clone, nullptr);
    if (!keeps)
        DisposeParallelDS(place->callee, FindDSLinkObjForKQ(original->m_execution.dataBlock));
}

// -- Patching

MgErr DSToDSLinkRef::PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset)
{
    m_refee = refee;
    Place* const place = PlaceAt(dataSpace, offset);
    if (!place) {
        (void)MayWrite(dataSpace, offset, sizeof(Place), refee);  // MayWrite reports the reason if it refuses
        return kNoErr;
    }
    auto* const callee = static_cast<DSLinkObj*>(refee);
    ReleaseClone(place, dataSpace);
    DataSpace* const clone = CloneFor(place, dataSpace, callee, offset);
    place->callee = clone ? clone : callee->GetDS();
    return kNoErr;
}

MgErr DSToDSLinkRef::UnPatchOffset(DataSpace* dataSpace, int32_t offset)
{
    if (!m_refee || DSIsLocked(dataSpace))
        return kNoErr;
    Place* const place = PlaceAt(dataSpace, offset);
    if (!place) {
        DBG_REPORT(kDWarn, "UnPatching DS with subKQ DS at bad offset");
        return kNoErr;
    }
    ReleaseClone(place, dataSpace);
    place->callee = nullptr;
    return kNoErr;
}
