// References to program units. A client opens one through an application reference, and holds its refnum; with it he reads
// properties, calls methods, and, while it is reserved, the unit itself.
//
// Programs release their references on their own threads. But only the main thread ends a record: before its application, and under
// gKQRefMutex, which also guards marks, counters and the units' lists. So the main thread may use what it has resolved until it releases
// something, waits, or lets events be handled. All others use a record under the lock only, or for a call that they have prepared.
// Calls that programs make don't even take the lock: CallGate.h tells how.
#pragma once
#include "core/Flags.h"
#include "core/threads/ThMutex.h"
#include "platform/OutsideApi.h"
#include "server/AppRefCore.h"
#include <atomic>
#include <map>
#include <memory>
#include <vector>

enum KQRefReservation : uint32_t {
    kKQRefFree = 0,
    kKQRefHeld = 1,        // nothing enters it
    kKQRefReserved = 2,    // to run: the data space is chosen, and may be called
};


enum KqroFlags : uint32_t {
    kKqroPlain = 0,
    kKqroNeedsFriends = 0x1,             // to run its unit: the caller is no friend of its library
    kKqroOwnDataSpace = 0x8000,          // rather than a clone's
    kKqroMarked = 0x10000,               // to be released: takes no new work
    kKqroReservedAtOpening = 0x20000,    // because the type of the connector pane fitted
    kKqroAuthenticated = 0x40000,        // together with kKqroAccessGranted
    kKqroMarkerA = 0x80000,              // these two have a counterpart in the unit, cleared with the last reference
    kKqroMarkerB = 0x400000,             // that carries one
    kKqroIsThisMask = 0x100000,          // the unit's own reference
    kKqroMethodUse = 0x200000,
    kKqroRunning = 0x1000000,            // started through this reference, and not idle yet
    kKqroReleasing = 0x2000000,
    kKqroAutoRelease = 0x4000000,        // when the run ends
    kKqroStaysOnRelease = 0x8000000,     // only KQRefDestroyMessage closes it
    kKqroStartedByMethod = 0x10000000,
    kKqroAccessGranted = 0x20000000,
    kKqroNeverClosesUnit = 0x40000000,
    kKqroAccessDenied = 0x80000000,      // by the unit's library
};
FLAGS(KqroFlags)

extern ThMutex gKQRefMutex;

class CallGate;
struct KQRef;

// A data space that a reference leads to. One index of all references finds them by it, however many a unit has. Under gKQRefMutex.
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
    // Which instance of the unit a proxy caller calls is up to the linker. So the reference is found by the unit.
    void SetProxyCaller(DataSpace* proxyCaller, const Gexon* callee) { Set(proxyCaller, callee); }
    operator DataSpace*() const { return m_dataSpace; }
    DataSpace* operator->() const { return m_dataSpace; }

    // The first reference found by the data space, or the unit, for which the test is true. Null: there is none.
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
    AppRefCore* app = nullptr;           // carries out what is asked of the reference
    uint32_t appRef = 0;                 // through which it was opened
    uint32_t selfRef = 0;
    KqroFlags kqroFlags = kKqroPlain;
    KQRefOptions refFlags = kKQRefPlain;
    KQRefReservation reservation = kKQRefFree;
    CallGate* gate = nullptr;            // counts the calls of compiled code that are under way
    int32_t callsFromElsewhere = 0;      // of those, each of which holds the application: their callers belong to another one, or to none
    RefSpace dataSpaceOverride{this};
    Gexon* targetKQ = nullptr;           // never a clone. Null: it is gone, but calls of it were under way
    RefSpace targetDS{this};             // where it runs: the unit's own, or while it is reserved perhaps another
    void* proxyArgument = nullptr;
    DataSpace* proxyCaller = nullptr;    // while it is reserved to be called through one
    int32_t classId = 0;
    std::shared_ptr<struct RemoteRecord> remoteRecord;  // of calls that outside code makes of a unit elsewhere; its proxy caller lies there
};

extern CookieJar<KQRef*> gKQRefJar;
extern std::atomic<uint32_t> gMustPostThisKQRefRelease;  // the one whose proxy caller is just ending: it can't be released from within

// Numbers that name no reference give null, 0 or false, and are reported.

int32_t GetJQObjClass(const Gexon* unit);           // of the references to it
const TDR& GetJQObjClassTDR(const Gexon* unit);

// -- Records
// kArgErr: no unit. kMemErr: no such application, or no memory. Without a class, the unit's.
[[nodiscard]] MgErr NewKQRefObj(Gexon* unit, uint32_t appRef, KqroFlags kqroFlags, KQRefOptions options, KQRef** ref,
                                int32_t classIdOrDefault = 0);
// Ends the refnum, the unit's entry for it and the record. False: the unit had no entry.
bool DeleteKQRefObj(KQRef* ref);
std::vector<uint32_t> RefsOfKQ(const Gexon* unit);  // as they are now
KQRef* ResolveKQRef(uint32_t ref);
bool KQRefIsARefNum(uint32_t ref);
bool CompareKQRefs(uint32_t a, uint32_t b);         // whether they lead to the same unit
OUTSIDE_API bool KQRefIsAuthenticated(uint32_t ref);
bool IsLocalKQRef(uint32_t ref);
KQRefReservation KQRefGetRefReservation(uint32_t ref);
MgErr KQRefSetRefReservation(uint32_t ref, KQRefReservation state);  // kNoErr, too, where ref is none
// Of a reference that calls use: kNotReservedErr. Main thread.
MgErr KQRefSetRefReservation(KQRef* ref, KQRefReservation state);
Gexon* TargetKQ(uint32_t ref);
DataSpace* TargetDS(uint32_t ref);
DataSpace* PxCallerDS(uint32_t ref);
OUTSIDE_API Gexon* KQRefToKQ(uint32_t ref);                     // only of this engine
OUTSIDE_API bool KQRef_CheckAndClearKQRefPromptAtCloseMask(KQRef* ref);
DataSpace* KQRefEffectiveDS(const KQRef* ref, bool ownChoice);
DSHeader* GetDSFromKQRef(uint32_t ref);             // the effective one; null: none

