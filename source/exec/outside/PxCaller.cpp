/*
 * Provides the procedures that let a proxy caller, which has no compiled code, act as a data
 * space, collected in gKQProxyCallerCodePtrs. The init procedure checks the type map, places the
 * parameter table inside the data space, and lets CallRecord point its entries at storage for the
 * values. Retry and resume only set the callee element back to a start point, and a reset is
 * passed on to the called data space. That one is found through callerWord, which must be set
 * before initialization if in-place outputs are to begin with the called unit's values.
 */
#include "exec/outside/PxCaller.h"
#include "components/IJQMain.h"
#include "core/DebugStream.h"
#include "exec/ClumpCode.h"
#include "exec/calls/ResetList.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/outside/KQEntryPoint.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/OwnValues.h"
#include "exec/running/KQNormalCRoutine.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include <cstring>
#include <utility>

static DataSpace* CalledDS(const DSHeader* header) { return reinterpret_cast<DataSpace*>(header->callerWord); }

// -- The call record

namespace {

// Fills the table for PxCallerInitProc. It keeps a reference to the pane and a pointer into
// header->paramTable, so the table must be in place before construction, and the pane must outlive
// the object.
class CallRecord {
public:
    CallRecord(DSHeader* header, const TDRFunction& pane)
        : m_header(header), m_pane(pane), m_valuesAt(header->typeMap->GetDSOffset(kValues)), m_values(header->typeMap->GetTME(kValues).GetTD()),
          m_params(header->paramTable->Params())
    {
    }
    [[nodiscard]] MgErr Fill();

    enum Place : int32_t { kTable = 1, kValues };

private:
    // An output that names itself as its in-place terminal has storage of its own, so it doesn't
    // count here.
    bool TakesBufferOfOther(uint32_t i) const { return m_pane.IsInplaceOutput(i) && m_pane.GetInplaceTerminal(i) != i; }
    bool GivesBuffer(uint32_t input) const;
    [[nodiscard]] MgErr TakeCalledValue(uint32_t i);

    DSHeader* const m_header;
    const TDRFunction& m_pane;
    const int32_t m_valuesAt;
    const TDRCluster m_values;
    KQParam* const m_params;
};

bool CallRecord::GivesBuffer(uint32_t input) const
{
    for (uint32_t i = 0; i < m_pane.NumTerminals(); i++)
        if (TakesBufferOfOther(i) && m_pane.GetInplaceTerminal(i) == input)
            return true;
    return false;
}

// Takes the called unit's value for an output that keeps its value from call to call.
MgErr CallRecord::TakeCalledValue(uint32_t i)
{
    DSHeader* const called = CalledDS(m_header)->Header();
    const FPDCOInfoTableEntry* const element = DSFPElementOfConnector(called, int32_t(i));
    const bool hasValue = element && called->paramTable && int32_t(i) < called->paramTable->count;
    const void* const value = hasValue ? called->paramTable->Params()[i].value : nullptr;
    // It is no error if the called unit has no value for this terminal, or if the terminal is
    // void: the record's storage stays as it is.
    if (!value || !m_params[i].value)
        return kNoErr;
    const OwnValues own(called);
    // The direct copy is used only while OwnValues reports the values at rest; otherwise the value
    // is read as transfer data.
    return own.AreAtRest() ? CopyDCOValue(called, element, value, m_params[i].value)
                           : ReadDCOTransferData(called, element->dcoIdx, m_params[i].value, kTransferAlways, nullptr, nullptr);
}

// Works in two passes, because an output can take the buffer of an input with a higher index,
// whose pointer must be set first. An error ends the copying of called values, but both passes go
// on, so the pointers are set even when an error is returned.
MgErr CallRecord::Fill()
{
    MgErr err = kNoErr;
    const uint32_t count = m_pane.NumTerminals();
    for (uint32_t i = 0; i < count; i++) {
        if (TakesBufferOfOther(i))
            continue;
        m_params[i].value = m_pane.GetEltTD(i).IsVoid() ? nullptr : DSData(m_header, m_valuesAt + m_values.GetEltOffset(i));
        if (m_pane.IsInplaceOutput(i) && CalledDS(m_header) && !err)
            err = TakeCalledValue(i);
    }
    // A nonzero size means that no value is passed for the input, until a caller sets it to 0. If
    // input 0 lends its buffer to output 2, entry 2 gets the pointer of entry 0, and kParamInPlace
    // is added to the size of entry 0. An input that is neither stomped nor lent gets
    // kParamByValue.
    for (uint32_t i = 0; i < count; i++) {
        if (TakesBufferOfOther(i) && m_pane.GetInplaceTerminal(i) < count)
            m_params[i].value = m_params[m_pane.GetInplaceTerminal(i)].value;
        else if (m_pane.IsInputTerminal(i))
            m_params[i].size |= m_pane.IsStompedInput(i) || GivesBuffer(i) ? kParamInPlace : kParamByValue;
    }
    return err;
}

}  // namespace

static void PrepareElements(DSHeader* header)
{
    const struct { QElement* clump; uint32_t index; } elements[] = {
        {&header->entry.callee, kQECallee}, {&header->goElement, kQEGo}, {&header->invariantElement, kQEInvariant}};
    for (const auto& [element, index] : elements) {
        element->dataSpace = header;
        element->index = index;
    }
    header->entry.callee.shortCount = 1;
    header->clumpCount = 0;
    header->clumps = nullptr;
}

