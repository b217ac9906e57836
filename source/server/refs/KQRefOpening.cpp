#include "exec/dataspace/DataSpace.h"
#include "exec/systems/QElement.h"
#include "linker/graph/LinkRef.h"
#include "server/refs/KQRef.h"
#include "server/refs/OnMainThread.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include <cstring>

// -- Recursion: would a call of the unit come back to the caller?

static bool LeadsToCalls(const LinkRef* ref)
{
    constexpr uint32_t kBSVRCalls = 1 << 28;
    return ref->Is(kCallRef) || (ref->Is(kStaticRef) && ref->HasFlags(LinkRefFlag(kBSVRCalls)));
}

static bool GoesOnBelow(const LinkRef* ref)
{
    const Gexon* const unit = GetKQFromLinkObj(ref->GetRefee());
    return !ref->Is(kCallRef) || (unit && unit->IsReentrant() && !(unit->m_persistFlags1 & kKQSharedClones));
}

static bool IsBelow(LinkObj* caller, const LinkObj* target)
{
    const AutoLinkObjFlags visited(1, AutoLinkObjFlags::kTransient);
    std::vector<LinkObj*> toDo{caller};
    while (!toDo.empty()) {
        LinkObj* const object = toDo.back();
        toDo.pop_back();
        for (const LinkRef* ref : object->GetRefs()) {
            LinkObj* const refee = ref && LeadsToCalls(ref) ? ref->GetRefee() : nullptr;
            if (refee == target && refee)
                return true;
            if (!refee || refee->HasFlags(visited.Mask()))
                continue;
            refee->SetFlags(visited.Mask());
            if (GoesOnBelow(ref))
                toDo.push_back(refee);
        }
    }
    return false;
}

static bool WouldRecurse(Gexon* target, Gexon* caller)
{
    target = target->GetOriginal();
    caller = caller->GetOriginal();
    if (!target->IsReentrant() || !caller->IsReentrant())
        return false;
    return target == caller || (target->m_linkObj && caller->m_linkObj && IsBelow(caller->m_linkObj, target->m_linkObj));
}

// -- The references

// Returns the unit whose data space the linker has stored at the offset.
static Gexon* UnitAt(const DSHeader* header, uint32_t offset)
{
    const DataSpace* dataSpace = nullptr;
    if (!DSOffsetInBounds(header->owner, int32_t(offset), sizeof dataSpace))
        return nullptr;
    std::memcpy(&dataSpace, reinterpret_cast<const uint8_t*>(header) + offset, sizeof dataSpace);
    return dataSpace ? dataSpace->Header()->unit : nullptr;
}

// The program's thread waits for the main thread, and so does a stop of the program.
static Caller WaitingFor(const QElement* clump)
{
    const auto goesOn = [](const void* waiter) { return !IsStopped(*static_cast<const QElement*>(waiter)); };
    return {.isLocal = true, .mayBeHost = true, .isAwaited = goesOn, .waiter = clump};
}

static MgErr OpenStatic(const QElement* clump, uint32_t offset, uint32_t* out, StatKQRefFlags flags)
{
    constexpr KQRefOptions kOptions = kKQRefStays | kKQRefUncounted | kKQRefTrusted | kKQRefClonesHere;
    Gexon* const caller = clump->dataSpace->unit;
    Gexon* const unit = UnitAt(clump->dataSpace, offset);
    if (!unit)
        return flags & kStatKQRefMayMiss ? kNoErr : kNotInMemoryErr;
    const bool reserves = flags & kStatKQRefReserves;
    if (reserves && WouldRecurse(unit, caller))
        return kRecursionErr;
    KQRef* ref = nullptr;
    // The unit must stay loaded even if it can't be called now: its user, which may be the unit itself, still needs it.
    unit->SetPurgeability(false);
    const MgErr err = GetKQRefCommon(unit, {.options = reserves ? kOptions | kKQRefReserve : kOptions, .caller = caller, .client = WaitingFor(clump)}, &ref);
    unit->SetPurgeability(true);
    if (!err)
        *out = ref->selfRef;
    return err;
}

MgErr GetKQRefForStatKQRef(const QElement* clump, uint32_t offset, uint32_t* out, StatKQRefFlags flags)
{
    const OpenedRef opened = OpenOnMainThread([=] {
        OpenedRef ref;
        ref.err = OpenStatic(clump, offset, &ref.ref, flags);
        return ref;
    });
    *out = opened.ref;
    return opened.err;
}

static void Destroy(uint32_t* slot)
{
    if (*slot)
        (void)KQRefDestroyMessage(std::exchange(*slot, 0));
}

static MgErr ReserveStatic(const QElement* clump, uint32_t* slot, StatKQRefFlags flags, bool reserves)
{
    KQRef* const ref = ResolveKQRef(*slot);
    MgErr err = kBadKQRefErr;
    if (ref && ref->targetKQ && reserves && WouldRecurse(ref->targetKQ, clump->dataSpace->unit))
        err = kRecursionErr;
    else if (ref)
        err = KQRefSetRefReservation(ref, reserves ? kKQRefReserved : kKQRefFree, WaitingFor(clump));
    if (err == kRecursionErr || (err && flags & kStatKQRefMayMiss))
        Destroy(slot);
    return flags & kStatKQRefMayMiss ? kNoErr : err;
}

MgErr StatKQRefReserve(const QElement* clump, uint32_t* refInOut, StatKQRefFlags flags, bool reserves)
{
    return OpenOnMainThread([=] { return OpenedRef{ReserveStatic(clump, refInOut, flags, reserves), 0}; }).err;
}

// -- References that a unit opens itself

MgErr KQRefGetByPtr(Gexon* unit, uint32_t* out, KQRefOptions options, OrNull<PStr> errorText, OrNull<Gexon*> caller)
{
    if (!out)
        return kBadKQRefErr;
    KQRef* ref = nullptr;
    const MgErr err = GetKQRefCommon(unit, {.options = options, .caller = caller, .errorText = errorText}, &ref);
    *out = err ? 0 : ref->selfRef;
    return err;
}

MgErr KQRefSetRefReservation(uint32_t ref, KQRefReservation state)
{
    KQRef* const record = ResolveKQRef(ref);
    return record ? KQRefSetRefReservation(record, state) : kNoErr;
}
