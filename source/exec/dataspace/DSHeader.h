/* The head of every data space: what the engine knows about a running instance of a unit. Compiled code is given its
   address and knows these layouts, so no field ever moves. Program code in C includes this too.
   Fields without a word about threads are written by main or by the thread that runs the unit, single bytes without a
   lock. */
#pragma once
#include "exec/dataspace/KQEntryRec.h"

#ifdef __cplusplus
#include "context/IKQExecutionState.h"
#include "platform/OutsideApi.h"
class DSTM;
class DataSpace;
class Gexon;
template <class T> class PtrCache;
typedef PtrCache<DataSpace> DataSpacePool;
#else
typedef struct DSTM DSTM;
typedef struct DataSpace DataSpace;
typedef struct Gexon Gexon;
typedef struct DataSpacePool DataSpacePool;
#endif
struct CloneReservations;
struct GlobProfRec;
struct ProfRec;
struct ProfStats;
struct UpdateQueue;

#define kDSHeaderTag 0x44415441u     /* "DATA" */
#define kKQParamTableTag 0x50544142u /* "PTAB" */

/* The procedures through which the engine drives a unit. Each has the header as first argument; CodeMsg.h calls them. */
enum CodeProcSlot {
    kProcRun, kProcRetry, kProcResume, kProcReset, kProcDispose, kProcInit, kProcLoad, kProcSave, kProcErrorStop,
    kProcConstant, kProcCompare, kProcDefault, kProcSetAllDefaults, kProcCopy, kProcCopyToOp, kProcCopyFrOp,
    kProcEntry,               /* of compiled code: where its C routine starts it */
    kProcInitCodePtrs, kProcReserveUnreserve, kProcGo,
    kProcAcquireStatic, kProcReleaseStatic, kProcAcquireReentrant, kProcReleaseReentrant,
    kCodeProcs
};
typedef void* (*CodeProc)(struct DSHeader*, void*);

/* Entries of 8 bytes, by index, or by place where there is a map from indices to places. */
struct DSTable {
    int32_t count;
    uint8_t (*entries)[8];
    const int32_t* places;
};

/* A wire of the diagram, which probes can show. */
struct DSSignal {
    uint32_t storage;                /* offset of the value, and flags; 0: it is kept nowhere */
    uint32_t type;                   /* type-map entry, in the low 31 bits */
};
#define kSignalIsPointer 0x40000000u /* the value lies where the pointer says */
#define kSignalFlag 0x80000000u
#define kSignalOffset 0x3FFFFFFFu
#define kSignalSeen 0x80000000u      /* in afterProbeOffsets */

/* Called once when the element is taken out of its run by a reset. */
struct ElementCleanup {
    void (*proc)(void*);             /* null: none */
    void* argument;
};

enum DSPanelFlags { kPanelIsShown = 1, kPanelOpens = 2 /* and is closed after the call */, kPanelIsCleared = 4, kPanelIsLogged = 8 };

enum DSHookFlags { kHookDebug = 1, kHookSubKQStarted = 2, kHookCopyOutPending = 4 };

/* The call record through which a caller hands a unit its inputs and takes its outputs. */
struct KQParam {
    void* value;                     /* null: the connector has no element there */
    uint32_t size;                   /* kKQParamSizeUnknown when it takes more than 27 bits; and flags */
};
enum { kKQParamSizeUnknown = 0x8000000, kKQParamOwnParent = 0x40000000 };

/* How one call is to run: KQParamTable's flags. */
enum KQCallFlag {
    kCallOptionsHold = 0xFFFF,        /* any of these: so do the upper ones */
    kCallRunsUnstepped = 0x00100000,  /* an event started the unit: single steps pass it by */
    kCallOptionsAreNew = 0x00200000,  /* the debugger steps to the next call */
    kCallOpensPanel = 0x00400000,     /* and closes it afterwards */
    kCallPausesAtStart = 0x00800000,  /* the debugger steps into the unit */
    kCallReturnsHome = 0x02000000,    /* to the execution system of its caller */
    kCallCopiesWhenBusy = 0x04000000, /* a busy subroutine: its inputs are taken as they are, and nobody waits */
    kCallCopiesOutputs = 0x08000000,  /* in place of handing over their addresses */
    kCallSuspends = 0x10000000,
    kCallLogs = 0x20000000,           /* the values of the panel */
#define kCallShowsPanel 0x80000000u
};

