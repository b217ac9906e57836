// Finds two locks that are taken in both orders before any threads block each other with them. Tests switch it
// on. Locks of one name count as one; those without a name are not watched.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

extern constinit bool gWatchesLockOrder;
TEST_API void WatchLockOrder();  // a ThMutex from its creation on

// For the lock layer. 0: not watched.
uint8_t LockOrderClass(OrNull<const char*> nameOrNone);
// lockClass: what LockOrderClass gave for a lock's name; 0: nobody watches it.
void NoteLockTaken(uint8_t lockClass);  // before waiting for it; reports a wrong order and stops the engine
void NoteLockHeld(uint8_t lockClass);  // was taken without waiting, which is right in any order
void NoteLockGiven(uint8_t lockClass);
