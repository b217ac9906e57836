#include "types/core/variants/DataDepth.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/DataContent.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/texts/TDStringBase.h"

static const TDImp& LayoutOf(const TDImp& measureData) { return *static_cast<const TDMeasureDataImp&>(measureData).GetMDTElement().GetTDImpPtr(); }

static int32_t LevelsInElements(const TDImp& element, const uint8_t* data, int32_t count)
{
    int32_t levels = 0;
    const int32_t size = element.DataSizeCore(nullptr);
    const uint8_t* const end = data + count * size;
    // Elements that are all zeros have the fewest levels, so runs of them are skipped.
    for (const uint8_t* datum = data; datum < end; datum = FirstInUse(datum + size, end, size))
        levels = std::max(levels, LevelsOfVariants(element, datum));
    return levels ? levels + 1 : 0;
}

static int32_t LevelsInArray(const TDArrayImp& type, OrNull<UHandle> array)
{
    if (!array)
        return 0;
    const ArrayBlock elts(type);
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
    if (!HoldsVariants(type))
        return 0;
    if (type.IsClust())
        return LevelsInCluster(static_cast<const TDClusterImp&>(type), bytes);
    if (type.IsArrayOnly())
        return LevelsInArray(static_cast<const TDArrayImp&>(type), *static_cast<const UHandle*>(datum));
    if (type.IsMDT()) {
        const int32_t levels = LevelsOfVariants(LayoutOf(type), datum);
        return levels ? levels + 1 : 0;
    }
    if (type.IsRepeatedBlock()) {
        const auto& row = static_cast<const TDRepeatedBlockImp&>(type);
        return LevelsInElements(*row.GetEltTDImpPtr(), bytes, int32_t(row.GetRepeatCount()));
    }
    return 0;
}

// Estimates the memory of a handle with so many bytes. Small handles count as a fixed minimum, because they cost more time than
// memory: about two million are created in a second. Each takes at least four bytes of the input, so a sender of that many has
// memory for them, too.
static double RoomOfHandle(double bytes)
{
    constexpr double kOwnRoom = 24, kLeast = 60;  // the handle's own memory, and the least that a block counts as
    return std::max(kOwnRoom + bytes, kLeast);
}

static double RoomOfArray(const TDArrayBaseImp& type)
{
    if (type.IsNullByDefault())
        return 0;
    const int32_t count = type.GetCapacity().count;
    return RoomOfHandle(4 * type.NumDims() + (count ? count * RoomOfDefaultValue(*ArrayBlock(type).td) : 0));
}

double RoomHeldByDefault(const TDImp& type)
{
    if (type.IsClust())
        return static_cast<const TDClusterImp&>(type).RoomHeldByFields();
    if (type.IsStringBase()) {
        const int32_t declared = type.IsPath() ? kVariableSize : static_cast<const TDStringBaseImp&>(type).GetSize();
        return declared == kVariableSize || !DeclaredCapacity(declared) ? 0 : RoomOfHandle(DeclaredCapacity(declared));
    }
    if (type.IsArrayOnly() || type.IsArrayInterface())
        return RoomOfArray(static_cast<const TDArrayBaseImp&>(type));
    const auto* const row = type.IsRepeatedBlock() ? static_cast<const TDRepeatedBlockImp*>(&type) : nullptr;
    return row && row->DataSizeCore(nullptr) ? row->GetRepeatCount() * RoomHeldByDefault(*row->GetEltTDImpPtr()) : 0;
}
