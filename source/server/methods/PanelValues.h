// Values of a unit's panel elements, in the form for clients with a reference to the unit. Main
// loop.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "platform/OutsideApi.h"
#include "text/strings/PString.h"

class JqVariant;
class TempDatum;

// Returns the name of the element's type; empty if it has none.
CPP_API void GetCtlTypeName(const DataSpace* dataSpace, const FPDCOInfoTableEntry* element, PStr name);
// Reads the value that the panel shows, for a client that keeps it. References stand for the panel's own
// sessions, because the client wouldn't close copies of them.
[[nodiscard]] MgErr ReadShownValue(DSHeader* header, const FPDCOInfoTableEntry* element, const TDR& type, TempDatum* value);
// Writes the element's value to the variant in *value, or to a new one if that is null. With ofCode
// it is the value that the code works on, otherwise the one that the panel shows. If copying fails,
// an existing variant doesn't change. References stand for the unit's own sessions.
CPP_API [[nodiscard]] MgErr GetCtlValueVariant(DataSpace* dataSpace, const FPDCOInfoTableEntry* element, bool ofCode, JqVariant** value);

// The form in which clients receive an image.
struct ImageRec {
    int32_t kind;
    int32_t depth;     // bits per pixel
    UHandle image;     // the number of bytes, followed by the bytes
    UHandle mask;
    UHandle colors;
    int16_t left, top, right, bottom;
};
// Returns the unit's icon. depthCode is 1, 2 or 3 for 1, 4 or 8 bits. Returns kArgErr for other
// codes, and if the unit's file has no such icon. mask and colors are deleted in any case.
[[nodiscard]] MgErr GetKQIconImage(Gexon* unit, ImageRec* imageInOut, int32_t depthCode);
