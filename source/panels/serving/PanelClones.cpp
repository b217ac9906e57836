#include "panels/serving/PanelClones.h"
#include "components/PostWork.h"
#include "context/ContextApi.h"
#include "core/Surely.h"
#include "exec/calls/ResetList.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/systems/BackgroundExec.h"
#include "server/refs/Opening.h"
#include "units/Gexon.h"

static LinkIdentity PanelCaller(const KQRef* ref)
{
    return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("webServer"), ref->targetKQ->GetContext(), nullptr);
}

// Returns null if the clone has been removed, or is being removed with its original.
static DataSpace* CloneSpaceOf(OrNull<const KQRef*> ref)
{
    DataSpace* space = nullptr;
    if (ref && ref->targetKQ)
        space = ref->targetDS;
    const Gexon* const unit = space ? space->Header()->unit : nullptr;
    return unit && unit->IsClone() && !(unit->m_flags6 & kKQBeingDisposedOf) ? space : nullptr;
}

MgErr TakePanelClone(uint32_t number)
{
    KQRef* const ref = ResolveKQRef(number);
    return CodeOf([&] { return MakeCloneFor(ref, PanelCaller(ref)); });
}

// Stops and returns a clone. The unit and its reference may have been removed by now, or may be removed while the clone is being stopped,
// so the number is looked up each time.
static void GiveBack(uint32_t number)
{
    if (DataSpace* const space = CloneSpaceOf(ResolveKQRef(number)))
        ContextResetDataSpace(space, 1);
    KQRef* const ref = ResolveKQRef(number);
    if (CloneSpaceOf(ref))
        Surely([&] { EndCloneFor(ref, PanelCaller(ref)); });
    if (ref)
        (void)KQRefRelease(number);
}

static bool IsStopping(uint32_t number)
{
    const DataSpace* const space = CloneSpaceOf(ResolveKQRef(number));
    return space && IsBeingReset(space);
}

void GiveBackPanelClone(uint32_t number, bool now)
{
    DataSpace* const space = CloneSpaceOf(ResolveKQRef(number));
    if (space && SetAside::IsAnyOf(space))
        now = false;  // the main thread waits until the clone is ready to run, and returns to it
    if (space && !now)
        ContextResetDataSpace(space, 0);
    if (now || PostWork<GiveBack, IsStopping>({.disturbs = Disturbs::kEvents}, number))
        GiveBack(number);
}
