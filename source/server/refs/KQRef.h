// References to program units. A client opens one through an application reference and gets its
// refnum. With the refnum it reads properties and calls methods; while the reference is reserved,
// it can also call the unit.
//
// Programs release their references on their own threads, but only the main thread deletes a record
// (KQRef). It does so before it deletes the application, and under gKQRefMutex, which also guards
// marks, counters and the units' lists. So the main thread may use a record until it releases a
// reference, waits, or lets events be handled. Other threads use a record only under the lock, or
// during a call that they have prepared. Calls that programs make don't even take the lock: see
// CallGate.h.
#pragma once
#include "core/Flags.h"
#include "core/threads/ThMutex.h"
#include "linker/graph/LinkIdentity.h"
#include "platform/OutsideApi.h"
#include "server/AppRefCore.h"
#include <atomic>
#include <map>
#include <memory>
#include <vector>

enum KQRefReservation : uint32_t {
    kKQRefFree = 0,
    kKQRefHeld = 1,        // the unit can't run through it
    kKQRefReserved = 2,    // the unit may be called: its data space is chosen
};


enum KqroFlags : uint32_t {
    kKqroPlain = 0,
    kKqroNeedsFriends = 0x1,             // can't run the unit: the caller is no friend of the unit's library
    kKqroOwnDataSpace = 0x8000,          // runs in the unit's own data space, not in a clone's
    kKqroMarked = 0x10000,               // will be released; accepts no new work
    kKqroReservedAtOpening = 0x20000,    // because the type of the connector pane matched
    kKqroAuthenticated = 0x40000,        // always set together with kKqroAccessGranted
    kKqroMarkerA = 0x80000,              // also marks the unit, until the last reference with this flag is deleted
    kKqroMarkerB = 0x400000,             // also marks the unit, until the last reference with this flag is deleted
    kKqroIsThisMask = 0x100000,          // the unit's own reference
    kKqroMethodUse = 0x200000,
    kKqroRunning = 0x1000000,            // started through this reference, and not yet idle
    kKqroReleasing = 0x2000000,
    kKqroAutoRelease = 0x4000000,        // is released when the run ends
    kKqroStaysOnRelease = 0x8000000,     // only KQRefDestroyMessage closes it
    kKqroStartedByMethod = 0x10000000,
    kKqroAccessGranted = 0x20000000,
    kKqroNeverClosesUnit = 0x40000000,
    kKqroAccessDenied = 0x80000000,      // the unit's library denies the caller access
};
FLAGS(KqroFlags)

extern ThMutex gKQRefMutex;

class CallGate;
struct KQRef;

// A data space that a reference leads to. One index over all references finds them by their data
// space, however many references a unit has. gKQRefMutex guards it.
class RefSpace {
public:
    explicit RefSpace(KQRef* ref);  // throws std::bad_alloc
    ~RefSpace();
    RefSpace(const RefSpace&) = delete;
    RefSpace& operator=(const RefSpace&) = delete;
    RefSpace& operator=(OrNull<DataSpace*> dataSpace)
    {
        Set(dataSpace, dataSpace);
        return *this;
    }
    // For a call through a proxy caller. The linker chooses the instance of the unit that is
    // called, so the index has the unit as key.
    void SetProxyCaller(DataSpace* proxyCaller, const Gexon* callee) { Set(proxyCaller, callee); }
    operator DataSpace*() const { return m_dataSpace; }
    DataSpace* operator->() const { return m_dataSpace; }

    // Returns the first reference with that data space or unit for which the test is true, or null
    // if there is none.
    template <class Test> static KQRef* Find(const void* dataSpaceOrUnit, Test test)
    {
        const ThMutexHolder holder(gKQRefMutex);
        for (auto [each, end] = s_index.equal_range(dataSpaceOrUnit); each != end; ++each)
            if (test(*each->second))
                return each->second;
        return nullptr;
    }

private:
    using Index = std::multimap<const void*, KQRef*>;

    void Set(OrNull<DataSpace*> dataSpace, OrNull<const void*> key);

    static Index s_index;
    Index::iterator m_place;
    DataSpace* m_dataSpace = nullptr;
};

