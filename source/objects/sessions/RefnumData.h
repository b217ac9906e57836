// What flattened refnums of library-defined types begin with: where their class can be found again.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "objects/RefObject.h"
#include "objects/sessions/GenClass.h"

// Only if the library is there and names its procedures: data may bring any number of classes. kNotFoundErr: it doesn't
[[nodiscard]] MgErr GMRegisterClassFromFlatInfo(const TDROMId& id, CallingConvention callingConvention, const std::string& libraryFileName,
                                                const std::string& provider);

// Data that no library has read yet are the object's while it has no session. The caller holds the mutex; null: there are none.
const KeptRefnumData* KeptDataOf(OrNull<const RefObject*> refnum);
// For the next time the refnum is written. An object with a session has its own data.
[[nodiscard]] MgErr KeepRefnumData(std::unique_ptr<KeptRefnumData> data, RefObject** refnumInOut, const TDR& refnumType);
