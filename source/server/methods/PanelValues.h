// Values of a unit's panel elements, as clients of its references get them. Main loop.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "platform/OutsideApi.h"
#include "text/strings/PString.h"

class JqVariant;

OUTSIDE_API void GetCtlTypeName(const DataSpace* dataSpace, const FPDCOInfoTableEntry* element, PStr name);  // empty: it has none
// Into the variant that is there, else into a new one. OfCode: the value that the code works on; else the one it shows. After
// an error of the value's copy, a variant that was there is as before.
OUTSIDE_API [[nodiscard]] MgErr GetCtlValueVariant(DataSpace* dataSpace, const FPDCOInfoTableEntry* element, bool ofCode, JqVariant** value);

// How clients get an image.
struct ImageRec {
    int32_t kind;
    int32_t depth;     // bits of a pixel
    UHandle image;     // the number of bytes, then they
    UHandle mask;
    UHandle colors;
    int16_t left, top, right, bottom;
};
// Depth codes: 1, 2 and 3 for 1, 4 and 8 bits. kArgErr: another one, or the unit's file has no such icon; mask and colors
// are gone even then.
// depthCode: 1, 2 and 3 for 1, 4 and 8 bits.
[[nodiscard]] MgErr GetKQIconImage(Gexon* unit, ImageRec* imageInOut, int32_t depthCode);
