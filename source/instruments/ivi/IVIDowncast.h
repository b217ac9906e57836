// From a class of instruments to one of them.
#pragma once
#include "objects/RefObject.h"

extern "C" {

// Before a refnum of a class of instruments is used as one of a certain instrument: has the class's driver tell the session
// of the instrument's own. kNoIVIClassErr: there is no session, or nobody knows the class. kOtherIVIDriverErr: the
// instrument is of another type.
MgErr IVIPrepareDowncastSesn(RefObject* refnum, const DSTM* map, int32_t targetTypeIndex, int32_t sourceTypeIndex);

}

