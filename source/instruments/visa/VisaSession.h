// The VISA session behind a refnum. A reference object gets a record when it is first opened, or when a clump first uses VisaAccess on
// it, and keeps it until the object is removed. It is open if `session` isn't 0.
//
// A routine keeps a reference to the record while it works, because the refnum may be closed, reopened or removed meanwhile. Locks, in
// this order: the record's `rights`, then gRefObjMutex, which guards all fields but those that `rights` guards. Neither is held while a
// call waits inside the library.
#pragma once
#include "components/BeingClosed.h"
#include "core/memory/Counted.h"
#include "core/memory/CountedPtr.h"
#include "instruments/visa/VisaLibrary.h"
#include "instruments/visa/VisaTransfers.h"
#include "objects/RefObject.h"
#include "types/core/TypeAt.h"
#include <optional>

struct QElement;
struct UnitAccessRec;

// Registers that are mapped into memory. The library maps and unmaps them while the record's `rights` are held.
struct VisaWindow {
    bool isMapped = false;
    uint32_t address = 0;   // may be 0 if only the library can access the window
    uint32_t size = 0;
    uint64_t offset = 0;    // where it begins in its address space
    uint16_t space = 0;
    bool isDirect = false;  // memory may be accessed directly, with only gRefObjMutex held
    bool swapsBytes = false;
};

// What the library tells about a session that it has opened.
struct VisaSessionFacts {
    int32_t board = -1;     // GPIB board; -1: none
    bool isRemote = false;  // on another machine: registers are only accessible by calls
};

constexpr size_t kMaxVisaEvents = 50;

// A clump that is waiting inside the library.
struct VisaWaitingClump {
    OrNull<const QElement*> clump;  // null: a call that acts, made by outside code
    bool wasTold = false;  // its calls were ended because the clump is being stopped
    int32_t timesFoundStopped = 0;
    bool acts = false;     // its call can't be repeated
    std::optional<ClockTime> lastStep = {};  // when the call began, if the clump had been stopped before
};

struct VisaSesnRecord : RefCounted<VisaSesnRecord> {
    VisaSesnRecord();  // throws std::bad_alloc
    VisaSesnRecord(const VisaSesnRecord&) = delete;

    ThMutex rights = nullptr;  // held while the library maps, unmaps, peeks and pokes, and enables or disables events
    uint32_t session = 0;      // 0: closed
    VisaSessionFacts facts;
    bool endsReference = false;      // for events: closing it removes the refnum
    bool queuesCompletions = false;  // the library reports when transfers end
    VisaWindow window;
    std::vector<uint32_t> events;    // enabled by programs; at most kMaxVisaEvents
    VisaTransfers transfers;         // transfers that run without a waiting clump
    std::vector<VisaTransferEnd> earlyEnds;  // of transfers that are still starting, so that their job number isn't known yet
    std::vector<VisaWaitingClump> waiting;
    // How often ending all waiting calls has begun, and has been done, because a program was stopped.
    uint32_t endsBegun = 0, endsDone = 0;
    // Transfers that the library is being told to end, because their program has ended.
    std::atomic<int32_t> transferEnds = 0;
    UnitAccessRec* turn = nullptr;   // for sessions without a GPIB board; made for the first clump that uses VisaAccess

private:
    friend RefCounted;
    ~VisaSesnRecord();
};
using VisaRecordPtr = CountedPtr<VisaSesnRecord>;

// Keeps the record alive while a routine works with it.
struct VisaHold {
    VisaRecordPtr record;  // null if the refnum has no record
    uint32_t session = 0;
};

// These functions return kVisaNoLibrary without the library. Call without gRefObjMutex.

// Finds the session of a refnum. If typeOrNone is a VISA type, a closed session is opened first; a null type never opens one. A result
// below 0 means that there is no session; kVisaInvalidObject: the refnum doesn't exist or is closed. hold->record is set if a record
// exists, even after an error.
int32_t VGetSesnRecord(RefObject* refnum, const TDR& typeOrNone, VisaHold* hold);
int32_t VGetSession(RefObject* refnum, const TDR& typeOrNone, uint32_t* session);  // sets *session to 0 if there is none

// Returns true if the session was closed after `hold` was filled: the library may have reused its number since.
bool VIsClosed(const VisaHold& hold);

// -- For code that opens and closes sessions. Call with gRefObjMutex held; the object must exist.

