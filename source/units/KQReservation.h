// Reservation. Before a unit runs by itself, all that it can call is reserved for it: the units, their data spaces, and the
// classes and type definitions that they use. Nobody edits, starts or removes them until the run has ended.
//
// Requests may be nested: compiled code of a data space makes some while it is being reserved. All that one thread has in
// progress at a time is one pass, and visits each unit and each data space once. Units change on the main thread only.
#pragma once
#include "components/Forward.h"
#include "exec/interfaces/IKQReservation.h"

class KQReservation {
public:
    // Ordinary: reserves and releases fully. Counted: what is reserved already is only counted, and what becomes free stays
    // reserved until the next ordinary release; for classes.
    enum Kind : uint8_t { kOrdinary, kCounted };
    KQReservation(bool reserve, Kind kind);
    ~KQReservation();
    KQReservation(const KQReservation&) = delete;
    KQReservation& operator=(const KQReservation&) = delete;

    // One of these, once. They throw without memory, with what is reserved until then still reserved.
    void DoUnit(Gexon* unit);
    void DoSubUnits(Gexon* unit);              // all that it calls, but not the unit itself
    void DoDataSpace(OrNull<DataSpace*> dataSpace);  // null does nothing
    void DoNewPooledClone(DataSpace* dataSpace);

    // For what the request meets on its way: they go with the others.
    void VisitUnit(OrNull<Gexon*> unit);
    void VisitDataSpace(OrNull<DataSpace*> dataSpace);  // null does nothing

    // What was asked for, to do it again.
    struct Root {
        DataSpace* dataSpace = nullptr;        // one of these three
        Gexon* unit = nullptr;
        Gexon* caller = nullptr;
        bool onlyClones = false;
    };

    // For classes
    Kind GetKind() const { return m_kind; }
    const Root& GetRoot() const { return m_root; }
    bool WasVisited(const void* omUDClass) const;  // in this pass
    bool EnterOnce(const void* omUDClass);       // false: it was
    void AddToUnreserveAfterList(void* omUDClass);  // something is left to do with it when everything is free

private:
    struct Pass;
    class Callees;

    void Begin(const Root& root);
    bool CountUnit(Gexon* unit);               // false: it wasn't reserved, and nothing is to be released
    bool CountDataSpace(DSHeader* header, bool* runsProcs);
    void RunProcs(DataSpace* dataSpace);
    static void RunInvariantCode(DataSpace* dataSpace);
    void VisitCalledDataSpaces(DSHeader* header);
    void VisitPool(DSHeader* header);
    void VisitClasses(Gexon* unit);
    void VisitTypedefs(Gexon* unit);

    const bool m_reserve;
    const Kind m_kind;
    Root m_root;
    bool m_onlyClones = false;
    Pass* const m_pass;

    static thread_local Pass* s_pass;  // that the thread has in progress
};

IKQReservation* GetKQReservationInterface();

void CountUnits(int32_t delta);  // of all that there are, so that there is memory to reserve them
int32_t NumberOfUnits();         // with all clones

void ForgetReservations(DSHeader* header);  // before the data space is freed

// For components above, as KQReservation's methods of the same kind.
void ReserveUnreserveKQ(Gexon* unit, bool reserve);
void ReserveUnreserveKQCounted(Gexon* unit, bool reserve);
void ReserveUnreserveSubKQsOfKQCounted(Gexon* unit, bool reserve);
void ReserveUnreserveDSCounted(OrNull<DataSpace*> dataSpace, bool reserve);

// A unit that runs by itself makes its callers bad until it is idle again. (Reservable.cpp)
void KQNotReservable(Gexon* unit);
void KQReservable(Gexon* unit);
void UpdateKQReservation(Gexon* unit);  // whether all that it calls is free now
void MarkKQBad(Gexon* unit);
