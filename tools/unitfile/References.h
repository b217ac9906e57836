/* Calls units that are chosen while the program runs. Include this file before the unit's own header. The
   description needs a line such as "keep tool sum.unit", a reference to any unit with the same terminals as
   sum.unit. Clumps that call at the same time must not share a reference. */
#pragma once
#include "exec/calls/Recursion.h"
#include "unitfile/Files.h"

/* Returns the result of the clump's last call of a function in this file: 0 or an error code, such as 1 if
   the unit has more than 32 terminals, 7 if the file doesn't exist, 1031 if the unit has other terminals, or 1039 if it never ran because the calling clump had been
   stopped. */
static inline int ReferenceError(void) { return OwnClumpState()->referenceError; }

/* A request to open a unit, which the engine's main thread handles. It reads the first members, and may still
   use them after the clump has been stopped. To open a unit on another engine, it first connects to that engine. */
struct UnitOpening {
    unsigned occurrence, waiter;
    struct QElement* clump;
    void *record, *reply;
    unsigned reserved;
    int error;
    void* errorText;
    union {
        struct {
            unsigned isByName;
            struct PathRef* path;
            unsigned password, options;
            DSTM* types;
            unsigned type, application;
            void* folder;
            unsigned opened;
        } unit;
        struct {
            struct LStr** name;
            unsigned hasService;
            unsigned short port, unused;
            int limit;
            unsigned timer[3], opened, unusedToo;
        } machine;
    };
    unsigned application;  /* that of the other engine, or 0; not used by the engine, like the next members */
    struct PathRef* path;
    int type;
    unsigned* reference;
    ResumePoint (*next)(struct QElement*);
    struct LStr *machineName, text;
};
enum { kOpensUnit = 3, kConnects = 7, kOwnApplication = -1, kStillOpens = 55 };

struct ReferenceCall;
static inline void LeaveCallRecord(struct ReferenceCall* callOrNone);

static ResumePoint UnitIsOpen(struct QElement* element)
{
    struct UnitOpening* opening = (struct UnitOpening*)gElement->codeWord;
    ResumePoint (*next)(struct QElement*) = opening->next;
    const unsigned opened = opening->unit.opened, application = opening->application;
    enum { kWasStopped = 1039 };  /* as in CallError */
    const int error = opening->error == kStillOpens ? 0 : opening->error;
    OwnClumpState()->referenceError = error || opened ? error : kWasStopped;
    *opening->reference = opened;
    if (opened) {
        LeaveCallRecord(0);  /* the former one may know another unit, whose closed reference had the same number */
        RTSetCleanupProc(ReleaseKQRef, (void*)opened, kWhenRunEnds);
    }
    if (application) {
        RTSetCleanupProc(ReleaseJQAppRef, (void*)application, kTakesBack);
        ReleaseJQAppRef(application);  /* the connection remains as long as the unit is open */
    }
    DeallocOccurHdlr(opening->waiter);
    DeallocOccur(opening->occurrence);
    DSDisposeHandle(opening->errorText);
    if (!IsBeingStopped() || !RTSetCleanupProc(DSDisposePtr, opening, kWhenRunEnds))
        DSDisposePtr(opening);
    return next;
}

static inline ResumePoint AskForOpening(struct UnitOpening* opening, int request, ResumePoint (*answered)(struct QElement*))
{
    gElement->codeWord = (unsigned)opening;
    if (!opening->waiter || RTSetCleanupProc(FireOccurHdlr, (void*)opening->waiter, kWhenClumpIsStopped))
        return UnitIsOpen;
    LetClumpWait(answered);
    /* once posted, the clump may continue on another thread at any time */
    return ExecPostedProcRecPost(gDataSpace, opening, request, 1) ? 0 : GoOnBehindWait;
}
static inline ResumePoint OpenUnitOf(struct UnitOpening* opening, unsigned application)
{
    opening->unit.isByName = opening->unit.password = opening->unit.options = opening->unit.opened = 0;
    opening->unit.path = opening->path;
    opening->unit.types = gDataSpace->typeMap;
    opening->unit.type = opening->type;
    opening->unit.application = application;
    opening->unit.folder = 0;
    return AskForOpening(opening, kOpensUnit, UnitIsOpen);
}

