/*
 * Checks that a running unit can get a reference to itself but not reserve it. Each step uses the
 * `reference` left by the one before, so their order matters.
 */
#include "Checks.h"
#include "reenters.h"

enum { kRecursion = 1042, kBadReference = 1026, kReserves = 0x10000000, kMayMiss = 0x40000000 };

ResumePoint Main(struct QElement* element)
{
    const int place = kReferences_[0].place;
    CHECK(Self);
    CHECK(GetKQRefForStatKQRef(gElement, place, &reference, kReserves) == kRecursion && !reference);
    CHECK(!GetKQRefForStatKQRef(gElement, place, &reference, 0) && reference && reference != Self);
    CHECK(StatKQRefReserve(gElement, &reference, 0, 1) == kRecursion && !reference);
    /* The failed reservation cleared `reference`; a missing one is accepted only with kMayMiss. */
    CHECK(StatKQRefReserve(gElement, &reference, 0, 1) == kBadReference && !StatKQRefReserve(gElement, &reference, kMayMiss, 1));
    return ChecksAreDone();
}
