#include "core/JQExcept.h"
#include "server/refs/Opening.h"

// The error's code goes without a text when there is no memory for one.
void AddRefText(OrNull<PStr> errorTextInOut, ServerText entry, std::string_view argument)
{
    if (!errorTextInOut)
        return;
    (void)CodeOf([&] {
        std::string text = GetServerText(entry);
        text = text.empty() ? "<b>" + std::string(argument) + "</b>" : WithArguments(text, {argument});
        const std::string before = StdStringFromPStr(errorTextInOut);
        StdStringToPStr(before.empty() ? text : before + "\n\n" + text, errorTextInOut);
    });
}

void AddRefText(OrNull<PStr> errorTextInOut, ServerText entry, ConstPath path)
{
    uint8_t text[256];
    PPrintf(text, "%z", path);
    AddRefText(errorTextInOut, entry, std::string_view(reinterpret_cast<const char*>(text + 1), text[0]));
}
