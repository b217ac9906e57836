// Converts a refnum from a class of instruments to one particular instrument.
#pragma once
#include "objects/RefObject.h"

extern "C" {

// Call before a refnum of a class of instruments is used as that of a particular instrument. Gets the session of the instrument's own
// driver from the driver of the class. Returns kNoIVIClassErr if there is no session or the class is unknown, and kOtherIVIDriverErr if
// the instrument is of another type.
MgErr IVIPrepareDowncastSesn(RefObject* refnum, const DSTM* map, int32_t targetTypeIndex, int32_t sourceTypeIndex);

}

