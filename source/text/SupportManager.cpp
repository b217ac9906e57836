#include "text/SupportManager.h"
#include "core/memory/MemoryManager.h"
#include "core/RandomGen.h"
#include "core/FloatingPointSupport.h"
#include "text/numbers/NumericSupport.h"
#include "text/times/TimeManager.h"
#include <clocale>
#include <cstdlib>
#include <iterator>

constexpr MGConfigSettings gMGConfigDefaults{};
MGConfigSettings gMGConfigSettings = gMGConfigDefaults;
SupportImports gSupportImports;

uint32_t gUniqueID;
const lconv* gLocale;
LStrHandle gCrgRtnChar, gLnFeedChar, gEOLChar, gTabChar, gEmptyStrChar;
NotATag** gNotATag;
PathRef* gEmptyPath;
PathRef* gNotAPath;

namespace {

struct SharedText { LStrHandle* h; uint8_t c; };
constexpr SharedText kSharedTexts[] = {{&gCrgRtnChar, '\r'}, {&gLnFeedChar, '\n'}, {&gEOLChar, '\n'}, {&gTabChar, '\t'}};

LStrHandle NewText(int32_t length, uint8_t c)
{
    LStrHandle h = reinterpret_cast<LStrHandle>(DSNewHandle(kLStrHeader + uint32_t(length)));
    if (!h)
        return nullptr;
    (*h)->cnt = length;
    if (length)
        (*h)->str[0] = c;
    return h;
}

MgErr MakeSharedTexts()
{
    for (const SharedText& text : kSharedTexts)
        if (!(*text.h = NewText(1, text.c)))
            return kMemErr;
    gEmptyStrChar = NewText(0, 0);
    gNotATag = NewHandleOf<NotATag>();
    if (!gEmptyStrChar || !gNotATag)
        return kMemErr;
    **gNotATag = {gEmptyStrChar, 1};
    return kNoErr;
}

MgErr MakeSharedPaths()
{
    if (gSupportImports.newEmptyPath)
        gEmptyPath = gSupportImports.newEmptyPath(nullptr);
    if (gSupportImports.newNotAPath)
        gNotAPath = gSupportImports.newNotAPath(nullptr);
    return gEmptyPath && gNotAPath ? kNoErr : kMemErr;
}

template <class T> void Dispose(T*** h)
{
    DSDisposeHandle(*h);
    *h = nullptr;
}

}  // namespace

void ChooseDecimalPoint()
{
    static constexpr uint8_t kToken[] = "\x12useLocaleDecimalPt";
    if (gSupportImports.getSetting)  // without the setting the default remains valid
        (void)gSupportImports.getSetting(MakeQuadChar("Bool"), kToken, &gMGConfigSettings.useLocaleDecimalPt);
    if (gMGConfigSettings.useLocaleDecimalPt) {
        SetDecimalPoint(uint8_t(*gLocale->decimal_point));
    } else {
        SetDecimalPoint('.');
        std::setlocale(LC_NUMERIC, "C");
    }
}

MgErr SupportManager_Service::Init()
{
    gUniqueID = MilliSecs() + uint32_t(reinterpret_cast<uintptr_t>(&gUniqueID));
    gLocale = std::localeconv();
    TimeMgrLoadZoneNames();
    MgErr err = MakeSharedTexts();
    if (!err)
        err = MakeSharedPaths();
    if (err)
        return err;
    ChooseDecimalPoint();
    return RandomGenInit();
}

MgErr SupportManager_Service::Uninit()
{
    TimeMgrUninit();
    RandomGenUninit();
    if (gSupportImports.destroyPath) {
        gSupportImports.destroyPath(&gEmptyPath);
        gSupportImports.destroyPath(&gNotAPath);
    }
    for (const SharedText& text : kSharedTexts)
        Dispose(text.h);
    Dispose(&gNotATag);
    Dispose(&gEmptyStrChar);
    return kNoErr;
}

bool IsWhiteSpace(int32_t c) { return c == ' ' || c == '\b' || c == '\f' || c == '\n' || c == '\r' || c == '\t'; }

void PStrTrimWhiteSpace(PStr text)
{
    int32_t end = *text, start = 0;
    while (start < end && IsWhiteSpace(text[1 + start]))
        start++;
    while (end > start && IsWhiteSpace(text[end]))
        end--;
    MoveBlock(text + 1 + start, text + 1, uint32_t(end - start));
    *text = uint8_t(end - start);
}

int32_t GetFPConstantByIndex(double* value, int32_t index, ConstantNumType numType)
{
    static constexpr double kConstants[] = {gDNaN, gDInfinity, gDNegInfinity, gDPi, gDHalfPi, gDTwoPi};
    if (index < 0 || index >= int32_t(std::size(kConstants)) || (numType != fD && numType != fX))
        return 1;
    *value = kConstants[index];
    return 0;
}

std::string_view EnvironmentUser()
{
    const char* user = std::getenv("USER");
    if (!user)
        user = std::getenv("LOGNAME");
    return std::string_view(user ? user : "").substr(0, 255);
}

void GetUserName(PStr name)
{
    const std::string_view user = EnvironmentUser();
    name[0] = uint8_t(user.copy(reinterpret_cast<char*>(name + 1), 255));
}
