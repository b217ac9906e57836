#include "server/calls/CallByReference.h"
#include "core/DebugStream.h"
#include "exec/calls/Callers.h"
#include "exec/calls/Recursion.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/outside/KQEntryPoint.h"
#include "server/refs/KQRef.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/Gexon.h"
#include <cstring>

constexpr uint32_t kMaxTerminals = 32;

static TDRFunction PaneOf(const DataSpace* callee) { return TDRFunction(callee->Header()->unit->GetCPTM()); }
static uint32_t CountOf(const TDRFunction& pane) { return std::min(pane.NumTerminals(), kMaxTerminals); }

// Returns the byte that the list has for the terminal, or -1 if it has none. In memory the list is a 32-bit count, then the bytes.
static int32_t PlaceAt(OrNull<const UHandle> places, uint32_t terminal)
{
    if (!places || terminal >= *reinterpret_cast<const uint32_t*>(*places))
        return -1;
    return reinterpret_cast<const uint8_t*>(*places)[sizeof(uint32_t) + terminal];
}

int32_t IsAdaptiveInplaceness(DataSpace* callee, OrNull<UHandle> places, uint32_t stomped, uint32_t inplace)
{
    const TDRFunction pane = PaneOf(callee);
    for (uint32_t i = 0; i < CountOf(pane); i++) {
        const bool isExpected = inplace >> i & 1;
        if (pane.IsOutputTerminal(i)
                ? pane.IsInplaceOutput(i) != isExpected || (isExpected && PlaceAt(places, i) != int32_t(pane.GetInplaceTerminal(i)))
                : pane.IsStompedInput(i) != bool(stomped >> i & 1))
            return 1;
    }
    return 0;
}

// -- The record

namespace {

class CallShape {
public:
    CallShape(const TDRFunction& pane, KQParamTable* working, KQParamTable* pristine, const KQParamTable* own)
        : m_pane(pane), m_working(working->Params()), m_pristine(pristine->Params()), m_own(own)
    {
    }

    void ShareBuffer(uint32_t output, uint32_t with) const
    {
        const bool isHandedOn = m_pane.IsInputTerminal(with) && !(m_pristine[output].size & kParamOut) && m_pristine[with].size & kParamInPlace;
        if (isHandedOn && m_working[output].value)
            m_working[with].value = m_working[output].value;
        else
            m_working[output].value = m_working[with].value;
    }
    // For an input that the unit only reads: it stays in the unit's own place.
    void LeaveInput(uint32_t input) const
    {
        if (IsShared(input))
            return;
        if (m_own && int32_t(input) < m_own->count)
            m_working[input].value = const_cast<KQParamTable*>(m_own)->Params()[input].value;
        m_working[input].size = kParamByValue;
    }
    bool MayLose(uint32_t input) const { return m_pristine[input].size & kParamInPlace && !m_pane.IsStompedInput(input); }

private:
    bool IsShared(uint32_t input) const
    {
        for (uint32_t i = 0; i < CountOf(m_pane); i++)
            if (i != input && m_pane.IsInplaceOutput(i) && m_pane.GetInplaceTerminal(i) == input)
                return true;
        return false;
    }

    const TDRFunction& m_pane;
    KQParam* const m_working;
    KQParam* const m_pristine;
    const KQParamTable* const m_own;
};

}  // namespace

static void NotePlace(const TDRFunction& pane, uint32_t output, uint32_t with, OrNull<const UHandle> places, uint32_t* mask)
{
    if (!places || PlaceAt(places, output) == int32_t(with))
        *mask &= ~(1u << output);
    else if (pane.IsOutputTerminal(with))
        *mask |= 1u << output;
}

static void CopyTable(KQParamTable* to, const KQParamTable* from, uint32_t terminals)
{
    std::memcpy(static_cast<void*>(to), from, sizeof(KQParamTable) + terminals * sizeof(KQParam));
}

MgErr CBRPrepareCall(uint32_t refOrNone, DataSpace* callee, DSHeader* caller, KQParamTable* working, KQParamTable* pristine, OrNull<UHandle> places,
                     OrNull<uint32_t*> inputMaskInOut, Bool32 keepsWorking)
{
    const TDRFunction pane = PaneOf(callee);
    CallStatus* const status = StatusOf(*pristine);
    uint32_t unused = 0;
    uint32_t* const mask = inputMaskInOut ? inputMaskInOut : &unused;
    if (pristine->tag != kKQParamTableTag)
        DBG_REPORT(kDWarn, "CBRPrepareCall: unrecognizable pristine Table");
    if (WouldRecurse(caller, callee->Header())) {
        if (refOrNone)
            (void)KQRefFinishNativeCall(refOrNone);
        return status->status = kRecursionErr;
    }
    status->ref = refOrNone;
    if (!keepsWorking)
        CopyTable(working, pristine, pane.NumTerminals());
    ChangeWishes(pristine, kCallPausesAtStart, false);
    const CallShape shape(pane, working, pristine, callee->Header()->paramTable);
    for (uint32_t i = 0; i < CountOf(pane); i++) {
        const uint32_t with = pane.GetInplaceTerminal(i);
        if (pane.IsInplaceOutput(i) && with != i && with < pane.NumTerminals()) {
            shape.ShareBuffer(i, with);
            NotePlace(pane, i, with, places, mask);
        } else if (pane.IsInputTerminal(i) && shape.MayLose(i)) {
            shape.LeaveInput(i);
        }
    }
    return status->status = kNoErr;
}

MgErr CBRHandleNonStomperCallingStomper(DataSpace* callee, KQParamTable* working, KQParamTable* pristine, OrNull<uint32_t*> inputMaskInOut)
{
    const TDRFunction pane = PaneOf(callee);
    CopyTable(working, pristine, pane.NumTerminals());
    for (uint32_t i = 0; inputMaskInOut && i < CountOf(pane); i++)
        if (pane.IsInputTerminal(i) && pane.IsStompedInput(i))
            *inputMaskInOut &= ~(1u << i);
    return StatusOf(*pristine)->status = kNoErr;
}
