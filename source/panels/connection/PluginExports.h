// Functions that a browser's plug-in calls in the engine that shows panels in it. Any thread may call them.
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
OUTSIDE_API void NPGetRemotePanelErrorString(int32_t code, ErrorTextBuffer text);  // `text` needs 256 bytes
// Command 0 makes the event, 1 waits for it, 2 signals it, 3 deletes it.
OUTSIDE_API void NPThreadFunc(PluginWait* wait, int32_t command);
OUTSIDE_API MgErr PostCreateNewPluginClient();                                     // not supported here
OUTSIDE_API void FPBrowserPluginDrawForPrinting();
}
