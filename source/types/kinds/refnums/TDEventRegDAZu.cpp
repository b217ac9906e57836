#include "types/kinds/refnums/TDEventRegDAZu.h"
#include "core/JQExcept.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/kinds/refnums/TDRefnum.h"
#include <algorithm>

static const TDEventRegDAZuImp& EventReg(const TDOMIdImp& id) { return static_cast<const TDEventRegDAZuImp&>(id); }

void TDEventRegDAZuImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDREventRegDAZu, TDWEventRegDAZu>(this, visitor); }

// Events

MgErr TDEventRegDAZuImp::AddEvent(const TDEventInfo& event)
{
    ClearHash();
    TDHeldType td;
    const MgErr err = td.Set(event.td.GetTDImpPtr());
    return err ? err : CodeOf([&] { m_events.push_back({event.tag, event.code, td}); });
}

TDEventInfo TDEventRegDAZuImp::GetEventInfo(uint32_t index) const
{
    if (index >= m_events.size())
        return {};
    const Event& event = m_events[index];
    return {event.tag, event.code, TDR(event.td.Get())};
}

void TDEventRegDAZuImp::MemberCloneOrCheckOut(TDOMIdImp& instance) const
{
    TDOMIdImp::MemberCloneOrCheckOut(instance);
    for (const Event& event : m_events)
        static_cast<TDEventRegDAZuImp&>(instance).m_events.push_back({event.tag, event.code, event.td.CloneOrCheckOut()});
}

void TDEventRegDAZuImp::MemberCheckIn(TDOMIdImp& instance) const
{
    TDOMIdImp::MemberCheckIn(instance);
    for (const Event& event : m_events)
        static_cast<TDEventRegDAZuImp&>(instance).m_events.push_back({event.tag, event.code, event.td.CheckIn()});
}

TDTraverseValue TDEventRegDAZuImp::TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse)
{
    TDTraverseValue result = kTDTraverseOn;
    for (uint32_t i = 0; i < m_events.size() && !result; i++)
        result = m_events[i].td.Traverse(visit, argument, shouldRecurse);
    return result;
}

// Identity

uint32_t TDEventRegDAZuImp::ComputeHashValue() const
{
    uint32_t hash = TDOMIdImp::ComputeHashValue();
    for (uint32_t i = 0; i < m_events.size(); i++) {
        const Event& event = m_events[i];
        hash = RotateLeft32(hash + RotateLeft32(event.tag, 8) + event.code + event.td.Hash(), i + 1);
    }
    return hash;
}

bool TDEventRegDAZuImp::IsSameAs(const TDOMIdImp& other) const
{
    return this == &other || (TDOMIdImp::IsSameAs(other) && std::ranges::equal(m_events, EventReg(other).m_events, [](const Event& a, const Event& b) {
                                  return a.tag == b.tag && a.code == b.code && a.td.IsSameAs(b.td);
                              }));
}

int32_t TDEventRegDAZuImp::CompareForSorting(const Event& a, const Event& b)
{
    if (a.tag != b.tag)
        return a.tag - b.tag;
    if (a.code != b.code)
        return a.code < b.code ? -1 : 1;
    return a.td.CompareForSorting(b.td);
}

int32_t TDEventRegDAZuImp::CompareForSorting(const TDOMIdImp* other) const
{
    const std::vector<Event>& others = EventReg(*other).m_events;
    if (m_events.size() != others.size())
        return m_events.size() < others.size() ? -1 : 1;
    int32_t order = 0;
    for (uint32_t i = 0; i < others.size() && !order; i++)
        order = CompareForSorting(m_events[i], others[i]);
    return order;
}

uint32_t TDEventRegDAZuImp::CmpEvents(const TDEventRegDAZuImp& other, DAZuCmpFlags flags) const
{
    uint32_t result = 0;
    for (uint32_t i = 0; i < m_events.size() && !result; i++) {
        const Event &own = m_events[i], &others = other.m_events[i];
        result = own.code == others.code ? CmpTDImp(own.td.Imp().Get(), others.td.Imp().Get(), flags) : kDiffClass;
    }
    return result;
}

uint32_t TDEventRegDAZuImp::DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const
{
    const TDEventRegDAZuImp& id = EventReg(*other);
    if (m_events.size() != id.m_events.size() || CmpEvents(id, kCmpSkipTags | kCmpAnyTypedef))
        return kDiffClass;
    return flags & kDAZuAllowRelated ? CmpEvents(id, flags) : 0;
}

// Saving

MgErr TDEventRegDAZuImp::FlattenDAZuForSaving(TDDataWriter* writer) const
{
    MgErr err = kNoErr;
    for (uint32_t i = 0; i < m_events.size() && !err; i++)
        err = m_events[i].td.FlattenForSaving(writer);
    return err;
}

MgErr TDEventRegDAZuImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    MgErr err = TDOMIdImp::GetFlatSizeForSaving(size, writer);
    *size += 4 + 6 * m_events.size();
    for (uint32_t i = 0; i < m_events.size() && !err; i++)
        err = m_events[i].td.AddFlatSize(size, writer);
    return err;
}

MgErr TDEventRegDAZuImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    if (const MgErr err = TDOMIdImp::FlattenDAZuPartsForSaving(writer))
        return err;
    writer->WriteU32(m_events.size());
    for (const Event& event : m_events) {
        writer->WriteI16(event.tag);
        writer->WriteU32(event.code);
        if (!WriteTDIndex(event.td.Imp().Get(), writer))
            return kFailureErr;
    }
    return kNoErr;
}

MgErr TDEventRegDAZuImp::ConstructDAZu(TDDataReader* reader)
{
    ClearHash();
    for (uint32_t left = reader->ReadU32(); left && !reader->GetError(); --left) {
        const int16_t tag = reader->ReadI16();
        const uint32_t code = reader->ReadU32();
        const TDR td = reader->ReadTDR();
        if (!td)
            return kFailureErr;
        if (const MgErr err = AddEvent({tag, code, td}))
            return err;
    }
    return reader->GetError();
}
