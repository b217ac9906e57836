/* The header of every data space: what the engine knows about a running instance of a unit. Compiled code
   receives its address and relies on these layouts, so no field may ever move. Program code in C includes this
   file, too. Unless a field's comment says otherwise, it is written by the main thread or by the thread that
   runs the unit; single bytes are written without a lock. */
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

/* The procedures through which the engine controls a unit. Each takes the header as its first argument;
   CodeMsg.h calls them. */
enum CodeProcSlot {
    kProcRun, kProcRetry, kProcResume, kProcReset, kProcDispose, kProcInit, kProcLoad, kProcSave, kProcErrorStop,
    kProcConstant, kProcCompare, kProcDefault, kProcSetAllDefaults, kProcCopy, kProcCopyToOp, kProcCopyFrOp,
    kProcEntry,               /* entry point of the compiled code, called by the unit's C routine */
    kProcInitCodePtrs, kProcReserveUnreserve, kProcGo,
    kProcAcquireStatic, kProcReleaseStatic, kProcAcquireReentrant, kProcReleaseReentrant,
    kCodeProcs
};
typedef void* (*CodeProc)(struct DSHeader*, void*);

/* Entries of 8 bytes. Entry i lies at entries[places[i]], or at entries[i] if places is null. */
struct DSTable {
    int32_t count;
    uint8_t (*entries)[8];
    const int32_t* places;
};

/* A wire of the diagram, which probes can show. */
struct DSSignal {
    uint32_t storage;                /* offset of the value, and flags; 0: the value isn't kept */
    uint32_t type;                   /* type-map entry, in the low 31 bits */
};
#define kSignalIsPointer 0x40000000u /* the storage holds a pointer to the value */
#define kSignalFlag 0x80000000u
#define kSignalOffset 0x3FFFFFFFu
#define kSignalSeen 0x80000000u      /* flag in afterProbeOffsets */

/* The procedure is called once, when a reset removes the element from its run. */
struct ElementCleanup {
    void (*proc)(void*);             /* null: none */
    void* argument;
};

enum DSPanelFlags { kPanelIsShown = 1, kPanelOpens = 2 /* and is closed after the call */, kPanelIsCleared = 4, kPanelIsLogged = 8 };

enum DSHookFlags { kHookDebug = 1, kHookSubKQStarted = 2, kHookCopyOutPending = 4 };

/* The call record through which a caller hands a unit its inputs and takes its outputs. */
struct KQParam {
    void* value;                     /* null: no panel element is connected to this terminal */
    uint32_t size;                   /* in the low 27 bits, or kKQParamSizeUnknown if it needs more; and flags */
};
enum { kKQParamSizeUnknown = 0x8000000, kKQParamOwnParent = 0x40000000 };

/* How one call is to run: the flags of KQParamTable. */
enum KQCallFlag {
    kCallOptionsHold = 0xFFFF,        /* if any of these bits is set, the upper ones are valid */
    kCallRunsUnstepped = 0x00100000,  /* an event started the unit: single-stepping skips it */
    kCallOptionsAreNew = 0x00200000,  /* the debugger steps to the next call */
    kCallOpensPanel = 0x00400000,     /* opens the panel for the call, and closes it afterwards */
    kCallPausesAtStart = 0x00800000,  /* the debugger steps into the unit */
    kCallReturnsHome = 0x02000000,    /* the clump then continues on its caller's execution system */
    kCallCopiesWhenBusy = 0x04000000, /* if the subroutine is busy, copies its inputs as they are, and the caller doesn't wait */
    kCallCopiesOutputs = 0x08000000,  /* copies the outputs instead of passing their addresses */
    kCallSuspends = 0x10000000,
    kCallLogs = 0x20000000,           /* logs the values of the panel */
#define kCallShowsPanel 0x80000000u
};

typedef uint32_t KQCallFlags;        /* KQCallFlag values, added up */

struct KQParamTable {
    struct ProfRec* profile;         /* profile of the calls made through this table; null: not profiled */
    Gexon* unit;
    struct KQParamTable* next;       /* next in a chain that the debugger reads */
    KQCallFlags flags;
    int32_t callerNode;
    uint32_t tag;                    /* "PTAB" */
    int32_t observerWord;            /* passed to execution observers when the caller enters the unit */
    uint32_t keepsHeldUnits;         /* copied from the caller that filled the table: see CleanupTable */
    int32_t count;                   /* number of parameters of the connector pane */
#ifdef __cplusplus
    KQParam* Params() { return reinterpret_cast<KQParam*>(this + 1); }
#endif
};

