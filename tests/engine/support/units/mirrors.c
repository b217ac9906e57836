#include "Copies.h"
#include "mirrors.h"

ResumePoint Main(struct QElement* element)
{
    ECHO(mode) ECHO(speed) ECHO(gain) ECHO(level) ECHO(ext) ECHO(thin) ECHO(wide) ECHO(far) ECHO(moment) ECHO(point) ECHO(items)
    ECHO(news) ECHO(held) ECHO(knock) ECHO(line)
    return RunIsDone();
}
