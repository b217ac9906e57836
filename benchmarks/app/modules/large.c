/*
 * Gives a module one function, Mix, that runs MixAll on its seed and refers to twenty C library
 * functions, called only if the result is zero.
 */
#include "../units/LargeCode.h"
#include <ctype.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#define TWENTY(X) X(abs) X(atoi) X(atol) X(getenv) X(labs) X(puts) X(rand) X(remove) X(rename) X(system) \
                  X(tolower) X(toupper) X(isalpha) X(isdigit) X(isspace) X(strlen) X(strtol) X(strcmp) X(strchr) X(perror)
#define CALL(name) value ^= ((int (*)(void))(name))();

int Mix(int seed)
{
    int value = MixAll(&seed);
    if (!value) {
        TWENTY(CALL)
    }
    return value;
}
