// The files of loaded units whose panels may be shown elsewhere, as they were when the units were loaded: a development host has sent
// some, and others may have been replaced or removed since. Main loop.
#pragma once
#include "components/Forward.h"

class LoadInstrumentSource;

UHandle CopyKQImage(const LinkIdentity& unit, OrNull<LoadInstrumentSource*> source);  // null: nobody may see it, or there is no memory
void KeepKQImage(const Gexon* unit, OrNull<UHandle> imageGivenAway);          // which is no longer the caller's; null: none
[[nodiscard]] MgErr GetKeptKQImage(const Gexon* unit, UHandle* image);        // a new handle. kNotFoundErr, kMemErr
void ForgetKQImage(const Gexon* unit);
