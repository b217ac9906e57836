/*
 * Follows a type inward, from containers to their elements, until it meets the wanted kind or a
 * cluster. A cluster can have several fields, so it answers from a trait instead.
 */
#include "types/core/variants/DataContent.h"
#include "types/kinds/containers/TDArrayBase.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/texts/TDStringBase.h"

// Returns the element type of data whose elements all have one type; null for other data.
static const TDImp* TypeInside(const TDImp& type)
{
    if (type.IsMDT())
        return static_cast<const TDMeasureDataImp&>(type).GetMDTElement().GetTDImpPtr().Get();
    // A repeated block whose data take no bytes holds nothing, so its element type doesn't count.
    const bool hasElements = type.IsArrayBase() || (type.IsRepeatedBlock() && type.DataSizeCore(nullptr));
    return hasElements ? static_cast<const TDSingleContainerImp&>(type).GetEltTDImpPtr().Get() : nullptr;
}

template <class Is> static bool Holds(const TDImp& type, TDClusterImp::Trait trait, Is is)
{
    const TDImp* held = &type;
    // An array of arrays of variants takes two steps and stops at the variant; an array of numbers
    // ends at null, which means false.
    while (held && !held->IsClust() && !is(*held))
        held = TypeInside(*held);
    return held && (!held->IsClust() || static_cast<const TDClusterImp*>(held)->HasTrait(trait));
}

bool HoldsVariants(const TDImp& type)
{
    return Holds(type, TDClusterImp::kHoldsVariants, [](const TDImp& held) { return held.IsJqVariant(); });
}

bool HoldsClasses(const TDImp& type)
{
    return Holds(type, TDClusterImp::kHoldsClasses, [](const TDImp& held) { return held.IsUDClassInst(); });
}

bool HoldsBoundedData(const TDImp& type)
{
    // Tested at each level, so an array of variable size still counts if its strings are bounded.
    return Holds(type, TDClusterImp::kHoldsBoundedData, [](const TDImp& held) {
        if (held.IsStringBase() && !held.IsPath())
            return static_cast<const TDStringBaseImp&>(held).GetSize() != kVariableSize;
        return held.IsArrayBase() && static_cast<const TDArrayBaseImp&>(held).GetCapacity().kind != ArrayCapacity::kVariable;
    });
}
