// What flattened refnums of library-defined types begin with: where their class can be found again.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "objects/RefObject.h"
#include "objects/sessions/GenClass.h"

// A class of which only data tell is registered without its procedures unless its library is there and names them.
[[nodiscard]] MgErr GMRegisterClassFromFlatInfo(const TDROMId& id, int32_t convention, const std::string& library, const std::string& provider);

// Data that no library has read yet are the object's while it has no session. The caller holds the mutex; null: there are none.
LStrHandle KeptDataOf(const RefObject* refnum);
// For the next time the refnum is written. An object with a session has its own data.
[[nodiscard]] MgErr KeepRefnumData(AutoDSHandle<LStrHandle>* data, RefObject** refnum, const TDR& type);
