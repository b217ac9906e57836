/* How a unit returns values of any type: an output takes over its value, so it gets a copy. Included before the unit's own header. */
#pragma once
#include "unitfile/UnitCode.h"

#define COPY(name, from, to) CopyDataDSTM(gDataSpace->typeMap, TypeOf_##name, from, to, 0);
/* Copies an input into the kept value its_name. */
#define KEEP(name)                                     \
    {                                                  \
        __typeof__(Get_##name()) given = Get_##name(); \
        COPY(name, &given, &its_##name)                \
    }
/* Copies a value, or the input itself, to the output that is called like the input, with a 2 at the end. */
#define GIVE(name, from)                      \
    {                                         \
        __typeof__(Get_##name()) copy = {0};  \
        COPY(name, &from, &copy)              \
        Set_##name##2(copy);                  \
    }
#define ECHO(name)                                     \
    {                                                  \
        __typeof__(Get_##name()) given = Get_##name(); \
        GIVE(name, given)                              \
    }
