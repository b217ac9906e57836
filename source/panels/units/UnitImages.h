// Keeps the files of loaded units whose panels may be shown on other machines, as they were when the units were loaded. Some were sent
// by a development host, and others may have been replaced or removed since. Main loop only.
#pragma once
#include "components/Forward.h"

class LoadInstrumentSource;

UHandle CopyKQImage(const LinkIdentity& unit, OrNull<LoadInstrumentSource*> source);  // null: no client may see it, or no memory
void KeepKQImage(const Gexon* unit, OrNull<UHandle> imageGivenAway);          // takes the image, which may be null
[[nodiscard]] MgErr GetKeptKQImage(const Gexon* unit, UHandle* image);        // a new handle. Returns kNotFoundErr or kMemErr
void ForgetKQImage(const Gexon* unit);
