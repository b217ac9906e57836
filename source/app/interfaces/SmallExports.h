// Functions that external code calls by name and that belong to no component. Functions that only make sense
// on a desktop return kNotSupportedErr.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

extern "C" {

// Reads or writes a 32-bit number as it is stored in files, high byte first. The address needs no alignment.
OUTSIDE_API int32_t GetALong(const void* from);
OUTSIDE_API int32_t SetALong(void* to, int32_t value);  // returns the value

OUTSIDE_API MgErr DisableCursorClick(...);
OUTSIDE_API MgErr UserSetCursor(...);
OUTSIDE_API MgErr ReleaseCursor(...);
OUTSIDE_API MgErr CreateSystemCursor(...);
OUTSIDE_API MgErr CreatePremadeFileCursor(...);
OUTSIDE_API MgErr CopyGlobalWhoInvokedIconEditorToDiagram(...);
OUTSIDE_API MgErr InitAutoSaveHandler();
OUTSIDE_API MgErr SaveRunTimeDialogKQs(...);
// These functions store kNotSupportedErr in *err, which may be null.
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

// There is no Bluetooth radio on this target. These functions return kProtocolErr.
OUTSIDE_API MgErr BtSetModeCover(...);
OUTSIDE_API MgErr BtGetModeCover(...);
OUTSIDE_API MgErr BtRfCommServiceQueryCover(...);

// Debug output of external code, which only a desktop shows. Both return 0.
OUTSIDE_API int32_t DbgPrintf(...);
OUTSIDE_API int32_t DbgPrintfv(...);

// Programs have no menus on this target.
MgErr RTMGetCurKQsMenu(const void* unused, OrNull<uint32_t*> menu);  // sets *menu to 0, no menu
OUTSIDE_API MgErr RTMGetMenuItemString(...);
OUTSIDE_API MgErr RTMGetDefaultMenuShortcut(...);  // returns kArgErr
OUTSIDE_API int32_t ProgrammaticFind(...);
OUTSIDE_API void ProgrammaticFindHiliteResult(...);

OUTSIDE_API int32_t GetHiResRelativeSeconds(double* seconds);  // gives the time of the system's clock; returns 0

// The library that publishes values calls these. They do nothing, because panel elements aren't bound to
// published values on this target.
OUTSIDE_API MgErr OnWSQDataUpdate(...);
OUTSIDE_API MgErr OnWSQStatusUpdate(...);
OUTSIDE_API MgErr OnWSQQualityUpdate(...);

OUTSIDE_API void LogFileHasBeenSaved();
OUTSIDE_API int32_t HasFileCacheOpenedFile(const void* unused);  // always 0: there is no file cache
OUTSIDE_API int32_t EnableRefLeakReporting();  // always 0: leaks aren't reported on this target
OUTSIDE_API int32_t MaxNewDialog();  // returns kNotSupportedErr

// These functions only affect a screen, so they do nothing.
void OpenSubWindow(...);
void ControlHelpWindow(...);
void GetHelpWindowStatus(...);
void ProgRetrieveRun(...);
void SceneGraphProcessUpdateQueue(...);
MgErr ControlOnlineHelp(...);  // returns kNotSupportedErr

OUTSIDE_API int32_t EIOGetLocalConfigLinkRefCount();  // always 0: no program links to a configuration of this machine
OUTSIDE_API int32_t GetTargetStringForAssistant();  // always 0

}
