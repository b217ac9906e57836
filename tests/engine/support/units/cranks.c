/*
 * Lets the code behind a node change the number in place; if that code isn't ready, the number
 * comes out as it went in.
 */
#include "cranks.h"

/* As the engine's EXT_CODE_HEADER begins. */
struct NodeCode { int isReady, reserved[3]; int (*run)(int* number); };

ResumePoint Main(struct QElement* element)
{
    const struct NodeCode* code = (const struct NodeCode*)node;
    int number = Get_number();
    if (code && code->isReady)
        code->run(&number);
    Set_twice(number);
    return RunIsDone();
}
