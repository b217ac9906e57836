#include "exec/dataspace/DSHeader.h"
#include "components/IJQMain.h"
#include "context/IKQExecutionState.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/EContext.h"
#include <algorithm>

FPDCOInfoTableEntry* DSFPElement(DSHeader* header, int32_t element)
{
    FPDCOInfoTableEntry* const elements = DSFPElements(header);
    return elements && element >= 0 && element < header->fpElementCount ? elements + element : nullptr;
}

FPDCOInfoTableEntry* DSFPElementOfConnector(DSHeader* header, int32_t terminal)
{
    FPDCOInfoTableEntry* const elements = DSFPElements(header);
    FPDCOInfoTableEntry* const end = elements ? elements + header->fpElementCount : nullptr;
    FPDCOInfoTableEntry* const found = std::find_if(elements, end, [=](const FPDCOInfoTableEntry& element) { return element.connNum == terminal; });
    return found == end ? nullptr : found;
}

static bool AnyElementNeedsUpdate(DSHeader* header)
{
    const FPDCOInfoTableEntry* const elements = DSFPElements(header);
    return elements && std::any_of(elements, elements + header->fpElementCount, [](auto& element) { return element.needsUpdate; });
}

static bool IsUnitMarked(const DSHeader* header)
{
    return header->debugTable && header->debugTable->count > 1 && DSGetTableEntryByIdx(header->debugTable, 1)[5];
}

void DSRecalcNeedsDebugCheck(DSHeader* header)
{
    header->needsDebugCheck = header->wantsNewValues || header->panelFlags & ~kPanelOpens || header->suspendOnCall || header->hasListA ||
                              (header->debugTable && header->debugTableActive) || AnyElementNeedsUpdate(header);
    const bool debugs = header->debugRequest || header->givesMemoryBack || IsUnitMarked(header) ||
                        Component<IDebuggee>::Get().HighlightsAllKQs() || Component<IJQMain>::Get().AnxiousMemoryDeallocation();
    DSSetHook(header, kHookDebug, debugs);
}

void FlagAnxiousDeallocVarProc(DSHeader* header)
{
    header->givesMemoryBack |= 1;
    DSSetHook(header, kHookDebug, true);
}

IKQExecutionState* DSExecutionState(DSHeader* header)
{
    return header->unit ? ExecUnits().GetKQExecutionInterface(header->unit) : nullptr;
}

// Returns the answer of the header's execution state, or 0 if the header has no unit.
template <class Result, class... Args> static Result Ask(DSHeader* header, Result (IKQExecutionState::*question)(Args...) const)
{
    const IKQExecutionState* const state = DSExecutionState(header);
    return state ? (state->*question)() : Result();
}

bool IsFullReentrantKQ(DSHeader* header) { return Ask(header, &IKQExecutionState::IsFullReentrantKQ); }
bool IsSubroutineKQ(DSHeader* header) { return Ask(header, &IKQExecutionState::IsSubroutineKQ); }
bool IsPooledReentrantKQ(DSHeader* header) { return Ask(header, &IKQExecutionState::IsPooledReentrantKQ); }
bool IsCompileBad(DSHeader* header) { return Ask(header, &IKQExecutionState::IsCompileBad); }
KQExecState GetKQExecState(DSHeader* header) { return Ask(header, &IKQExecutionState::GetKQExecState); }

void SetCompiledBad(DSHeader* header)
{
    if (IKQExecutionState* const state = DSExecutionState(header))
        state->SetCompiledBad();
}

bool CloneListInstances(DSHeader* header)
{
    IKQExecutionState* const state = DSExecutionState(header);
    return state && state->CloneListInstances();
}

void SetKQExecState(DSHeader* header, KQExecState newState, bool notify)
{
    if (IKQExecutionState* const state = DSExecutionState(header))
        state->SetKQExecState(newState, notify);
}

void DSSetFPHeapStatus(DSHeader* header, bool panelPresent, bool record)
{
    DSCheckDataBlock(header);
    if (IKQExecutionState* const state = DSExecutionState(header))
        state->SetDSFPHeapStatus(panelPresent, Recording(record));
}

void DSCheckDataBlock(DSHeader* header)
{
    const IKQExecutionState* const state = DSExecutionState(header);
    if (!state || state->DataBlock() == header->owner)
        return;
    uint8_t name[256];
    ExecUnits().GetKQDebugString(header->unit, name);
    DBG_REPORT(kDWarn, "dsp != dsp->kq->m_execution.dataBlock->Header() " << DbgFmtPStr(name));
}

JQContext* DSGetKQContext(DSHeader* header) { return header->unit ? ExecUnits().GetKQContext(header->unit) : nullptr; }

JQContext* GetCurrentKQContext()
{
    const QElement* const running = GetCurrentQElement();
    return running && running->dataSpace ? DSGetKQContext(running->dataSpace) : nullptr;
}
