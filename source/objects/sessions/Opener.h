// Opens one session with the procedures of its class.
#pragma once
#include "objects/RefObject.h"
#include "objects/sessions/ProxyArgs.h"

struct GMRCClassDefinition;

// Releases gRefObjMutex for a scope. The caller must hold it exactly once.
class WithoutRefObjMutex {
public:
    WithoutRefObjMutex() { ThMutexRelease(gRefObjMutex); }
    ~WithoutRefObjMutex() { ThMutexAcquire(gRefObjMutex); }
};

// Marks an object as busy: other threads that want to open it wait until the end of the scope. Construct and
// destroy with gRefObjMutex held.
class BusyRefObj {
public:
    explicit BusyRefObj(RefObject* object) : m_object(object) { m_object->isBusy = true; }
    ~BusyRefObj()
    {
        if (RefObjLookupRefnum(m_object, kLockIsHeld))
            m_object->isBusy = false;
    }
    BusyRefObj(const BusyRefObj&) = delete;
    BusyRefObj& operator=(const BusyRefObj&) = delete;

private:
    RefObject* const m_object;
};

// Answer of the library's procedure that knows an object's class. It is passed on to the procedure that opens the
// session.
struct LeafClassAnswer {
    LStrHandle className;
    LStrHandle address;  // resolved for the machine where the program runs
};

class Opener {
public:
    // leafClassToKeep is null for types without such an answer.
    explicit Opener(OrNull<const LeafClassAnswer*> leafClassToKeep = nullptr, bool isProxied = false) : m_leafClass(leafClassToKeep), m_isProxied(isProxied) {}

    // Finds the procedure that opens the session. If the library has none, returns no error, and there is nothing
    // to open. Returns kMemErr if the procedure needs to know the context but no program is running.
    [[nodiscard]] MgErr Find(const TDROMId& id, int32_t index, int32_t lastIndex);
    bool HasProc() const { return m_proc; }
    // Opens the object's session with that index. Mark the object as busy first, and hold gRefObjMutex exactly
    // once.
    [[nodiscard]] MgErr Open(RefObject* object, const TDR& refnumType, int32_t index, bool byName);

private:
    MgErr Call(OrNull<LStrHandle*> name, uint32_t* session);
    template <class... Args> MgErr CallWith(Args... args);
    MgErr CloseAgain(uint32_t session, MgErr err) const;

    const LeafClassAnswer* const m_leafClass;
    const bool m_isProxied;
    ProxyArgs m_proxyArgs;
    const OMRCGenTypeProps* m_props = nullptr;
    void* m_proc = nullptr;
    bool m_takesContext = false;
    uint32_t m_context = 0;
};

// Waits until the session of a program that has ended is closed, but at most a second. Call without gRefObjMutex.
void AwaitCloseOf(const RefObject* object);

// Gives the application reference of the running program's context. Returns kMemErr if no program is running.
[[nodiscard]] MgErr GetRunningContextRef(uint32_t* reference);

// Both functions wait while another thread opens the object's sessions. Hold gRefObjMutex exactly once.
// WaitWhileBusy returns false if the object was deleted.
bool WaitWhileBusy(const RefObject* object);
// Returns false if the object has a session, or was deleted.
bool WaitToOpen(const RefObject* object);

// For types whose classes may belong to several libraries: opens one session for each library.
[[nodiscard]] MgErr OpenSessionsOfAllLibraries(OrNull<const GMRCClassDefinition*> definition, const TDRUserDefinedDAZu& id, RefObject** refnumInOut,
                                               const TDR& refnumType, bool byName);
