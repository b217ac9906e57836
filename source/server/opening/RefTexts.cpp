#include "server/opening/Opening.h"

void AddRefText(PStr errorText, ServerText entry, std::string_view argument)
{
    std::string text = GetServerText(entry);
    text = text.empty() ? "<b>" + std::string(argument) + "</b>" : WithArguments(text, {argument});
    const std::string before = StdStringFromPStr(errorText);
    StdStringToPStr(before.empty() ? text : before + "\n\n" + text, errorText);
}

void AddRefText(PStr errorText, ServerText entry, ConstPath path)
{
    uint8_t text[256];
    PPrintf(text, "%z", path);
    AddRefText(errorText, entry, StdStringFromPStr(text));
}
