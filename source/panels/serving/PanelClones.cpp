#include "panels/serving/PanelClones.h"
#include "components/PostWork.h"
#include "context/ContextApi.h"
#include "core/Surely.h"
#include "exec/dataspace/DataSpace.h"
#include "server/refs/Opening.h"
#include "units/Gexon.h"

static LinkIdentity PanelCaller(const KQRef* ref)
{
    return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("webServer"), ref->targetKQ->GetContext(), nullptr);
}

// Null: the clone has gone, or is just going with its original.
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

// The unit may have gone meanwhile, and with it the reference; also while the clone is being stopped.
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

void GiveBackPanelClone(uint32_t number, bool now)
{
    if (now || PostWork<GiveBack>({.disturbs = Disturbs::kEvents}, number))
        GiveBack(number);
}
