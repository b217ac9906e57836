#include "Copies.h"
#include "twins.h"

ResumePoint Main(struct QElement* element)
{
    ECHO(cube) ECHO(four) ECHO(pairs) ECHO(code) ECHO(word) ECHO(words) ECHO(file) ECHO(fault) ECHO(wave) ECHO(table) ECHO(lines)
    ECHO(note) ECHO(points) ECHO(notes) ECHO(modes) ECHO(any)
    return RunIsDone();
}
