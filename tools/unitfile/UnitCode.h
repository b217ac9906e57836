/* What the code of a unit can use, beside the names that its own header gives to its data. The engine runs a clump
   from its start to its return; a clump that waits or computes for long gives way in between.

   All else that the engine does for programs is a routine, which the code calls by its name: unitfile/Routines.h has them all. The
   build makes it from the tables in source/app/callbacks, and what a routine takes and gives stands where the engine declares it:
   QueueEnqueue in services/queues/Queues.h. unitfile/Queues.h has all that queues need. Only routines for numbers have no names
   (source/gencode/callbacks): the code declares those itself, as in void RT_ROUTINE(5, 24)(const double* x, double* result); */
#pragma once
#include "exec/CompiledCode.h"
#include "exec/DivisionByZero.h"
#include "exec/dataspace/DSHeader.h"
#include "unitfile/Routines.h"

#define UNIT_AT(offset) ((char*)gDataSpace + (offset))

/* The clump goes on where that says: a function that doesn't return it would lose the wait or the call. */
#define MUST_BE_RETURNED __attribute__((warn_unused_result))

/* A text, behind a handle: "(*word)->str" has (*word)->cnt characters, and no 0 behind them. Null is an empty one, too. */
struct LStr { int cnt; char str[]; };
struct PathRef;
struct JqVariant;
struct ClassValue;

/* Arrays are handles: a "DBL[]" is a struct DBLArray**, a "String[,]" a struct StringArray2**. Null is an empty one, too. */
#define ARRAYS_OF(name, Type)                           \
    struct name##Array { int size[1]; Type items[]; };  \
    struct name##Array2 { int size[2]; Type items[]; }; \
    struct name##Array3 { int size[3]; Type items[]; }; \
    struct name##View { Type* items; struct { int size, stride; } of[3]; };
ARRAYS_OF(I8, signed char)
ARRAYS_OF(U8, unsigned char)
ARRAYS_OF(I16, short)
ARRAYS_OF(U16, unsigned short)
ARRAYS_OF(I32, int)
ARRAYS_OF(U32, unsigned)
ARRAYS_OF(I64, long long)
ARRAYS_OF(U64, unsigned long long)
ARRAYS_OF(SGL, float)
ARRAYS_OF(DBL, double)
ARRAYS_OF(Boolean, unsigned char)
ARRAYS_OF(String, struct LStr**)
ARRAYS_OF(Path, struct PathRef*)
ARRAYS_OF(Variant, struct JqVariant*)
ARRAYS_OF(ClassValue, struct ClassValue*)
ARRAYS_OF(VISA, unsigned)
ARRAYS_OF(IVI, unsigned)
ARRAYS_OF(VariableRef, unsigned)
ARRAYS_OF(StreamRef, unsigned)
ARRAYS_OF(StringLog, unsigned)
ARRAYS_OF(UserEvent, unsigned)

struct ComplexSGL { float real, imaginary; };
struct ComplexDBL { double real, imaginary; };  /* also a "ComplexEXT", as an "EXT" is a double */
struct FixedPoint { long long value; unsigned char overflowed; };
ARRAYS_OF(EXT, double)
ARRAYS_OF(ComplexSGL, struct ComplexSGL)
ARRAYS_OF(ComplexDBL, struct ComplexDBL)
ARRAYS_OF(ComplexEXT, struct ComplexDBL)

/* An event structure: what wakes it, and its cases. */
struct EventCase { int result; unsigned code[2], source, type, flags, item, codeToo, key; };
struct EventCases { int count; struct EventCase cases[]; };
struct EventNode {
    unsigned occurrence;
    struct EventCases** cases;
    unsigned code[3];
    void (*done)(void*);
    void* argument;
};

struct TimeStamp { long long seconds; unsigned long long fraction; };  /* since 1904 */
struct Error { unsigned char status; int code; struct LStr** source; };
struct Waveform { struct TimeStamp t0; double dt; struct DBLArray** y; struct Error error; struct JqVariant* attributes; };
struct DigitalTable { struct U32Array** transitions; struct U8Array2** data; };
struct DigitalWaveform { struct TimeStamp t0; double dt; struct DigitalTable y; struct Error error; struct JqVariant* attributes; };
ARRAYS_OF(TimeStamp, struct TimeStamp)
ARRAYS_OF(Error, struct Error)
ARRAYS_OF(Waveform, struct Waveform)
ARRAYS_OF(DigitalTable, struct DigitalTable)
ARRAYS_OF(DigitalWaveform, struct DigitalWaveform)

/* What there is of the C library. */
void* memcpy(void* to, const void* from, unsigned size);
void* memset(void* to, int byte, unsigned size);
double sqrt(double x), exp(double x), log(double x), log10(double x), sin(double x), cos(double x);
double floor(double x), ceil(double x), rint(double x), pow(double x, double y), fmod(double x, double y), atan2(double y, double x);

/* MilliSecs() counts since some moment before the start, and wraps every 49 days; TimeInSecs() since 1904. */
static inline double Random(void)  /* from 0 up to, but not, 1 */
{
    double value;
    RandomGen(&value);
    return value;
}

