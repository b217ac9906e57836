/* A clump that comes to the same node again and again, for NodeBench.cpp. */
#include "exec/CompiledCode.h"
#include "exec/dataspace/DSHeader.h"

struct Data { void* engine; void* args; volatile int left; };
#define DATA ((struct Data*)gDataSpace->variableStore)

ResumePoint BeforeNode(struct QElement* element)
{
    element->savedResumePoint = DATA->args;
    element->stage = 20;
    return DATA->engine;
}

ResumePoint Node(struct QElement* element) { return --DATA->left > 0 ? BeforeNode : 0; }

ResumePoint Nothing(struct QElement* element) { return 0; }
