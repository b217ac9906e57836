// What the main component asks of components that start after it or are not part of this engine. Each stays
// null until its component has handed it over.
#pragma once
#include "components/Forward.h"
#include "components/RemoteDialog.h"
#include "files/paths/PathRef.h"

// Loads program units and runs them.
class KQLauncher {
public:
    virtual MgErr LoadAndRun(const PathRef& unit) = 0;
    virtual MgErr LoadFolder(const PathRef& folder) = 0;
    // After the automatic launch: kFailureErr when a unit that nobody calls could not be loaded, else 0 and
    // those that are marked for it run.
    virtual MgErr RunLoadedUnits() = 0;
    // The application that the configuration names.
    virtual MgErr LaunchStartupApp(bool purgeWhenDone) = 0;

protected:
    ~KQLauncher() = default;
};

struct JQMainImports {
    KQLauncher* launcher;
    RemoteDialogState (*showRemoteDialog)(const RemoteDialog& dialog);  // to who controls the program's panel
    RemoteDialogState (*showDialogOnHost)(const RemoteDialog& dialog);  // to who develops the program
    bool (*resetCallingUnit)();  // that the main thread has called and waits for. False: it waits for something else
};
extern JQMainImports gJQMainImports;