/* The compiler has this called where an integer would be divided by zero. */
void __ubsan_handle_divrem_overflow_abort(struct DivisionPlace* place, unsigned dividend, unsigned divisor)
{
    gElement->savedResumePoint = place;
    gElement->codeWord = kDividesByZero;
    __builtin_trap();
}

struct UnitClump {
    int place;
    ResumePoint (*run)(struct QElement*);
};

/* Writes a line for the person who started the engine: Print("%d left of %H", count, word); %H is a text of the unit. */
#define Print DBPrintf

/* Where a C text is taken a String will do, too. The characters of one, (*word)->str, have no end: the compiler refuses them. */
struct GivenText { const char* start; int length; };
static inline struct GivenText GivenString(struct LStr** text) { return (struct GivenText){text ? (*text)->str : "", text ? (*text)->cnt : 0}; }
static inline struct GivenText GivenChars(const char* text)
{
    int length = 0;
    while (text[length])
        length++;
    return (struct GivenText){text, length};
}
#define TEXT_OF(text) (0 * sizeof(text) ? GivenChars("") : _Generic((text), struct LStr**: GivenString, default: GivenChars)(text))

/* SetText(&word, "fast"); gives a kept text new characters. */
#define SetText(to, text) SetTextTo(to, TEXT_OF(text))
static inline struct LStr** SetTextTo(struct LStr*** to, struct GivenText text)
{
    if (FlatHandleResize(1, sizeof(struct LStr), to, text.length, 1))
        return *to;  /* there is no memory for it */
    (**to)->cnt = text.length;
    memcpy((**to)->str, text.start, text.length);
    return *to;
}

/* CopyValue(best, now); gives a kept value what another one has. After "best = now" both would have the same texts and arrays. It gives 0 or an
   error code. */
#define CopyValue(to, from) CopyDataDSTM(gDataSpace->typeMap, TypeOf_##to, 1 ? &(from) : &(to), &(to), 0)

enum { kTheNewest = 2, kEvenUnwatched = 3 };

static inline void FreeValue(int type, void* value, int size) { DeflateDataDSTM(gDataSpace->typeMap, type, value, (char*)value + size); }

/* Whether somebody has set the input on its panel since the run began, and no caller gave its value. */
static inline int IsSetOnPanel(int pointer, int value, int status)
{
    return *(char**)UNIT_AT(pointer) == UNIT_AT(value) && ((volatile struct FPDCOStatus*)UNIT_AT(status))->changedOnPanel;
}

/* -- Inputs that are one handle: texts and arrays. What a clump has got is there until the function returns that has asked for it, whatever
   comes from the panel meanwhile. Former values wait in places of their own until no clump uses them. */
typedef int (*PanelHook)(struct DSHeader*, void*);
struct PanelText {
    int element, type, pointer, value, status;
    int formers, users;  /* places: of the former values, two more than clumps, and of what each clump uses */
    PanelHook hookOrNone;
};
static const struct PanelText* PanelTexts(int* count);

/* While a function runs that has asked, this stands where its clump goes on. However the function ends, the clump gets another place
   or begins anew. */
static ResumePoint IsInFunction(struct QElement* element) { return 0; }
static inline unsigned ClumpNumber(void)  /* clumpCount: it is none of the unit's clumps */
{
    const unsigned number = ((unsigned)gElement - (unsigned)gDataSpace->clumps) / sizeof(struct QElement);
    return number < gDataSpace->clumpCount ? number : gDataSpace->clumpCount;
}
static inline void* LoadPointer(void* place) { return __atomic_load_n((void**)place, __ATOMIC_SEQ_CST); }

