// Converts a value to another class by way of its stored form.
#pragma once
#include "core/MgErr.h"

class OMUDClass;
struct UDClassInstPtr;

// Converts into an empty datum. If the target is a placeholder, it keeps the stored form. Returns errorIfMisfit if the
// stored bytes don't fit the class.
[[nodiscard]] MgErr CopyThroughFlatData(const UDClassInstPtr& from, UDClassInstPtr* to, OMUDClass* cls, MgErr errorIfMisfit = kMemErr);
