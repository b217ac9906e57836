#include "mirrors.h"

#define ECHO(name)                                                              \
    {                                                                           \
        __typeof__(Get_##name()) given = Get_##name(), copy = {0};              \
        CopyDataDSTM(gDataSpace->typeMap, TypeOf_##name, &given, &copy, 0);     \
        Set_##name##2(copy);                                                    \
    }

ResumePoint Main(struct QElement* element)
{
    ECHO(mode) ECHO(speed) ECHO(gain) ECHO(level) ECHO(ext) ECHO(thin) ECHO(wide) ECHO(far) ECHO(moment) ECHO(point) ECHO(items)
    ECHO(news) ECHO(held) ECHO(knock) ECHO(line)
    return RunIsDone();
}
