// What is being loaded now. Loads nest, on the main thread; nobody else asks.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "core/lists/GenericList.h"
#include "core/memory/MemoryWatch.h"
#include "files/paths/PathRef.h"

class LinkIdentity;
class LinkObj;
class LoadState;

// Units between the creation of their data space's links and the end of their load, the innermost last. A unit that is
// here is not loaded again by those that it refers to, which ends recursive loads.
extern GenericList<Gexon*> gKQsNotInTestSet;
bool IsBeingLoaded(const LinkIdentity& unit);

enum TemplateMode : int32_t { kNoTemplate = 0, kOpeningTemplate = 1, kInstantiatingTemplate = 3 };
extern int32_t gTemplate;

class IClassLinker {
public:
    virtual void DoDeferredWork(LoadState* load) {}  // what had to wait until the last load has ended
    virtual void CompleteClasses() {}           // those that a load without memory has left half made
    // A unit of the library has come. A class that lacked its private data until now is made.
    [[nodiscard]] virtual MgErr MakeWaitingClass(LinkObj* library, OrNull<LoadState*> load) { return kNoErr; }
    // Opens the control of a class's private data, which has no file but that of the library. The refnum is the caller's.
    virtual MgErr ExtractFromUDClassLibrary(const LinkIdentity& control, const PathRef& library, int32_t* refnum) { return kNotFoundErr; }
};

// For the time of a load, or of something that counts as one. The last one to end lets classes do their work.
class RegisterLoadInProgress {
public:
    explicit RegisterLoadInProgress(OrNull<LoadState*> load, bool counts = true);
    ~RegisterLoadInProgress();
    RegisterLoadInProgress(const RegisterLoadInProgress&) = delete;
    RegisterLoadInProgress& operator=(const RegisterLoadInProgress&) = delete;

    static bool AnyLoadInProgress() { return mgAnyLoadInProgress != 0; }

private:
    static int32_t mgAnyLoadInProgress;
    LoadState* m_load;
    bool m_counts;
    MemoryWatch m_memory;
};

// -- When memory is short
//
// A load that lacks memory takes back what it has made, but for what others keep by now. That may be incomplete, although no file is:
// - Packed libraries that need each other come together, and so do a library and a single unit. One may stay without the other.
// - Classes are made at the end of the outermost load. One may have no class, or its callers don't know it.
// Whoever completes them needs memory, too. So it is tried at once, and, if there still was none, whenever something is opened.
void NoteWhoLoses(LinkObj* object);  // before it is removed
void NoteLackOfMemory();             // by a load, once it has taken back what it could: tries at once
bool HasLackedMemory();              // and not everything has been completed since
void CompleteWhatLackedMemory();     // before something is looked for that may be opened. Nothing to do: costs nothing

// The file that was found: its folder is searched first from now on, until the load ends.
void AddLoadSearchDir(ConstPath file);
