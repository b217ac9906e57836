// Sets up process-wide values that the routines for strings, paths and numbers rely on.
#pragma once
#include "core/ServiceRegistry.h"
#include "platform/OutsideApi.h"
#include "text/numbers/NumericSupport.h"
#include "text/strings/LString.h"
#include <string_view>

using ConstantNumType = NumType;  // fD or fX

class PathRef;

// Settings of the support layer. At each start they are set to the defaults; then the settings file
// may change them.
struct MGConfigSettings {
    int32_t useLocaleDecimalPt;  // use the C library's decimal point instead of "."
    uint8_t dateSeparator;       // 0: "/"
    uint8_t timeSeparator;       // 0: ":"
};
extern const MGConfigSettings gMGConfigDefaults;
extern MGConfigSettings gMGConfigSettings;

// Functions that the service needs from higher folders. The application must set them before the
// service starts.
struct SupportImports {
    PathRef* (*newEmptyPath)(PathRef* reuse);  // null creates a new path; returns null when memory is exhausted
    PathRef* (*newNotAPath)(PathRef* reuse);
    void (*destroyPath)(PathRef** path);
    // An error means that the setting doesn't exist; *value is unchanged then.
    MgErr (*getSetting)(uint32_t type, ConstPStr name, void* value);
};
extern SupportImports gSupportImports;

class SupportManager_Service : public IServiceObject {
public:
    MgErr Init() override;  // returns kMemErr if a text or a path can't be created
    MgErr Uninit() override;
    const char* GetName() const override { return "SupportManager"; }
    void GetDependencies(IServiceDependencyList* list) const override {}
};
inline SupportManager_Service* SupportManagerService() { return GetModularizationInterface<SupportManager_Service>(); }

void ChooseDecimalPoint();  // sets it according to the present settings

// Valid from the service's start until its stop. Other code must not dispose of them.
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
CPP_API void PStrTrimWhiteSpace(PStr text);  // at both ends

// Stores a constant: index 0 is NaN, 1 infinity, 2 -infinity, 3 pi, 4 pi / 2, 5 2 pi. Returns 1 if
// there is no such index, or if numType isn't fD or fX.
CPP_API int32_t GetFPConstantByIndex(double* value, int32_t index, ConstantNumType numType);

std::string_view EnvironmentUser();       // name of the user, at most 255 bytes; may be empty
CPP_API void GetUserName(PStr name);  // stores EnvironmentUser's result
