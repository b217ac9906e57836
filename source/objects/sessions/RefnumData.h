// Reading the beginning of flattened refnums whose type is defined by a library: it says where their class can be
// found.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "objects/RefObject.h"
#include "objects/sessions/GenClass.h"

// Registers the class, if the library exists and names its procedures itself; otherwise returns kNotFoundErr. Data
// alone may not register classes, since they could bring any number of them.
[[nodiscard]] MgErr GMRegisterClassFromFlatInfo(const TDROMId& id, int32_t callingConvention, const std::string& libraryFileName,
                                                const std::string& provider);

// Returns the data that no library has read yet; null if there are none. An object has such data only while it has
// no session. Call with gRefObjMutex held.
const KeptRefnumData* KeptDataOf(OrNull<const RefObject*> refnum);
// Keeps the data until the refnum is written again. Does nothing for an object with a session, because the session
// provides its own data.
[[nodiscard]] MgErr KeepRefnumData(std::unique_ptr<KeptRefnumData> data, RefObject** refnumInOut, const TDR& refnumType);