enum { kEmptyText = 1 };  /* what a clump uses that has got a null */
static inline int IsTextInUse(const struct PanelText* text, void* value)
{
    void** user = (void**)UNIT_AT(text->users);
    for (unsigned i = 0; i <= gDataSpace->clumpCount; i++) {
        struct QElement* clump = i < gDataSpace->clumpCount ? &gDataSpace->clumps[i] : &gDataSpace->entry.callee;
        if (LoadPointer(&user[i]) == value && LoadPointer(&clump->resumePoint) == (void*)IsInFunction)
            return 1;
    }
    return 0;
}
/* There are more places than values in use, so it finds one. */
static inline void KeepFormerText(const struct PanelText* text, void* value)
{
    void** place = (void**)UNIT_AT(text->formers);
    for (unsigned i = 0;; i = i <= gDataSpace->clumpCount ? i + 1 : 0) {
        void* former = LoadPointer(&place[i]);
        if ((former && IsTextInUse(text, former)) || !__atomic_compare_exchange_n(&place[i], &former, value, 0, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST))
            continue;
        FreeValue(text->type, &former, sizeof former);
        return;
    }
}
static inline void TakeNewestText(const struct PanelText* text)
{
    unsigned char* isNew = &((struct FPDCOStatus*)UNIT_AT(text->status))->changedOnPanel;
    void* handle = 0;
    if (!*(volatile unsigned char*)isNew || !__atomic_exchange_n(isNew, 0, __ATOMIC_ACQ_REL))
        return;
    if (ReadDCOTransferData(gDataSpace, text->element, &handle, kTheNewest, 0, 0)) {
        *isNew = 1;  /* there was no memory for it */
        return;
    }
    if (text->hookOrNone)
        text->hookOrNone(gDataSpace, &handle);
    handle = __atomic_exchange_n((void**)UNIT_AT(text->value), handle, __ATOMIC_SEQ_CST);
    if (handle)
        KeepFormerText(text, handle);
}
static inline void BeginUseOfTexts(void)
{
    int count;
    const struct PanelText* texts = PanelTexts(&count);
    for (int i = 0; i < count; i++)
        ((void**)UNIT_AT(texts[i].users))[ClumpNumber()] = 0;
    __atomic_store_n(&gElement->resumePoint, (void*)IsInFunction, __ATOMIC_SEQ_CST);
}
static inline void* TextFromPanel(const struct PanelText* text)
{
    void **value = *(void***)UNIT_AT(text->pointer), **used = (void**)UNIT_AT(text->users) + ClumpNumber();
    if ((char*)value != UNIT_AT(text->value))
        return *value;  /* the unit's caller gave it */
    if (gElement->resumePoint != (void*)IsInFunction)
        BeginUseOfTexts();
    if (!*used) {
        TakeNewestText(text);
        do
            __atomic_store_n(used, LoadPointer(value), __ATOMIC_SEQ_CST);
        while (LoadPointer(value) != *used);
        if (!*used)
            *used = (void*)kEmptyText;
    }
    return *used == (void*)kEmptyText ? 0 : *used;
}

/* -- Kept values that hold handles, and where all these handles lie. */
struct KeptValue { int place, size, type; };
static const struct KeptValue* KeptValues(int* count);
static const int* KeptHandles(int* count);

static inline int HoldsKeptHandles(const char* value, int size)
{
    int count;
    const int* handle = KeptHandles(&count);
    while (count && (UNIT_AT(*handle) < value || UNIT_AT(*handle) >= value + size))
        handle++, count--;
    return count;
}
/* What others have taken over from a kept value is null there. */
static inline void ForgetKeptHandles(const char* value, int size)
{
    int count;
    const int* handle = KeptHandles(&count);
    for (; count--; handle++)
        if (UNIT_AT(*handle) >= value && UNIT_AT(*handle) < value + size)
            *(void**)UNIT_AT(*handle) = 0;
}
/* An output takes over the handles that it gets. A kept value loses them by that, and an input keeps its own: the output gets a copy. */
static inline int HasSameBytes(const char* one, const char* other, int size)
{
    while (size && *one++ == *other++)
        size--;
    return !size;
}
static inline void TakeOverHandles(int type, void* value, int size)
{
    int count;
    const struct PanelText* text = PanelTexts(&count);
    void* const handle = *(void**)value;
    for (; size == sizeof handle && handle && count--; text++)
        if (**(void***)UNIT_AT(text->pointer) == handle || ((void**)UNIT_AT(text->users))[ClumpNumber()] == handle) {
            *(void**)value = 0;
            CopyDataDSTM(gDataSpace->typeMap, type, &handle, value, 0);
            return;
        }
    const int* place = KeptHandles(&count);
    for (; size == sizeof handle && count--; place++)
        if (*(void**)UNIT_AT(*place) == handle)
            *(void**)UNIT_AT(*place) = 0;
    const struct KeptValue* kept = KeptValues(&count);
    for (; size != sizeof handle && count--; kept++)
        if (kept->size == size && HasSameBytes(UNIT_AT(kept->place), value, size))
            ForgetKeptHandles(UNIT_AT(kept->place), size);
}
/* Two clumps may set an output at the same time: each handle that it had is freed once. */
static inline void PutHandles(int type, void* output, const void* value, int size)
{
    void* former[size / sizeof(void*)];
    for (int i = 0; i < size / (int)sizeof(void*); i++)
        former[i] = __atomic_exchange_n((void**)output + i, ((void**)value)[i], __ATOMIC_ACQ_REL);
    FreeValue(type, former, size);
}

/* By the unit's own procedures, which know what its code says of the terminal. */
enum { kLetsPanelDecide = 0, kEvenUnwatchedByCode = 3 };
static inline int CopyFromPanel(int element, void* value)
{
    typedef int (*Copy)(struct DSHeader*, int, void*, int);
    return ((Copy)gDataSpace->procs[kProcCopyFrOp])(gDataSpace, element, value, kLetsPanelDecide);
}
static inline void ShowByProcedure(int element, void* value, int mode)
{
    typedef int (*Copy)(struct DSHeader*, int, void*, int, unsigned);
    ((Copy)gDataSpace->procs[kProcCopyToOp])(gDataSpace, element, value, mode, 0);
}

