// Sets up the process-wide values that string, path and number routines take for granted.
#pragma once
#include "core/ServiceRegistry.h"
#include "platform/OutsideApi.h"
#include "text/numbers/NumericSupport.h"
#include "text/strings/LString.h"
#include <string_view>

using ConstantNumType = NumType;  // fD or fX

class PathRef;

// Settings of the support layer. Each start copies the defaults; the settings file may then change them.
struct MGConfigSettings {
    int32_t useLocaleDecimalPt;  // the C library's decimal point instead of "."
    uint8_t dateSeparator;       // 0: "/"
    uint8_t timeSeparator;       // 0: ":"
};
extern const MGConfigSettings gMGConfigDefaults;
extern MGConfigSettings gMGConfigSettings;

// What the service needs of higher folders. The application sets it before the service starts.
struct SupportImports {
    PathRef* (*newEmptyPath)(PathRef* reuse);  // null makes a new one; null when there is no memory
    PathRef* (*newNotAPath)(PathRef* reuse);
    void (*destroyPath)(PathRef** path);
    MgErr (*getSetting)(uint32_t type, ConstPStr name, void* value);  // an error: not set, value untouched
};
extern SupportImports gSupportImports;

class SupportManager_Service : public IServiceObject {
public:
    MgErr Init() override;  // kMemErr: a text or a path cannot be had
    MgErr Uninit() override;
    const char* GetName() const override { return "SupportManager"; }
    void GetDependencies(IServiceDependencyList* list) const override {}
};
inline SupportManager_Service* SupportManagerService() { return GetModularizationInterface<SupportManager_Service>(); }

void ChooseDecimalPoint();  // as the settings say by now

// Valid between the service's start and stop. Nobody else disposes of them.
extern uint32_t gUniqueID;  // a seed that differs from run to run
extern const struct lconv* gLocale;
extern LStrHandle gCrgRtnChar, gLnFeedChar, gEOLChar, gTabChar, gEmptyStrChar;
struct NotATag {
    LStrHandle name;
    int32_t count;
};
extern NotATag** gNotATag;
extern PathRef* gEmptyPath;
extern PathRef* gNotAPath;

bool IsWhiteSpace(int32_t c);  // blank, backspace, form feed, line feed, return, tab
OUTSIDE_API void PStrTrimWhiteSpace(PStr text);  // at both ends

// Index 0 to 5: not a number, +infinity, -infinity, pi, pi / 2, 2 pi. 1: no such index, or numType isn't fD or fX.
OUTSIDE_API int32_t GetFPConstantByIndex(double* value, int32_t index, ConstantNumType numType);  // index: 0 not a number, 1 infinity, 2 -infinity, 3 pi, 4 pi / 2, 5 2 pi

std::string_view EnvironmentUser();  // his name, at most 255 bytes; may be empty
OUTSIDE_API void GetUserName(PStr name);         // the same
