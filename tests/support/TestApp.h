// Plays an application until the end of the scope, for code that asks for one. The engine's own application lies above the folders that
// ask, so they can't use it here. Tests set the answers that matter to them.
#pragma once
#include "core/MGAppInterface.h"
#include "core/VersionText.h"
#include "remotecall/Messages.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/DataVersion.h"
#include <map>

// Enters itself in the global gMGApp while it exists, and answers as a run-time application at top
// level without pending work. The file name, the date and the strings are public and looked up at
// each call, so a test can change them at any point. The version texts are made once, at
// construction.
class TestApp : public MGAppInterface {
public:
    TestApp() { gMGApp = this; }
    // Sets null and not the former value, so the lifetimes of two objects must not overlap.
    ~TestApp() { gMGApp = nullptr; }
    TestApp(const TestApp&) = delete;
    TestApp& operator=(const TestApp&) = delete;

    // GetAppFileName and GetAppModDateString return pointers into these strings. Assigning a new
    // text can invalidate a pointer that was fetched before.
    std::string fileName = "/c/fq-rt/startup.rtexe", modDate;
    std::map<int32_t, std::string> strings;  // by selector

    const char* GetAppName() override { return "Quormex"; }
    const char* GetAppNameAbbreviation() override { return "JQ"; }
    uint32_t GetJQAPIVersion() override { return gJQAPIVersion; }
    uint32_t GetJQEditorVersion() override { return gJQEditorVersion; }
    const char* GetJQEditorVersionStr() override { return m_version.c_str(); }
    const char* GetJQEditorVersionSimpleStr() override { return m_simpleVersion.c_str(); }
    const char* GetAppVersYearBasedStr() override { return m_yearVersion.c_str(); }
    const char* GetDDEServiceName() override { return ""; }
    const char* GetAppFileName() override { return fileName.c_str(); }
    const char* GetAppModDateString() override { return modDate.c_str(); }
    int32_t GetIsTopLevel() override { return 1; }
    int32_t GetIsBoundApp() override { return 0; }
    int32_t GetIsRunTime() override { return 1; }
    int32_t GetIsFullFeatureRunTime() override { return 0; }
    // Returns 0 if the selector is in the map. Otherwise returns 1 and leaves the text as it was.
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
    MgErr EJQCreateInternalLogEntry(int32_t, int32_t, const void*) override { return kNotSupportedErr; }
    PathRef* GetSharedDirectory() override { return nullptr; }

private:
    const std::string m_version = VersionToString(gJQEditorVersion, kVersionWithFix);
    const std::string m_simpleVersion = VersionToString(gJQEditorVersion, kVersionMajorMinor);
    // Puts 20 before the part up to the first dot: a simple version of 21.3 gives 2021. This
    // member must stay below m_simpleVersion, since members are initialized in the order of their
    // declaration.
    const std::string m_yearVersion = "20" + m_simpleVersion.substr(0, m_simpleVersion.find('.'));
};
