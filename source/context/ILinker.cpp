#include "context/ILinker.h"
#include "context/JQContext.h"

// True during a close operation. Used without a linker only: then nothing but contexts can be closed.
static constinit bool gClosing = false;

bool ILinker::IsCloseOpInProgress() { return gClosing; }

MgErr ILinker::DoOperationUnderCloseOperation(MgErr (*operation)(JQContext*), OrNull<JQContext*> context)
{
    if (gClosing)
        return operation(context);
    gClosing = true;
    const MgErr err = operation(context);
    gClosing = false;
    const MgErr closed = JQContext::ProcessCtxtUninitQueue();
    return err ? err : closed;
}
