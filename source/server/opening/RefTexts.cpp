#include "files/resources/ResourceManager.h"
#include "server/opening/Opening.h"
#include "text/strings/PString.h"

template <class Value> static void AddText(PStr errorText, int32_t entry, const char* otherwise, Value value)
{
    constexpr int32_t kRefTexts = 33002;
    std::string format;
    if (RGetIndStringToStdString(gRsrcFiles[0], &format, kRefTexts, entry) || format.empty())
        format = otherwise;
    uint8_t before[256], added[256];
    PStrCpy(before, errorText);
    PPrintf(added, format.c_str(), value);
    if (before[0])
        PPrintf(errorText, "%p\n\n%p", before, added);
    else
        PStrCpy(errorText, added);
}

void AddRefText(PStr errorText, int32_t entry, const char* otherwise, ConstPath path) { AddText(errorText, entry, otherwise, path); }
void AddRefText(PStr errorText, int32_t entry, const char* otherwise, const char* name) { AddText(errorText, entry, otherwise, name); }
