#include "core/RandomGen.h"
#include "core/threads/ThMutex.h"
#include "platform/Host.h"
#include <cmath>

// Seeds with 14 zeros as their last bits aren't allowed: two of the generator's three parts would remain 0.
static constexpr uint32_t kSeedMask = 0x3FFF;
static constexpr uint32_t kDefaultSeed = 1234;

static RandomGenState gRandomState{kDefaultSeed, kDefaultSeed, kDefaultSeed};
static ThMutex gRandomMutex;

static RandomGenState StateFromSeed(uint32_t seed)
{
    if (!(seed & kSeedMask))
        seed = kDefaultSeed;
    uint32_t second = seed * 8191 & kSeedMask;
    return {seed, second, second * 8191 & kSeedMask};
}

MgErr RandomGenInit()
{
    // Not from a clock, which may show the same time at each start of the machine.
    gRandomState = {1 + SystemRandom() % 30268, 1 + SystemRandom() % 30306, 1 + SystemRandom() % 30322};
    return ThMutexCreate(&gRandomMutex, "RandomGen");
}

void RandomGenUninit()
{
    ThMutexDestroy(gRandomMutex);
    gRandomMutex = nullptr;
}

void RandomGen(double* value)
{
    ThMutexHolder lock(gRandomMutex);
    RandomGenWithState(value, &gRandomState);
}

void RandomGenWithState(double* value, RandomGenState* stateInOut)
{
    stateInOut->s1 = 171 * stateInOut->s1 % 30269;
    stateInOut->s2 = 172 * stateInOut->s2 % 30307;
    stateInOut->s3 = 170 * stateInOut->s3 % 30323;
    double sum = stateInOut->s1 * (1.0 / 30269) + stateInOut->s2 * (1.0 / 30307) + stateInOut->s3 * (1.0 / 30323);
    *value = sum - std::floor(sum);
}

void RandomGenInitState(RandomGenState* state)
{
    double value;
    RandomGen(&value);
    *state = StateFromSeed(uint32_t(30000 * value));
}
