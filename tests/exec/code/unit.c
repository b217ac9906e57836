/* A complete unit, with the engine's procedures and one of its own. */
#include "exec/CompiledCode.h"
#include "exec/dataspace/DSHeader.h"

void RT_ROUTINE(97, 0)(struct DSHeader*);

static ResumePoint Entry(struct QElement* element) { return gDataSpace->procs; }

void InitCodePtrs(struct DSHeader* dataSpace)
{
    RT_ROUTINE(97, 0)(dataSpace);
    dataSpace->procs[kProcEntry] = (CodeProc)Entry;
}
