#include "hello.h"

ResumePoint Greet(struct QElement* element)
{
    Print("hello from unit %d\n", Get_number());
    return RunIsDone();
}
