// The VISA session behind a refnum. A reference object has a record from its first opening, or from the first clump that takes
// its turn, until it is removed; whether it is open, only `session` says.
//
// A routine holds the record while it works, so the refnum may be closed, opened again or removed meanwhile. Locks: a record's
// `rights`, then gRefObjMutex, which guards everything that isn't said to be the library's. Neither is held while a call
// waits inside the library.
#pragma once
#include "core/memory/Counted.h"
#include "core/memory/CountedPtr.h"
#include "instruments/visa/VisaLibrary.h"
#include "instruments/visa/VisaTransfers.h"
#include "objects/RefObject.h"
#include "types/core/TypeAt.h"

struct QElement;
struct UnitAccessRec;

// Registers that are mapped into the memory. The library maps and unmaps them under the record's rights.
struct VisaWindow {
    bool isMapped = false;
    uint32_t address = 0;   // may be 0 for a window that only the library can reach
    uint32_t size = 0;
    uint64_t offset = 0;    // where it begins in its space
    uint16_t space = 0;
    bool isDirect = false;  // the memory may be read and written, under gRefObjMutex alone
    bool swapsBytes = false;
};

// What the library says about a session when it has opened it.
struct VisaSessionFacts {
    int32_t board = -1;     // of GPIB; -1: it has none
    bool isRemote = false;  // on another machine: registers are reached by calls only
};

constexpr size_t kMaxVisaEvents = 50;

// A clump inside the library.
struct VisaWaitingClump {
    OrNull<const QElement*> clump;  // null: an acting call of outside code
    bool wasTold = false;  // its calls were ended, for it is being stopped
    int32_t timesFoundStopped = 0;
    bool acts = false;     // its call can't be made again
};

struct VisaSesnRecord : RefCounted<VisaSesnRecord> {
    VisaSesnRecord();  // throws std::bad_alloc
    VisaSesnRecord(const VisaSesnRecord&) = delete;

    ThMutex rights = nullptr;  // while the library maps, unmaps, peeks and pokes, and enables or disables events
    uint32_t session = 0;      // 0: closed
    VisaSessionFacts facts;
    bool endsReference = false;      // of an event: closing it removes the refnum
    bool queuesCompletions = false;  // the library reports the ends of transfers
    VisaWindow window;
    std::vector<uint32_t> events;    // that programs have enabled: at most kMaxVisaEvents
    VisaTransfers transfers;         // that don't wait
    std::vector<VisaTransferEnd> earlyEnds;  // whose transfer is starting, and doesn't know its number yet
    std::vector<VisaWaitingClump> waiting;
    uint32_t endsBegun = 0, endsDone = 0;    // of all calls that were inside, for a program that was stopped
    std::atomic<int32_t> transferEnds = 0;   // that the library is being told of, since the transfers' program has ended
    UnitAccessRec* turn = nullptr;   // of sessions that no board serialises; made for the first clump that asks

private:
    friend RefCounted;
    ~VisaSesnRecord();
};
using VisaRecordPtr = CountedPtr<VisaSesnRecord>;

// What a routine works with.
struct VisaHold {
    VisaRecordPtr record;  // null: the refnum has none
    uint32_t session = 0;
};

// These need the library, and give kVisaNoLibrary without it. The caller doesn't hold gRefObjMutex.

// The session of a refnum. With a type of VISA's, one that is closed is opened first; the null type opens nothing. Below 0:
// there is no session. kVisaInvalidObject: no such refnum, or closed; the record is there if there is one.
int32_t VGetSesnRecord(RefObject* refnum, const TDR& typeOrNone, VisaHold* hold);
int32_t VGetSession(RefObject* refnum, const TDR& typeOrNone, uint32_t* session);  // 0 when there is none

bool VIsClosed(const VisaHold& hold);  // since it was found: the library may have given its number to another one

// -- For those who open and close sessions. The caller holds gRefObjMutex, and the object exists.

inline bool HasVisaSession(const RefObject& object) { return object.visaRecord && object.visaRecord->session; }
// The object's record, which is made if need be. Throws std::bad_alloc.
VisaSesnRecord* VNeedRecord(RefObject* object);
// A session that was lost: nobody finds it any more, and the library still has it.
struct VisaLostSession {
    VisaRecordPtr record;
    uint32_t session = 0;     // 0: there was none
    VisaTransfers transfers{};  // their memory stays until the library has closed the session
    bool endsReference = false;
};
// The object's session from now on. What the former one had, also the transfers, goes to *lost. Throws std::bad_alloc.
void VAttachSession(RefObject* object, uint32_t session, const VisaSessionFacts& facts, VisaLostSession* lost);
// Closes it for the engine, and frees the number of a duplicate.
VisaLostSession VDetachSession(RefObject* object);
// Gives back the record of an object that goes. What the library may still write to stays.
void VForgetRecord(RefObject* object);

