// Remembers that an allocation failed, until the next error report tells the user about it, once. Any thread
// may call.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

[[nodiscard]] MgErr MemFullInfoInit();  // failed allocations are recorded from this call on
void MemFullInfoUninit();

void MMSetMemFullInfo(uint32_t size);      // ignored while an earlier failure hasn't been shown yet
// Returns 1 if a failure hasn't been shown yet. size may be null; it receives 0 if there is no failure.
CPP_API int32_t MMGetMemFullInfo(OrNull<uint32_t*> size);

// If a failure hasn't been shown yet, shows one of the application's six texts, on the debug stream and as an
// alert.
enum MemFullText : int32_t { kMemFullGeneral = 0, kMemFullProbe = 3 };
void MMShowMemFullInfo(MemFullText text);

IServiceObject* GetMemFullInfoStringsService();  // asks the application for its texts
