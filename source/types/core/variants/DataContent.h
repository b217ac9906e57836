// What the data of a type may hold somewhere inside.
#pragma once
#include "types/core/descriptors/TDImp.h"

bool HoldsVariants(const TDImp& type);
bool HoldsClasses(const TDImp& type);      // values of user-defined classes
bool HoldsBoundedData(const TDImp& type);  // texts and arrays of a bounded or fixed size

constexpr int32_t kShortestClassValue = 4;  // when it is flattened. The default of its type's class can be longer
