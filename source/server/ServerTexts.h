// Texts that explain an error to a client, from the engine's resource file. If a text is missing,
// the caller's buffer doesn't change.
#pragma once
#include "core/MGAppInterface.h"
#include "files/resources/ResourceManager.h"
#include "text/strings/StringUtils.h"
#include <initializer_list>
#include <string_view>

enum ServerText : int16_t {
    kPropertyFailedText = 1,
    kMethodFailedText = 2,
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
    constexpr int32_t kServerTexts = 33002;
    std::string text;
    return gMGApp && !RGetIndStringToStdString(gMGApp->GetJQRsrcFileRefNum(), &text, kServerTexts, index) ? text : std::string();
}

// Replaces "%s" and other placeholders by the arguments, in order. The text comes from a file, so
// it isn't used as a format string, which could read other memory.
inline std::string WithArguments(std::string text, std::initializer_list<std::string_view> arguments)
{
    size_t at = 0;
    for (const std::string_view argument : arguments) {
        at = text.find('%', at);
        if (at == text.npos)
            break;
        text.replace(at, 2, argument);
        at += argument.size();
    }
    return text;
}

inline void PutServerText(OrNull<PStr> errorText, ServerText index, std::initializer_list<std::string_view> arguments)
{
    const std::string text = WithArguments(GetServerText(index), arguments);
    if (errorText && !text.empty())
        StdStringToPStr(text, errorText);
}
