// Opening one session with the procedures of its class.
#pragma once
#include "objects/RefObject.h"
#include "objects/sessions/ProxyArgs.h"

struct GMRCClassDefinition;

// Without the mutex of the reference objects, which the caller holds once.
class WithoutRefObjMutex {
public:
    WithoutRefObjMutex() { ThMutexRelease(gRefObjMutex); }
    ~WithoutRefObjMutex() { ThMutexAcquire(gRefObjMutex); }
};

// Others who want to open the object wait until the end of the scope. The caller holds the mutex at both ends.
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

// What the procedure that knows the class of an object said of it. Procedures that open sessions of such types get it, too.
struct LeafClassAnswer {
    LStrHandle className;
    LStrHandle address;  // resolved for where the program runs
};

class Opener {
public:
    // Types without such an answer give null.
    explicit Opener(OrNull<const LeafClassAnswer*> leafClassToKeep = nullptr, bool isProxied = false) : m_leafClass(leafClassToKeep), m_isProxied(isProxied) {}

    // Finds the procedure. There may be none, and no error: then nothing is to be opened. kMemErr: no program runs in a
    // context that the procedure could be told.
    [[nodiscard]] MgErr Find(const TDROMId& id, int32_t index, int32_t lastIndex);
    bool HasProc() const { return m_proc; }
    // Opens session index of the object, which the caller has made busy. The caller holds the mutex once.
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

// Of a program that has ended: it lasts a second at most here. Without the mutex.
void AwaitCloseOf(const RefObject* object);

// The application reference of the running program's context. kMemErr: none runs.
[[nodiscard]] MgErr GetRunningContextRef(uint32_t* reference);

// These wait while another thread opens the object's sessions. The caller holds the mutex once.
bool WaitWhileBusy(const RefObject* object);  // false: the object has gone
// False: the object has a session, or has gone.
bool WaitToOpen(const RefObject* object);

// Types whose classes may belong to several libraries have a session for each of them.
[[nodiscard]] MgErr OpenSessionsOfAllLibraries(OrNull<const GMRCClassDefinition*> definition, const TDRUserDefinedDAZu& id, RefObject** refnumInOut,
                                               const TDR& refnumType, bool byName);
