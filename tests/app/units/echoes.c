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
    const int number = Get_number();
    for (int left = number % 8 ? 0 : number / 4; left >= 0; left--)
        Draw_drawn(number + left);
    ECHO(small, sameSmall)
    ECHO(large, sameLarge)
    ECHO(real, sameReal)
    ECHO(ready, sameReady)
    ECHO(word, sameWord)
    ECHO(list, sameList)
    ECHO(words, sameWords)
    ECHO(reading, sameReading)
    ECHO(series, sameSeries)
    ECHO(table, sameTable)
    return RunIsDone();
}