// Returns whether the type map has entries for the call record and for each terminal's value.
static bool HasRoomFor(const DSHeader* header, uint32_t terminals)
{
    // Entries 1 and 2 are read below, so the map needs at least three entries, and entry 2 must be
    // a cluster before it is treated as one.
    const DSTM* const map = header->typeMap;
    if (!map || map->GetSize() <= CallRecord::kValues || !map->GetTME(CallRecord::kValues).GetTD().IsClust())
        return false;
    return uint32_t(map->GetTME(CallRecord::kTable).GetTD().DataSize()) >= sizeof(KQParamTable) + terminals * sizeof(KQParam) &&
           TDRCluster(map->GetTME(CallRecord::kValues).GetTD()).GetNumElts() >= terminals;
}

static MgErr PxCallerInitProc(DSHeader* header)
{
    if (header->initialized)
        return kNoErr;
    const TDR* const type = ExecUnits().GetCPTM(header->unit);
    const TDRFunction pane(type ? *type : TDR());
    if (!HasRoomFor(header, pane.NumTerminals()))
        return kArgErr;
    // Set only after the room check, so that a header that fails it can still be initialized
    // later.
    header->initialized = 1;
    header->fpElementCount = header->fpElementTable = 0;
    KQParamTable* const table = header->paramTable = DSDatum<KQParamTable>(header, header->typeMap->GetDSOffset(CallRecord::kTable));
    table->unit = header->unit;
    table->next = nullptr;
    table->tag = kKQParamTableTag;
    table->count = int32_t(pane.NumTerminals());
    const MgErr err = CallRecord(header, pane).Fill();
    if (header->nodeFlags)
        memset(header->nodeFlags, 1, size_t(header->nodeFlagCount));
    header->wantsNewValues = header->panelFlags = header->suspendOnCall = 0;
    DSRecalcNeedsDebugCheck(header);
    PrepareElements(header);
    return err;
}

// -- The other procedures

static QElement* RestartAt(DSHeader* header, void* resumePoint)
{
    // Stage 0 makes the element begin anew, whatever stage an earlier run has left in it.
    header->entry.callee.resumePoint = resumePoint;
    header->entry.callee.stage = 0;
    return &header->entry.callee;
}

QElement* EmptyKQRetryProc(DSHeader* header) { return RestartAt(header, reinterpret_cast<void*>(Skidoodle)); }
QElement* EmptyKQResumeProc(DSHeader* header) { return RestartAt(header, reinterpret_cast<void*>(header->procs[kProcEntry])); }

// Does nothing: a subroutine waits as part of its caller.
int32_t EmptyKQDisposeProc(DSHeader* header)
{
    // The pointer is cleared along with the array, so a second call deletes nothing. With
    // initialized at 0, the init procedure does its full work again.
    delete[] std::exchange(header->elementCleanups, nullptr);
    return header->initialized = 0;
}

static int32_t EmptyProc(DSHeader*) { return 0; }

static DSHeader* PxCallerResetProc(DSHeader* header, QElement* clump)
{
    const DSHeader* const reset = RemQEKQEntry(clump, &header->entry);
    if (!reset)
        return nullptr;
    if (reset != header) {
        uint8_t other[256], own[256];
        ExecUnits().GetKQDebugString(reset->unit, other);
        ExecUnits().GetKQDebugString(header->unit, own);
        DBG_REPORT(kDWarn, "Why would we reset " << DbgFmtPStr(other) << " instead of " << DbgFmtPStr(own));
    }
    return CalledDS(header) ? CodeResetMsg(CalledDS(header), &header->goElement) : nullptr;
}

static MgErr PxCallerErrorStopProc(DSHeader* header, int32_t node, MgErr error, Gexon* unit)
{
    return PostErrorStop(header, node, error, unit);
}

void KQProxyInitCodePtrProc(DSHeader* header) { header->procs = gKQProxyCallerCodePtrs; }

// The position of an entry is its meaning, since procedures are picked by index, as
// EmptyKQResumeProc does with kProcEntry. Slots without work hold EmptyProc, so that they can be
// called like the others.
CodeProc gKQProxyCallerCodePtrs[kCodeProcs] = {
    AsCodeProc(KQNormalCRoutine),
    AsCodeProc(EmptyKQRetryProc),
    AsCodeProc(EmptyKQResumeProc),
    AsCodeProc(PxCallerResetProc),
    AsCodeProc(EmptyKQDisposeProc),
    AsCodeProc(PxCallerInitProc),
    AsCodeProc(EmptyProc),  // load
    AsCodeProc(EmptyProc),
    AsCodeProc(PxCallerErrorStopProc),
    AsCodeProc(EmptyProc),  // constants, then values
    AsCodeProc(EmptyProc),
    AsCodeProc(EmptyProc),
    AsCodeProc(EmptyProc),
    AsCodeProc(EmptyProc),
    AsCodeProc(EmptyProc),
    AsCodeProc(EmptyProc),
    AsCodeProc(Skidoodle),
    AsCodeProc(KQProxyInitCodePtrProc),
    AsCodeProc(EmptyProc),  // reservation
    AsCodeProc(NormalKQGoProc),
};