typedef uint32_t KQCallFlags;        /* of them, added up */

struct KQParamTable {
    struct ProfRec* profile;         /* of the calls made there; null: nobody measures them */
    Gexon* unit;
    struct KQParamTable* next;       /* of a chain that the debugger walks */
    KQCallFlags flags;
    int32_t callerNode;
    uint32_t tag;                    /* "PTAB" */
    int32_t observerWord;            /* for execution observers, when the caller enters the unit */
    uint32_t keepsHeldUnits;         /* of the caller that filled the table: see CleanupTable */
    int32_t count;                   /* parameters of the connector pane */
#ifdef __cplusplus
    KQParam* Params() { return reinterpret_cast<KQParam*>(this + 1); }
#endif
};

struct DSHeader {
    CodeProc* procs;                 /* kCodeProcs of them; null: the unit cannot run */
    DataSpace* owner;
    Gexon* unit;                     /* null: a data space without one */
    int32_t fpHeapStatus;            /* not 0 while somebody sees the panel on another machine */
    DataSpace* nextClone;            /* of the same unit */
    uint32_t tag;                    /* "DATA" */

    uint8_t needsDebugCheck;         /* execution calls out for the debugger or the panel: DSRecalcNeedsDebugCheck */
    uint8_t callPanelFlags;          /* DSPanelFlags of this call */
    uint8_t callSuspends;            /* this call is to be suspended, or tried again */
    uint8_t callerRecord;            /* the run has a call record: its caller's, or its own when nobody calls */
    uint8_t debugRequest;
    uint8_t gaveMemoryBack;          /* the run's end gave back memory */
    uint8_t running;                 /* for a caller, or callers wait */
    uint8_t initialized;
    uint8_t panelUpdateLatch;        /* wantsNewValues as it was when the present call began */
    uint8_t wantsNewValues;          /* the panel or the debugger shows what the unit writes */
    uint8_t panelFlags;              /* DSPanelFlags of every call */
    uint8_t suspendOnCall;
    uint8_t givesMemoryBack;         /* bit 0: after the run */
    uint8_t locked;                  /* linking leaves its offsets alone */
    uint8_t debugTableActive;
    uint8_t hookFlags;               /* DSHookFlags */
    uint8_t resetWithoutElement;
    uint8_t resume;
    uint8_t windowOpen;
    uint8_t stopNotice;
    uint8_t runningNotified;         /* the panel was told that the data space is busy */
    uint8_t hasListA;
    uint8_t hasListC;
    uint8_t isSubroutine;
    uint8_t priority;
    uint8_t lookupPriority;          /* level on the run queue, and what its system is looked up by */
    int8_t prefEClass;               /* -1: that of the caller */
    uint32_t systemIndex;            /* of its execution system */
    const int32_t* systemsOfPriority;

    struct KQEntryRec entry;
    struct QElement goElement;       /* QE 1 */
    uint32_t callCounter;            /* part of DSCallCounter: what others than its user count. Atomic */
    struct KQParamTable* paramTable; /* inside the data space, or null */
    struct ProfStats* profile;       /* while the unit profiler runs */
    uint32_t turnCounter;            /* part of DSCallCounter: each taking and release, by the one who has the data space */
    struct GlobProfRec* globalAccesses; /* chain of the places where its code uses global variables */
    void* proxyCallerRef;            /* of a proxy unit: its asynchronous reference */
    int32_t callerWord;              /* not 0 while it serves a caller; main writes it while nobody has it locked */
    struct QElement* stoppedCaller;  /* whose call is being stopped */
    uint32_t reservedB[3];
    void* probeUnits;                /* chain of the probe units attached */