/* Returns null if there is no memory. */
static inline struct UnitOpening* NewOpening(struct PathRef* path, unsigned* reference, int type, ResumePoint (*next)(struct QElement*), int lengthOfName)
{
    struct UnitOpening* opening = DSNewPClr(sizeof *opening + lengthOfName);
    *reference = 0;
    OwnClumpState()->referenceError = kNoMemory;
    if (!opening)
        return 0;
    opening->occurrence = AllocOccur();
    opening->waiter = AllocOccurHdlr(opening->occurrence, EnQRunQ, gElement);
    opening->clump = gElement;
    opening->error = opening->waiter ? 0 : kNoMemory;
    opening->path = path;
    opening->type = type;
    opening->reference = reference;
    opening->next = next;
    return opening;
}

/* "return OpenUnit(file, tool, Next);" opens the unit in a file, given as a kept Path, and continues with
   Next. After an error tool is 0. */
#define OpenUnit(path, reference, next) OpenUnitAs(path, &(reference), TypeOf_##reference, next)
static inline MUST_BE_RETURNED ResumePoint OpenUnitAs(struct PathRef* path, unsigned* reference, int type, ResumePoint (*next)(struct QElement*))
{
    struct UnitOpening* opening = NewOpening(path, reference, type, next, 0);
    return opening ? OpenUnitOf(opening, kOwnApplication) : next;
}

static ResumePoint OtherEngineIsOpen(struct QElement* element)
{
    struct UnitOpening* opening = (struct UnitOpening*)gElement->codeWord;
    const unsigned application = opening->error && opening->error != kStillOpens ? 0 : opening->machine.opened;
    opening->application = application;
    if (application)
        RTSetCleanupProc(ReleaseJQAppRef, (void*)application, kWhenRunEnds);
    return application && !opening->error ? OpenUnitOf(opening, application) : UnitIsOpen;
}
/* "return OpenUnitAt("10.0.0.5", 3363, 3000, file, tool, Next);" connects to the engine on another machine, within
   3000 milliseconds, and opens a unit there. The path is that on the other machine. */
