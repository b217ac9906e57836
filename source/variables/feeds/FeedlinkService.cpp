/*
 * Starts and stops the parts that data feeds depend on, as one service. Init sets the network
 * times first, then brings up the sockets, DiagramFL and the transport. It returns kNoErr whatever
 * happens, so failures appear only in the debug stream.
 */
#include "variables/feeds/FeedlinkService.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "variables/feeds/AsyncSocket.h"
#include "variables/feeds/DiagramFL.h"
#include "variables/feeds/KavloSession.h"

namespace {
struct FeedlinkService final : BasicService {
    FeedlinkService() : BasicService("Feedlink", {}) {}
    MgErr Init() override
    {
        gFeedTimes = {GetSetting("NetworkStream.WriteTimeout"), GetSetting("NetworkStream.AcknowledgeInterval")};
        if (const MgErr err = InitAsyncSockets())
            DBG_REPORT(kDWarn, "Data feeds can't use sockets, error " << err);
        if (const MgErr err = InitDiagramFL())
            DBG_REPORT(kDWarn, "Data feeds can't be used, error " << err);
        FeedlinkTransportInit();
        return kNoErr;
    }
    MgErr Uninit() override
    {
        // If UninitDiagramFL returns false, the && also skips the end of the transport, so its
        // module remains loaded.
        if (UninitDiagramFL() && FeedlinkTransportUninit())  // if threads are still in a module, they may need the sockets
            UninitAsyncSockets();
        return kNoErr;
    }
};
}  // namespace

IServiceObject* GetFeedlinkService()
{
    static FeedlinkService service;
    return &service;
}
