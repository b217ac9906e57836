// Values that become values of another class on the way through their stored form.
#pragma once
#include "core/MgErr.h"

class OMUDClass;
struct UDClassInstPtr;

// Into an empty datum. A placeholder keeps the stored form. The last error is for bytes that don't fit the class.
[[nodiscard]] MgErr CopyThroughFlatData(const UDClassInstPtr& from, UDClassInstPtr* to, OMUDClass* cls, MgErr errorIfMisfit = kMemErr);
