#include "app/TypeDescStart.h"
#include "types/core/TDHooks.h"
#include "types/core/TypeManager.h"
#include "types/core/saved/FlatTypeCache.h"

// A hook that is not set here belongs to a component that this engine doesn't have yet.
static void SetHooks()
{
    SetDSAlignment(8);  // clusters keep the layout that they are checked in with
    SetGarbageCollectingListener(SetGarbageCollectingTDs);
}

MgErr InitTypeDesc()
{
    SetHooks();
    MgErr err = TypeManagerService()->Init();
    if (err)
        return err;
    err = FlattenedTypeCache::Init();
    if (err)
        (void)TypeManagerService()->Uninit();
    return err;
}

MgErr UninitTypeDesc()
{
    FlattenedTypeCache::Uninit();
    return TypeManagerService()->Uninit();
}
