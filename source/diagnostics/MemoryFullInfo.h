// Remembers that memory ran out, until whoever next reports an error tells the user, once. Any thread may call.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

[[nodiscard]] MgErr MemFullInfoInit();  // from then on failed allocations are noted
void MemFullInfoUninit();

void MMSetMemFullInfo(uint32_t size);      // ignored while an earlier failure waits to be shown
OUTSIDE_API int32_t MMGetMemFullInfo(OrNull<uint32_t*> size);  // 1: a failure waits; size may be null, and is 0 without one

// Shows one of the six texts of the application, on the debug stream and as an alert, if a failure waits.
enum MemFullText : int32_t { kMemFullGeneral = 0, kMemFullProbe = 3 };
void MMShowMemFullInfo(MemFullText text);

IServiceObject* GetMemFullInfoStringsService();  // asks the application for the texts
