// Tests whether a type's data may contain certain other data at any depth.
#pragma once
#include "types/core/descriptors/TDImp.h"

bool HoldsVariants(const TDImp& type);
bool HoldsClasses(const TDImp& type);      // instances of user-defined classes
bool HoldsBoundedData(const TDImp& type);  // strings and arrays with a bounded or fixed size

// The fewest bytes that a flattened class instance takes. The default value of its class may take more.
constexpr int32_t kShortestClassValue = 4;
