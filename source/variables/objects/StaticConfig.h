// What the type of a refnum says about the object that it stands for: a record of attributes that programs give it. Null is a
// record without any.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

class DSTM;
class JqVariant;
class JQContext;

namespace fq::variable::dynamic {

const JqVariant* StaticConfigOf(const TDR& refnumType);

TDR ConfiguredDataType(OrNull<const JqVariant*> record);  // the null type: none
bool HasConfiguredDataType(OrNull<const JqVariant*> record);
MgErr SetConfiguredDataType(const TDR& typeOrNone, JqVariant* record);  // the null type removes it

struct ConfiguredAccessWord {
    bool isPresent;
    uint32_t access;  // IObject::kDefaultAccess when there is none
};
ConfiguredAccessWord ConfiguredAccess(OrNull<const JqVariant*> record);
bool ReadTimestampMode(OrNull<const JqVariant*> record);

// That compiled code works with: of the type map, or for a negative index that of the refnum's type.
TDR CallbackDataType(OrNull<const DSTM*> typeMap, int32_t typeIndexOrNone, const TDR& refnumType);

}  // namespace fq::variable::dynamic

// The object manager calls these by name. A record belongs to a type of refnums.
extern "C" {

OUTSIDE_API MgErr fq_variable_dynamic_TagHasEmbeddedDataType(OrNull<const JqVariant*> record, const JQContext* unused, Bool32* has);
OUTSIDE_API MgErr fq_variable_dynamic_TagGetEmbeddedDataType(OrNull<const JqVariant*> record, const JQContext* unused, JqVariant** type);
OUTSIDE_API MgErr fq_variable_dynamic_TagSetEmbeddedDataType(JqVariant** recordInOut, const JQContext* unused, OrNull<const JqVariant*> type);
// *resultInOut is kept when both say the same. 1: the second can't stand in for the first; 2: it can, and offers more.
MgErr fq_variable_dynamic_TagCompareUserData(OrNull<const JqVariant*> first, OrNull<const JqVariant*> second, OrNull<const JQContext*> unused,
                                             int32_t* resultInOut);

}  // extern "C"
