#include "diagnostics/errors/Language.h"
#include "core/DebugStream.h"
#include "text/strings/PString.h"
#include <algorithm>
#include <iterator>
#include <cstdio>

struct LanguageNames {
    int32_t number;
    const char *code, *folder;
};
static constexpr LanguageNames kLanguages[] = {{0, "en", "English"},   {1, "fr", "French"},  {3, "de", "German"},
                                               {14, "ja", "Japanese"}, {23, "ko", "Korean"}, {33, "zh-cn", "ChineseS"}};

static int32_t gJQLanguage;
static char gJQLanguageStr[256] = "English";

int32_t GetJQLanguage() { return gJQLanguage; }
const char* GetJQLanguageName() { return gJQLanguageStr; }
void SetJQLanguage(int32_t number, const char* name)
{
    gJQLanguage = number;
    std::snprintf(gJQLanguageStr, sizeof gJQLanguageStr, "%s", name);
}

static const LanguageNames* FindLanguage(int32_t number)
{
    const auto found = std::ranges::find(kLanguages, number, &LanguageNames::number);
    return found == std::ranges::end(kLanguages) ? nullptr : found;
}

void GetLanguageCode(int32_t language, PStr code)
{
    const LanguageNames* const names = FindLanguage(language);
    if (!names)
        DBG_REPORT(kDWarn, "Unknown language " << uint32_t(language) << " in GetLanguageCode.  Defaulting to English");
    if (!code)
        DBG_REPORT(kDWarn, "Unallocated PStr passed into GetLanguageCode");
    else
        CToPStr((names ? names : kLanguages)->code, code);
}

void GetLangStr(PStr name)
{
    const LanguageNames* const names = FindLanguage(gJQLanguage);
    CToPStr((names ? names : kLanguages)->folder, name);
}