#define OpenUnitAt(machine, port, milliseconds, path, reference, next) \
    OpenUnitAtAs(TEXT_OF(machine), port, TIME_LIMIT(milliseconds), path, &(reference), TypeOf_##reference, next)
static inline MUST_BE_RETURNED ResumePoint OpenUnitAtAs(struct GivenText machine, int port, int milliseconds, struct PathRef* path, unsigned* reference, int type, ResumePoint (*next)(struct QElement*))
{
    enum { kNoSuchPort = 8 };
    struct UnitOpening* opening = NewOpening(path, reference, type, next, machine.length);
    if (!opening)
        return next;
    if (port != (unsigned short)port) {
        opening->error = kNoSuchPort;
        gElement->codeWord = (unsigned)opening;
        return UnitIsOpen;
    }
    opening->text.cnt = machine.length;
    memcpy(opening->text.str, machine.start, machine.length);
    opening->machineName = &opening->text;
    opening->machine.name = &opening->machineName;
    opening->machine.port = port;
    opening->machine.limit = LimitWhileRunning(milliseconds);
    return AskForOpening(opening, kConnects, OtherEngineIsOpen);
}

/* "CloseUnit(&tool);" closes the unit. Call it when no clump calls the unit any more. Otherwise the unit
   remains open until the program ends. */
static inline void CloseUnit(unsigned* reference)
{
    const unsigned closed = *reference;
    *reference = 0;
    if (closed && RTSetCleanupProc(ReleaseKQRef, (void*)closed, kTakesBack))
        ReleaseKQRef(closed);
}

/* A copy of a value that the called unit would use for an unwired input, and might change. */
struct LentValue {
    struct LentValue* next;
    const DSTM* types;  /* the called unit's types, the value's entry there, and the size of that entry */
    int type, size;
    char value[] __attribute__((aligned(8)));
};

enum { kMostTerminals = 32 };  /* as in the engine */
struct ReferenceCall {
    struct KQParamTable table;
    struct KQParam terminals[kMostTerminals];
    struct LentValue* lent;
    struct {
        unsigned reference;
        struct DSHeader* callee;
        unsigned changed;  /* has a bit for each terminal that the called unit may change */
    } known;  /* stays true as long as the reference is open */
    struct {
        unsigned reference, reserved;
        int error;
        unsigned char text[256];
    } status;  /* written by the engine, mostly for units in other engines */
    ResumePoint (*next)(struct QElement*);
};

/* Returns the record that the unit's last call has left for reuse, or a new one. Clumps that call at the same
   time use a record each, and only one of these is kept. */
static inline struct ReferenceCall* TakeCallRecord(void)
{
    struct ReferenceCall* left = __atomic_exchange_n(&SignalsOf(gDataSpace)->callRecord, 0, __ATOMIC_RELAXED);
    return left ? left : DSNewPClr(sizeof *left);
}
static inline void LeaveCallRecord(struct ReferenceCall* callOrNone)
{
    KeepUntilDisposed();
    struct ReferenceCall* other = __atomic_exchange_n(&SignalsOf(gDataSpace)->callRecord, callOrNone, __ATOMIC_RELEASE);
    if (other)
        DSDisposePtr(other);
}

static inline void FreeLentValues(struct ReferenceCall* call)
{
    while (call->lent) {
        struct LentValue* lent = call->lent;
        call->lent = lent->next;
        DeflateDataDSTM(lent->types, lent->type, lent->value, lent->value + lent->size);
        DSDisposePtr(lent);
    }
}

/* Passes a copy of the called unit's own value for an input, so that the unit can change it. Most values only
   have a type-map entry together with the status and the panel's two values, which stay empty in the copy. */
static inline int LendOwnValue(struct ReferenceCall* call, struct DSHeader* callee, const struct FPDCOInfoTableEntry* input)
{
    const int isAlone = input->valueTmi >= 0, start = isAlone ? input->dataOffset : input->statusOffset;
    const int size = (isAlone ? input->dataOffset : input->opDataOffset) + input->flatSize - start;
    struct LentValue* lent = DSNewPClr(sizeof *lent + size);
    if (!lent)
        return kNoMemory;
    *lent = (struct LentValue){call->lent, callee->typeMap, isAlone ? input->valueTmi : input->tmi, size};
    void* value = lent->value + input->dataOffset - start;
    call->lent = lent;
    call->terminals[input->connNum] = (struct KQParam){value, 0};
    return CopyCalleesValue(callee, input, value);
}
/* Returns the caller's value for an output that uses the memory of an input; 0 if there is none. */
static inline void* ValueInPlaceOf(const struct ReferenceCall* call, struct DSHeader* callee, int input)
{
    const struct FPDCOInfoTableEntry* element = (struct FPDCOInfoTableEntry*)((char*)callee + callee->fpElementTable);
    for (int i = 0; i < callee->fpElementCount; i++, element++) {
        const int isInPlace = element->isIndicator && element->flags & kFPDCOBound && (element->flags & kFPDCOBoundSlot) == input;
        if (isInPlace && element->connNum >= 0 && element->connNum < call->table.count)
            return call->terminals[element->connNum].value;
    }
    return 0;
}
static __attribute__((noinline)) int LendOwnValues(struct ReferenceCall* call, struct DSHeader* callee)
{
    const struct FPDCOInfoTableEntry* element = (struct FPDCOInfoTableEntry*)((char*)callee + callee->fpElementTable);
    int error = 0;
    for (int i = 0; i < callee->fpElementCount && !error; i++, element++) {
        const int terminal = element->connNum;
        if (terminal < 0 || terminal >= call->table.count || element->isIndicator || !(call->known.changed >> terminal & 1) || call->terminals[terminal].value)
            continue;
        void* output = ValueInPlaceOf(call, callee, terminal);
        if (output)
            call->terminals[terminal] = (struct KQParam){output, 0};
        error = output ? CopyCalleesValue(callee, element, output) : LendOwnValue(call, callee, element);
    }
    return error;
}

static ResumePoint LeaveReference(struct QElement* element)
{
    struct ReferenceCall* call = (struct ReferenceCall*)gElement->codeWord;
    ResumePoint (*next)(struct QElement*) = call->next;
    METHOD_OF(gElement) = 0;
    OwnClumpState()->referenceError = call->status.error ? call->status.error : CallError();
    gElement->paramTable = 0;
    FreeLentValues(call);
    KQRefFinishNativeCall(call->status.reference);
    LeaveCallRecord(call);
    return next(gElement);
}

/* Sets each word separately and through a volatile pointer. Otherwise the compiler would call a routine to
   clear the memory. */
static inline void BeginTerminals(volatile struct KQParamTable* table, int count)
{
    table->profile = 0;
    table->unit = 0;
    table->next = 0;
    table->flags = table->callerNode = table->observerWord = table->keepsHeldUnits = 0;
    table->tag = kKQParamTableTag;
    table->count = count;
}

/* Has the engine tell which terminals the unit may change: these keep their mark. Their values don't matter. The engine
   also refuses a unit that is already running further up in the chain of calls, since it would wait for itself. */
static __attribute__((noinline)) int GetToKnow(struct ReferenceCall* call, unsigned reference, struct DSHeader** callee)
{
    enum { kUsesOneRecord = 1 };
    for (int i = 0; i < kMostTerminals; i++)
        call->terminals[i].size = kCalleeMayChangeIt;
    const int error = CBRPrepareCall(reference, callee, gDataSpace, &call->table, &call->table, 0, 0, kUsesOneRecord);
    if (error)
        return error;
    call->known.reference = reference;
    call->known.callee = *callee;
    call->known.changed = 0;
    for (int i = 0; i < kMostTerminals; i++)
        call->known.changed |= (call->terminals[i].size == kCalleeMayChangeIt) << i;
    return 0;
}

static inline int PrepareCall(struct ReferenceCall* call, int count, unsigned reference, struct DSHeader** callee)
{
    enum { kHasTooMany = 1 };
    struct DSHeader** dataSpace = 0;
    int error = KQRefPrepNativeCall(reference, &dataSpace);
    if (error)
        return error;
    *callee = *dataSpace;
    const int all = (*callee)->paramTable ? (*callee)->paramTable->count : 0;
    if (all > kMostTerminals || count > kMostTerminals) {
        Print("CallUnit did nothing: it can't call a unit with more than 32 terminals");
        KQRefFinishNativeCall(reference);
        return kHasTooMany;
    }
    BeginTerminals(&call->table, all > count ? all : count);
    call->table.keepsHeldUnits = (unsigned)&call->status;
    call->table.flags = kCallOptionsHold;
    const int isKnown = call->known.reference == reference && call->known.callee == *callee;
    return isKnown && !WouldRecurse(gDataSpace, *callee) ? 0 : GetToKnow(call, reference, dataSpace);
}

/* "return CallUnit(tool, TERMINALS(&left, &right, &total), Next);" calls the unit and continues with Next.
   Pass the addresses of kept values in the order of the unit's terminals, and 0 for a terminal that isn't
   wired. For an output that shares the memory of a wired input, pass that input's address. */
#define TERMINALS(...) (__VA_OPT__(READ_OFTEN(CHECK_EACH(__VA_ARGS__)),) (void*[]){__VA_ARGS__}), sizeof(void*[]){__VA_ARGS__} / sizeof(void*)
/* The preprocessor comes to the next value when it reads its result again. */
#define CHECK_EACH(first, ...) CHECK_KEPT(first) __VA_OPT__(, CHECK_NEXT NO_VALUES (__VA_ARGS__))
#define CHECK_NEXT() CHECK_EACH
#define NO_VALUES ()
#define READ_OFTEN(...) READ_AGAIN(READ_AGAIN(READ_AGAIN(READ_AGAIN(READ_AGAIN(READ_AGAIN(__VA_ARGS__))))))
#define READ_AGAIN(...) READ_ONCE(READ_ONCE(READ_ONCE(READ_ONCE(READ_ONCE(READ_ONCE(__VA_ARGS__))))))
#define READ_ONCE(...) __VA_ARGS__
static inline MUST_BE_RETURNED ResumePoint CallUnit(unsigned reference, void** terminals, int count, ResumePoint (*next)(struct QElement*))
{
    struct DSHeader* callee = 0;
    struct ReferenceCall* call = TakeCallRecord();
    const int error = !call ? kNoMemory : PrepareCall(call, count, reference, &callee);
    OwnClumpState()->referenceError = error;
    if (error) {
        LeaveCallRecord(call);
        return next;
    }
    call->status.reference = reference;
    call->next = next;
    for (int i = 0; i < call->table.count; i++)
        call->terminals[i] = i < count && terminals[i] ? (struct KQParam){terminals[i], 0} : (struct KQParam){0, kInCallee};
    gElement->codeWord = (unsigned)call;
    call->status.error = LendOwnValues(call, callee);
    if (call->status.error)
        return LeaveReference;
    gElement->paramTable = &call->table;
    METHOD_OF(gElement) = (unsigned)callee;  /* so that the unit is stopped together with the clump */
    UseCalleesValues(callee);
    return EnterDataSpace(callee, LeaveReference);
}
