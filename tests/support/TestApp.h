// An application for code that asks one, until the end of the scope: a test sets the answers that it needs.
#pragma once
#include "core/MGAppInterface.h"
#include "text/strings/StringUtils.h"
#include <map>

class TestApp : public MGAppInterface {
public:
    TestApp() { gMGApp = this; }
    ~TestApp() { gMGApp = nullptr; }
    TestApp(const TestApp&) = delete;
    TestApp& operator=(const TestApp&) = delete;

    std::string fileName = "/c/fq-rt/startup.rtexe", modDate;
    std::map<int32_t, std::string> strings;  // by their selectors

    const char* GetAppName() override { return "TestApp"; }
    const char* GetAppNameAbbreviation() override { return "TA"; }
    uint32_t GetJQAPIVersion() override { return 0x10008000; }
    uint32_t GetJQEditorVersion() override { return 0x10008000; }
    const char* GetJQEditorVersionStr() override { return "10.0.0"; }
    const char* GetJQEditorVersionSimpleStr() override { return "10.0"; }
    const char* GetAppVersYearBasedStr() override { return "2010"; }
    const char* GetDDEServiceName() override { return ""; }
    const char* GetAppFileName() override { return fileName.c_str(); }
    const char* GetAppModDateString() override { return modDate.c_str(); }
    int32_t GetIsTopLevel() override { return 1; }
    int32_t GetIsBoundApp() override { return 0; }
    int32_t GetIsRunTime() override { return 1; }
    int32_t GetIsFullFeatureRunTime() override { return 0; }
    int32_t GetApplicationString(int32_t selector, PStr text, ConstPStr) override
    {
        auto found = strings.find(selector);
        if (found == strings.end())
            return 1;
        StdStringToPStr(found->second, text);
        return 0;
    }
    const char* GetAppLanguage() override { return ""; }
    void DoBackgroundExec(int32_t) override {}
    int32_t BackgroundExecImportant() override { return kWakeLazily; }
    int32_t AppHasPendingWork() override { return 0; }
    void DoAppsPendingWork() override {}
    int32_t GetJQRsrcFileRefNum() override { return 0; }
    int32_t PharLapLoadLibrary(const char*, const char*, int32_t) override { return 0; }
    MgErr EJQCreateInternalLogEntry(int32_t, int32_t, const void*) override { return kNoErr; }
    PathRef* GetSharedDirectory() override { return nullptr; }
};
