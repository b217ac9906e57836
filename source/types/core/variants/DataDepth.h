// What data ask of the machine before they are there: levels of the stack, and memory for default values.
#pragma once
#include "types/core/descriptors/TDImp.h"

// Everything that copies, compares, releases, writes or reads data goes down one level for each variant and for each
// array around variants. So many the smallest stack carries.
constexpr int32_t kMaxDataLevels = 100;
// In a variant. Reading takes one level for the variant itself and one for the innermost value.
constexpr int32_t kMaxLevelsInVariant = kMaxDataLevels - 2;

// Of types in types, in whatever form they are read. Far more than programs have; everything that walks through a type
// relies on it, and a few bytes can describe one without end.
constexpr int32_t kMaxTypeLevels = 100;

int32_t LevelsOfVariants(const TDImp& type, const void* datum);  // 0 without any

// The bytes behind a datum with its default value: bounded and fixed texts and arrays have their room from the start.
double RoomOfDefaultValue(const TDImp& type);
// So much is given to data whose input does not show that they need it.
constexpr double kUncheckedRoom = 0x4000000;