/* An output that holds handles takes over what it is given, and its former value goes. Panels get a copy. */
static inline void ShowCopy(int element, const void* value) { WriteDCOTransferData(gDataSpace, element, value, kEvenUnwatched, 0, 0, 0); }
static inline void ShowOutput(int element, const void* value) { WriteFlatTransferData(gDataSpace, element, value, 0, 0); }
/* Whether the code may go on with another clump without the loop, which looks in between who else wants to run. */
static inline int MayGoOnHere(void) { return *gSliceCounter && !gIsObserved; }
/* The last that an element does before it returns 0: whoever measures the unit hears that it stands still. */
static inline void StartClumpAndEnd(void* clump) { CondSchedClmp(clump, -1, 1, 1, gElement); }
/* The same, and the thread goes on with that clump at once, unless its time is over. */
static inline ResumePoint BecomeClump(void* place, ResumePoint (*run)(struct QElement*))
{
    enum { kWaitsForOthers, kGoesOnHere };
    struct QElement* clump = place;
    if (MayGoOnHere() && clump->shortCount == 1) {  /* it waits for nothing */
        clump->runner = gElement->runner;
        gRunning = clump;
    } else {
        const int how = CondSchedClmp(clump, -1, 0, 1, gElement);
        if (how != kGoesOnHere)
            return how == kWaitsForOthers ? 0 : run;
    }
    gElement = clump;
    return run(clump);
}
static inline void EndClump(void)
{
    gElement->shortCount = 2;  /* so it isn't started, and ready again */
    StartClumpAndEnd(gElement);
}

/* Somebody stops the unit: its clumps end as soon as they see it. A subroutine ends with the first of its callers that is none. */
static inline int IsStopped(void)
{
    const struct QElement* clump = gElement;
    while (clump->dataSpace->isSubroutine && clump->dataSpace->entry.caller)
        clump = clump->dataSpace->entry.caller;
    return ((volatile struct QElement*)clump)->isBeingStopped == 1;
}

/* A call of another unit. Its record tells where the values are: inputs are read there, outputs written. */

/* Each clump has its own record for each line "call". */
static inline struct KQParam* BeginCall(int record, int count)
{
    struct KQParamTable* call = (struct KQParamTable*)UNIT_AT(record);
    call->tag = kKQParamTableTag;
    call->count = count;
    gElement->paramTable = call;
    return (struct KQParam*)(call + 1);
}

/* Begins the unit that the clump has taken, by the unit's own element. It does so at once only where the loop's frame is the next one:
   the caller may be closed while this thread is still in the callee's code, and mustn't have to return through its own. */
static inline MUST_BE_RETURNED ResumePoint BeginRun(struct DSHeader* callee)
{
    ResumePoint (*begin)(struct QElement*) = (ResumePoint (*)(struct QElement*))callee->entryAddress;
    gRunning = &callee->entry.callee;
    if (!MayGoOnHere() || *(char**)gStack != gLoopFrame) {
        gHasCalled = 1;
        return begin;
    }
    gDataSpace = callee;
    gElement = &callee->entry.callee;
    return begin(gElement);
}

/* What a call leaves unwired: the unit has its own value, or, if it would lose that, a copy of it in the caller. */
enum { kInCallee = 0x10000000, kCopyOfCallees = 0x20000000, kTypeOfCopy = 0xFFFFFF, kCalleeMayChangeIt = 0x80000000u, kCalleeReadsIt = 0x40000000 };
static __attribute__((noinline)) void UseCalleesValues(struct DSHeader* callee)
{
    struct KQParamTable* table = gElement->paramTable;
    struct KQParam *call = (struct KQParam*)(table + 1), *own = (struct KQParam*)(callee->paramTable + 1);
    for (int i = 0; callee->paramTable && i < table->count; i++) {
        const unsigned size = own[i].size & 0x7FFFFFF;
        if (call[i].size & kCopyOfCallees) {
            CopyDataDSTM(gDataSpace->typeMap, call[i].size & kTypeOfCopy, own[i].value, call[i].value, 0);
            call[i].size = kCalleeMayChangeIt | size;
        } else if (call[i].size & kInCallee) {
            call[i] = (struct KQParam){own[i].value, kInCallee | kCalleeReadsIt | size};
        }
    }
}

/* Takes the unit for the clump. Whoever has to wait for it, or to go elsewhere, comes back here to ask again. It has a frame of its own,
   which is gone when the unit begins. */
static __attribute__((noinline)) ResumePoint TakeUnit(struct QElement* element)
{
    enum { kIsQueued, kMayNot, kIsBusy, kHasInputs };  /* the engine's answers in place of a unit */
    struct DSHeader* callee = gElement->waitedDataSpace;
    gElement->resumePoint = TakeUnit;
    callee = AcquireDSStaticProc(callee, gElement, 0, callee->clonePool ? kCallPooled : kCallSerial);
    if ((unsigned)callee == kIsQueued)
        return 0;  /* another thread may have the clump already */
    if ((unsigned)callee == kIsBusy)
        return TakeUnit;
    gElement->waitedDataSpace = 0;
    gElement->resumePoint = gElement->savedResumePoint;
    return (unsigned)callee > kHasInputs ? BeginRun(callee) : gElement->resumePoint;
}

