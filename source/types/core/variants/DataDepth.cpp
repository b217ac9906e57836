#include "types/core/variants/DataDepth.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/texts/TDStringBase.h"

static const TDImp& LayoutOf(const TDImp& measureData) { return *static_cast<const TDMeasureDataImp&>(measureData).GetMDTElement().GetTDImpPtr(); }

bool HoldsVariants(const TDImp& type)
{
    if (type.IsJqVariant())
        return true;
    if (type.IsMDT())
        return HoldsVariants(LayoutOf(type));
    bool holds = false;
    if (type.DataShape(kShapeHoldsHandles) && type.IsContainer())
        ForEachElement(&type, [&](const TDImp* element) { return !(holds = HoldsVariants(*element)); });
    return holds;
}

static int32_t LevelsInElements(const TDImp& element, const uint8_t* data, int32_t count)
{
    int32_t levels = 0;
    const int32_t size = element.DataSizeCore(nullptr);
    for (int32_t i = 0; i < count; i++)
        levels = std::max(levels, LevelsOfVariants(element, data + i * size));
    return levels ? levels + 1 : 0;
}

static int32_t LevelsInArray(const TDArrayImp& type, UHandle array)
{
    const ArrayBlock elts(type);
    if (!array || !HoldsVariants(*elts.td))
        return 0;
    return LevelsInElements(*elts.td, elts.At(array, 0), NArrayElts(int32_t(type.NumDims()), reinterpret_cast<int32_t*>(*array), nullptr));
}

static int32_t LevelsInCluster(const TDClusterImp& type, const uint8_t* datum)
{
    int32_t levels = 0;
    for (uint32_t i = 0; i < type.GetNumElts(); i++)
        levels = std::max(levels, LevelsOfVariants(*type.GetEltTDImpPtr(i), datum + type.GetEltOffset(i, nullptr)));
    return levels ? levels + 1 : 0;
}

int32_t LevelsOfVariants(const TDImp& type, const void* datum)
{
    const auto* const bytes = static_cast<const uint8_t*>(datum);
    if (type.IsJqVariant()) {
        const JqVariant* const variant = *static_cast<const JqVariant* const*>(datum);
        return variant ? variant->GetLevels() : 1;
    }
    if (!type.DataShape(kShapeHoldsHandles))
        return 0;
    if (type.IsClust())
        return LevelsInCluster(static_cast<const TDClusterImp&>(type), bytes);
    if (type.IsArrayOnly())
        return LevelsInArray(static_cast<const TDArrayImp&>(type), *static_cast<const UHandle*>(datum));
    if (type.IsMDT()) {
        const int32_t levels = LevelsOfVariants(LayoutOf(type), datum);
        return levels ? levels + 1 : 0;
    }
    if (type.IsRepeatedBlock() && HoldsVariants(type)) {
        const auto& row = static_cast<const TDRepeatedBlockImp&>(type);
        return LevelsInElements(*row.GetEltTDImpPtr(), bytes, row.DataSizeCore(nullptr) ? int32_t(row.GetRepeatCount()) : 0);
    }
    return 0;
}

double RoomOfDefaultValue(const TDImp& type)
{
    if (type.IsStringBase()) {
        const int32_t declared = static_cast<const TDStringBaseImp&>(type).GetSize();
        return type.IsPath() || declared == kVariableSize ? 0 : DeclaredCapacity(declared);
    }
    if (type.IsArrayOnly() || type.IsArrayInterface()) {
        const auto& array = static_cast<const TDArrayBaseImp&>(type);
        const ArrayBlock elts(array);
        return array.GetCapacity().count * (elts.size + RoomOfDefaultValue(*elts.td));
    }
    if (type.IsSizedBlock())
        return type.DataSizeCore(nullptr);
    double room = 0;
    if (type.IsClust())
        ForEachElement(&type, [&](const TDImp* element) { return room += RoomOfDefaultValue(*element), true; });
    else if (type.IsRepeatedBlock() && static_cast<const TDRepeatedBlockImp&>(type).GetEltTDImpPtr())
        room = static_cast<const TDRepeatedBlockImp&>(type).GetRepeatCount() *
               RoomOfDefaultValue(*static_cast<const TDRepeatedBlockImp&>(type).GetEltTDImpPtr());
    return room;
}
