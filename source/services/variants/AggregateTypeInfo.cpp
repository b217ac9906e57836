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

MgErr GVariantTDR_GetArrayInfo(FilledSlot slot, JqVariant** elementType, UHandle* dimSizes)
{
    if (const MgErr err = NeedArray(dimSizes, sizeof(int32_t)))
        return err;
    if (!HoldsVariant(slot) || !elementType)
        return kArgErr;
    const MgErr err = FillArrayInfo(TDRArrayBase(TypeInSlot(slot)), elementType, *dimSizes);
    if (err)
        EmptyArray<int32_t>(*dimSizes);
    return OrEmpty(elementType, err);
}

MgErr GVariantTDR_GetColumnVectorInfo(JqVariant** slot, uint8_t* isColumnVector)
{
    const TDRArrayBase type(TypeInSlot(slot));
    if (!isColumnVector || !type)
        return kArgErr;
    *isColumnVector = type.GetNumDims() == 1 && type.IsColumnVector();
    return kNoErr;
}

// An array without dimensions would have one element and no place for it.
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

MgErr GVariantTDR_ModifyArray(FilledSlot slot, JqVariant** elementType, OrNull<UHandle*> dimSizes)
{
    if (!HoldsVariant(slot) || !HoldsVariant(elementType))
        return kArgErr;
    return OrEmpty(slot, ChangeType<TDWArrayBase>(slot, [&](TDWArrayBase& td) -> MgErr {
        const TDR element = TypeInSlot(elementType);
        if (element.IsArrayBase())
            return kArgErr;
        const MgErr err = td.SetEltTD(element);
        return !err && dimSizes ? ReplaceDims(td, dimSizes) : err;
    }));
}

MgErr GVariantTDR_ModifyColumnVector(JqVariant** slot, Bool32 isColumnVector)
{
    if (!slot)
        return kArgErr;
    return OrEmpty(slot, ChangeType<TDWArrayBase>(slot, [&](TDWArrayBase& td) -> MgErr {
        if (td.GetNumDims() != 1)
            return kArgErr;
        td.SetColumnVector(isColumnVector != 0);
        return kNoErr;
    }));
}

// -- Clusters

MgErr GVariantTDR_GetClusterInfo(FilledSlot slot, UHandle* elements)
{
    if (const MgErr err = NeedArray(elements, sizeof(JqVariant*)))
        return err;
    if (!HoldsVariant(slot))
        return kArgErr;
    const TDRCluster type(TypeInSlot(slot));
    const MgErr err = type ? FillTypes(type, *elements) : kArgErr;
    if (err)
        EmptyArray<JqVariant*>(*elements);
    return err;
}

MgErr GVariantTDR_ModifyCluster(FilledSlot slot, OrNull<UHandle*> elements)
{
    if (!HoldsVariant(slot))
        return kArgErr;
    return OrEmpty(slot, ChangeType<TDWCluster>(slot, [&](TDWCluster& td) {
        const MgErr err = td.RemoveAllEltTDs();
        return err ? err : AppendTypes(td, elements);
    }));
}

// -- Measurement data

MgErr GVariantTDR_GetMDTInfo(FilledSlot slot, int16_t* flavor, JqVariant** waveType)
{
    if (!HoldsVariant(slot) || !flavor || !waveType)
        return kArgErr;
    const TDRMeasureData type(TypeInSlot(slot));
    *flavor = type.GetFlavor();
    return type ? StoreType(waveType, type.GetMDTElement()) : OrEmpty(waveType, kArgErr);
}
