#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/OccurrenceState.h"

OccurrenceState& gOccState = *new OccurrenceState;
ThMutex gOccMutex;
CookieJar<Occ*> gOccurJar;
CookieJar<occh*> gOccHandlerJar;

class OccurrenceManager_Service : public BasicService {
public:
    OccurrenceManager_Service() : BasicService("OccurrenceManager", {ThMutexService(), ThThreadService()}) {}
    MgErr Init() override;
    MgErr Uninit() override;
};

BasicService* OccurrenceManagerService()
{
    static OccurrenceManager_Service service;
    return &service;
}

MgErr OccurrenceManager_Service::Init()
{
    if (gOccMutex)  // the last Uninit left everything in place
        return kNoErr;
    for (int32_t i = 0; i <= kMaxThreads; i++) {
        gOccState.groups[i].parent = i;
        gOccState.groups[i].signalProc = nullptr;
    }
    MgErr err = ThMutexCreate(&gOccMutex, "OccMutex");
    if (!err)
        err = gOccurJar.Create();
    if (!err)
        err = gOccHandlerJar.Create();
    return err ? err : StartOccurrenceTimer();
}

template <class Jar> static void DisposeLeftovers(const Jar& jar, const char* what, MgErr (*dispose)(uint32_t))
{
    CookieList cookies;
    if (jar.GetCookieList(cookies) || cookies.Count() == 0)
        return;
    DBG_REPORT(kDPrintf, "UninitOccurrences: " << cookies.Count() << what);
    for (int32_t i = 0; i < cookies.Count(); i++)
        (void)dispose(cookies.At(i));  // fails if the owner has just disposed it
}

// Also works after an Init that failed halfway.
MgErr OccurrenceManager_Service::Uninit()
{
    if (gOccMutex && MustLeaveAllToOthers())  // threads that the engine doesn't own may still set occurrences or wait for them
        return kNoErr;
    DisposeLeftovers(gOccurJar, " leftover occurrences", DeallocOccur);
    DisposeLeftovers(gOccHandlerJar, " leftover occurrence handlers", DeallocOccurHdlr);
    StopOccurrenceTimer();
    gOccurJar.Dispose();
    gOccHandlerJar.Dispose();
    ThMutexDestroy(gOccMutex);
    gOccMutex = nullptr;
    return kNoErr;
}
