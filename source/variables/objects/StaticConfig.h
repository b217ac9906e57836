// What the type of a refnum says about its object: a record of attributes that programs set. Null
// counts as a record without attributes.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

class DSTM;
class JqVariant;
class JQContext;

namespace fq::variable::dynamic {

const JqVariant* StaticConfigOf(const TDR& refnumType);

TDR ConfiguredDataType(OrNull<const JqVariant*> record);  // the null type if there is none
bool HasConfiguredDataType(OrNull<const JqVariant*> record);
MgErr SetConfiguredDataType(const TDR& typeOrNone, JqVariant* record);  // the null type removes the attribute

struct ConfiguredAccessWord {
    bool isPresent;
    uint32_t access;  // IObject::kDefaultAccess if it isn't present
};
ConfiguredAccessWord ConfiguredAccess(OrNull<const JqVariant*> record);
bool ReadTimestampMode(OrNull<const JqVariant*> record);

// Returns the data type that compiled code uses: the one with that index in the type map or, for a
// negative index, the one in the refnum's type.
TDR CallbackDataType(OrNull<const DSTM*> typeMap, int32_t typeIndexOrNone, const TDR& refnumType);

}  // namespace fq::variable::dynamic

// The object manager calls these functions by name. A record belongs to a type of refnums.
extern "C" {

OUTSIDE_API MgErr fq_variable_dynamic_TagHasEmbeddedDataType(OrNull<const JqVariant*> record, const JQContext* unused, Bool32* has);
OUTSIDE_API MgErr fq_variable_dynamic_TagGetEmbeddedDataType(OrNull<const JqVariant*> record, const JQContext* unused, JqVariant** type);
OUTSIDE_API MgErr fq_variable_dynamic_TagSetEmbeddedDataType(JqVariant** recordInOut, const JQContext* unused, OrNull<const JqVariant*> type);
// Compares two records. *resultInOut becomes 1 if the second can't replace the first, and 2 if it
// can and offers more. It doesn't change if both are equal.
MgErr fq_variable_dynamic_TagCompareUserData(OrNull<const JqVariant*> first, OrNull<const JqVariant*> second, OrNull<const JQContext*> unused,
                                             int32_t* resultInOut);

}  // extern "C"
