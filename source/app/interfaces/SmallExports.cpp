/*
 * Gives external code the entry points it expects by name, mostly with fixed answers. A few
 * functions do real work: the two that convert stored numbers, the one that reads the clock, and
 * those that write a result through a pointer. The variadic functions never look at their
 * arguments, so any argument list is accepted and nothing that a caller passes is changed.
 */
#include "app/interfaces/SmallExports.h"
#include "core/ByteOrder.h"
#include "core/HRTime.h"
#include "net/NetErrors.h"

// The bytes 00 00 01 02 give 258 on any processor, and FF FF FF FE give -2, because the cast keeps
// the bits and restores the sign.
int32_t GetALong(const void* from) { return int32_t(ReadBE32(from)); }
int32_t SetALong(void* to, int32_t value)
{
    // The inverse of GetALong: 258 is stored as 00 00 01 02. The cast to unsigned keeps the bits
    // of negative numbers.
    WriteBE32(to, uint32_t(value));
    return value;
}

// The error is the only sign that nothing happened, so callers have to check it.
MgErr DisableCursorClick(...) { return kNotSupportedErr; }
MgErr UserSetCursor(...) { return kNotSupportedErr; }
MgErr ReleaseCursor(...) { return kNotSupportedErr; }
MgErr CreateSystemCursor(...) { return kNotSupportedErr; }
MgErr CreatePremadeFileCursor(...) { return kNotSupportedErr; }
MgErr CopyGlobalWhoInvokedIconEditorToDiagram(...) { return kNotSupportedErr; }
MgErr InitAutoSaveHandler() { return kNotSupportedErr; }
MgErr SaveRunTimeDialogKQs(...) { return kNotSupportedErr; }
MgErr CINCopyWizardTemplate(...) { return kNotSupportedErr; }
MgErr CINGetObjType(...) { return kNotSupportedErr; }
MgErr CINGetWizardData(...) { return kNotSupportedErr; }
MgErr CINSetWizardData(...) { return kNotSupportedErr; }
MgErr CfgGetPathList(...) { return kNotSupportedErr; }

// These report a protocol error, not kNotSupportedErr, so a caller that tests only for the latter
// takes the call for a real failure.
MgErr BtSetModeCover(...) { return kProtocolErr; }
MgErr BtGetModeCover(...) { return kProtocolErr; }
MgErr BtRfCommServiceQueryCover(...) { return kProtocolErr; }

int32_t DbgPrintf(...) { return 0; }
int32_t DbgPrintfv(...) { return 0; }

// Succeeds even without a menu. Callers have to look at *menu, not at the error, to learn that
// there is none.
MgErr RTMGetCurKQsMenu(const void*, OrNull<uint32_t*> menu)
{
    if (menu)
        *menu = 0;
    return kNoErr;
}
// Success here doesn't mean that a string was written: the arguments stay untouched.
MgErr RTMGetMenuItemString(...) { return kNoErr; }
MgErr RTMGetDefaultMenuShortcut(...) { return kArgErr; }
int32_t ProgrammaticFind(...) { return 0; }
void ProgrammaticFindHiliteResult(...) {}

int32_t GetHiResRelativeSeconds(double* seconds)
{
    _HRTime now;
    // The result of reading the clock is kept apart from the time, so that it can be returned
    // after the conversion to seconds.
    const int32_t result = HRTimeGetNow(&now);
    *seconds = HRTimeToSeconds(&now);
    return result;
}

// Shared by the functions below, which return void and so can report the refusal only through err.
// With a null err the call has no effect at all.
static void Refuse(OrNull<MgErr*> err)
{
    if (err)
        *err = kNotSupportedErr;
}
void JQCloseLibRefs(void* unused, OrNull<MgErr*> err) { Refuse(err); }
void JQOpenLibRefs(void* unused, OrNull<MgErr*> err) { Refuse(err); }
void JQLaunchExample(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err) { Refuse(err); }
void JQGetSoftwareName(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err) { Refuse(err); }
void JQGetExamplesPath(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err) { Refuse(err); }
void JQGetExampleDescription(void* unused, void* unused2, void* unused3, void* unused4, OrNull<MgErr*> err) { Refuse(err); }
void JQGetInstalledDevices(void* unused, void* unused2, void* unused3, OrNull<MgErr*> err) { Refuse(err); }

// The updates are accepted and dropped. Returning kNoErr keeps the sender from seeing a failure.
MgErr OnWSQDataUpdate(...) { return kNoErr; }
MgErr OnWSQStatusUpdate(...) { return kNoErr; }
MgErr OnWSQQualityUpdate(...) { return kNoErr; }

void LogFileHasBeenSaved() {}  // no caller needs this notice
int32_t HasFileCacheOpenedFile(const void*) { return 0; }
int32_t EnableRefLeakReporting() { return 0; }
// The error code comes back as a plain int32_t, so callers mustn't take a non-zero result for a
// dialog.
int32_t MaxNewDialog() { return kNotSupportedErr; }
int32_t GetTargetStringForAssistant() { return 0; }

void OpenSubWindow(...) {}
void ControlHelpWindow(...) {}
void GetHelpWindowStatus(...) {}
void ProgRetrieveRun(...) {}
void SceneGraphProcessUpdateQueue(...) {}
MgErr ControlOnlineHelp(...) { return kNotSupportedErr; }

int32_t EIOGetLocalConfigLinkRefCount() { return 0; }