    int32_t afterProbeCount;         /* of signals; number 0 is none */
    struct DSSignal* signals;        /* by number */
    int32_t debugNodeCount;
    struct DSTable* debugTable;      /* what the debugger marked, by node; entry 1 is the unit as a whole */
    int32_t startNodeCount;
    void* startNodes;
    uint32_t clumpCount;
    struct QElement* clumps;
    int32_t nodeFlagCount;
    uint8_t* nodeFlags;
    uint32_t reservedC[3];
    int32_t fpElementCount;
    int32_t fpElementTable;          /* offset; 0: none */
    int32_t panelActivity;           /* occurrence */
    uint32_t invariantCode;          /* 0: the unit has none */
    DataSpacePool* clonePool;        /* of a unit each of whose calls takes a clone, and of the clones */
    struct UpdateQueue* updateQueue;
    void* entryAddress;              /* where a call of the unit starts */
    uint8_t* codeBase;

    uint32_t reservationPass;        /* this line and the next two: under the reservation lock */
    int32_t reservationLapsed;
    uint32_t reservationCount;
    uint32_t reservedD[3];
    struct ElementCleanup* elementCleanups; /* by index - 1; null: none yet */
    int32_t listHCount;
    int32_t listH;                   /* offset */
    struct QElement* probedElement;  /* waits for its probe to finish */
    struct PrEQ** elementSystems;    /* by index - 1; null: all run on the same */
    void* runContext;                /* application context of the present run */
    int32_t* afterProbeOffsets;      /* by signal: where its last value lies, with kSignalSeen; or null */
    uint8_t** afterProbeBuffer;
    DSTM* typeMap;
    uint32_t filter;                 /* of the context whose clumps may run beside it: see DeqExecQFiltered */
    uint32_t go;
    void* variableStore;
    struct CloneReservations* nestedReservations;

    struct QElement invariantElement; /* QE 2 */
    uint8_t invariantMayEnter;       /* QE 2 takes the data space only while this is set */
    uint8_t invariantRunning;
    uint8_t reservedE[2];
    uint8_t setByInit;               /* nobody here reads it */
    uint8_t subKQCallClass;          /* SubKQCallClass */
    uint8_t initPending;
    uint8_t isReentrantInstance;     /* cloned by the linker for one call site */
    uint32_t reservedF[2];
    int32_t profilerResultCount;
    void* profilerResults;
    int32_t unitType;                /* the unit's kind; its low 16 bits count */
    DataSpace* cloneSource;
};

enum SubKQCallClass {
    kCallReentrantSubroutine, kCallSerialSubroutine, kCallReentrant, kCallSerial, kCallPooled, kCallOther
};

/* Follows the header: what the code generator says about the data space. Places are numbers of type-map entries; the
   initialisation writes the offset that belongs to each. */
#define kConditionalElement 0x80000000u /* in an entry of lists C and D, beside the element's index */

struct DSInit {
    int32_t debugNodeCount, debugTable, debugTablePlace;
    int32_t afterProbeCount, afterProbes, afterProbesPlace;
    int32_t fpElementCount, fpElementTable, fpElementTablePlace;
    int32_t clumpCount, clumps, clumpsPlace;
    int32_t paramCount, paramTable, paramTablePlace;    /* paramTable -1: another number of parameters than the pane */
    int32_t chartCount, charts, chartsPlace;
    /* Six lists of words, one behind the other. C: indicators copied out after a run; D: elements of the connector. */
    int32_t countA, listA, listsPlace;
    int32_t countB, listB;
    int32_t countC, listC;
    int32_t countD, copyOutCountD, listD;
    int32_t countE, listE, cleared[2];
    int32_t countF, listF;
    int32_t callOffsetCount, callOffsets, callOffsetsPlace;
    int32_t nodeFlagCount, nodeFlags, nodeFlagsPlace;
    int32_t reserved[2];
    int32_t countH, listH, listHPlace;
    int32_t startNodeCount, startNodes, startNodesPlace;
    int32_t debugIndexPlace;
    int32_t profilerResultCount, profilerResultsPlace;  /* place negative: none */
    int32_t entryCode, resumeCode, retryCode;           /* offsets in the code block */
};

