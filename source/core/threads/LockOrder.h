// Detects two locks that are taken in both orders, before threads block each other with them. Tests switch this on.
// Locks with the same name count as one; locks without a name are not checked.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

extern constinit bool gWatchesLockOrder;
TEST_API void WatchLockOrder();  // affects each ThMutex created afterwards

// For the lock layer. Returns 0 if the lock isn't checked.
uint8_t LockOrderClass(OrNull<const char*> nameOrNone);
// lockClass is the result of LockOrderClass for the lock's name; 0 means that the lock isn't checked.
void NoteLockTaken(uint8_t lockClass);  // call before waiting for the lock; reports a wrong order and stops the engine
void NoteLockHeld(uint8_t lockClass);  // call if the lock was taken without waiting, which is correct in any order
void NoteLockGiven(uint8_t lockClass);