/* Units that run on another system go there by their own clump, and the caller stays. So do those without code, which stand for others. */
static inline int RunsWhereCalled(const struct DSHeader* callee)
{
    const int takesTurns = callee->subKQCallClass >= kCallReentrant && callee->subKQCallClass <= kCallPooled;
    return takesTurns && callee->prefEClass == -1 && callee->lookupPriority <= gDataSpace->lookupPriority;
}

/* Runs the unit, then "next". Whatever calls it returns this at once: afterwards the clump may be anywhere. */
static inline MUST_BE_RETURNED ResumePoint EnterDataSpace(struct DSHeader* callee, ResumePoint (*next)(struct QElement*))
{
    if (RunsWhereCalled(callee)) {
        gElement->waitedDataSpace = callee;
        gElement->savedResumePoint = next;
        return TakeUnit(gElement);
    }
    gElement->resumePoint = next;
    callee = PooledKQEntrance(gElement, &callee->entry);
    return callee ? callee->entryAddress : 0;
}
static inline MUST_BE_RETURNED ResumePoint EnterUnit(int place, ResumePoint (*next)(struct QElement*)) { return EnterDataSpace(**(struct DSHeader***)UNIT_AT(place), next); }

/* A subroutine that is busy is asked again after a millisecond. */
static ResumePoint AskSubroutine(struct QElement* element)
{
    struct DSHeader* callee = gElement->waitedDataSpace;
    enum { kIsSkipped = -1 };
    gElement->resumePoint = gElement->savedResumePoint;
    if (!IsStopped()) {
        const int entrance = SubrKQEntrance(gElement, &callee->entry);
        return entrance == kIsSkipped ? gElement->resumePoint : entrance ? callee->entryAddress : AskSubroutine;
    }
    gElement->state = gElement->index < kQEFirstClump ? kQEBusy : kQEIdle;
    return gElement->resumePoint;
}
static inline MUST_BE_RETURNED ResumePoint EnterSubroutineAt(struct DSHeader* callee, ResumePoint (*next)(struct QElement*))
{
    gElement->waitedDataSpace = callee;
    gElement->savedResumePoint = next;
    return AskSubroutine(gElement);
}
static inline MUST_BE_RETURNED ResumePoint EnterSubroutine(int place, ResumePoint (*next)(struct QElement*))
{
    return EnterSubroutineAt(**(struct DSHeader***)UNIT_AT(place), next);
}

/* A value of a class: the data of all its levels, ancestors first, and the class. */
struct ClassValue { char* data; char* cls; };

/* The same, seen by the unit that is called. Null: nobody calls it. */
static inline struct KQParam* CallOfUnit(void)
{
    struct QElement* caller = gDataSpace->entry.caller;
    struct KQParamTable* call = caller && caller != &gDataSpace->goElement ? caller->paramTable : 0;
    return call ? (struct KQParam*)(call + 1) : 0;
}

static inline void TakeInput(const struct KQParam* param, void* pointer, void* panelValue)
{
    *(void**)pointer = param->value ? param->value : panelValue;
}
/* Where the engine copies an output to when the run has ended. Who doesn't want it leaves it to the unit. */
static inline void TakePlaceOfOutput(const struct KQParam* param, void* pointer, void* panelValue)
{
    *(void**)pointer = param->value && !param->size ? param->value : panelValue;
}
/* An output that lies where its caller has an input: mostly that value, changed. */
static inline void PutInPlace(int type, void* place, const void* value, int size)
{
    const char *old = place, *new = value;
    int same = 0;
    while (same < size && old[same] == new[same])
        same++;
    if (same == size)
        return;
    FreeValue(type, place, size);
    memcpy(place, value, size);
}

#define GIVE_OUTPUT(Type, to, from) \
    if (to)                         \
        *(Type*)(to) = *(Type*)(from);
/* Each of both keeps one that it owns. */
#define SWAP_OUTPUT(Type, to, from)       \
    if (to) {                             \
        Type old = *(Type*)(to);          \
        *(Type*)(to) = *(Type*)(from);    \
        *(Type*)(from) = old;             \
    }

static void TakeInputs(struct KQParam* call);
static void GiveOutputs(struct KQParam* call);
static struct QElement* EndCall(void);

/* The "i"th item of a view. */
#define ITEM(view, i) (*(__typeof__((view)->items))((char*)(view)->items + (i) * (view)->of[0].stride))

/* Of the panel's newest value, unless a caller gave one. */
static inline const void* ViewOf(int element, int pointer, int value, int status)
{
    if (!CallOfUnit() && ((volatile struct FPDCOStatus*)UNIT_AT(status))->changedOnPanel)
        CopyFromPanel(element, UNIT_AT(value));
    return *(void**)UNIT_AT(pointer);
}
/* The view lies behind the pointer. */
static inline void TakeView(const struct KQParam* param, void** pointer, void* panelValue, int element)
{
    const struct FPDCOInfoTableEntry* type = (struct FPDCOInfoTableEntry*)UNIT_AT(gDataSpace->fpElementTable) + element;
    int** array = *(int***)(param->value ? param->value : panelValue);
    struct I32View* view = (struct I32View*)(pointer + 1);
    int stride = type->eltSize;
    view->items = array ? (int*)((char*)*array + type->hdrSize) : 0;
    for (int i = type->nDims; i-- > 0; stride *= view->of[i].size) {
        view->of[i].size = array ? (*array)[i] : 0;
        view->of[i].stride = stride;
    }
    *pointer = view;
}