/* A control or indicator of the front panel: where its value lies on the side that runs and on the panel's. */
struct FPDCOInfoTableEntry {
    int16_t dcoIdx;                  /* its own number in the table */
    uint16_t flags;                  /* kFPDCOBound: bound to the connector slot in the low 5 bits */
    uint8_t isIndicator;             /* the code writes it */
    uint8_t alsoOperate;             /* of a subroutine unit: defaults go to the operate value too */
    uint8_t isFlat;                  /* its value holds no handles */
    int8_t connNum;                  /* connector slot; negative: none */
    int32_t statusOffset;            /* its FPDCOStatus, which its values follow */
    int32_t tmi;                     /* type-map entries: of all this, */
    int32_t valueTmi;                /* of the value; -1: it is field 1 of the above */
    int32_t opTmi;                   /* of the operate value; -1: field 3 */
    int32_t flatSize;
    uint8_t reservedA;
    uint8_t needsUpdate;             /* the debugger or the panel wants to hear of it */
    uint8_t isConstant;
    uint8_t isAtomic;                /* 8 bytes, copied under the status lock */
    int32_t dataOffset;              /* the value that the code works on */
    int32_t transferOffset;          /* the value that both sides exchange */
    int32_t opDataOffset;            /* the panel's value */
    int32_t valueSlot;               /* of the pointer through which the code finds the value; 0: none */
    int32_t eltSize;                 /* of an array */
    uint8_t fromOperate;             /* taken from the panel's value on resume and retry */
    uint8_t alwaysShown;             /* what the code writes reaches the panel whoever looks */
    uint8_t hdrSize;                 /* before the first element of an array or text */
    uint8_t nDims;
    uint8_t copyProcIdx;
    uint8_t reservedB;
    uint8_t displayFlags;            /* and who wants to hear of the value */
    uint8_t reservedC;
    int32_t arrayView;               /* offset of pointer, then size and stride for each dimension; 0: none */
    int32_t customCopyOffset;        /* these three in the code block */
    int32_t toOperateHook;
    int32_t fromOperateHook;
};
enum { kFPDCOBound = 0x400, kFPDCOBoundSlot = 0x1F, kFPDCOHasCharts = 4, kCustomCopyProc = 15 };

struct FPDCOStatus {
    uint8_t changedOnPanel;
    uint8_t hasTransferData;
    uint8_t updatePending;
    uint8_t noticeFlags;
    int32_t lock;                    /* of this record and the transfer value: StatusLock */
    uint8_t takenOver;               /* the panel's change has reached the code */
    uint8_t isPanelClient;
    uint8_t reserved;
    uint8_t isIndicator;
};

#ifdef __cplusplus
#include <cstddef>

static_assert(offsetof(DSHeader, entry) == 60 && offsetof(DSHeader, goElement) == 148 && offsetof(DSHeader, callCounter) == 212);
static_assert(offsetof(DSHeader, callerWord) == 236 && offsetof(DSHeader, panelActivity) == 320);
static_assert(offsetof(DSHeader, codeBase) == 340 && offsetof(DSHeader, reservationCount) == 352);
static_assert(offsetof(DSHeader, elementCleanups) == 368 && offsetof(DSHeader, typeMap) == 400);
static_assert(offsetof(DSHeader, invariantElement) == 420 && sizeof(DSHeader) == 516);
static_assert(sizeof(DSInit) == 54 * 4 && offsetof(DSInit, entryCode) == 51 * 4);
static_assert(sizeof(FPDCOInfoTableEntry) == 76 && sizeof(FPDCOStatus) == 12 && sizeof(KQParamTable) == 36);

