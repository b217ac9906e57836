// Reservation. Before a unit runs by itself, everything that it can call is reserved for it: the units, their data
// spaces, and the classes and type definitions that they use. Until the run has ended, none of these can be edited,
// started by itself or removed.
//
// Requests may be nested, because compiled code of a data space can make further requests while that data space is
// being reserved. All requests that a thread has in progress at one time form one pass, which visits each unit and each
// data space once. Units change on the main thread only.
#pragma once
#include "components/Forward.h"
#include "exec/interfaces/IKQReservation.h"
#include "exec/systems/BackgroundExec.h"
#include "platform/OutsideApi.h"
#include <optional>
#include <utility>
#include <vector>

class KQReservation {
public:
    // kOrdinary reserves and releases fully. kCounted, for classes, only counts a unit that is reserved already; a unit
    // that becomes free remains reserved until the next ordinary release.
    enum Kind : uint8_t { kOrdinary, kCounted };
    KQReservation(bool reserve, Kind kind);
    ~KQReservation();
    KQReservation(const KQReservation&) = delete;
    KQReservation& operator=(const KQReservation&) = delete;

    // What the request was made for, so that it can be repeated.
    struct Root {
        DataSpace* dataSpace = nullptr;        // exactly one of these three is set
        Gexon* unit = nullptr;
        Gexon* caller = nullptr;
        bool onlyClones = false;
    };

    // Call one of these, once. Throws std::bad_alloc; whatever was reserved until then remains reserved.
    void DoUnit(Gexon* unit);
    void DoSubUnits(Gexon* unit);              // everything that the unit calls, but not the unit itself
    void DoDataSpace(OrNull<DataSpace*> dataSpace);  // null does nothing
    void DoNewPooledClone(DataSpace* dataSpace);
    void Do(const Root& root);  // whichever of these four made that request
    // Or call this for each of several requests. They count separately, and the main thread waits for code that prepares runs only after the last one.
    void DoNext(const Root& root);

    // Call last. The thread's outermost request has the reserved code get ready, which runs programs; nested ones leave that to it.
    // Throws std::bad_alloc.
    void GetReady();

    // Add what is found during the request, so that it is reserved or released with the rest.
    void VisitUnit(OrNull<Gexon*> unit);
    void VisitDataSpace(OrNull<DataSpace*> dataSpace);  // null does nothing

    // -- For classes
    Kind GetKind() const { return m_kind; }
    const Root& GetRoot() const { return m_root; }
    bool WasVisited(const void* omUDClass) const;  // in this pass
    bool EnterOnce(const void* omUDClass);       // returns false if the class was visited before
    void AddToUnreserveAfterList(void* omUDClass);  // finishes the class when everything has been released

private:
    struct Pass;

public:
    // What the thread reserves or releases while this object exists is counted separately, and gets ready at once. Create one before you call
    // outside code: a library that is being reserved may call units itself.
    class Aside {
    public:
        Aside();
        ~Aside() { s_pass = m_pass; }
        Aside(const Aside&) = delete;
        Aside& operator=(const Aside&) = delete;

    private:
        Pass* const m_pass = std::exchange(s_pass, nullptr);
        std::optional<SetAside> m_returnsTo;  // the main thread does, so it isn't deleted meanwhile
    };

private:
    void Begin(const Root& root);
    bool CountUnit(Gexon* unit);               // returns false if the unit wasn't reserved, so there is nothing to release
    bool CountDataSpace(DSHeader* header, bool* runsProcs);
    void RunProcs(DataSpace* dataSpace);
    void VisitCalledDataSpaces(DSHeader* header);
    void VisitPool(DSHeader* header);
    void VisitClasses(Gexon* unit);
    void VisitTypedefs(Gexon* unit);

    const bool m_reserve;
    const Kind m_kind;
    Root m_root;
    bool m_onlyClones = false;
    Pass* const m_pass;

    static thread_local Pass* s_pass;  // the pass that this thread has in progress
};

IKQReservation* GetKQReservationInterface();

void CountUnits(int32_t delta);  // changes the number of existing units, so that there is memory to reserve them all
int32_t NumberOfUnits();         // including all clones

void ForgetReservations(DSHeader* header);  // call before the data space is freed
void ForgetReserved(const void* unitOrDataSpace);  // call before it is deleted: who has reserved it, or was reserved by it, may still name it

// The same requests as KQReservation's methods, for components in higher layers.
void ReserveUnreserveKQ(Gexon* unit, bool reserve);
CPP_API void ReserveUnreserveKQCounted(Gexon* unit, bool reserve);
CPP_API void ReserveUnreserveSubKQsOfKQCounted(Gexon* unit, bool reserve);
void ReserveUnreserveAllCounted(const std::vector<KQReservation::Root>& all, bool reserve);  // waits only when all are reserved
CPP_API void ReserveUnreserveDSCounted(OrNull<DataSpace*> dataSpace, bool reserve);

// While a unit runs by itself, its callers are bad: KQNotReservable marks them, and KQReservable checks them again once
// the unit is idle. (Reservable.cpp)
void KQNotReservable(Gexon* unit);
void KQReservable(Gexon* unit);
// Each start of a run passes here, and notes which program starts it. Set gStarter only around the start.
inline constinit const Gexon* gStarter = nullptr;
void NoteStarter(Gexon* unit);
void UpdateKQReservation(Gexon* unit);  // makes the unit good again if everything that it calls is idle
void MarkKQBad(Gexon* unit);
