#include "server/opening/Opening.h"

template <class Value> static void AddText(PStr errorText, ServerText entry, const char* otherwise, Value value)
{
    std::string format = GetServerText(entry);
    if (format.empty())
        format = otherwise;
    uint8_t before[256], added[256];
    PStrCpy(before, errorText);
    PPrintf(added, format.c_str(), value);
    if (before[0])
        PPrintf(errorText, "%p\n\n%p", before, added);
    else
        PStrCpy(errorText, added);
}

void AddRefText(PStr errorText, ServerText entry, const char* otherwise, ConstPath path) { AddText(errorText, entry, otherwise, path); }
void AddRefText(PStr errorText, ServerText entry, const char* otherwise, const char* name) { AddText(errorText, entry, otherwise, name); }