#include "unitfile/CallCode.h"
#include "unitfile/LinkedCode.h"
#include "unitfile/WaitCode.h"

/* Clumps side by side call by records of their own. What a call gave finds the clump that made it, or one that made none. */
static inline unsigned OwnCallRecord(unsigned call)
{
    const unsigned clump = ClumpNumber();
    OwnClumpState()->calls |= 1u << call % 32;
    return clump < gDataSpace->clumpCount ? clump : 0;
}
static inline unsigned CallRecordOf(unsigned call)
{
    const struct ClumpState* clumps = SignalsOf(gDataSpace)->clumps;
    const unsigned own = ClumpNumber(), count = gDataSpace->clumpCount, bit = 1u << call % 32;
    unsigned caller = own < count ? own : 0;
    for (unsigned i = 0; i < count && !(clumps[caller].calls & bit); i++)
        if (clumps[i].calls & bit)
            caller = i;
    return caller;
}
/* What debuggers want of the call. They find the first clump's record. */
static inline void TakeWishes(int record, int first) { ((struct KQParamTable*)UNIT_AT(record))->flags = ((struct KQParamTable*)UNIT_AT(first))->flags; }

static ResumePoint LeaveCall(void)
{
    struct QElement* caller = EndCall();
    return (unsigned)caller > 1 ? caller->resumePoint : 0;
}
static ResumePoint LeaveUnit(void)
{
    if (CallOfUnit())
        return LeaveCall();
    struct QElement* caller = EndCall();
    return (unsigned)caller > 1 ? gDataSpace->procs[kProcRun](gDataSpace, caller) : 0;
}

/* The last clump of a run returns this, also when it is stopped; the others return 0. */
static inline MUST_BE_RETURNED ResumePoint RunIsDone(void)
{
    struct KQParam* call = CallOfUnit();
    if (HasSignals(SignalsOf(gDataSpace)))
        EndSignals(SignalsOf(gDataSpace));
    if (call)
        GiveOutputs(call);
    if (call && IsWatchedCall())
        return TellOfCall(kPanelMayClose);
    if (gDataSpace->hasListC && gDataSpace->entry.caller != &gDataSpace->invariantElement)
        AskEngine(kShowOutputs);
    return call ? LeaveCall() : LeaveUnit();
}

/* What each clump returns in the end where nobody knows which is the last one. The unit keeps how many haven't ended. A clump that
   the run left behind wouldn't be told to stop any more, and would go on in memory that is gone. */
static inline MUST_BE_RETURNED ResumePoint ClumpIsDone(int* running)
{
    EndClump();
    return __atomic_sub_fetch(running, 1, __ATOMIC_ACQ_REL) ? 0 : RunIsDone();
}

static ResumePoint EndRun(struct QElement* element) { return RunIsDone(); }

/* The commonest error that a program stops with. */
enum { kNoMemory = 2, kHasOtherTerminals = 1031 };

/* "return StopWith(error, node);" ends the run with an error, as the fault of that node. */
static inline MUST_BE_RETURNED ResumePoint StopWith(int error, int node)
{
    enum { kErrorStop = 22 };
    int record[4] = {0, (int)((char*)EndRun - (char*)gDataSpace->codeBase), error, node};
    gElement->savedResumePoint = record;
    gElement->stage = kErrorStop;
    return gDataSpace->procs[kProcRun](gDataSpace, gElement);
}

/* The method that a clump is in, so that it is stopped with the clump. */
#define METHOD_OF(clump) (((volatile struct QElement*)(clump))->codeWords[1])

static ResumePoint LeaveMethod(struct QElement* element)
{
    ResumePoint (*next)(struct QElement*) = (ResumePoint (*)(struct QElement*))gElement->codeWord;
    METHOD_OF(gElement) = 0;
    return next(gElement);
}

/* The unit that the value's class has for the method, whose number stays the same as long as its caller is ready to run. Who doesn't
   know it yet asks once; and again where a class has nothing by that number, so that the error is the method's. */
