// Units as they are sent to remote panels and debuggers: the unit's file, its panel values, and its paths. Main thread only.
#pragma once
#include "panels/units/KQImageRecord.h"
#include "components/Forward.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

// Makes a new handle with the unit's whole file; for a clone, the file of its original. Returns kNoCodeForPlatformErr if the unit has neither
// a diagram nor code for that platform. If it has a diagram, the result is kArgErr for platforms other than kThisPlatform; but with allowNone
// it is always a null image without an error.
[[nodiscard]] MgErr GetKQImage(Gexon* unit, QuadChar platform, bool allowNone, UHandle* image);

// Writes the unit's blocks into the packet. The caller fills the space before them: a header and a record of the given sizes. *size
// becomes the size of the whole packet. *record gets the unit's data. After an error the packet may have grown.
[[nodiscard]] MgErr PackageKQForRemotePanel(UHandle packet, uint32_t* size, Gexon* unit, uint32_t headerSize, uint32_t recordSize,
                                            KQImageRecord* record, bool withPaths);

// Returns true if the data space belongs to a clone of the unit in `original`; if `original` is null, to a clone of any unit.
CPP_API bool IsCloneDataSpace(OrNull<DataSpace*> original, const DataSpace* dataSpace);
