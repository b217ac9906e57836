// Says when the sessions of a program that has ended are closed. Call these functions with gRefObjMutex held.
#pragma once
#include "objects/RefObject.h"

enum SessionCleanup : int32_t {
    kNoCleanup = -1,
    kModeOfClass = 0,
    kCleanupWithUnit = 8,  // when the last top-level unit that uses the sessions has ended
};

// `mode` is a SessionCleanup, or a CleanupMode of the program's cleanup: kCleanupAtExit to kCleanupOfElement.
void RegisterSessionCleanup(RefObject* object, int32_t mode);
// Removes the sessions from the object without closing them.
void ForgetSessions(RefObject* object);