static inline struct DSHeader* FindMethod(struct ClassValue** value, const char* method, int* known, int* error)
{
    enum { kNoSuchMethod = 1394 };
    struct DSHeader* callee = 0;
    int index = *known - 1;
    *error = *known ? UDClassInstGetDispatchReservedDSH(value, index, &callee, 0, gDataSpace) : kNoSuchMethod;
    if (*error != kNoSuchMethod)
        return callee;
    UDClassInstGetDispatchIndex(value, method, &index);
    *known = index + 1;
    *error = UDClassInstGetDispatchReservedDSH(value, index, &callee, 0, gDataSpace);
    return callee;
}
static inline MUST_BE_RETURNED ResumePoint EnterMethod(struct ClassValue** value, const char* method, int known, ResumePoint (*next)(struct QElement*))
{
    int error;
    struct DSHeader* callee = FindMethod(value, method, (int*)UNIT_AT(known), &error);
    const struct KQParamTable* call = gElement->paramTable;
    if (!error && callee->paramTable && callee->paramTable->count && callee->paramTable->count != call->count)
        error = kHasOtherTerminals;  /* it was changed after the caller was built */
    if (error)
        return StopWith(error, 0);
    UseCalleesValues(callee);
    gElement->codeWord = (unsigned)next;
    METHOD_OF(gElement) = (unsigned)callee;
    return callee->isSubroutine ? EnterSubroutineAt(callee, LeaveMethod) : EnterDataSpace(callee, LeaveMethod);
}

#include "unitfile/VariableCode.h"

/* Somebody stops what the element has called: then all that the unit itself has called has to end, too. */

static inline void PassReset(struct DSHeader* stopped, struct DSHeader* callee)
{
    CodeProc reset = callee && callee->procs ? callee->procs[kProcReset] : 0;  /* null: its code is bad */
    for (unsigned clump = 0; reset && clump < stopped->clumpCount; clump++)
        reset(callee, &stopped->clumps[clump]);
}

static int ReserveLinks(struct DSHeader* dataSpace);
static void StopLinks(struct DSHeader* dataSpace);

static struct DSHeader* UnitReset(struct DSHeader* dataSpace, struct QElement* element)
{
    struct DSHeader* stopped = RemQEKQEntry(element, &dataSpace->entry);  /* perhaps a clone */
    if (!stopped || !stopped->initialized)
        return stopped;
    StopLinks(stopped);
    const struct DSInit* init = (const struct DSInit*)(stopped + 1);
    struct DSHeader** const* call = (struct DSHeader** const*)((char*)stopped + init->callOffsets);
    for (int i = 0; i < init->callOffsetCount; i++, call += 2)
        PassReset(stopped, *call ? **call : 0);
    for (unsigned clump = 0; clump < stopped->clumpCount; clump++)
        PassReset(stopped, (struct DSHeader*)METHOD_OF(&stopped->clumps[clump]));
    return stopped;
}

/* Charts are rings of the values that an output had. Their locks live as long as the data space is ready to run. */

static inline void ShowChart(int element)
{
    enum { kNewValue = 2 };
    QueueUpdate(gDataSpace, element, 0, kNewValue);
}
static inline void DrawPoint(int element, int chart, const void* point)
{
    WriteVectStripChartHistoryDataUID(gDataSpace, point, 1, chart, 0, gDataSpace->unit, element, 0);
    ShowChart(element);
}
/* Rows of numbers; or waveforms, whose type is given, as one row. */
static inline void DrawLines(int waveform, int element, int chart, const void* lines)
{
    Write2DStripChartHistoryData(gDataSpace, lines, 0, chart, waveform ? gDataSpace->typeMap : 0, waveform, waveform != 0, gDataSpace->unit, element, 0);
    ShowChart(element);
}
struct ChartRing { int total, filled, next; struct I32Array** buffer; };
struct ChartRecord { struct ChartRing shown; int pointSize; short dimensions, firstPoint; void* lock; struct ChartRing fresh; };

/* Lines have no plots until some are drawn. */
static inline int HasRoom(struct ChartRing* ring, const struct ChartRecord* chart)
{
    enum { kChartedValues = 100 };
    if (!ring->buffer) {
        ring->buffer = (struct I32Array**)DSNewHClr(chart->firstPoint + (chart->dimensions == 1 ? kChartedValues * chart->pointSize : 0));
        if (ring->buffer)
            (*ring->buffer)->size[0] = kChartedValues;
    }
    return ring->buffer != 0;
}
/* Each instance of the unit has its own points. */
static inline int PrepareCharts(struct DSHeader* dataSpace, const int* chart, int count)
{
    int error = 0;
    for (; count-- > 0; chart++) {
        struct ChartRecord* record = (struct ChartRecord*)((char*)dataSpace + *chart);
        InitDisposeProtectedStripChartRec(dataSpace, *chart, 1);
        if (!HasRoom(&record->shown, record) || !HasRoom(&record->fresh, record))
            error = kNoMemory;
    }
    return error;
}
static inline void EndCharts(struct DSHeader* dataSpace, const int* chart, int count)
{
    while (count-- > 0)
        InitDisposeProtectedStripChartRec(dataSpace, *chart++, 0);
}

/* The engine sets such flags when the unit gets ready. */
static inline int TakeFlag(int place)
{
    const char isSet = *UNIT_AT(place);
    *UNIT_AT(place) = 0;
    return isSet;
}

/* How the engine gets into the unit. A run that nobody called takes the unit as a caller does, so that it can be stopped;
   in both cases the unit's own element starts the clumps. UnitResume is where a call goes on that was suspended. */
