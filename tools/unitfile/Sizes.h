/* Sizes of records that the unit tool reserves in a unit's data space. The compiler compares them with the records that the
   unit's code declares. */
#pragma once
enum { kOutsideFunctionSize = 40, kOutsideCallSize = 16, kVariableRecordSize = 44, kSignalsSize = 44, kClumpStateSize = 36 };
