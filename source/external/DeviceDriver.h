// A driver in memory, which the devices of one name share.
#pragma once
#include "external/CodeResource.h"

// Loads the driver from the file that has the device's name. Null, with the reason on the debug stream: there is none.
// The caller releases it with ReleaseExternalCode.
EXT_CODE_HEADER* LoadDRVR(ConstPStr deviceName);
