#include "echoes.h"

int RT_ROUTINE(1, 89)(DSTM*, int type, const void* from, void* to, int options);

/* An output takes its value over: it gets a copy. */
#define ECHO(input, output)                                                               \
    {                                                                                     \
        __typeof__(Get_##input()) given = Get_##input(), shown = {0};                     \
        RT_ROUTINE(1, 89)(gDataSpace->typeMap, TypeOf_##output, &given, &shown, 0);       \
        Set_##output(shown);                                                              \
    }

ResumePoint Main(struct QElement* element)
{
    Draw_drawn(Get_number());
    ECHO(small, sameSmall)
    ECHO(large, sameLarge)
    ECHO(real, sameReal)
    ECHO(ready, sameReady)
    ECHO(word, sameWord)
    ECHO(list, sameList)
    ECHO(words, sameWords)
    ECHO(reading, sameReading)
    return RunIsDone();
}
