#include "context/ILinker.h"
#include "context/JQContext.h"

// True during a close operation. This base class only closes contexts; the linker overrides it.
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
