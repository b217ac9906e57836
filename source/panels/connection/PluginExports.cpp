#include "panels/connection/PluginExports.h"
#include "core/MGAppInterface.h"
#include "files/resources/ResourceManager.h"
#include "text/strings/StringUtils.h"
#include <cstring>
#include <utility>

void GetPluginCompatVers(OrNull<uint32_t*> version, OrNull<uint32_t*> oldestVersion)
{
    if (version)
        *version = 0x10008000;
    if (oldestVersion)
        *oldestVersion = 0x09008001;
}

void NPGetRemotePanelErrorString(int32_t, ErrorTextBuffer text)
{
    constexpr int32_t kTexts = 27002;
    uint8_t why[256] = {};
    if (gMGApp)
        (void)RGetIndString(gMGApp->GetJQRsrcFileRefNum(), why, kTexts, 1);
    strcpy(text, why[0] ? StdStringFromPStr(why).c_str() : "The remote panel cannot be shown.");
}

void NPThreadFunc(PluginWait* wait, int32_t command)
{
    if (!wait)
        return;
    switch (command) {
    case 0: wait->result = ThEventCreate(&wait->event, 0, 0); break;
    case 1: wait->result = ThEventWait(wait->event); break;
    case 2: ThEventSignal(wait->event); break;
    case 3: ThEventDestroy(std::exchange(wait->event, nullptr)); break;
    default: wait->result = kArgErr;
    }
}

MgErr PostCreateNewPluginClient() { return kNotSupportedErr; }
void FPBrowserPluginDrawForPrinting() {}
