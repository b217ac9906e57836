// Units on their way to remote panels and debugging clients: the unit's file, its panel values, and where it came from. Main
// thread.
#pragma once
#include "panels/units/KQImageRecord.h"
#include "components/Forward.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

// The unit's file as a whole, a new handle; of a clone that of its original. kNoCodeForPlatformErr: it has no diagram, and no
// code for that platform. kArgErr: there is none for that platform. Null and 0 instead, if the caller can do without.
[[nodiscard]] MgErr GetKQImage(Gexon* unit, PlatformCode platform, bool allowNone, UHandle* image);

// Behind a header and a record of those sizes, which the caller fills, come the blocks; *size is that of all. *record gets what
// is known of the unit. After an error the packet may have grown.
[[nodiscard]] MgErr PackageKQForRemotePanel(UHandle packet, uint32_t* size, Gexon* unit, uint32_t headerSize, uint32_t recordSize,
                                            KQImageRecord* record, bool withPaths);

// Whether the data space is a clone's of that other one's unit, or, without other, of any unit.
OUTSIDE_API bool IsCloneDataSpace(OrNull<DataSpace*> original, const DataSpace* dataSpace);