class IKQExecutionState;
class JQContext;

// Procedures of a table have the signature of their slot.
template <class Proc> CodeProc AsCodeProc(Proc* proc) { return reinterpret_cast<CodeProc>(reinterpret_cast<void (*)()>(proc)); }
template <class Signature> Signature* CodeProcAs(CodeProc proc)
{
    return reinterpret_cast<Signature*>(reinterpret_cast<void (*)()>(proc));
}

// Where what the initialisation block says lies. No lock; the header stays where it is while its unit can run.
inline uint8_t* DSData(DSHeader* header, int32_t offset) { return reinterpret_cast<uint8_t*>(header) + offset; }
template <class T> T* DSDatum(DSHeader* header, int32_t offset) { return reinterpret_cast<T*>(DSData(header, offset)); }
inline DSInit* DSInitBlock(DSHeader* header) { return reinterpret_cast<DSInit*>(header + 1); }
inline FPDCOInfoTableEntry* DSFPElements(DSHeader* header)  // null: it has no table
{
    return header->fpElementTable ? DSDatum<FPDCOInfoTableEntry>(header, header->fpElementTable) : nullptr;
}
inline FPDCOStatus* DSFPStatus(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    return DSDatum<FPDCOStatus>(header, element->statusOffset);
}
FPDCOInfoTableEntry* DSFPElement(DSHeader* header, int32_t element);             // null: none of that index
FPDCOInfoTableEntry* DSFPElementOfConnector(DSHeader* header, int32_t terminal);  // the same
inline uint8_t* DSGetTableEntryByIdx(const DSTable* table, int32_t index)  // below 1: entry 0
{
    return table->entries[index < 1 ? 0 : table->places ? table->places[index] : index];
}
// Moves on with each run: who remembers it can tell whether the run is still the same.
inline uint32_t DSCallCounter(const DSHeader* header) { return header->callCounter + header->turnCounter; }
inline KQTypes DSUnitKind(const DSHeader* header) { return KQTypes(int16_t(header->unitType)); }

// The main thread and the one that runs the unit change different hooks, perhaps at the same moment.
inline void DSSetHook(DSHeader* header, DSHookFlags hook, bool on)
{
    if (on)
        __atomic_fetch_or(&header->hookFlags, uint8_t(hook), __ATOMIC_RELAXED);
    else if (__atomic_load_n(&header->hookFlags, __ATOMIC_RELAXED) & hook)
        __atomic_fetch_and(&header->hookFlags, uint8_t(~hook), __ATOMIC_RELAXED);
}

// Whether execution has to call out, computed again after one of the bytes that ask for it has changed.
void DSRecalcNeedsDebugCheck(DSHeader* header);
void FlagAnxiousDeallocVarProc(DSHeader* header);  // the run's end gives back memory

// The unit's execution state. Null, false or 0 for a header without unit.
IKQExecutionState* DSExecutionState(DSHeader* header);
bool IsFullReentrantKQ(DSHeader* header);
bool IsSubroutineKQ(DSHeader* header);
bool IsPooledReentrantKQ(DSHeader* header);
bool IsCompileBad(DSHeader* header);
void SetCompiledBad(DSHeader* header);
bool CloneListInstances(DSHeader* header);
KQExecState GetKQExecState(DSHeader* header);
void SetKQExecState(DSHeader* header, KQExecState state, bool notify);
OUTSIDE_API void DSSetFPHeapStatus(DSHeader* header, bool panelPresent, bool record);
void DSCheckDataBlock(DSHeader* header);           // reports when the unit has another data space
JQContext* DSGetKQContext(DSHeader* header);
JQContext* GetCurrentKQContext();                  // of the unit whose clump the calling thread runs, or null
#endif
