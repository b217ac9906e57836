// Finds out where the values of a panel element lie, and how the unit's code reaches them.
#include "core/DebugStream.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOCopy.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/containers/TDSubArray.h"
#include <algorithm>

// Stores the size of an array's or text's header in its handle, and the size of one element.
static void DescribeHandle(FPDCOInfoTableEntry* element, const TDR& type)
{
    element->hdrSize = element->nDims = 0;
    if (type.IsArrayOnly()) {
        const ArrayBlock elements(*TDRArrayBase(type).Imp());
        element->nDims = TDRArrayBase(type).GetNumDims();
        element->hdrSize = elements.offset;
        element->eltSize = elements.size;
    } else if (type.IsStringOnly()) {
        element->hdrSize = kLStrHeader;
        element->eltSize = 1;
    }
}

// Places the element's values. A value without a type-map entry of its own follows the status record, and the code
// generator has reserved the room behind it.
static void PlaceValues(DSHeader* header, FPDCOInfoTableEntry* element, const TDR& type)
{
    const int32_t behindStatus = type.AlignDatum(element->statusOffset + int32_t(sizeof(FPDCOStatus)));
    if (element->valueTmi == -1) {
        if (element->opTmi != -1)
            DBG_REPORT(kDWarn, "extra data TMI not in sync with default data TMI");
        element->dataOffset = behindStatus;
        return;
    }
    element->dataOffset = header->typeMap->GetDSOffset(element->valueTmi);
    element->transferOffset = behindStatus;
    element->opDataOffset = element->opTmi == -1 ? 0 : header->typeMap->GetDSOffset(element->opTmi);
}

void InitFPDCOInfoEntry(DSHeader* header, FPDCOInfoTableEntry* element)
{
    const TDR type = DCOValueType(header, element);
    element->flatSize = type.DataSize();
    DescribeHandle(element, type);
    PlaceValues(header, element, type);
}

bool IsOwnParent(const FPDCOInfoTableEntry* element)
{
    return !(element->flags & kFPDCOBound) || (element->flags & kFPDCOBoundSlot) == element->connNum;
}

void PointSlotAtOperateValue(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    if (element->valueSlot <= 0)
        return;
    if (element->arrayView)
        FillArrayView(header, element);
    *DSDatum<void*>(header, element->valueSlot) = DSData(header, element->arrayView ? element->arrayView : OperateOffset(element));
}

void FillArrayView(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    SubArray* const view = DSDatum<SubArray>(header, element->arrayView);
    const UHandle array = *DSDatum<UHandle>(header, OperateOffset(element));
    view->dataPtr = array ? *array + element->hdrSize : nullptr;
    if (!array) {
        std::fill_n(view->dimensions, element->nDims, StridedDimension{});
        return;
    }
    int32_t stride = element->eltSize;
    for (int32_t i = element->nDims - 1; i >= 0; i--) {
        view->dimensions[i] = {GetDimensionSize(*array, i), stride};
        stride *= view->dimensions[i].size;
    }
}
