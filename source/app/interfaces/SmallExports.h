// Functions that external code calls by name and that belong to no component. Those of a desktop answer kNotSupportedErr.
#pragma once
#include "core/Types.h"

extern "C" {

// A number as it stands in files, the high byte first, at any address.
int32_t GetALong(const void* from);
int32_t SetALong(void* to, int32_t value);  // the value

MgErr DisableCursorClick(...);
MgErr UserSetCursor(...);
MgErr ReleaseCursor(...);
MgErr CreateSystemCursor(...);
MgErr CreatePremadeFileCursor(...);
MgErr CopyGlobalWhoInvokedIconEditorToDiagram(...);
MgErr InitAutoSaveHandler();
MgErr SaveRunTimeDialogKQs(...);
// These put it into their last argument, which may be null.
void JQCloseLibRefs(void* unused, OrNull<MgErr*> err);
void JQOpenLibRefs(void* unused, OrNull<MgErr*> err);
void JQLaunchExample(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err);
void JQGetSoftwareName(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err);
void JQGetExamplesPath(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err);
void JQGetExampleDescription(void* unused, void* unused2, void* unused3, void* unused4, OrNull<MgErr*> err);
void JQGetInstalledDevices(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err);

MgErr CINCopyWizardTemplate(...);
MgErr CINGetObjType(...);
MgErr CINGetWizardData(...);
MgErr CINSetWizardData(...);
MgErr CfgGetPathList(...);

// There is no such radio here: kProtocolErr.
MgErr BtSetModeCover(...);
MgErr BtGetModeCover(...);
MgErr BtRfCommServiceQueryCover(...);

// Debug output of external code, which only a desktop shows: 0.
int32_t DbgPrintf(...);
int32_t DbgPrintfv(...);

// Programs have no menus here.
MgErr RTMGetCurKQsMenu(const void* unused, OrNull<uint32_t*> menu);  // 0: none
MgErr RTMGetMenuItemString(...);
MgErr RTMGetDefaultMenuShortcut(...);  // kArgErr
int32_t ProgrammaticFind(...);
void ProgrammaticFindHiliteResult(...);

int32_t GetHiResRelativeSeconds(double* seconds);  // of the system's clock; 0

// From the library that publishes values: panel elements aren't bound to it here.
MgErr OnWSQDataUpdate(...);
MgErr OnWSQStatusUpdate(...);
MgErr OnWSQQualityUpdate(...);

void LogFileHasBeenSaved();
int32_t HasFileCacheOpenedFile(const void* unused);  // 0: there is no such cache
int32_t EnableRefLeakReporting();  // 0: nothing is reported here
int32_t MaxNewDialog();  // kNotSupportedErr

// What only a screen would show. These do nothing.
void OpenSubWindow(...);
void ControlHelpWindow(...);
void GetHelpWindowStatus(...);
void ProgRetrieveRun(...);
void SceneGraphProcessUpdateQueue(...);
MgErr ControlOnlineHelp(...);  // kNotSupportedErr

int32_t EIOGetLocalConfigLinkRefCount();  // 0: no program links to a configuration of this machine
int32_t GetTargetStringForAssistant();  // 0

}
