/*
 * Answers the lower layers' questions by forwarding them to the application's globals, its state
 * object and its background-work functions. The version texts are built on the first call and kept
 * in static strings, so the returned pointers stay valid after the call and later calls give the
 * same text. The other answers are fetched again at each call, so they follow changes in the
 * application's state.
 */
#include "app/interfaces/JQMGAppInterface.h"
#include "app/AppInfo.h"
#include "app/AppState.h"
#include "app/events/PendingWork.h"
#include "app/folders/StandardFolders.h"
#include "core/ServiceRegistry.h"
#include "core/VersionText.h"
#include "diagnostics/errors/Language.h"

JQMGAppInterface* JQMGAppInterfaceGet() { return GetModularizationInterface<JQMGAppInterface>(); }

const char* JQMGAppInterface::GetJQEditorVersionStr()
{
    // A change of gJQEditorVersion after the first call doesn't show in this text. The static
    // string owns the memory, so callers mustn't free the pointer.
    static const std::string text = VersionToString(gJQEditorVersion, kVersionWithFix);
    return text.c_str();
}

const char* JQMGAppInterface::GetJQEditorVersionSimpleStr()
{
    static const std::string text = VersionToString(gJQEditorVersion, kVersionMajorMinor);
    return text.c_str();
}

// All releases of version 10 have the year 2010, whatever their fix number.
const char* JQMGAppInterface::GetAppVersYearBasedStr()
{
    // For version 10.0 the text is "10.0", the part before the point is "10" and the result is
    // "2010". If there were no point, find would give npos and substr would take the whole text.
    const std::string version = VersionToString(gJQEditorVersion, kVersionMajorMinor);
    static const std::string text = "20" + version.substr(0, version.find('.'));
    return text.c_str();
}

const char* JQMGAppInterface::GetAppLanguage() { return GetJQLanguageName(); }
const char* JQMGAppInterface::GetDDEServiceName() { return AppInst()->ddeServiceName; }
const char* JQMGAppInterface::GetAppFileName() { return AppInst()->fileName; }
const char* JQMGAppInterface::GetAppModDateString() { return AppInst()->modDateString; }
int32_t JQMGAppInterface::GetIsTopLevel() { return AppInst()->isTopLevel; }
int32_t JQMGAppInterface::GetIsBoundApp() { return IsBoundApp(); }
void JQMGAppInterface::DoBackgroundExec(Bool32 important) { DoBackgroundWork(important); }
int32_t JQMGAppInterface::BackgroundExecImportant() { return BackgroundWorkImportance(); }
int32_t JQMGAppInterface::AppHasPendingWork() { return AnyWorkPending(); }
void JQMGAppInterface::DoAppsPendingWork() { DoPendingWork(); }
// WelcomeLine reads its text from this same resource file.
int32_t JQMGAppInterface::GetJQRsrcFileRefNum() { return GetAppState()->m_resourceFile; }
PathRef* JQMGAppInterface::GetSharedDirectory() { return SharedFolder(); }