struct DSHeader {
    CodeProc* procs;                 /* array of kCodeProcs entries; null: the unit can't run */
    DataSpace* owner;
    Gexon* unit;                     /* null: a data space without a unit */
    int32_t fpHeapStatus;            /* not 0 while the panel is shown on another machine */
    DataSpace* nextClone;            /* next clone of the same unit */
    uint32_t tag;                    /* "DATA" */

    uint8_t needsDebugCheck;         /* running code must call the debugger or the panel: see DSRecalcNeedsDebugCheck */
    uint8_t callPanelFlags;          /* DSPanelFlags of the present call */
    uint8_t callSuspends;            /* the present call is to be suspended, or tried again */
    uint8_t callerRecord;            /* the run has a call record: that of its caller, or its own if it has no caller */
    uint8_t debugRequest;
    uint8_t gaveMemoryBack;          /* memory was given back at the end of the run */
    uint8_t running;                 /* the unit runs for a caller, or callers wait for it */
    uint8_t initialized;
    uint8_t panelUpdateLatch;        /* value of wantsNewValues when the present call began */
    uint8_t wantsNewValues;          /* the panel or the debugger shows values that the unit writes */
    uint8_t panelFlags;              /* DSPanelFlags that apply to every call */
    uint8_t suspendOnCall;
    uint8_t givesMemoryBack;         /* bit 0: gives back memory after each run */
    uint8_t locked;                  /* linking doesn't change its offsets */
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
    uint8_t lookupPriority;          /* level on the run queue, also used to look up its execution system */
    int8_t prefEClass;               /* preferred class of execution system; -1: that of the caller */
    uint32_t systemIndex;            /* index of its execution system */
    const int32_t* systemsOfPriority;

    struct KQEntryRec entry;
    struct QElement goElement;       /* index kQEGo: runs the unit if compiled code hasn't called it */
    uint32_t callCounter;            /* the part of DSCallCounter that other threads count; atomic */
    struct KQParamTable* paramTable; /* lies inside the data space; may be null */
    struct ProfStats* profile;       /* null unless the unit profiler runs */
    uint32_t turnCounter;            /* the part of DSCallCounter that the present user counts: each acquisition and release */
    struct GlobProfRec* globalAccesses; /* chain of the places where the unit's code accesses global variables */
    void* proxyCallerRef;            /* asynchronous reference, if this is a proxy unit */
    int32_t callerWord;              /* not 0 while it serves a caller; the main thread writes it while no thread has it locked */
    struct QElement* stoppedCaller;  /* the caller whose call is being stopped */
    uint32_t reservedB[3];
    void* probeUnits;                /* chain of the probe units attached */

    int32_t afterProbeCount;         /* number of signals; number 0 is unused */
    struct DSSignal* signals;        /* indexed by signal number */
    int32_t debugNodeCount;
    struct DSTable* debugTable;      /* the debugger's marks, by node; entry 1 stands for the whole unit */
    int32_t startNodeCount;
    void* startNodes;
    uint32_t clumpCount;
    struct QElement* clumps;
    int32_t nodeFlagCount;
    uint8_t* nodeFlags;
    uint32_t reservedC[3];
    int32_t fpElementCount;
    int32_t fpElementTable;          /* offset; 0: no table */
    int32_t panelActivity;           /* an occurrence */
    uint32_t invariantCode;          /* 0: the unit has none */
    DataSpacePool* clonePool;        /* pool of clones, for a unit that uses a clone for each call, and for those clones */
    struct UpdateQueue* updateQueue;
    void* entryAddress;              /* where a call of the unit starts */
    uint8_t* codeBase;

    uint32_t reservationPass;        /* this field and the next two are protected by the reservation lock */
    int32_t reservationLapsed;
    uint32_t reservationCount;
    uint32_t reservedD[3];
    struct ElementCleanup* elementCleanups; /* by index - 1; null: none registered yet */
    int32_t listHCount;
    int32_t listH;                   /* offset */
    struct QElement* probedElement;  /* the element that waits for its probe to finish */
    struct PrEQ** elementSystems;    /* by index - 1; null: all elements run on the same system */
    void* runContext;                /* application context of the present run */
    int32_t* afterProbeOffsets;      /* by signal number: offset of the last value, with kSignalSeen; may be null */
    uint8_t** afterProbeBuffer;
    DSTM* typeMap;
    uint32_t filter;                 /* filter value of the context whose clumps may run at the same time: see DeqExecQFiltered */
    uint32_t go;
    void* variableStore;
    struct CloneReservations* nestedReservations;