// -- Opening, on the main thread. kBadAppRefErr: no application has that refnum; kInProgressErr: the answer comes through *async.
[[nodiscard]] MgErr KQRefGetByPath(uint32_t appRef, ConstPath path, KQRefRequest request, uint32_t* ref, OrNull<GetKQAsyncRef**> async = nullptr);
// Of a unit that is in memory.
[[nodiscard]] MgErr KQRefGetByName(uint32_t appRef, const QualifiedName& name, KQRefRequest request, uint32_t* ref,
                                   OrNull<GetKQAsyncRef**> async = nullptr);
// Of that unit. After an error it closes, unless somebody else needs it.
[[nodiscard]] MgErr GetKQRefCommon(Gexon* unit, const KQRefRequest& request, KQRef** ref);
[[nodiscard]] MgErr KQRefGetByPtr(Gexon* unit, uint32_t* ref, KQRefOptions options, OrNull<PStr> errorText, OrNull<Gexon*> caller);

// -- Methods and properties. kBadKQRefErr also for a reference that will be released.
MgErr KQRefDoMethod(uint32_t ref, const JQMethCallRec& call, MethodOutcome* outcome);
inline MgErr KQRefDoMethod(uint32_t ref, const JQMethCallRec& call)  // for those who neither wait nor read a text
{
    MethodOutcome unwanted{.mayWait = false};
    return KQRefDoMethod(ref, call, &unwanted);
}
MgErr KQRefAttrVector(uint32_t ref, const PropertyCall& call, VectorOutcome* outcome);
MgErr KQRefGetAttribute(uint32_t ref, uint32_t property, void* data, const Caller& caller);  // one, of a unit of this machine
OUTSIDE_API MgErr KQRefAbort(uint32_t ref);
MgErr KQRefSetControlValueFromC(uint32_t ref, LStrHandle controlName, const TDR& type, void* data, OrNull<PStr> errorText);
inline MgErr KQRefTypeCastRef() { return kNotSupportedErr; }


// -- Calls of compiled code, any thread. Between the two the reference lives, whoever releases it.
// kBadKQRefErr, kNotInThisSystemErr: it runs elsewhere, kNotReservedErr: it isn't reserved.
[[nodiscard]] MgErr KQRefPrepNativeCall(uint32_t reservedRef, DataSpace** dataSpace) noexcept;
MgErr KQRefFinishNativeCall(uint32_t reservedRef) noexcept;
bool KQIsCalledByRef(const Gexon* unit);  // by a program or outside code, which would lose the unit under its feet

// -- Release, any thread
MgErr KQRefRelease(uint32_t ref);
OUTSIDE_API void KQRefReleaseProc(void* ref, void* unused, void* unused2, void* unused3);  // ref: the number itself
MgErr KQRefPtrRelease(OrNull<uint32_t*> slot);      // null and 0 are fine
MgErr PostKQRefRelease(uint32_t refOrNone);               // on the main loop
MgErr KQRefArrayRelease(OrNull<const UHandle> refs);
MgErr RemoveAutoRefReleaseFlag(uint32_t ref);
MgErr RemoveAutoRefArrayReleaseFlag(OrNull<const UHandle> refs);
MgErr KQRefDestroyMessage(uint32_t ref);            // also the unit's own
int32_t DisposeKQRefList(Gexon* unit);              // all of a unit that goes

// -- What the references mean to a unit and its data spaces
bool KQHasReferences(const Gexon* unit, OrNull<int32_t*> count);
bool KQHasRefsInXReservation(const Gexon* unit, KQRefReservation state);
KQRef* DSHasKQRef(OrNull<DataSpace*> dataSpace);    // that runs it. Null: none
// For a data space that goes. References that ran it run the unit's own from then on, or none, when that is the one.
int32_t UpdateKQRefsTargetDS(Gexon* unit, DataSpace* old);
void ForgetDSInKQRefList(DataSpace* dataSpace);
inline bool IsKqroReentrantTargetRunning(OrNull<const KQRef*> ref) { return ref && ref->kqroFlags & kKqroRunning; }
void KqroDoRunCommand(OrNull<KQRef*> ref);
void KqroKQBecomeIdle(OrNull<KQRef*> ref);

// -- References that a unit holds for its static calls. The caller's clump tells unit and data space.
enum StatKQRefFlags : uint32_t { kStatKQRefPlain = 0, kStatKQRefMayMiss = 0x40000000, kStatKQRefReserves = 0x10000000 };
FLAGS(StatKQRefFlags)
[[nodiscard]] MgErr GetKQRefForStatKQRef(const QElement* clump, uint32_t offset, uint32_t* ref, StatKQRefFlags flags);  // offset: from the DSHeader to the unit
MgErr StatKQRefReserve(const QElement* clump, uint32_t* refInOut, StatKQRefFlags flags, bool reserves);
