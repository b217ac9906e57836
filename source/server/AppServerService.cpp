#include "core/JQExcept.h"
#include "exec/posted/ExecPostedProc.h"
#include "server/AppServerExec.h"
#include "server/AsyncRef.h"
#include "server/cinterface/MainCall.h"
#include "server/JQTargetRef.h"
#include "server/methods/AppMethodTable.h"
#include "server/objects/JQObjRef.h"
#include "server/posted/PostedRefs.h"
#include "server/refs/KQRef.h"
#include "server/refs/KQRefCloseBatch.h"
#include <utility>

namespace {

class AppServerService final : public BasicService {
public:
    AppServerService() : BasicService("AppServer", {}) {}

    MgErr Init() override
    {
        const MgErr err = CodeOf([] {
            OrThrow(gKQRefJar.Create());
            OrThrow(gAppRefJar.Create());
            OrThrow(JQTargetRefJarInit());
            OrThrow(JQObjRefJarInit());
            OrThrow(AsyncRefInit());
            OrThrow(ThMutexCreate(&gKQRefMutex, "gKQRefMutex"));
            OrThrow(KQRefCloseBatchManager::Init());
            OrThrow(RegisterPostedRefProcs());
        });
        if (err) {
            (void)Uninit();
            return err;
        }
        Component<IAppServerExec>::Provide(GetAppServerExecInterface());
        StartMainThreadWork();
        StartCInterface();
        return kNoErr;
    }

    MgErr Uninit() override
    {
        StopCInterface();
        EndMainThreadWork(kServerEnds);
        Component<IAppServerExec>::Provide(nullptr);
        DisposeGlobalData();
        KQRefCloseBatchManager::Uninit();
        ThMutexDestroy(std::exchange(gKQRefMutex, nullptr));
        JQObjRefJarUninit();
        (void)AsyncRefUninit();  // reports the requests that still wait
        JQTargetRefJarUninit();
        gAppRefJar.Dispose();
        gKQRefJar.Dispose();
        return kNoErr;
    }
};

}  // namespace

IServiceObject* GetAppServerService()
{
    static AppServerService service;
    return &service;
}