struct KQRef {
    AppRefCore* app = nullptr;           // carries out the requests made through the reference
    uint32_t appRef = 0;                 // the application reference through which it was opened
    uint32_t selfRef = 0;
    KqroFlags kqroFlags = kKqroPlain;
    KQRefOptions refFlags = kKQRefPlain;
    KQRefReservation reservation = kKQRefFree;
    CallGate* gate = nullptr;            // counts the calls of compiled code that are in progress
    // Calls in progress whose caller belongs to another application or to none; each of them holds
    // the application.
    int32_t callsFromElsewhere = 0;
    RefSpace dataSpaceOverride{this};
    Gexon* targetKQ = nullptr;           // never a clone. Null if the unit was deleted while calls of it were in progress
    RefSpace targetDS{this};             // where the unit runs: its own data space, or perhaps another one while the reference is reserved
    void* proxyArgument = nullptr;
    DataSpace* proxyCaller = nullptr;    // set while the reference is reserved for calls through a proxy caller
    int32_t classId = 0;
    LinkIdentity openedBy;               // the program's unit, which may have been deleted since; null for clients
    // For calls that outside code makes of a unit on another machine; holds the proxy caller.
    std::shared_ptr<struct RemoteRecord> remoteRecord;
};

extern CookieJar<KQRef*> gKQRefJar;
// The reference whose proxy caller is ending: it can't be released from inside that call.
extern std::atomic<uint32_t> gMustPostThisKQRefRelease;

// The functions in this file return null, 0 or false for refnums that are invalid, and report them.

int32_t GetJQObjClass(const Gexon* unit);           // the class of references to the unit
const TDR& GetJQObjClassTDR(const Gexon* unit);

// -- Records
// Makes a reference; without a class it gets the unit's. Returns kArgErr if there is no unit, and
// kMemErr if there is no such application or no memory.
[[nodiscard]] MgErr NewKQRefObj(Gexon* unit, uint32_t appRef, KqroFlags kqroFlags, KQRefOptions options, KQRef** ref,
                                int32_t classIdOrDefault = 0);
// Deletes the refnum, the unit's entry for it, and the record. Returns false if the unit had no
// entry.
bool DeleteKQRefObj(KQRef* ref);
std::vector<uint32_t> RefsOfKQ(const Gexon* unit);  // a copy of the present list
KQRef* ResolveKQRef(uint32_t ref);
bool KQRefIsARefNum(uint32_t ref);
bool CompareKQRefs(uint32_t a, uint32_t b);         // whether they lead to the same unit
CPP_API bool KQRefIsAuthenticated(uint32_t ref);
bool IsLocalKQRef(uint32_t ref);
KQRefReservation KQRefGetRefReservation(uint32_t ref);
MgErr KQRefSetRefReservation(uint32_t ref, KQRefReservation state);  // also returns kNoErr if ref is invalid
// Call on the main thread. Returns kNotReservedErr if calls use the reference. If the unit is being stopped while it gets ready, or the caller
// no longer waits for that, it returns kStoppedErr.
MgErr KQRefSetRefReservation(KQRef* ref, KQRefReservation state, const Caller& caller = kLocalCaller);
Gexon* TargetKQ(uint32_t ref);
DataSpace* TargetDS(uint32_t ref);
DataSpace* PxCallerDS(uint32_t ref);
CPP_API Gexon* KQRefToKQ(uint32_t ref);                     // only for units of this engine
CPP_API bool KQRef_CheckAndClearKQRefPromptAtCloseMask(KQRef* ref);
DataSpace* KQRefEffectiveDS(const KQRef* ref, bool ownChoice);
DSHeader* GetDSFromKQRef(uint32_t ref);             // header of the effective data space; null if there is none

// -- Opening. Call these on the main thread. They return kBadAppRefErr if no application has the
// refnum, and kInProgressErr if the answer will come through *async.
[[nodiscard]] MgErr KQRefGetByPath(uint32_t appRef, ConstPath path, KQRefRequest request, uint32_t* ref, OrNull<GetKQAsyncRef**> async = nullptr);
// Opens a reference to a unit that is in memory.
[[nodiscard]] MgErr KQRefGetByName(uint32_t appRef, const QualifiedName& name, KQRefRequest request, uint32_t* ref,
                                   OrNull<GetKQAsyncRef**> async = nullptr);
// Opens a reference to the unit. After an error the unit is closed, unless something else needs it.
[[nodiscard]] MgErr GetKQRefCommon(Gexon* unit, const KQRefRequest& request, KQRef** ref);
[[nodiscard]] MgErr KQRefGetByPtr(Gexon* unit, uint32_t* ref, KQRefOptions options, OrNull<PStr> errorText, OrNull<Gexon*> caller);