    struct QElement invariantElement; /* index kQEInvariant: runs the invariant code */
    uint8_t invariantMayEnter;       /* invariantElement takes the data space only while this is set */
    uint8_t invariantRunning;
    uint8_t reservedE[2];
    uint8_t setByInit;               /* written at initialisation; the engine doesn't read it */
    uint8_t subKQCallClass;          /* a SubKQCallClass */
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

/* The code generator's description of the data space, which follows the header. Fields named "...Place" are
   numbers of type-map entries; initialisation stores the offset of each entry in the field that it belongs to. */
#define kConditionalElement 0x80000000u /* flag of entries in lists C and D, beside the element's index */

struct DSInit {
    int32_t debugNodeCount, debugTable, debugTablePlace;
    int32_t afterProbeCount, afterProbes, afterProbesPlace;
    int32_t fpElementCount, fpElementTable, fpElementTablePlace;
    int32_t clumpCount, clumps, clumpsPlace;
    int32_t paramCount, paramTable, paramTablePlace;    /* paramTable is -1 if the number of parameters differs from the connector pane's */
    int32_t chartCount, charts, chartsPlace;
    /* Six lists of words, stored one after the other. C: indicators copied out after a run; D: elements of the
       connector. */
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
    int32_t profilerResultCount, profilerResultsPlace;  /* a negative place: no results */
    int32_t entryCode, resumeCode, retryCode;           /* offsets in the code block */
};

/* A control or indicator of the front panel, with the places of its value for the running code and for the
   panel. */
struct FPDCOInfoTableEntry {
    int16_t dcoIdx;                  /* index of this entry in the table */
    uint16_t flags;                  /* kFPDCOBound: connected to the connector slot in the low 5 bits */
    uint8_t isIndicator;             /* the code writes the value */
    uint8_t alsoOperate;             /* in a subroutine unit, defaults are also written to the operate value */
    uint8_t isFlat;                  /* the value contains no handles */
    int8_t connNum;                  /* connector slot; negative: none */
    int32_t statusOffset;            /* offset of its FPDCOStatus, which is followed by the values */
    int32_t tmi;                     /* type-map entry of the status and all values together */
    int32_t valueTmi;                /* type-map entry of the value; -1: field 1 of entry tmi */
    int32_t opTmi;                   /* type-map entry of the operate value; -1: field 3 of entry tmi */
    int32_t flatSize;
    uint8_t reservedA;
    uint8_t needsUpdate;             /* the debugger or the panel wants to be notified of new values */
    uint8_t isConstant;
    uint8_t isAtomic;                /* a value of 8 bytes that is copied under the status lock */
    int32_t dataOffset;              /* offset of the value that the code works on */
    int32_t transferOffset;          /* offset of the value through which code and panel exchange data */
    int32_t opDataOffset;            /* offset of the panel's value */
    int32_t valueSlot;               /* offset of the pointer through which the code finds the value; 0: none */
    int32_t eltSize;                 /* size of an element, for an array */
    uint8_t fromOperate;             /* on resume and retry, the code takes the panel's value */
    uint8_t alwaysShown;             /* values that the code writes reach the panel even if it isn't watched */
    uint8_t hdrSize;                 /* size of the header before the first element of an array or text */
    uint8_t nDims;
    uint8_t copyProcIdx;
    uint8_t reservedB;
    uint8_t displayFlags;            /* how to display the value, and which parts of the engine want to be notified of it */
    uint8_t reservedC;
    int32_t arrayView;               /* offset of a pointer, followed by size and stride for each dimension; 0: none */
    int32_t customCopyOffset;        /* this offset and the next two refer to the code block */
    int32_t toOperateHook;
    int32_t fromOperateHook;
};
enum { kFPDCOBound = 0x400, kFPDCOBoundSlot = 0x1F, kFPDCOHasCharts = 4, kCustomCopyProc = 15 };

struct FPDCOStatus {
    uint8_t changedOnPanel;
    uint8_t hasTransferData;
    uint8_t updatePending;
    uint8_t noticeFlags;
    int32_t lock;                    /* protects this record and the transfer value: see StatusLock */
    uint8_t takenOver;               /* the code has received the panel's change */
    uint8_t isPanelClient;
    uint8_t isSetByCode;             /* for compiled code only: whether the present run has set the output */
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

// Convert between CodeProc and a procedure's real type. A procedure in the table must have the
// signature that belongs to its slot.
template <class Proc> CodeProc AsCodeProc(Proc* proc) { return reinterpret_cast<CodeProc>(reinterpret_cast<void (*)()>(proc)); }
template <class Signature> Signature* CodeProcAs(CodeProc proc)
{
    return reinterpret_cast<Signature*>(reinterpret_cast<void (*)()>(proc));
}

// These functions turn the offsets of the initialisation block into addresses, without a lock. The
// header doesn't move while its unit can run.
inline uint8_t* DSData(DSHeader* header, int32_t offset) { return reinterpret_cast<uint8_t*>(header) + offset; }
template <class T> T* DSDatum(DSHeader* header, int32_t offset) { return reinterpret_cast<T*>(DSData(header, offset)); }
inline DSInit* DSInitBlock(DSHeader* header) { return reinterpret_cast<DSInit*>(header + 1); }
inline FPDCOInfoTableEntry* DSFPElements(DSHeader* header)  // null if the unit has no table
{
    return header->fpElementTable ? DSDatum<FPDCOInfoTableEntry>(header, header->fpElementTable) : nullptr;
}
inline FPDCOStatus* DSFPStatus(DSHeader* header, const FPDCOInfoTableEntry* element)
{
    return DSDatum<FPDCOStatus>(header, element->statusOffset);
}
FPDCOInfoTableEntry* DSFPElement(DSHeader* header, int32_t element);              // null if there is no such element
FPDCOInfoTableEntry* DSFPElementOfConnector(DSHeader* header, int32_t terminal);  // null if there is no such element
inline uint8_t* DSGetTableEntryByIdx(const DSTable* table, int32_t index)         // an index below 1 gives entry 0
{
    return table->entries[index < 1 ? 0 : table->places ? table->places[index] : index];
}
// Changes with each run. Store the value to find out later whether the same run is still going on.
inline uint32_t DSCallCounter(const DSHeader* header) { return header->callCounter + header->turnCounter; }
inline KQTypes DSUnitKind(const DSHeader* header) { return KQTypes(int16_t(header->unitType)); }

// Atomic, since the main thread and the thread that runs the unit may change different hooks at the
// same time.
inline void DSSetHook(DSHeader* header, DSHookFlags hook, bool on)
{
    if (on)
        __atomic_fetch_or(&header->hookFlags, uint8_t(hook), __ATOMIC_RELAXED);
    else if (__atomic_load_n(&header->hookFlags, __ATOMIC_RELAXED) & hook)
        __atomic_fetch_and(&header->hookFlags, uint8_t(~hook), __ATOMIC_RELAXED);
}

// Call after changing any of the bytes that needsDebugCheck depends on: computes it anew.
void DSRecalcNeedsDebugCheck(DSHeader* header);
void FlagAnxiousDeallocVarProc(DSHeader* header);  // gives back memory at the end of the run

// Returns the unit's execution state. For a header without a unit, these functions return null,
// false or 0.
IKQExecutionState* DSExecutionState(DSHeader* header);
bool IsFullReentrantKQ(DSHeader* header);
bool IsSubroutineKQ(DSHeader* header);
bool IsPooledReentrantKQ(DSHeader* header);
bool IsCompileBad(DSHeader* header);
void SetCompiledBad(DSHeader* header);
bool CloneListInstances(DSHeader* header);
KQExecState GetKQExecState(DSHeader* header);
void SetKQExecState(DSHeader* header, KQExecState state, bool notify);
CPP_API void DSSetFPHeapStatus(DSHeader* header, bool panelPresent, bool record);
void DSCheckDataBlock(DSHeader* header);  // reports an error if the unit has another data space
JQContext* DSGetKQContext(DSHeader* header);
JQContext* GetCurrentKQContext();  // context of the unit whose clump the calling thread runs, or null
#endif
