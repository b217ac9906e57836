// What is being loaded now. Loads may be nested. Main thread only.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "core/lists/GenericList.h"
#include "core/memory/MemoryWatch.h"
#include "files/paths/PathRef.h"

class LinkIdentity;
class LinkObj;
class LoadState;

// Units whose load hasn't ended, the innermost last. A unit is added when its data space's references are made. Units
// that it refers to don't load it again, which ends recursive loads.
extern GenericList<Gexon*> gKQsNotInTestSet;
bool IsBeingLoaded(const LinkIdentity& unit);

enum TemplateMode : int32_t { kNoTemplate = 0, kOpeningTemplate = 1, kInstantiatingTemplate = 3 };
extern int32_t gTemplate;

class IClassLinker {
public:
    virtual void DoDeferredWork(LoadState* load) {}  // does what had to wait for the end of the outermost load
    virtual void CompleteClasses() {}           // completes classes that a load without memory left unfinished
    // Call when a unit of the library was loaded. Makes the library's class if that was waiting for its private data.
    [[nodiscard]] virtual MgErr MakeWaitingClass(LinkObj* library, OrNull<LoadState*> load) { return kNoErr; }
    // Opens the control that describes a class's private data, which is stored in the library's file. The caller must
    // close the refnum.
    virtual MgErr ExtractFromUDClassLibrary(const LinkIdentity& control, const PathRef& library, int32_t* refnum) { return kNotFoundErr; }
};

// Marks a load, or similar work, as in progress for its own lifetime. The last one to end starts the deferred work of
// classes.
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
// A load that runs out of memory removes what it has made, except for what others use by now. The result may be
// incomplete although all files are sound:
// - Packed libraries that need each other are loaded together, and so are a library and a single unit. One may remain
//   without the other.
// - Classes are made at the end of the outermost load. A library may have no class, or its callers don't know the
//   class.
// Completing them needs memory, too. So this is tried at once and, if memory is still short, again whenever something
// is opened.
void NoteWhoLoses(LinkObj* object);  // call before the object is removed
// Call when a load has run out of memory and removed what it could. Tries at once to complete the rest.
void NoteLackOfMemory();
bool HasLackedMemory();              // returns whether anything is still incomplete
// Call before looking for something that may be opened. Costs nothing if nothing is incomplete.
void CompleteWhatLackedMemory();

// Call when a file was found. Its folder is searched first until the load ends.
void AddLoadSearchDir(ConstPath file);
