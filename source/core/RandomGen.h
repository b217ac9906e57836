// Pseudo-random numbers for simulations and test signals. They are repeatable, so don't use them for secrets or
// identifiers.
#pragma once
#include "core/MgErr.h"

struct RandomGenState {
    uint32_t s1, s2, s3;
};

MgErr RandomGenInit();  // seeds the engine's own state; the support manager calls this at its start
void RandomGenUninit();
extern "C" {
void RandomGen(double* value);  // at least 0, less than 1; any thread may call this
void RandomGenWithState(double* value, RandomGenState* stateInOut);  // uses the caller's own state, without a lock
void RandomGenInitState(RandomGenState* state);
}
