#include "services/variants/TypeEditing.h"
#include "types/kinds/containers/TDArrayBase.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"

// -- Arrays

static MgErr FillArrayInfo(const TDRArrayBase& type, JqVariant** elementType, UHandle dimSizes)
{
    if (!type)
        return kArgErr;
    const MgErr err = StoreType(elementType, type.GetEltTD());
    return err ? err : FillArray<int32_t>(dimSizes, type.GetNumDims(), [&](int32_t& size, uint32_t i) {
        size = type.GetDimSize(i);
        return kNoErr;
    });
}

MgErr GVariantTDR_GetArrayInfo(FilledSlot arraySlot, JqVariant** elementType, UHandle* dimSizes)
{
    if (const MgErr err = NeedArray(dimSizes, sizeof(int32_t)))
        return err;
    if (!HoldsVariant(arraySlot) || !elementType)
        return kArgErr;
    const MgErr err = FillArrayInfo(TDRArrayBase(TypeInSlot(arraySlot)), elementType, *dimSizes);
    if (err)
        EmptyArray<int32_t>(*dimSizes);
    return OrEmpty(elementType, err);
}

MgErr GVariantTDR_GetColumnVectorInfo(FilledSlot arraySlot, uint8_t* isColumnVector)
{
    const TDRArrayBase type(TypeInSlot(arraySlot));
    if (!isColumnVector || !type)
        return kArgErr;
    *isColumnVector = type.GetNumDims() == 1 && type.IsColumnVector();
    return kNoErr;
}

// Returns an error for an array without dimensions, which would have one element and no memory for it.
static MgErr ReplaceDims(TDWArrayBase& td, UHandle* dimSizes)
{
    std::span<const int32_t> sizes;
    MgErr err = ReadArray(dimSizes, &sizes);
    if (!err)
        err = sizes.empty() ? kArgErr : td.SetNumDims(sizes.size());
    for (size_t i = 0; i < sizes.size() && !err; i++)
        err = td.SetDimSize(i, sizes[i]);
    return err;
}

MgErr GVariantTDR_ModifyArray(FilledSlot arraySlot, FilledSlot elementType, OrNull<UHandle*> dimSizes)
{
    if (!HoldsVariant(arraySlot) || !HoldsVariant(elementType))
        return kArgErr;
    return OrEmpty(arraySlot, ChangeType<TDWArrayBase>(arraySlot, [&](TDWArrayBase& td) -> MgErr {
        const TDR element = TypeInSlot(elementType);
        if (element.IsArrayBase())
            return kArgErr;
        const MgErr err = td.SetEltTD(element);
        return !err && dimSizes ? ReplaceDims(td, dimSizes) : err;
    }));
}

MgErr GVariantTDR_ModifyColumnVector(FilledSlot arraySlot, Bool32 isColumnVector)
{
    if (!arraySlot)
        return kArgErr;
    return OrEmpty(arraySlot, ChangeType<TDWArrayBase>(arraySlot, [&](TDWArrayBase& td) -> MgErr {
        if (td.GetNumDims() != 1)
            return kArgErr;
        td.SetColumnVector(isColumnVector != 0);
        return kNoErr;
    }));
}

// -- Clusters

MgErr GVariantTDR_GetClusterInfo(FilledSlot clusterSlot, UHandle* elements)
{
    if (const MgErr err = NeedArray(elements, sizeof(JqVariant*)))
        return err;
    if (!HoldsVariant(clusterSlot))
        return kArgErr;
    const TDRCluster type(TypeInSlot(clusterSlot));
    const MgErr err = type ? FillTypes(type, *elements) : kArgErr;
    if (err)
        EmptyArray<JqVariant*>(*elements);
    return err;
}

MgErr GVariantTDR_ModifyCluster(FilledSlot clusterSlot, OrNull<UHandle*> elements)
{
    if (!HoldsVariant(clusterSlot))
        return kArgErr;
    return OrEmpty(clusterSlot, ChangeType<TDWCluster>(clusterSlot, [&](TDWCluster& td) {
        const MgErr err = td.RemoveAllEltTDs();
        return err ? err : AppendTypes(td, elements);
    }));
}

// -- Measurement data

MgErr GVariantTDR_GetMDTInfo(FilledSlot measureDataSlot, int16_t* flavor, JqVariant** waveType)
{
    if (!HoldsVariant(measureDataSlot) || !flavor || !waveType)
        return kArgErr;
    const TDRMeasureData type(TypeInSlot(measureDataSlot));
    *flavor = type.GetFlavor();
    return type ? StoreType(waveType, type.GetMDTElement()) : OrEmpty(waveType, kArgErr);
}
