#include "components/Alert.h"
#include "components/IEditor.h"
#include "core/DebugStream.h"
#include "diagnostics/DebugTools.h"
#include "text/strings/StringUtils.h"

void AlertUser(ConstPStr text)
{
    constexpr int32_t kPString = 53, kNoPlace = 32767;
    TellUser(StdStringFromPStr(text), kDPrintf);
    (void)Component<IEditor>::Get().OneButtonAlert(kPString, text, nullptr, kNoPlace, kNoPlace, nullptr);
}
