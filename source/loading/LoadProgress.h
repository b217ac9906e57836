// What is being loaded now. Loads nest, on the main thread; nobody else asks.
#pragma once
#include "core/lists/GenericList.h"
#include "files/paths/PathRef.h"
#include "headless/interfaces/Component.h"
#include "headless/interfaces/Forward.h"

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
    virtual void DoDeferredWork(LoadState*) {}  // what had to wait until the last load has ended; before the next, what lacked memory then
    // Memory was short while classes were made, or while those who use them were told: both are done once more.
    virtual void RepeatWhatLackedMemory() {}
    // A unit of the library has come. A class that lacked its private data until now is made.
    [[nodiscard]] virtual MgErr MakeWaitingClass(LinkObj* library, LoadState*) { return kNoErr; }
    // Opens the control of a class's private data, which has no file but that of the library. The refnum is the caller's.
    virtual MgErr ExtractFromUDClassLibrary(const LinkIdentity& control, const PathRef& library, int32_t* refnum) { return kNotFoundErr; }
};

// For the time of a load, or of something that counts as one. The last one to end lets classes do their work.
class RegisterLoadInProgress {
public:
    explicit RegisterLoadInProgress(LoadState* load, bool counts = true);
    ~RegisterLoadInProgress();
    RegisterLoadInProgress(const RegisterLoadInProgress&) = delete;
    RegisterLoadInProgress& operator=(const RegisterLoadInProgress&) = delete;

    static bool AnyLoadInProgress() { return mgAnyLoadInProgress != 0; }

private:
    static int32_t mgAnyLoadInProgress;
    LoadState* m_load;
    bool m_counts;
};

// Packed libraries that need each other come together, and so do a library and a single unit. When one is removed for want of memory,
// somebody may keep the other, whose members would stay bad although no file is: when no load is in progress any more, they get what
// they have lost once more. All others wait for it as they did before. Classes are made at the end of the outermost load: one that somebody
// keeps would have to wait for the next load of a class.
void NoteWhoLoses(LinkObj* object);  // before it is removed
void LoadWhatWasLost();              // by whoever has lacked memory

// The file that was found: its folder is searched first from now on, until the load ends.
void AddLoadSearchDir(ConstPath file);
