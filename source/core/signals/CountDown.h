// The ticker that bounds how long compiled code runs before other work gets a turn: one thread counts down two
// registers at a fixed interval and then calls the execution system's break-out procedure.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

using CountDownProc = void (*)();

[[nodiscard]] MgErr CDMgrInit();  // again while it runs: 0, no second thread
MgErr CDMgrFinish();              // the procedure is not called any more once this returns

// The registers are plain words that stop at 0; any thread may write them at any time.
void CDMgrSetRegister(uint32_t intervals);  // of the ticker; 0: now
uint32_t CDMgrGetRegister();
void CDMgrSetSecondRegister(OrNull<uint32_t*> wordToKeep);  // the caller's own word, or null
void ResetCountDownRegCallback();            // clears the first register
MgErr CDMgrSetProc(OrNull<CountDownProc> proc);  // runs on the ticker's thread; null removes it
