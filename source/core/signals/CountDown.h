// The ticker that limits how long compiled code runs before other work gets a turn. Its thread counts down two
// registers at a fixed interval; at the end it calls the execution system's break-out procedure.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

using CountDownProc = void (*)();

[[nodiscard]] MgErr CDMgrInit();  // returns 0 and starts no second thread if the ticker already runs
MgErr CDMgrFinish();              // once this returns, the procedure isn't called any more

// The registers are plain words that stop at 0. Any thread may write them at any time.
void CDMgrSetRegister(uint32_t intervals);  // in intervals of the ticker; 0: immediately
uint32_t CDMgrGetRegister();
void CDMgrSetSecondRegister(OrNull<uint32_t*> wordToKeep);  // uses a word of the caller; null removes it
void ResetCountDownRegCallback();            // clears the first register
MgErr CDMgrSetProc(OrNull<CountDownProc> proc);  // the procedure runs on the ticker's thread; null removes it
