// Work on classes that must wait until no load is in progress. Main thread.
#pragma once
#include "core/DeferredActions.h"
#include "loading/LoadProgress.h"

class UDClassLibrary;

// No class is made while one of these objects exists. The end of the last one does the postponed work.
class UDClassAtomicLoader {
public:
    UDClassAtomicLoader() { Agent().Begin(); }
    ~UDClassAtomicLoader() { Finish(); }
    UDClassAtomicLoader(const UDClassAtomicLoader&) = delete;
    UDClassAtomicLoader& operator=(const UDClassAtomicLoader&) = delete;
    void Finish();  // call to end it before its scope ends

    static DeferredActionAgent& Agent();
    static bool InProgress() { return Agent().InProgress(); }

    // Libraries whose classes were made or changed, and wait for the end of the last load. Call ForgetPending before a
    // library is deleted.
    static void AddPending(UDClassLibrary* library);
    static void ForgetPending(UDClassLibrary* library);
    // Extends the reservation of a parent class to the waiting classes.
    static MgErr ProcessPendingLibraries();
    // Retries classes that are incomplete because a load had no memory, and notifies their callers.
    static void CompleteClasses();

private:
    bool m_finished = false;
};

IClassLinker* GetClassLinker();  // registered by the application's start