inline bool HasVisaSession(const RefObject& object) { return object.visaRecord && object.visaRecord->session; }
// Returns the object's record, and makes it if necessary. Throws std::bad_alloc.
VisaSesnRecord* VNeedRecord(RefObject* object);
// A session that was taken off its refnum, but that the library still has open.
struct VisaLostSession {
    VisaRecordPtr record;
    uint32_t session = 0;     // 0 if there was none
    VisaTransfers transfers{};  // their memory is kept until the library has closed the session
    bool endsReference = false;
    BeingClosed<const VisaSesnRecord*>::Mark mark{};  // until it is deleted, programs that open the refnum wait
};
// Gives the object a new session. The previous session and its transfers are moved to *lost. Throws std::bad_alloc.
void VAttachSession(RefObject* object, uint32_t session, const VisaSessionFacts& facts, VisaLostSession* lost);
// Takes the session off its refnum, and frees the number of a duplicate. The library's session remains open.
VisaLostSession VDetachSession(RefObject* object);
// Releases the record of an object that is being removed. Memory that the library may still write to is kept.
void VForgetRecord(RefObject* object);

// -- Call without gRefObjMutex

// Waits while another thread closes a session with this record: many instruments allow only one session at a time.
void VAwaitCloseOf(OrNull<const VisaSesnRecord*> record);
// Waits until no thread uses the session's window or events any more.
void VAwaitRights(const VisaLostSession& lost);
// Keeps the memory of the transfers: the session hasn't been closed, so the library may still write to it.
void VKeepMemory(VisaLostSession* lost);
void VFreeKeptMemory();  // call after the library has been unloaded

// -- Call with gRefObjMutex held

// A second session under one name gets an object of its own, named "NAME (1)", which belongs to the first one. The number can be reused
// when the session has been closed. Returns kMemErr.
[[nodiscard]] MgErr VNewDuplicate(RefObject* original, const TDR& type, RefObject** duplicate);
void VForgetDuplicate(RefObject* duplicate);  // does nothing if it isn't a duplicate
// Appends `text`, which may be null, and the number in the form " (1)".
[[nodiscard]] MgErr VAppendSesnNum(LStrHandle* nameInOut, OrNull<const char*> text, int32_t number);

// -- Cleaning up after programs

// Has `proc` called when the calling clump's program has ended or was stopped. Does nothing unless a clump calls it: other callers have
// to clean up themselves.
void VWhenProgramEnds(void (*proc)(void*), OrNull<void*> argument);
void VForgetCleanup(void (*proc)(void*), OrNull<void*> argument);  // with the arguments of VWhenProgramEnds

// -- Calls that may take long

bool VIsBeingReset(const QElement* clump);

// Marks the calling clump as waiting inside the library, so that the code that stops its program can find the session and end the call.
class VisaWait {
public:
    enum Kind : bool { kOnlyWaits, kActs };  // kActs: the call may change the instrument, so it must not be repeated

    explicit VisaWait(OrNull<VisaSesnRecord*> record, Kind kind = kOnlyWaits);
    ~VisaWait();
    VisaWait(const VisaWait&) = delete;
    VisaWait& operator=(const VisaWait&) = delete;
    bool IsStopped() const { return m_clump && VIsBeingReset(m_clump); }
    // The library can only end all calls of a session at once. Returns true if this call was ended, as `status` tells, because another
    // program was stopped: the caller then has to repeat it.
    bool GoesOnAfter(int32_t status, const VisaHold& hold);

private:
    bool WasEndedForOthers();
    bool TryEnter(Kind kind, bool atOnce);

    VisaSesnRecord* const m_record;
    const QElement* const m_clump;  // null if the caller isn't a clump
    const bool m_isListed;
    uint32_t m_endsSeen = 0;
};

// Works like CallVisa, with the session as first argument, for calls that only wait. A call that was ended because another program was
// stopped is repeated, with its whole time-out.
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

// Works like CallVisa, with the session as first argument, for calls that act on the instrument. They are never repeated, since part of
// a block may already have been written to a FIFO's register. If another program is stopped meanwhile, its stop waits some seconds for
// such a call to end; a call that takes longer returns kVisaAborted.
template <class... Params, class... Args>
int32_t ActByVisa(const VisaHold& hold, int32_t (*VisaCalls::*function)(uint32_t, Params...), Args... args)
{
    const VisaWait wait(hold.record, VisaWait::kActs);
    return CallVisa(function, hold.session, args...);
}

// For calls that transfer bytes and store their number in *count. If the call was ended because another program was stopped, it is
// repeated, but only if no bytes have been transferred.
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

// For routines that consist of one call. Uses the refnum's session, which is opened if necessary.
template <class... Params, class... Args>
int32_t CallOnSession(RefObject* refnum, OrNull<const DSTM*> map, int32_t typeIndex, int32_t (*VisaCalls::*function)(uint32_t, Params...),
                      Args... args)
{
    VisaHold hold;
    const int32_t status = VGetSesnRecord(refnum, TypeAt(map, typeIndex), &hold);
    return status < 0 ? status : ActByVisa(hold, function, args...);
}
