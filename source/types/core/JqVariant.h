// Variants: a value together with its type, and named attributes.
#pragma once
#include "types/core/TDR.h"

class JqVariant;

// The type of a datum that holds a JqVariant*, or null for the empty variant.
const TDR& GetJqVariantTD();

extern "C" {  // external code calls these by name; null is an empty variant

MgErr JqVariantDestroy(JqVariant* variant);
[[nodiscard]] MgErr JqVariantCopy(const JqVariant* source, JqVariant** destination);  // in the place of what is there
int32_t JqVariantCompare(const JqVariant* a, const JqVariant* b);                     // negative, 0 or positive

}  // extern "C"
