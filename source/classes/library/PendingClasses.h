// What classes do only when nothing is half loaded. Main thread.
#pragma once
#include "core/DeferredActions.h"
#include "loading/LoadProgress.h"

class UDClassLibrary;

// While it lives, no class is made. Its end runs what was put off.
class UDClassAtomicLoader {
public:
    UDClassAtomicLoader() { Agent().Begin(); }
    ~UDClassAtomicLoader() { Finish(); }
    UDClassAtomicLoader(const UDClassAtomicLoader&) = delete;
    UDClassAtomicLoader& operator=(const UDClassAtomicLoader&) = delete;
    void Finish();  // ahead of its end

    static DeferredActionAgent& Agent();
    static bool InProgress() { return Agent().InProgress(); }

    // Libraries whose classes were made or changed wait until the last load has ended. A library that ends leaves.
    static void AddPending(UDClassLibrary* library);
    static void ForgetPending(UDClassLibrary* library);
    // Those whose parents are reserved get their share of the reservation.
    static MgErr ProcessPendingLibraries();
    // Once more for those that are incomplete because a load had no memory. Their callers are told.
    static void CompleteClasses();

private:
    bool m_finished = false;
};

IClassLinker* GetClassLinker();  // for app to provide
