// What the lower layers ask of the application that hosts them. The start-up code installs the object before any
// service starts; until then gMGApp is null.
#pragma once
#include "core/Types.h"

// How urgently the main thread is needed for background work.
enum WakeMode : int32_t {
    kWakeLazily = 0,
    kWakeSoon = 1,
    kWakeAtOnce = 2,
};

class PathRef;

class MGAppInterface {
public:
    virtual const char* GetAppName() = 0;
    virtual const char* GetAppNameAbbreviation() = 0;
    virtual uint32_t GetJQAPIVersion() = 0;
    virtual uint32_t GetJQEditorVersion() = 0;
    virtual const char* GetJQEditorVersionStr() = 0;        // major.minor.fix
    virtual const char* GetJQEditorVersionSimpleStr() = 0;  // major.minor
    virtual const char* GetAppVersYearBasedStr() = 0;
    virtual const char* GetDDEServiceName() = 0;
    virtual const char* GetAppFileName() = 0;
    virtual const char* GetAppModDateString() = 0;
    virtual int32_t GetIsTopLevel() = 0;   // 0: the engine runs inside a client library
    virtual int32_t GetIsBoundApp() = 0;   // 1: a stand-alone program, stored in the engine's own file
    virtual int32_t GetIsRunTime() = 0;
    virtual int32_t GetIsFullFeatureRunTime() = 0;
    // Returns 0 if there is such a text. Any other result leaves the output unchanged.
    virtual int32_t GetApplicationString(int32_t unused, PStr text, OrNull<ConstPStr> defaultText) = 0;
    virtual const char* GetAppLanguage() = 0;
    virtual void DoBackgroundExec(Bool32 important) = 0;
    virtual int32_t BackgroundExecImportant() = 0;          // a WakeMode
    virtual int32_t AppHasPendingWork() = 0;
    virtual void DoAppsPendingWork() = 0;
    virtual int32_t GetJQRsrcFileRefNum() = 0;              // the engine's own resource file; 0: not open
    virtual int32_t PharLapLoadLibrary(const char* name, const char* path, int32_t unused) = 0;
    virtual MgErr EJQCreateInternalLogEntry(int32_t unused, int32_t unused2, const void* unused3) = 0;
    virtual PathRef* GetSharedDirectory() = 0;              // null: none is set

protected:
    ~MGAppInterface() = default;
};

inline constinit MGAppInterface* gMGApp = nullptr;
