#include "gencode/VariableLayout.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"

int32_t ComputeScalarDataSizes(const TDR& type, uint32_t* elementSize, uint32_t* valueSizeInOut, OrNull<ITargetPlatformAlignment*> target)
{
    if (!type.DataShapeOne()) {
        *elementSize = type.DataSize(target);
        return 1;
    }
    if (!type.IsAnalogWaveform())
        return 0;
    *elementSize = GetAbsTimeTD().DataSize(target) + GetfD().DataSize(target);
    *valueSizeInOut = TDRAnalogWaveform(type).GetSampleTD().DataSize(target);
    return 1;
}

int32_t ComputeVariableDataLayout(const TDR& type, uint32_t* elementSize, uint32_t* valueSizeInOut, OrNull<ITargetPlatformAlignment*> target)
{
    constexpr int32_t kCountSize = 4;
    if (type.IsArrayOnly()) {
        const TDR element = TDRArray(type).GetEltTD();
        (void)ComputeScalarDataSizes(element, elementSize, valueSizeInOut, target);  // elements that hold handles have no scalar size
        return element.AlignDatum(kCountSize, target);
    }
    if (type.IsStringOnly()) {
        *elementSize = 1;
        return kCountSize;
    }
    (void)ComputeScalarDataSizes(type, elementSize, valueSizeInOut, target);
    return 0;
}
