#include "remotecall/Messages.h"
#include "core/DebugStream.h"
#include <algorithm>

constexpr TSMessageProp gMsgProp[kTSMessages + 1] = {
#define TS_ROW(name, reply, since, flags) {#name, reply, since, flags},
    TS_MESSAGES(TS_ROW)
#undef TS_ROW
    {nullptr, kTSNoReply, 0, 0},
};

const char* TSMessageName(TSMessage msg)
{
    if (msg == kTSObjDoExternalMethodReturn)
        return gMsgProp[kTSKQTypeCastObjReturn].name;  // the name that logs have always used for it
    return msg < kTSMessages ? gMsgProp[msg].name : "unknown";
}

uint32_t ServerVersionNegotiate(uint32_t clientMinimum, uint32_t clientVersion)
{
    constexpr uint32_t kTooOld = 4;
    return clientVersion <= kTooOld || clientMinimum > gJQEditorVersion ? 0 : std::min(clientVersion, gJQEditorVersion);
}

uint32_t ConvertProtocolVersionToJQVersionIfNeeded(uint32_t versionOrNone)
{
    switch (versionOrNone) {
    case 5: return 0x05002000;
    case 6: return 0x06002000;
    case 7: case 8: case 9: case 10: return 0x08008000;
    case 11: return 0x08202000;
    }
    if (versionOrNone > kLastOldDataVersion)
        return versionOrNone;
    DBG_REPORT(kDWarnInternal, "ConvertProtocolVersionToJQVersionIfNeeded : Unexpected version = " << DbgFmtHex(versionOrNone));
    return 0;
}
