#include "twins.h"

#define ECHO(name)                                                              \
    {                                                                           \
        __typeof__(Get_##name()) given = Get_##name(), copy = {0};              \
        CopyDataDSTM(gDataSpace->typeMap, TypeOf_##name, &given, &copy, 0);     \
        Set_##name##2(copy);                                                    \
    }

ResumePoint Main(struct QElement* element)
{
    ECHO(cube) ECHO(four) ECHO(pairs) ECHO(code) ECHO(word) ECHO(words) ECHO(file) ECHO(fault) ECHO(wave) ECHO(table) ECHO(lines)
    ECHO(note) ECHO(points) ECHO(notes) ECHO(modes) ECHO(any)
    return RunIsDone();
}
