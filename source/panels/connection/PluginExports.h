// What the plug-in of a browser asks of the engine that shows panels in it. Any thread.
#pragma once
#include "core/Types.h"
#include "core/threads/ThEvent.h"
#include "platform/OutsideApi.h"
#include <cstdint>

struct PluginWait {
    ThEvent event;
    MgErr result;
};

extern "C" {
OUTSIDE_API void GetPluginCompatVers(OrNull<uint32_t*> version, OrNull<uint32_t*> oldestVersion);
OUTSIDE_API void NPGetRemotePanelErrorString(int32_t code, ErrorTextBuffer text);  // 256 bytes
// command: 0 makes the event, 1 waits for it, 2 signals it, 3 ends it.
OUTSIDE_API void NPThreadFunc(PluginWait* wait, int32_t command);  // 0 makes the event, 1 waits for it, 2 signals it, 3 ends it
OUTSIDE_API MgErr PostCreateNewPluginClient();                                     // not here
OUTSIDE_API void FPBrowserPluginDrawForPrinting();
}