// -- Methods and properties. These functions also return kBadKQRefErr for a reference that is about
// to be released.
MgErr KQRefDoMethod(uint32_t ref, const JQMethCallRec& call, MethodOutcome* outcome);
inline MgErr KQRefDoMethod(uint32_t ref, const JQMethCallRec& call)  // for callers that neither wait nor read the error text
{
    MethodOutcome unwanted{.mayWait = false};
    return KQRefDoMethod(ref, call, &unwanted);
}
MgErr KQRefAttrVector(uint32_t ref, const PropertyCall& call, VectorOutcome* outcome);
MgErr KQRefGetAttribute(uint32_t ref, uint32_t property, void* data, const Caller& caller);  // reads one property of a unit on this machine
CPP_API MgErr KQRefAbort(uint32_t ref);
MgErr KQRefSetControlValueFromC(uint32_t ref, LStrHandle controlName, const TDR& type, void* data, OrNull<PStr> errorText);
inline MgErr KQRefTypeCastRef() { return kNotSupportedErr; }


// -- Calls of compiled code, from any thread. The reference isn't deleted between
// KQRefPrepNativeCall and KQRefFinishNativeCall, even if it is released. KQRefPrepNativeCall
// returns kBadKQRefErr, kNotInThisSystemErr if the unit runs on another machine, or
// kNotReservedErr.
[[nodiscard]] MgErr KQRefPrepNativeCall(uint32_t reservedRef, DataSpace** dataSpace) noexcept;
MgErr KQRefFinishNativeCall(uint32_t reservedRef) noexcept;
// Returns whether a program or outside code is calling the unit through a reference, so that it
// can't be deleted now.
bool KQIsCalledByRef(const Gexon* unit);

// -- Release. Any thread may call these functions.
MgErr KQRefRelease(uint32_t ref);
CPP_API void KQRefReleaseProc(void* ref, void* unused, void* unused2, void* unused3);  // ref: the number itself, not a pointer
MgErr KQRefPtrRelease(OrNull<uint32_t*> slot);      // does nothing for null and 0
MgErr PostKQRefRelease(uint32_t refOrNone);               // releases it later, on the main loop
MgErr KQRefArrayRelease(OrNull<const UHandle> refs);
MgErr RemoveAutoRefReleaseFlag(uint32_t ref);
MgErr RemoveAutoRefArrayReleaseFlag(OrNull<const UHandle> refs);
MgErr KQRefDestroyMessage(uint32_t ref);            // also releases the unit's own reference
int32_t DisposeKQRefList(Gexon* unit);              // releases all references to a unit that is being deleted

// -- What the references mean to a unit and its data spaces
bool KQHasReferences(const Gexon* unit, OrNull<int32_t*> count);
bool KQHasRefsInXReservation(const Gexon* unit, KQRefReservation state);
KQRef* DSHasKQRef(OrNull<DataSpace*> dataSpace);    // the reference that runs it, or null
// Call when a data space is deleted. References that ran it use the unit's own data space from then
// on, or none if that is the one deleted.
int32_t UpdateKQRefsTargetDS(Gexon* unit, DataSpace* old);
void ForgetDSInKQRefList(DataSpace* dataSpace);
inline bool IsKqroReentrantTargetRunning(OrNull<const KQRef*> ref) { return ref && ref->kqroFlags & kKqroRunning; }
void KqroDoRunCommand(OrNull<KQRef*> ref);
void KqroKQBecomeIdle(OrNull<KQRef*> ref);

// -- References that a unit holds for its static calls. The caller's clump identifies the unit and
// the data space.
enum StatKQRefFlags : uint32_t { kStatKQRefPlain = 0, kStatKQRefMayMiss = 0x40000000, kStatKQRefReserves = 0x10000000 };
FLAGS(StatKQRefFlags)
// Makes a reference to the unit whose data space has its address at offset, counted from the
// caller's DSHeader.
[[nodiscard]] MgErr GetKQRefForStatKQRef(const QElement* clump, uint32_t offset, uint32_t* ref, StatKQRefFlags flags);
MgErr StatKQRefReserve(const QElement* clump, uint32_t* refInOut, StatKQRefFlags flags, bool reserves);
