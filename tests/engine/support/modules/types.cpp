// An outside library that makes and reads types of variants.
#include "services/variants/VariantTypes.h"
#include "types/core/variants/JqVariantInterface.h"

// Makes a refnum of that kind to a container of numbers. Returns the type of the numbers that it finds there, or a negative error.
extern "C" int ContainedNumber(int wanted)
{
    JqVariant *number = nullptr, *refnum = nullptr, *contained = nullptr;
    LStrHandle name = nullptr;
    RefnumKind kind = RefnumKind(0);
    int32_t classCode = 0;
    uint32_t representation = 0;
    MgErr error = JqVariantAllocateIfNeeded(&number);
    if (!error)
        error = JqVariantSetI32(number, 1);
    if (!error)
        error = JqVariantAllocateIfNeeded(&refnum);
    if (!error)
        error = GVariantTDR_ModifyRefnum(&refnum, wanted, 0, &number);
    if (!error)
        error = GVariantTDR_GetRefnumInfo(&refnum, &kind, &classCode, &contained, &name);
    if (!error)
        error = GVariantTDR_GetNumericInfo(&contained, &representation);
    for (JqVariant* variant : {number, refnum, contained})
        (void)JqVariantDestroy(variant);  // nothing can be done about it here
    return error ? -error : kind == wanted ? int(representation) : -100;
}
