#include "exec/panel/PanelData.h"
#include "context/IKQExecutionState.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "headless/interfaces/IEditor.h"

static int32_t ShrinkOperateValue(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    constexpr int32_t kWhole = 0;
    if (element->isFlat || !element->opDataOffset)
        return 0;
    const TDR type = DCOValueType(header, element);
    uint8_t* const value = DSData(header, element->opDataOffset);
    const int32_t released = type.ShrinkData(value, value + type.DataSize(), kWhole);
    if (element->isConstant)
        return 0;
    DSFPStatus(header, element)->changedOnPanel = 1;
    return released;
}

int32_t ShrinkFPDCOData(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    if (!header || !header->initialized || IsSubroutineKQ(header))
        return 0;
    int32_t released = 0;
    for (int32_t i = 0; i < header->fpElementCount; i++)
        if (const FPDCOInfoTableEntry* const element = DSFPElement(header, i))
            released += ShrinkOperateValue(header, element);
    if (!header->running)
        released += DataSpaceShrinkData(dataSpace, 1);
    return released;
}

void ApplyFPDCODisplayValMasks(DataSpace* dataSpace, int32_t element)
{
    DSHeader* const header = dataSpace->Header();
    if (!DSFPElement(header, element))
        return;
    uint32_t set = 0, clear = 0;
    Component<IEditor>::Get().GetFPDCODisplayValMasks(dataSpace, element, &set, &clear);
    DSCheckDataBlock(header);
    if (IKQExecutionState* const state = DSExecutionState(header))
        state->FPDCOOpFlagsSet(element, set, clear);
}

bool RefreshDCOFromOperateData(DSHeader* header, int32_t index)
{
    constexpr uint8_t kNeverTold = 1;  // in the notice flags
    const FPDCOInfoTableEntry* const element = DSFPElement(header, index);
    if (!element || !DSFPStatus(header, element)->hasTransferData)
        return false;
    void* const value = ExecUnits().GetOperateDataPtr(header->unit, index);
    if (!value || ReadDCOTransferData(header, index, value, kTransferPanel, nullptr, nullptr))
        return false;
    return !(DSFPStatus(header, element)->noticeFlags & kNeverTold);
}
