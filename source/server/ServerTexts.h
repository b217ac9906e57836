// Texts that explain an error to a client, from the engine's resource file. Without the text, the buffer stays as it is.
#pragma once
#include "core/MGAppInterface.h"
#include "files/resources/ResourceManager.h"
#include "text/strings/PString.h"

enum ServerText : int16_t {
    kKQNotUsableText = 3,
    kNotOnThisTargetText = 4,
    kNoKQOfThatNameText = 7,
    kNameNotUsableText = 10,
    kRequiredTerminalText = 11,
    kNoKQFileText = 13,
    kKQWasResetText = 14,
    kNewerVersionText = 15,
};

inline std::string GetServerText(ServerText index)
{
    constexpr int16_t kServerTexts = 33002;
    std::string text;
    return gMGApp && !RGetIndStringToStdString(gMGApp->GetJQRsrcFileRefNum(), &text, kServerTexts, index) ? text : std::string();
}

template <class... Args> void PrintServerText(PStr errorText, ServerText index, Args... args)
{
    const std::string format = GetServerText(index);
    if (errorText && !format.empty())
        PPrintf(errorText, format.c_str(), args...);
}
