// Answers questions about the application that the lower layers of the engine ask.
#pragma once
#include "core/MGAppInterface.h"
#include "remotecall/Messages.h"
#include "types/core/variants/DataVersion.h"

// Answers that are the same in every state of the program stand here in the class, and those that
// need the application's state are in the source file. The class adds no data members, so its
// answers come from constants and globals.
class JQMGAppInterface : public MGAppInterface {
public:
    const char* GetAppName() override { return "Quormex"; }
    const char* GetAppNameAbbreviation() override { return "JQ"; }
    uint32_t GetJQAPIVersion() override { return gJQAPIVersion; }
    // The version texts below are made from this number. They are kept from their first use, so
    // they agree with it as long as the number doesn't change afterwards.
    uint32_t GetJQEditorVersion() override { return gJQEditorVersion; }
    const char* GetJQEditorVersionStr() override;
    const char* GetJQEditorVersionSimpleStr() override;
    const char* GetAppVersYearBasedStr() override;
    const char* GetDDEServiceName() override;
    const char* GetAppFileName() override;
    const char* GetAppModDateString() override;
    int32_t GetIsTopLevel() override;
    int32_t GetIsBoundApp() override;
    // Callers that test both kinds of runtime get 1 here and 0 from the next method.
    int32_t GetIsRunTime() override { return 1; }
    int32_t GetIsFullFeatureRunTime() override { return 0; }
    // Returns 1 without writing to text or reading defaultText, so the caller's buffer keeps what
    // it held before.
    int32_t GetApplicationString(int32_t unused, PStr text, OrNull<ConstPStr> defaultText) override { return 1; }
    const char* GetAppLanguage() override;
    void DoBackgroundExec(Bool32 important) override;
    int32_t BackgroundExecImportant() override;
    int32_t AppHasPendingWork() override;
    void DoAppsPendingWork() override;
    int32_t GetJQRsrcFileRefNum() override;
    // Loads nothing and returns 0 for any name and path.
    int32_t PharLapLoadLibrary(const char* name, const char* path, int32_t unused) override { return 0; }
    MgErr EJQCreateInternalLogEntry(int32_t unused, int32_t unused2, const void* unused3) override { return kNotSupportedErr; }
    PathRef* GetSharedDirectory() override;
};
JQMGAppInterface* JQMGAppInterfaceGet();
