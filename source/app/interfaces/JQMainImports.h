// Functions that the main component needs from components that start later or aren't part of this engine.
// Each pointer is null until its component has set it.
#pragma once
#include "components/Forward.h"
#include "components/RemoteDialog.h"
#include "files/paths/PathRef.h"

// Loads program units and runs them.
class KQLauncher {
public:
    virtual MgErr LoadAndRun(const PathRef& unit) = 0;
    virtual MgErr LoadFolder(const PathRef& folder) = 0;
    // Runs the units that are marked to run when loaded. Call after the automatic launch. Returns kFailureErr
    // if a top-level unit couldn't be loaded.
    virtual MgErr RunLoadedUnits() = 0;
    // Starts the application that the configuration names.
    virtual MgErr LaunchStartupApp(bool purgeWhenDone) = 0;

protected:
    ~KQLauncher() = default;
};

struct JQMainImports {
    KQLauncher* launcher;
    RemoteDialogState (*showRemoteDialog)(const RemoteDialog& dialog);  // shows it to the client that controls the program's panel
    RemoteDialogState (*showDialogOnHost)(const RemoteDialog& dialog);  // shows it on the development host
    // Stops the unit that the main thread has called and waits for. Returns false if the main thread waits
    // for something else.
    bool (*resetCallingUnit)();
};
extern JQMainImports gJQMainImports;
