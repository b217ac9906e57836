#include "remotecall/ServerParamVectorRequest.h"
#include "context/TargetExecBehavior.h"

bool ServerParamVectorRequest::ExecuteSelf()
{
    if (!ResolveConnection())
        return false;
    MgErr err = PerformRequest();
    if (err == kDoneLaterErr)
        return true;
    if (!err)
        err = PostProcessRequest();
    if (!err)
        err = ReturnRequest();
    if (err) {
        SetError(err);
        RespondWithError(nullptr);
    }
    return false;
}