#define UNIT_ENTRY(clumps, calls, methods, charts, signals)                               \
    static struct UnitSignals* SignalsOf(struct DSHeader* dataSpace)              \
    {                                                                             \
        return (struct UnitSignals*)((char*)dataSpace + signals);                 \
    }                                                                             \
    static struct QElement* EndCall(void)                                         \
    {                                                                             \
        return kIsSubroutine ? SubrKQExit(&gDataSpace->entry) : KQExit(&gDataSpace->entry); \
    }                                                                             \
    static ResumePoint StartRun(void)                                             \
    {                                                                             \
        BeginSignals(SignalsOf(gDataSpace));                                      \
        if (kRunsOnce && gDataSpace->entry.caller == &gDataSpace->invariantElement) \
            return RunOnce(gElement = &gDataSpace->entry.callee);                 \
        for (unsigned i = 0; i < sizeof clumps / sizeof clumps[0]; i++)           \
            ((struct QElement*)UNIT_AT(clumps[i].place))->resumePoint = clumps[i].run; \
        gElement = &gDataSpace->entry.callee;                                     \
        if (kIsSubroutine)                                                        \
            return clumps[0].run(gElement);                                       \
        return sizeof clumps ? BecomeClump(UNIT_AT(clumps[0].place), clumps[0].run) : 0; \
    }                                                                             \
    ResumePoint UnitResume(struct QElement* element) { return StartRun(); }       \
    ResumePoint UnitBegin(struct QElement* element)                               \
    {                                                                             \
        struct KQParam* call = CallOfUnit();                                      \
        LinkCalls(calls, sizeof calls / sizeof(struct UnitCallSite));             \
        if (call)                                                                 \
            TakeInputs(call);                                                     \
        if (!call)                                                                \
            return StartRun();                                                    \
        if (IsWatchedCall())                                                      \
            return TellOfCall(kBeginOfCall);                                      \
        const int hasLists = gDataSpace->hasListA | gDataSpace->hasListC;         \
        return hasLists && AskEngine(kTakeInputsOnly) != kCallGoesOn ? LeaveUnit() : StartRun(); \
    }                                                                             \
    ResumePoint UnitEntry(struct QElement* element)                               \
    {                                                                             \
        if (!kIsSubroutine)                                                       \
            return KQEntrance(element, &gDataSpace->entry) ? UnitBegin(element) : 0;\
        gElement->waitedDataSpace = gDataSpace;                                   \
        gElement->savedResumePoint = gElement->resumePoint;                       \
        return AskSubroutine(gElement);                                           \
    }                                                                             \
    static int UnitDispose(struct DSHeader* dataSpace)                            \
    {                                                                             \
        if (dataSpace->initialized) {                                             \
            EndAllSignals(SignalsOf(dataSpace));                                  \
            EndCharts(dataSpace, charts, sizeof charts / sizeof(int));            \
        }                                                                         \
        return NormalKQDisposeProc(dataSpace);                                      \
    }                                                                             \
    static int UnitInit(struct DSHeader* dataSpace)                               \
    {                                                                             \
        const int isReady = dataSpace->initialized;                               \
        int error = NormalKQInitProc(dataSpace);                                  \
        if (isReady || error)                                                     \
            return error;                                                         \
        memset(SignalsOf(dataSpace), 0, sizeof(struct UnitSignals) + (dataSpace->clumpCount + 1) * sizeof(struct ClumpState)); \
        dataSpace->invariantCode = kRunsOnce;                                     \
        for (int i = 0; i < kMeasuredCount; i++)                                  \
            GeneratedCodeProfiler_InitCallback((char*)dataSpace + kMeasured, i);  \
        error = PrepareCharts(dataSpace, charts, sizeof charts / sizeof(int));    \
        if (error)                                                                \
            UnitDispose(dataSpace);                                               \
        return error;                                                             \
    }                                                                             \
    static int UnitReserve(struct DSHeader* dataSpace)                            \
    {                                                                             \
        for (unsigned i = 0; i < sizeof methods / sizeof(int); i++)               \
            *(int*)((char*)dataSpace + methods[i]) = 0;                           \
        const int error = ReserveLinks(dataSpace);                                \
        return error ? error : NormalKQReserveUnReserveProc(dataSpace);           \
    }                                                                             \
    void InitCodePtrs(struct DSHeader* dataSpace)                                 \
    {                                                                             \
        KQNormalInitCProcsHelper(dataSpace);                                             \
        dataSpace->procs[kProcEntry] = (CodeProc)UnitEntry;                       \
        if (!kIsSubroutine)                                                       \
            dataSpace->procs[kProcReset] = (CodeProc)UnitReset;                   \
        dataSpace->procs[kProcInit] = (CodeProc)UnitInit;                         \
        dataSpace->procs[kProcReserveUnreserve] = (CodeProc)UnitReserve;          \
        dataSpace->procs[kProcDispose] = (CodeProc)UnitDispose;                   \
        UNIT_PROCS(dataSpace)                                                     \
    }
