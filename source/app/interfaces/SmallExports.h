// Functions that external code calls by name and that belong to no component. Those of a desktop answer kNotSupportedErr.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

extern "C" {

// A number as it stands in files, the high byte first, at any address.
OUTSIDE_API int32_t GetALong(const void* from);
OUTSIDE_API int32_t SetALong(void* to, int32_t value);  // the value

OUTSIDE_API MgErr DisableCursorClick(...);
OUTSIDE_API MgErr UserSetCursor(...);
OUTSIDE_API MgErr ReleaseCursor(...);
OUTSIDE_API MgErr CreateSystemCursor(...);
OUTSIDE_API MgErr CreatePremadeFileCursor(...);
OUTSIDE_API MgErr CopyGlobalWhoInvokedIconEditorToDiagram(...);
OUTSIDE_API MgErr InitAutoSaveHandler();
OUTSIDE_API MgErr SaveRunTimeDialogKQs(...);
// These put it into their last argument, which may be null.
OUTSIDE_API void JQCloseLibRefs(void* unused, OrNull<MgErr*> err);
OUTSIDE_API void JQOpenLibRefs(void* unused, OrNull<MgErr*> err);
OUTSIDE_API void JQLaunchExample(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err);
OUTSIDE_API void JQGetSoftwareName(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err);
OUTSIDE_API void JQGetExamplesPath(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err);
OUTSIDE_API void JQGetExampleDescription(void* unused, void* unused2, void* unused3, void* unused4, OrNull<MgErr*> err);
OUTSIDE_API void JQGetInstalledDevices(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err);

OUTSIDE_API MgErr CINCopyWizardTemplate(...);
OUTSIDE_API MgErr CINGetObjType(...);
OUTSIDE_API MgErr CINGetWizardData(...);
OUTSIDE_API MgErr CINSetWizardData(...);
OUTSIDE_API MgErr CfgGetPathList(...);

// There is no such radio here: kProtocolErr.
OUTSIDE_API MgErr BtSetModeCover(...);
OUTSIDE_API MgErr BtGetModeCover(...);
OUTSIDE_API MgErr BtRfCommServiceQueryCover(...);

// Debug output of external code, which only a desktop shows: 0.
OUTSIDE_API int32_t DbgPrintf(...);
OUTSIDE_API int32_t DbgPrintfv(...);

// Programs have no menus here.
MgErr RTMGetCurKQsMenu(const void* unused, OrNull<uint32_t*> menu);  // 0: none
OUTSIDE_API MgErr RTMGetMenuItemString(...);
OUTSIDE_API MgErr RTMGetDefaultMenuShortcut(...);  // kArgErr
OUTSIDE_API int32_t ProgrammaticFind(...);
OUTSIDE_API void ProgrammaticFindHiliteResult(...);

OUTSIDE_API int32_t GetHiResRelativeSeconds(double* seconds);  // of the system's clock; 0

// From the library that publishes values: panel elements aren't bound to it here.
OUTSIDE_API MgErr OnWSQDataUpdate(...);
OUTSIDE_API MgErr OnWSQStatusUpdate(...);
OUTSIDE_API MgErr OnWSQQualityUpdate(...);

OUTSIDE_API void LogFileHasBeenSaved();
OUTSIDE_API int32_t HasFileCacheOpenedFile(const void* unused);  // 0: there is no such cache
OUTSIDE_API int32_t EnableRefLeakReporting();  // 0: nothing is reported here
OUTSIDE_API int32_t MaxNewDialog();  // kNotSupportedErr

// What only a screen would show. These do nothing.
void OpenSubWindow(...);
void ControlHelpWindow(...);
void GetHelpWindowStatus(...);
void ProgRetrieveRun(...);
void SceneGraphProcessUpdateQueue(...);
MgErr ControlOnlineHelp(...);  // kNotSupportedErr

OUTSIDE_API int32_t EIOGetLocalConfigLinkRefCount();  // 0: no program links to a configuration of this machine
OUTSIDE_API int32_t GetTargetStringForAssistant();  // 0

}
