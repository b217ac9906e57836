#include "core/threads/LockOrder.h"
#include "core/DebugStream.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <mutex>

constexpr int kClasses = 256;

constinit bool gWatchesLockOrder = false;
static constinit WordLock gNamesLock;
static constinit char gNames[kClasses][32] = {};
static constinit std::atomic<bool> gWasTakenUnder[kClasses][kClasses] = {};  // [inner][outer]

static constinit thread_local struct {
    uint8_t classes[64];
    int32_t count;
} gHeld = {};

void WatchLockOrder() { gWatchesLockOrder = true; }

uint8_t LockOrderClass(OrNull<const char*> nameOrNone)
{
    if (!gWatchesLockOrder || !nameOrNone || !*nameOrNone)
        return 0;
    char key[sizeof gNames[0]];
    snprintf(key, sizeof key, "%s", nameOrNone);
    std::lock_guard lock(gNamesLock);
    for (int i = 1; i < kClasses; i++) {
        if (!*gNames[i])
            strcpy(gNames[i], key);
        if (!strcmp(gNames[i], key))
            return i;
    }
    return 0;
}

void NoteLockTaken(uint8_t lockClass)
{
    uint8_t* const end = gHeld.classes + gHeld.count;
    if (lockClass && std::find(gHeld.classes, end, lockClass) == end)
        for (const uint8_t* outer = gHeld.classes; outer != end; outer++) {
            gWasTakenUnder[lockClass][*outer] = true;
            if (gWasTakenUnder[*outer][lockClass]) {
                SetDbgOutputHandler(nullptr);  // a test that catches reports would go on
                DBG_REPORT(kDAbort, "Lock \"" << gNames[lockClass] << "\" is taken while \"" << gNames[*outer]
                                              << "\" is held, and elsewhere the other way round");
            }
        }
    NoteLockHeld(lockClass);
}

void NoteLockHeld(uint8_t lockClass)
{
    if (lockClass && gHeld.count < int32_t(sizeof gHeld.classes))
        gHeld.classes[gHeld.count++] = lockClass;
}

void NoteLockGiven(uint8_t lockClass)
{
    // Searches from the end, because it is mostly the lock taken last.
    for (int32_t i = gHeld.count; i-- > 0;)
        if (gHeld.classes[i] == lockClass) {
            std::copy(gHeld.classes + i + 1, gHeld.classes + gHeld.count, gHeld.classes + i);
            gHeld.count--;
            return;
        }
}
