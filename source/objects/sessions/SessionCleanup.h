// When the sessions of a program that has ended are closed. The caller of these holds the mutex of the reference objects.
#pragma once
#include "objects/RefObject.h"

enum SessionCleanup : int32_t {
    kNoCleanup = -1,
    kModeOfClass = 0,
    kCleanupWithUnit = 8,  // when the last top-level unit has ended that uses them. Other modes are those of the program's cleanup
};
using SessionCleanupMode = int32_t;  // a SessionCleanup, or a CleanupMode from kCleanupAtExit to kCleanupOfElement

void RegisterSessionCleanup(RefObject* object, SessionCleanupMode mode);
// The object is without sessions from then on; nobody closes them.
void ForgetSessions(RefObject* object);
