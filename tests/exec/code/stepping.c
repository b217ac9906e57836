/* A clump with debugging support: it calls the engine before each node. DebuggeeTest.cpp has its data. */
#include "exec/CompiledCode.h"
#include "exec/dataspace/DSHeader.h"

struct Data { void* engine; void* args; volatile int nodes, ended; };
#define DATA ((struct Data*)gDataSpace->variableStore)

ResumePoint BeforeNode(struct QElement* element)
{
    element->savedResumePoint = DATA->args;
    element->stage = 20;
    return DATA->engine;
}

ResumePoint Node(struct QElement* element)
{
    if (++DATA->nodes < 3)
        return BeforeNode;
    DATA->ended = 1;
    return 0;
}
