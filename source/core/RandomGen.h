// Pseudo-random numbers for simulations and test signals: repeatable, and nothing to build secrets or identifiers on.
#pragma once
#include "core/MgErr.h"

struct RandomGenState {
    uint32_t s1, s2, s3;
};

MgErr RandomGenInit();  // seeds the engine's own state; started and stopped by the support manager
void RandomGenUninit();
extern "C" {
void RandomGen(double* value);  // 0 up to, but not, 1; for any thread
void RandomGenWithState(double* value, RandomGenState* stateInOut);  // the caller's own state, without a lock
void RandomGenInitState(RandomGenState* state);
}
