/*
 * Raises error 1004 at node 7 through the engine's run procedure. The record names AfterError,
 * which counts and reports the end, as an offset from the code base.
 */
#include "fails.h"

static ResumePoint AfterError(struct QElement* element)
{
    Set_ends(++count);
    return RunIsDone();
}

ResumePoint Fail(struct QElement* element)
{
    enum { kErrorStop = 22, kNode = 7, kError = 1004 };
    int record[4] = {0, (int)((char*)AfterError - (char*)gDataSpace->codeBase), kError, kNode};
    element->savedResumePoint = record;
    element->stage = kErrorStop;
    return gDataSpace->procs[kProcRun](gDataSpace, element);
}