// -- Without the mutex

void VAwaitRights(const VisaLostSession& lost);  // whoever uses its window or its events has done when it returns
// The library may still write there, since nobody has closed the session.
void VKeepMemory(VisaLostSession* lost);
void VFreeKeptMemory();  // the library has gone

// -- With it

// A second session under a name gets an object of its own, named "NAME (1)", whose owner is the first one. A number is free
// again when its session has been closed. kMemErr
[[nodiscard]] MgErr VNewDuplicate(RefObject* original, const TDR& type, RefObject** duplicate);
void VForgetDuplicate(RefObject* duplicate);  // does nothing for others
[[nodiscard]] MgErr VAppendSesnNum(LStrHandle* nameInOut, OrNull<const char*> text, int32_t number);  // text, which may be null, and " (1)"

// -- What is left to do when a program forgot it

// Called when the calling clump's program has ended, or was stopped. Who calls from elsewhere cleans up himself.
void VWhenProgramEnds(void (*proc)(void*), OrNull<void*> argument);
void VForgetCleanup(void (*proc)(void*), OrNull<void*> argument);  // as VWhenProgramEnds got them

// -- Calls that may last

bool VIsBeingReset(const QElement* clump);

// The calling clump waits inside the library: who ends its program finds the session by it.
class VisaWait {
public:
    enum Kind : bool { kOnlyWaits, kActs };  // acts: it may change the instrument, so nobody can make it again

    explicit VisaWait(OrNull<VisaSesnRecord*> record, Kind kind = kOnlyWaits);
    ~VisaWait();
    VisaWait(const VisaWait&) = delete;
    VisaWait& operator=(const VisaWait&) = delete;
    bool IsStopped() const { return m_clump && VIsBeingReset(m_clump); }
    // The library can end a session's calls only all at once. True if that was for another program's stop: then the caller, who got that
    // status, has to call again.
    bool GoesOnAfter(VisaResult status, const VisaHold& hold);

private:
    bool WasEndedForOthers();
    bool TryEnter(Kind kind, bool atOnce);

    VisaSesnRecord* const m_record;
    const QElement* const m_clump;  // null: no clump calls
    const bool m_isListed;
    uint32_t m_endsSeen = 0;
};

// As CallVisa, with the session as first argument, for calls that do nothing but wait. One that was ended for another program's stop is made
// again, with its whole time-out.
template <class... Params, class... Args>
int32_t CallVisaAndWait(const VisaHold& hold, int32_t (*VisaCalls::*function)(uint32_t, Params...), Args... args)
{
    VisaWait wait(hold.record);
    int32_t status;
    do
        status = CallVisa(function, hold.session, args...);
    while (wait.GoesOnAfter(status, hold));
    return status;
}

// The same for calls that act on the instrument. They are made once: part of a block may have gone to a FIFO's register already. Stops of other
// programs wait some seconds for their end. kVisaAborted: it took longer.
template <class... Params, class... Args>
int32_t ActByVisa(const VisaHold& hold, int32_t (*VisaCalls::*function)(uint32_t, Params...), Args... args)
{
    const VisaWait wait(hold.record, VisaWait::kActs);
    return CallVisa(function, hold.session, args...);
}

// For calls that move bytes and store their number in *count. They are made again, too, unless bytes have been moved: then the call ends.
template <class... Params, class... Args>
int32_t MoveByVisaAndWait(const VisaHold& hold, uint32_t* count, int32_t (*VisaCalls::*function)(uint32_t, Params...), Args... args)
{
    VisaWait wait(hold.record);
    int32_t status;
    do {
        *count = 0;
        status = CallVisa(function, hold.session, args..., count);
    } while (!*count && wait.GoesOnAfter(status, hold));
    return status;
}

// For routines that are one call: with the refnum's session, which is opened if need be.
template <class... Params, class... Args>
int32_t CallOnSession(RefObject* refnum, OrNull<const DSTM*> map, int32_t typeIndex, int32_t (*VisaCalls::*function)(uint32_t, Params...),
                      Args... args)
{
    VisaHold hold;
    const int32_t status = VGetSesnRecord(refnum, TypeAt(map, typeIndex), &hold);
    return status < 0 ? status : ActByVisa(hold, function, args...);
}
