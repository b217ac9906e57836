// Loads the driver that all devices of one name share.
#pragma once
#include "external/CodeResource.h"

// Loads the driver from the file with the device's name. Returns null if there is none, with the reason on
// the debug stream. The caller releases the driver with ReleaseExternalCode.
EXT_CODE_HEADER* LoadDRVR(ConstPStr deviceName);
