// The OM ids of event registrations. They list the events that a registration covers, each with the type of its data.
#pragma once
#include "types/kinds/refnums/TDHeldType.h"
#include "types/kinds/refnums/TDOMId.h"
#include <vector>

struct TDEventInfo {
    int16_t tag = 0;
    uint32_t code = 0;  // identifies the event
    TDR td;
};

class TDEventRegDAZuImp : public TDOMIdImp {
public:
    TDEventRegDAZuImp() : TDOMIdImp(kRefEventReg) {}

    // Copies a writable type. Returns kArgErr if the event has no type, kMemErr if memory is short.
    [[nodiscard]] MgErr AddEvent(const TDEventInfo& event);
    uint32_t GetNumEvents() const { return m_events.size(); }
    // Returns an empty one if there is no such event.
    TDEventInfo GetEventInfo(uint32_t index) const;

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    TDOMIdImpPtr NewInstance() const override { return new TDEventRegDAZuImp; }
    void MemberCloneOrCheckOut(TDOMIdImp& instance) const override;
    void MemberCheckIn(TDOMIdImp& instance) const override;
    MgErr FlattenDAZuForSaving(TDDataWriter* writer) const override;
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructDAZu(TDDataReader* reader) override;
    TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse) override;
    void Accept(ITDVisitor* visitor) override;
    int32_t CompareForSorting(const TDOMIdImp* other) const override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override;  // ignores the tags
    bool IsEventRegDAZu() const override { return true; }

private:
    struct Event {
        int16_t tag;
        uint32_t code;
        TDHeldType td;  // never null
    };
    static int32_t CompareForSorting(const Event& a, const Event& b);
    uint32_t CmpEvents(const TDEventRegDAZuImp& other, DAZuCmpFlags flags) const;  // returns the first difference found

    std::vector<Event> m_events;
};

class TDREventRegDAZu : public TDROMIdOfKind<TDROMId, &TDOMIdImp::IsEventRegDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    uint32_t GetNumEvents() const { return m_id ? static_cast<const TDEventRegDAZuImp&>(*m_id).GetNumEvents() : 0; }
    TDEventInfo GetEventInfo(uint32_t index) const { return m_id ? static_cast<const TDEventRegDAZuImp&>(*m_id).GetEventInfo(index) : TDEventInfo(); }
};

class TDWEventRegDAZu : public TDWOMIdOfKind<TDWOMId, &TDOMIdImp::IsEventRegDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
    [[nodiscard]] MgErr AddEvent(const TDEventInfo& event) { return m_id ? static_cast<TDEventRegDAZuImp&>(*m_id).AddEvent(event) : kArgErr; }
};

using TDEventRegDAZuFactory = TDOMIdFactoryOf<TDEventRegDAZuImp>;
inline constinit TDEventRegDAZuFactory gEventRegDAZuFactory;
