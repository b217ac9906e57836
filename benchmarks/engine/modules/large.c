/*
 * Runs the seed through MixAll and calls twenty outside routines, declared under names of their
 * own with asm labels, only when the result is zero.
 */
#include "../units/LargeCode.h"

#define TWENTY(X) X(abs) X(atoi) X(atol) X(getenv) X(labs) X(puts) X(rand) X(remove) X(rename) X(system) \
                  X(tolower) X(toupper) X(isalpha) X(isdigit) X(isspace) X(strlen) X(strtol) X(strcmp) X(strchr) X(perror)
#define DECLARE(name) int Call_##name(void) __asm__(#name);
#define CALL(name) value ^= Call_##name();

TWENTY(DECLARE)

int Mix(int seed)
{
    int value = MixAll(&seed);
    if (!value) {
        TWENTY(CALL)
    }
    return value;
}
