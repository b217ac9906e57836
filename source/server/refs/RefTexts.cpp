#include "core/JQExcept.h"
#include "server/refs/Opening.h"

// The error's code goes without a text when there is no memory for one.
void AddRefText(OrNull<PStr> errorText, ServerText entry, std::string_view argument)
{
    if (!errorText)
        return;
    (void)CodeOf([&] {
        std::string text = GetServerText(entry);
        text = text.empty() ? "<b>" + std::string(argument) + "</b>" : WithArguments(text, {argument});
        const std::string before = StdStringFromPStr(errorText);
        StdStringToPStr(before.empty() ? text : before + "\n\n" + text, errorText);
    });
}

void AddRefText(OrNull<PStr> errorText, ServerText entry, ConstPath path)
{
    uint8_t text[256];
    PPrintf(text, "%z", path);
    AddRefText(errorText, entry, std::string_view(reinterpret_cast<const char*>(text + 1), text[0]));
}
