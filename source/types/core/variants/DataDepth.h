// What data ask of the machine before they are there: levels of the stack, and memory for default values.
#pragma once
#include "types/core/descriptors/TDImp.h"

// Everything that copies, compares, releases, writes or reads data goes down one level for each variant, and for each array
// and cluster around variants. So many the smallest stack carries, also where a level costs most: as XML.
constexpr int32_t kMaxDataLevels = 100;
// In a variant. Reading takes one level for the variant itself and one for the innermost value.
constexpr int32_t kMaxLevelsInVariant = kMaxDataLevels - 2;

// Of types in types, in whatever form they are read. Far more than programs have; everything that walks through a type
// relies on it, and a few bytes can describe one without end.
constexpr int32_t kMaxTypeLevels = 100;

bool HoldsVariants(const TDImp& type);
int32_t LevelsOfVariants(const TDImp& type, const void* datum);  // 0 without any; an empty variant is one

// The bytes of a datum with its default value that no input has to give: bounded and fixed texts and arrays have their room from
// the start, and so have blocks.
double RoomOfDefaultValue(const TDImp& type);
// So much is given to data whose input does not show that they need it.
constexpr double kUncheckedRoom = 0x4000000;
