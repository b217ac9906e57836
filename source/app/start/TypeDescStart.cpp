#include "app/start/TypeDescStart.h"
#include "config/ConfigManager.h"
#include "data/space/CompareData.h"
#include "data/space/DataStats.h"
#include "data/waveforms/MeasureClasses.h"
#include "types/core/TDHooks.h"
#include "types/core/TypeManager.h"
#include "types/core/UnusedTypes.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/kinds/refnums/RefnumServices.h"

// Until the engine has the objects that refnums stand for, the interfaces themselves answer.
static constinit struct : IReferenceManagerForTDCore {} gReferenceManager;
static constinit struct : IObjectManagerForTDCore {} gObjectManager;
static constinit struct : IJQObjectManagerForTDCore {} gJQObjectManager;

static MgErr FindNoRefObj(const LStr*, void* refnum, const TDR&)
{
    *static_cast<uint32_t*>(refnum) = 0;
    return kNotFoundErr;
}

// A hook that is not set here belongs to a component that this engine doesn't have yet; who asks it can do without.
static void SetHooks()
{
    SetFindRefObjTDRProc(FindNoRefObj);
    SetReferenceManagerForTDCore(&gReferenceManager);
    SetObjectManagerForTDCore(&gObjectManager);
    SetJQObjectManagerForTDCore(&gJQObjectManager);
    SetCompleteDataSizeProc(CompleteDataSize);
    SetCompareDataTDRProc(CompareDataTDR);
    SetMDTManagerForTDCore(GetMDTManager());
    SetDSAlignment(8);  // clusters keep the layout that they are checked in with
    SetGarbageCollectingListener(SetGarbageCollectingTDs);
}

MgErr InitTypeDesc()
{
    SetHooks();
    int32_t collects = 1;
    (void)CfgGetDefault(kCfgBool, "GarbageCollectOnKQDispose", &collects);  // on without the setting
    gGarbageCollectOnKQDispose = collects;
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
