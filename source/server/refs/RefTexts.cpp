/*
 * Adds paragraphs to a client's error text; the version for a path formats it and passes the
 * result to the version for a name, which does the appending.
 */
#include "core/JQExcept.h"
#include "server/refs/Opening.h"

// Without memory the text is left out, and only the error's code is returned.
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
    // %z leaves a Pascal string here: the length is in text[0] and the characters begin at text +
    // 1.
    uint8_t text[256];
    PPrintf(text, "%z", path);
    AddRefText(errorTextInOut, entry, std::string_view(reinterpret_cast<const char*>(text + 1), text[0]));
}
