/* Everything that the code of a unit can use, apart from its own data, which the unit's own header declares.
   The engine runs a clump from its start to its return. A clump that waits or computes for long must return
   in between.

   The code calls all other services of the engine as routines, by their names. unitfile/Routines.h declares
   them; the build generates it from the tables in source/app/callbacks. Parameters and results are explained
   where the engine declares the routine, for example in services/queues/Queues.h for QueueEnqueue.
   unitfile/Queues.h has all that queues need. Only routines for numbers have no names (see
   source/gencode/callbacks). The code declares these itself: void RT_ROUTINE(5, 24)(const double* x, double*
   result); */
#pragma once
#include "exec/CompiledCode.h"
#include "exec/DivisionByZero.h"
#include "exec/dataspace/DSHeader.h"
#include "unitfile/Routines.h"
#include "unitfile/Sizes.h"

#define UNIT_AT(offset) ((char*)gDataSpace + (offset))

/* For functions whose result says where the clump continues. The calling function must return it, otherwise
   the wait or the call is lost. */
#define MUST_BE_RETURNED __attribute__((warn_unused_result))
/* For functions that don't run in clumps. They take less memory and lie together, as loading a unit runs little else
   of its code. */
#define RARELY_RUNS __attribute__((cold, unused))

/* A text. It is used through a handle: "(*word)->str" has (*word)->cnt characters. A null handle is an empty text. */
struct LStr { int cnt; char str[]; };
struct PathRef;
struct JqVariant;
struct ClassValue;

/* Arrays are used through handles: a "DBL[]" is a struct DBLArray**, a "String[,]" a struct StringArray2**. A
   null handle is an empty array. */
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
struct ComplexDBL { double real, imaginary; };  /* also used for "ComplexEXT", because an "EXT" is a double */
struct FixedPoint { long long value; unsigned char overflowed; };
ARRAYS_OF(EXT, double)
ARRAYS_OF(ComplexSGL, struct ComplexSGL)
ARRAYS_OF(ComplexDBL, struct ComplexDBL)
ARRAYS_OF(ComplexEXT, struct ComplexDBL)

/* An event structure: the occurrence that wakes it, and its cases. */
struct EventCase { int result; unsigned code[2], source, type, flags, item, codeToo, key; };
struct EventCases { int count; struct EventCase cases[]; };
struct EventNode {
    unsigned occurrence;
    struct EventCases** cases;
    unsigned code[3];
    void (*done)(void*);
    void* argument;
};

struct TimeStamp { long long seconds; unsigned long long fraction; };  /* seconds since 1904 */
struct Error { unsigned char status; int code; struct LStr** source; };
struct Waveform { struct TimeStamp t0; double dt; struct DBLArray** y; struct Error error; struct JqVariant* attributes; };
struct DigitalTable { struct U32Array** transitions; struct U8Array2** data; };
struct DigitalWaveform { struct TimeStamp t0; double dt; struct DigitalTable y; struct Error error; struct JqVariant* attributes; };
ARRAYS_OF(TimeStamp, struct TimeStamp)
ARRAYS_OF(Error, struct Error)
ARRAYS_OF(Waveform, struct Waveform)
ARRAYS_OF(DigitalTable, struct DigitalTable)
ARRAYS_OF(DigitalWaveform, struct DigitalWaveform)

/* The functions of the C library that are available. */
void* memcpy(void* to, const void* from, unsigned size);
void* memset(void* to, int byte, unsigned size);
double sqrt(double x), exp(double x), log(double x), log10(double x), sin(double x), cos(double x);
double floor(double x), ceil(double x), rint(double x), pow(double x, double y), fmod(double x, double y), atan2(double y, double x);
#define pow(x, y) __builtin_pow(x, y)  /* which needs no call for a square */

/* MilliSecs() counts milliseconds from an arbitrary moment before the start, and wraps every 49 days.
   TimeInSecs() counts seconds since 1904. */
static inline double Random(void)  /* returns a number from 0 up to, but not including, 1 */
{
    double value;
    RandomGen(&value);
    return value;
}

/* The compiler calls this when an integer is about to be divided by zero. */
void __ubsan_handle_divrem_overflow_abort(struct DivisionPlace* place, unsigned dividend, unsigned divisor)
{
    gElement->savedResumePoint = place;
    gElement->codeWord = kDividesByZero;
    __builtin_trap();
}

static inline int IsSubroutine(void);  /* whether this unit is one */
/* How the code is written: see "written" in Description.h. */
enum WayOfCode { kRunsInCallee = 1, kTellsOfCalls = 2, kTakesNoShortCuts = 4, kEntersByRecord = 8 };
static inline int IsWritten(enum WayOfCode way);

struct UnitClump {
    int place;
    ResumePoint (*run)(struct QElement*);
};

/* Prints a line for the person who started the engine: Print("%d left of %H", count, word); %H is a String. */
#define Print DBPrintf

/* The engine's functions that take a C text also accept a String. */
struct GivenText { const char* start; int length; };
/* Returns a String as a C text, for functions that read it: Length(CText(word)). It is valid until the String changes. */
static inline const char* CText(struct LStr** text)
{
    if (!text)
        return "";
    (*text)->str[(*text)->cnt] = 0;  /* there is room for it. A text that was shortened may still have a letter there */
    return (*text)->str;
}
static inline struct GivenText GivenString(struct LStr** text) { return text ? (struct GivenText){(*text)->str, (*text)->cnt} : (struct GivenText){""}; }
static inline struct GivenText GivenChars(const char* text)
{
    int length = 0;
    while (text && text[length])
        length++;
    return (struct GivenText){text, length};
}
#define TEXT_OF(text) TEXT_OR_VOID(text, GivenChars, GivenChars)
#define TEXT_OR_VOID(text, FromVoid, FromConst) \
    _Generic((text), struct LStr**: GivenString, void*: FromVoid, const void*: FromConst, default: GivenChars)(text)
#define TextLength(text) GivenLength(TEXT_OR_VOID(text, GivenString, GivenString))
static inline int GivenLength(struct GivenText text) { return text.length; }

/* SetText(&word, "fast"); replaces the characters of a kept text, also by a part of the same text. */
#define SetText(to, text) SetTextTo(to, TEXT_OF(text))
static inline struct LStr** SetTextTo(struct LStr*** to, struct GivenText text)
{
    if (*to && text.start >= (**to)->str && text.start <= (**to)->str + (**to)->cnt) {
        memmove((**to)->str, text.start, text.length);
        (**to)->cnt = text.length;
        (**to)->str[text.length] = 0;
        return *to;
    }
    if (FlatHandleResize(1, sizeof(struct LStr), to, text.length, 1))
        return *to;  /* there is no memory for the new text */
    (**to)->cnt = text.length;
    memcpy((**to)->str, text.start, text.length);
    return *to;
}

/* LHStrCmp(word, "fast") returns 0 for equal texts, and a negative number if the first one comes first. LHStrCaseCmp ignores the case of
   letters. A void* is a String here, but a const void* is the address of one, which functions for sorting get. */
#define LHStrCmp(one, other) CompareTexts(TEXT_TO_COMPARE(one), TEXT_TO_COMPARE(other), PtrLenStrCmp)
#define LHStrCaseCmp(one, other) CompareTexts(TEXT_TO_COMPARE(one), TEXT_TO_COMPARE(other), PtrLenStrCaseCmp)
#define TEXT_TO_COMPARE(text) TEXT_OR_VOID(text, GivenString, GivenElement)
struct GivenText GivenElement(const void* text)
    __attribute__((error("this compares the addresses of texts. Write int ByText(struct LStr*** a, struct LStr*** b) { return LHStrCmp(*a, *b); }")));
static inline int CompareTexts(struct GivenText one, struct GivenText other, int (*compare)(const char*, int, const char*, int))
{
    return one.start && other.start ? compare(one.start, one.length, other.start, other.length) : one.length - other.length;
}

/* QSort2((*levels)->items, count, 8, 8, ByLevel); sorts elements of 8 bytes. The compiler can check neither sizes that are known only when
   the program runs nor a void*. */
#define QSort2(items, count, size, distance, compare)                                                                                      \
    ({                                                                                                                                     \
        _Static_assert(MAY_BE_SIZE(size, items) && MAY_BE_SIZE(distance, items),                                                           \
                       "both sizes must be that of an element. For the rows of a DBL[,] both are (*table)->size[1] * 8");                  \
        _Static_assert(POINTS_TO(items, void) || IS_OF_TYPE(compare, void*) || GETS(compare, void) || GETS(compare, __typeof__(*(items))), \
                       "the function gets the addresses of two elements. For texts write "                                                 \
                       "int ByText(struct LStr*** a, struct LStr*** b) { return LHStrCmp(*a, *b); }");                                     \
        QSort2(items, count, size, distance, compare);                                                                                     \
    })
#define MAY_BE_SIZE(number, items) \
    (!IS_CONSTANT(number) || POINTS_TO(items, void) || __builtin_choose_expr(IS_CONSTANT(number), number, 0) == sizeof *(items))
#define IS_CONSTANT(number) (sizeof *(1 ? (void*)(long)((number) * 0L) : (int*)1) == sizeof(int))  /* a null constant takes the other side's type */
#define GETS(function, Type) (IS_OF_TYPE(function, int (*)(Type*, Type*)) || IS_OF_TYPE(function, int (*)(const Type*, const Type*)))
#define POINTS_TO(pointer, Type) __builtin_types_compatible_p(__typeof__(*(pointer)), Type)
#define IS_OF_TYPE(value, Type) __builtin_types_compatible_p(__typeof__(1 ? (value) : (value)), Type)

/* CHECK_KEPT(&word); goes before code that uses the value later, when the calling function has ended. The
   compiler then rejects a variable of that function. */
void UseLater(void) __attribute__((error("a variable of the function is gone when this value is used; it must be a kept value")));
#define CHECK_KEPT(address) (__builtin_object_size((const void*)(address), 0) == (__SIZE_TYPE__)-1 ? (void)0 : UseLater())

/* CopyValue(best, now); copies a value, and returns 0 or an error code. "best" is a kept value, a field of one
   or an element of an array. Don't write "best = now" for texts and arrays: both values would share them.
   The names of variables in these macros are long, since a shorter one could also be in the author's code, and hide it. */
#define CopyValue(to, from)                                                                         \
    ({                                                                                              \
        __typeof__(to) valueToCopy_ = (from);                                                       \
        CHECK_KEPT(&(to));                                                                          \
        if (TYPE_WITH_HANDLES(to) == kHasNoHandles && __builtin_classify_type(to) == kIsPointer)    \
            UseOtherType();                                                                         \
        CopyValueAs(TYPE_WITH_HANDLES(to), &valueToCopy_, &(to), sizeof valueToCopy_);              \
    })
enum { kHasNoHandles = -1, kIsPointer = 5 };
void UseOtherType(void) __attribute__((error("CopyValue copies only types that a value of the unit has")));
static inline int CopyValueAs(int type, const void* from, void* to, int size)
{
    if (type != kHasNoHandles)
        return CopyDataDSTM(gDataSpace->typeMap, type, from, to, 0);
    memcpy(to, from, size);
    return 0;
}

/* ResizeArray(&numbers, 5); gives a kept array five elements, and ResizeArray(&table, 2, 5) two rows of five. New
   elements are 0 or empty. An array without elements isn't null then. Returns 0, or an error code if there is no memory. */
#define ResizeArray(array, ...)                                                                                            \
    ({                                                                                                                     \
        const int newSizes_[] = {__VA_ARGS__}, *atNewSizes_ = newSizes_;                                                   \
        _Static_assert(sizeof newSizes_ == sizeof (**(array))->size, "the array has another number of dimensions");        \
        ResizeArrayAs(array, sizeof newSizes_ / sizeof(int), __builtin_offsetof(__typeof__(***(array)), items),            \
                      sizeof (**(array))->items[0], TYPE_OF_NEW((**(array))->items[0]), &atNewSizes_);                     \
    })
static inline int ResizeArrayAs(void* array, int dimensions, int firstItem, int itemSize, int itemType, const int** sizes)
{
    const int error = itemType == kHasNoHandles ? FlatArrayResize(itemSize, firstItem, dimensions, array, sizes)
                                                : ArrayResizeDSTM(gDataSpace->typeMap, itemType, dimensions, array, sizes);
    return error || *(void**)array ? error : FlatHandleResize(itemSize, firstItem, array, 0, 1);
}

enum { kTheNewest = 2, kEvenUnwatched = 3 };

static inline void FreeValue(int type, void* value, int size) { DeflateDataDSTM(gDataSpace->typeMap, type, value, (char*)value + size); }

/* Returns whether a user has set the input on the panel since the run began, and no caller gave a value. */
static inline int IsSetOnPanel(int pointer, int value, int status)
{
    return *(char**)UNIT_AT(pointer) == UNIT_AT(value) && ((volatile struct FPDCOStatus*)UNIT_AT(status))->changedOnPanel;
}

/* -- Inputs that are a single handle: texts and arrays. All clumps read the value with which the run began, and none
   replaces it. When a clump reads the input after the panel has set a new value, it gets a copy of its own, which remains
   valid until the clump reads a newer one in a later function. */
typedef int (*PanelHook)(struct DSHeader*, void*);
struct PanelText { int element, type, pointer, value, status, copies; PanelHook hookOrNone; };
static const struct PanelText* PanelTexts(int* count);
struct TextCopies {
    unsigned changes;  /* how often clumps have seen that the panel had set a new value in this run */
    struct TextCopy {
        void* value;
        unsigned change;  /* the number of changes before it was copied; 0 if the clump has no copy */
        unsigned isRead;  /* whether the clump's present function has read the input */
    } clumps[];  /* the last one is for code that doesn't run in a clump */
};

/* The clump's resume point while a function runs that has read such an input. When the function ends, the
   clump gets another resume point or starts again, which shows that the value is no longer in use. If the
   function had set a resume point before it read the input, the clump continues there. */
static ResumePoint IsInFunction(struct QElement* element)
{
    ResumePoint (*next)(struct QElement*) = (ResumePoint (*)(struct QElement*))gElement->savedResumePoint;
    gElement->resumePoint = next;
    return next(gElement);
}
static inline unsigned ClumpNumber(void)  /* returns clumpCount if the code isn't running in one of the unit's clumps */
{
    const unsigned number = ((unsigned)gElement - (unsigned)gDataSpace->clumps) / sizeof(struct QElement);
    return number < gDataSpace->clumpCount ? number : gDataSpace->clumpCount;
}
static inline struct TextCopies* CopiesOf(const struct PanelText* text) { return (struct TextCopies*)UNIT_AT(text->copies); }
static inline struct TextCopy* OwnCopyOf(const struct PanelText* text) { return &CopiesOf(text)->clumps[ClumpNumber()]; }

/* Returns the number of changes, including one that no clump has seen yet. Each clump marks a change as its own, counts it,
   and only then takes the mark away: if it is interrupted in between, others count the change once more, but never miss it. */
static inline unsigned CountTextChanges(const struct PanelText* text)
{
    enum { kFirstMark = 2, kMarks = 254 };
    unsigned char *changed = &((struct FPDCOStatus*)UNIT_AT(text->status))->changedOnPanel, mark = kFirstMark + ClumpNumber() % kMarks;
    unsigned* changes = &CopiesOf(text)->changes;
    if (__atomic_load_n(changed, __ATOMIC_SEQ_CST)) {
        __atomic_store_n(changed, mark, __ATOMIC_SEQ_CST);
        __atomic_add_fetch(changes, 1, __ATOMIC_SEQ_CST);
        __atomic_compare_exchange_n(changed, &mark, 0, 0, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);  /* unless the panel has set another value */
    }
    return __atomic_load_n(changes, __ATOMIC_SEQ_CST);
}
static inline void CopyNewestText(const struct PanelText* text, struct TextCopy* copy)
{
    void* newest = 0;
    const unsigned changes = CountTextChanges(text);
    copy->isRead = 1;  /* not later, because the hook may read the input itself */
    if (copy->change == changes)
        return;
    InflateDefDataDSTM(gDataSpace->typeMap, text->type, &newest);  /* values of a fixed size are copied only into memory of that size */
    if (ReadDCOTransferData(gDataSpace, text->element, &newest, kTheNewest, 0, 0)) {
        FreeValue(text->type, &newest, sizeof newest);
        return;  /* without memory for the copy, the clump's next function tries again */
    }
    if (text->hookOrNone)
        text->hookOrNone(gDataSpace, &newest);
    FreeValue(text->type, &copy->value, sizeof copy->value);
    copy->value = newest;
    copy->change = changes;
}
static inline void BeginUseOfTexts(void)
{
    int count;
    const struct PanelText* text = PanelTexts(&count);
    for (; count--; text++)
        OwnCopyOf(text)->isRead = 0;
    gElement->savedResumePoint = gElement->resumePoint;
    gElement->resumePoint = (void*)IsInFunction;
}
static inline void* TextFromPanel(const struct PanelText* text)
{
    void** value = *(void***)UNIT_AT(text->pointer);
    if ((char*)value != UNIT_AT(text->value))
        return *value;  /* the unit's caller gave this value */
    if (gElement->resumePoint != (void*)IsInFunction)
        BeginUseOfTexts();
    struct TextCopy* copy = OwnCopyOf(text);
    if (!copy->isRead)
        CopyNewestText(text, copy);
    return copy->change ? copy->value : *value;
}
/* Runs at the begin of each run, for which the engine has taken the panel's values. */
static inline void FreeCopiesOfTexts(void)
{
    int count;
    const struct PanelText* text = PanelTexts(&count);
    for (; count--; text++) {
        struct TextCopies* copies = CopiesOf(text);
        for (unsigned i = 0; copies->changes && i <= gDataSpace->clumpCount; i++) {
            FreeValue(text->type, &copies->clumps[i].value, sizeof copies->clumps[i].value);
            copies->clumps[i] = (struct TextCopy){0};
        }
        copies->changes = 0;
    }
}

/* -- Who owns a handle. Each one in kept values and in the values of calls has a place there; those of inputs belong to the
   caller, the panel, or the clump's copy. */
static const int* OwnedHandles(int* count);
static const int* FixedArrays(int* count);  /* those of a fixed size, which stay there: the code relies on their elements */
struct GivenHandle { int pointer, place; };  /* the pointer to an input's value, and the handle's place in the value */
static const struct GivenHandle* GivenHandles(int* count);
struct HandleOfType { int type, place, handleType, isFixed; };  /* a handle in the values of a type, by TYPE_WITH_HANDLES */
static const struct HandleOfType* HandlesOfTypes(int* count);

static inline int IsFromInput(const void* handle)
{
    int count;
    const struct GivenHandle* given = GivenHandles(&count);
    for (; count--; given++)
        if (*(void**)(*(char**)UNIT_AT(given->pointer) + given->place) == handle)
            return 1;
    const struct PanelText* text = PanelTexts(&count);
    for (; count--; text++)
        if (OwnCopyOf(text)->value == handle)
            return 1;
    return 0;
}
static inline int IsFixedArray(const void* handle)
{
    int count;
    const int* place = FixedArrays(&count);
    while (count--)
        if (*(void**)UNIT_AT(*place++) == handle)
            return 1;
    return 0;
}
/* Another clump may be storing a new handle there. */
static inline void ForgetHandle(void* handle)
{
    int count;
    const int* place = OwnedHandles(&count);
    for (; count--; place++) {
        void **owner = (void**)UNIT_AT(*place), *owned = handle;
        if (__atomic_load_n(owner, __ATOMIC_RELAXED) == handle)  /* most places have another one, and exchanges are slow */
            __atomic_compare_exchange_n(owner, &owned, 0, 0, __ATOMIC_RELAXED, __ATOMIC_RELAXED);
    }
}
/* Prepares a value for an output, which takes over its handles: they become null where the unit owned them. Handles from an
   input and arrays of a fixed size remain there, and the output gets copies. It also gets one of a handle that the value has twice. */
static inline void TakeOverHandles(int type, void* value)
{
    int count;
    const struct HandleOfType *const rows = HandlesOfTypes(&count), *row = rows;
    for (; count--; row++) {
        void **place = (void**)((char*)value + row->place), *handle;
        if (row->type != type || !(handle = *place))
            continue;
        int hasOtherOwner = IsFromInput(handle) || IsFixedArray(handle);
        for (const struct HandleOfType* former = row; former > rows && (--former)->type == type;)
            hasOtherOwner |= *(void**)((char*)value + former->place) == handle;
        if (hasOtherOwner) {
            *place = 0;
            CopyValueAs(row->handleType, &handle, place, sizeof handle);
        }
        ForgetHandle(handle);
    }
}
/* Stores new handles in an output and frees the old ones. Two clumps may do so at the same time; each old
   handle is freed exactly once. */
static inline void PutHandles(int type, void* output, const void* value, int size)
{
    void* former[size / sizeof(void*)];
    for (int i = 0; i < size / (int)sizeof(void*); i++)
        former[i] = __atomic_exchange_n((void**)output + i, ((void**)value)[i], __ATOMIC_ACQ_REL);
    FreeValue(type, former, size);
}

/* These functions use the unit's own procedures, which follow what the description says about the terminal. */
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

/* Show an output on panels, which get a copy of the value. */
static inline void ShowCopy(int element, const void* value) { WriteDCOTransferData(gDataSpace, element, value, kEvenUnwatched, 0, 0, 0); }
static inline void ShowOutput(int element, const void* value) { WriteFlatTransferData(gDataSpace, element, value, 0, 0); }
/* Returns whether the thread may continue with another clump at once. Otherwise it must return to the
   engine's loop, which checks whether other clumps are waiting for their turn. */
static inline int MayGoOnHere(void) { return *gSliceCounter && !gIsObserved && !IsWritten(kTakesNoShortCuts); }
/* Starts a clump. Call it last, before an element returns 0: it also tells the profiler that the element has
   stopped. */
static inline void StartClumpAndEnd(void* clump) { CondSchedClmp(clump, -1, 1, 1, gElement); }
/* Starts a clump, and continues with it on this thread at once unless the time slice is over. */
static inline ResumePoint BecomeClump(void* place, ResumePoint (*run)(struct QElement*))
{
    enum { kWaitsForOthers, kGoesOnHere };
    struct QElement* clump = place;
    if (MayGoOnHere() && clump->shortCount == 1) {  /* the clump waits for nothing else */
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
    gElement->shortCount = 2;  /* so that the clump isn't started now, but is ready for the next run */
    StartClumpAndEnd(gElement);
}

/* Returns whether the unit is being stopped; its clumps must then end soon. A subroutine is stopped when the
   first of its callers that isn't a subroutine is. */
static inline int IsBeingStopped(void)
{
    const struct QElement* clump = gElement;
    while (IsSubroutine() && clump->dataSpace->isSubroutine && clump->dataSpace->entry.caller)
        clump = clump->dataSpace->entry.caller;
    return ((volatile struct QElement*)clump)->isBeingStopped;
}
/* The same for the unit's own code. A call that the clump makes although it knows of the stop is reported: see RefuseCall. */
static void NoteKnownStop(void);
static inline int IsStopped(void)
{
    const int isStopped = IsBeingStopped();
    if (isStopped && !IsSubroutine())
        NoteKnownStop();
    return isStopped;
}

/* -- Calls of other units. The record of a call contains the addresses of the values: inputs are read there,
   and outputs written. */

/* Each clump has its own record for each line "call" in the description. */
static inline struct KQParam* BeginCall(int record, int count)
{
    struct KQParamTable* call = (struct KQParamTable*)UNIT_AT(record);
    call->tag = kKQParamTableTag;
    call->count = count;
    gElement->paramTable = call;
    return (struct KQParam*)(call + 1);
}

/* Starts the called unit, which the clump has acquired. It runs at once only if the function that called this
   one is the engine's loop. Otherwise this thread would later have to return through the caller's code, which
   may already be closed by then. */
static inline MUST_BE_RETURNED ResumePoint BeginCalleesRun(struct DSHeader* callee)
{
    ResumePoint (*begin)(struct QElement*) = (ResumePoint (*)(struct QElement*))callee->entryAddress;
    gRunning = &callee->entry.callee;
    if (!MayGoOnHere() || *(char**)gStack != gLoopFrame) {
        gHasCalled = !IsWritten(kTakesNoShortCuts);
        return begin;
    }
    gDataSpace = callee;
    gElement = &callee->entry.callee;
    return begin(gElement);
}

/* Copies the value that a called unit has for an unwired input. The unit's procedure does that, because a panel or
   a host may be setting a new value. */
static inline int CopyCalleesValue(struct DSHeader* callee, const struct FPDCOInfoTableEntry* input, void* copy)
{
    typedef int (*Copy)(struct DSHeader*, const struct FPDCOInfoTableEntry*, const void*, void*);
    return ((Copy)callee->procs[kProcCopy])(callee, input, (char*)callee + input->dataOffset, copy);
}
static inline void CopyCalleesInput(struct DSHeader* callee, int terminal, void* copy)
{
    enum { kConnectors = 128 };  /* the elements of all further terminals have none, but are in the same order */
    const struct FPDCOInfoTableEntry* element = (struct FPDCOInfoTableEntry*)((char*)callee + callee->fpElementTable);
    for (int i = 0; i < callee->fpElementCount; i++, element++)
        if ((terminal < kConnectors ? element->connNum : i) == terminal && !element->isIndicator)
            CopyCalleesValue(callee, element, copy);
}

/* For unwired terminals of a call. The called unit uses its own value, or a copy in the caller if the call
   would take the value away. */
enum { kInCallee = 0x10000000, kCopyOfCallees = 0x20000000, kCalleeMayChangeIt = 0x80000000u, kCalleeReadsIt = 0x40000000 };
static __attribute__((noinline)) void UseCalleesValues(struct DSHeader* callee)
{
    struct KQParamTable* table = gElement->paramTable;
    struct KQParam *call = (struct KQParam*)(table + 1), *own = (struct KQParam*)(callee->paramTable + 1);
    for (int i = 0; callee->paramTable && i < table->count; i++) {
        const unsigned size = own[i].size & 0x7FFFFFF;
        if (call[i].size & kCopyOfCallees) {
            CopyCalleesInput(callee, i, call[i].value);
            call[i].size = kCalleeMayChangeIt | size;
        } else if (call[i].size & kInCallee) {
            call[i] = (struct KQParam){own[i].value, kInCallee | kCalleeReadsIt | size};
        }
    }
}

/* The engine refuses the calls of a stopped clump. In place of the call's record, the clump then has this empty one. */
static const struct KQParamTable kRefusedCall = {.tag = kKQParamTableTag};
static void RefuseCall(void);
/* "if (CallError())" in the function that runs after a call: returns 0, or 1039 if the unit never ran, because the calling
   clump had been stopped. Its outputs are then those of an earlier call. */
static inline int CallError(void)
{
    enum { kWasStopped = 1039 };
    return gElement->paramTable == &kRefusedCall ? kWasStopped : 0;
}

/* Acquires the called unit for the clump. If the clump has to wait or to change threads, this function runs
   again afterwards. It isn't inlined, so that its stack frame is gone when the unit starts. */
static __attribute__((noinline)) ResumePoint TakeUnit(struct QElement* element)
{
    enum { kIsQueued, kMayNot, kIsBusy, kHasInputs };  /* results of AcquireDSStaticProc that aren't a unit */
    struct DSHeader* callee = gElement->waitedDataSpace;
    gElement->resumePoint = TakeUnit;
    callee = AcquireDSStaticProc(callee, gElement, 0, callee->clonePool ? kCallPooled : kCallSerial);
    if ((unsigned)callee == kIsQueued)
        return 0;  /* another thread may already run the clump */
    if ((unsigned)callee == kIsBusy)
        return TakeUnit;
    gElement->waitedDataSpace = 0;
    gElement->resumePoint = gElement->savedResumePoint;
    if ((unsigned)callee > kHasInputs)
        return BeginCalleesRun(callee);
    if ((unsigned)callee == kMayNot)
        RefuseCall();
    return gElement->resumePoint;
}

/* Returns whether the unit can run on the caller's thread. Units for another execution system, and units
   without code that stand for others, run in their own clump while the caller waits. */
static inline int RunsWhereCalled(const struct DSHeader* callee)
{
    const int takesTurns = callee->subKQCallClass >= kCallReentrant && callee->subKQCallClass <= kCallPooled && !IsWritten(kEntersByRecord);
    return takesTurns && callee->prefEClass == -1 && callee->lookupPriority <= gDataSpace->lookupPriority;
}

/* For a unit that doesn't run where it is called. The engine enters it in the call's record when it begins to run. */
static ResumePoint LeaveCallElsewhere(struct QElement* element);
static void BeginCallElsewhere(struct DSHeader* callee, ResumePoint (*next)(struct QElement*));

/* Runs the unit, and then next. The calling function must return the result at once, because the clump may
   already run on another thread. */
static inline MUST_BE_RETURNED ResumePoint EnterDataSpace(struct DSHeader* callee, ResumePoint (*next)(struct QElement*))
{
    if (RunsWhereCalled(callee)) {
        gElement->waitedDataSpace = callee;
        gElement->savedResumePoint = next;
        return TakeUnit(gElement);
    }
    BeginCallElsewhere(callee, next);
    callee = PooledKQEntrance(gElement, &callee->entry);
    return callee ? callee->entryAddress : 0;
}

/* The data space of a method that a clump has called, or of a unit with a pool, so that the clump counts as busy and the call is stopped together
   with it. */
#define METHOD_OF(clump) (((volatile struct QElement*)(clump))->codeWords[1])
static ResumePoint LeaveMethod(struct QElement* element);
static inline MUST_BE_RETURNED ResumePoint CallAsMethod(struct DSHeader* callee, ResumePoint (*next)(struct QElement*))
{
    gElement->codeWord = (unsigned)next;
    METHOD_OF(gElement) = (unsigned)callee;
    return EnterDataSpace(callee, LeaveMethod);
}
static inline MUST_BE_RETURNED ResumePoint EnterUnit(int place, ResumePoint (*next)(struct QElement*))
{
    struct DSHeader* callee = **(struct DSHeader***)UNIT_AT(place);
    return callee->clonePool ? CallAsMethod(callee, next) : EnterDataSpace(callee, next);
}

/* Calls a subroutine. If it is busy, tries again after a millisecond. */
static ResumePoint AskSubroutine(struct QElement* element)
{
    struct DSHeader* callee = gElement->waitedDataSpace;
    enum { kIsSkipped = -1 };
    gElement->resumePoint = gElement->savedResumePoint;
    if (!IsBeingStopped()) {
        const int entrance = SubrKQEntrance(gElement, &callee->entry);
        return entrance == kIsSkipped ? gElement->resumePoint : entrance ? callee->entryAddress : AskSubroutine;
    }
    gElement->state = gElement->index < kQEFirstClump ? kQEBusy : kQEIdle;
    RefuseCall();
    return gElement->resumePoint;
}
/* Takes a subroutine that is free, as SubrKQEntrance does while no observer follows the clumps. Returns 0 if it is
   busy. */
static inline int TakeFreeSubroutine(struct DSHeader* callee)
{
    struct KQParamTable* call = gElement->paramTable;
    if (gIsObserved || IsWritten(kTakesNoShortCuts) || __atomic_exchange_n(callee->entry.busy, 1, __ATOMIC_RELAXED))
        return 0;
    __atomic_thread_fence(__ATOMIC_ACQUIRE);  /* an acquiring exchange is much slower */
    if (!call->unit && !call->observerWord)
        call->unit = callee->unit;
    gElement->runner = callee->entry.callee.runner = gContext;
    callee->entry.system = gSystem;
    callee->entry.caller = gElement;
    callee->running = callee->callerRecord = 1;
    if (!gSubroutineCaller)
        gSubroutineCaller = gElement;
    return 1;
}
/* Gives the subroutine back to its caller, as SubrKQExit does. Returns 0 if the engine has to do that. */
static inline int FreeSubroutine(struct QElement* caller)
{
    struct KQEntryRec* entry = &gDataSpace->entry;
    if (gIsObserved || IsWritten(kTakesNoShortCuts) || caller->state == kQEEndsWithCall)
        return 0;
    gRunning = caller;
    __atomic_store_n(&gDataSpace->running, 0, __ATOMIC_RELEASE);  /* not earlier: see IsClumpBusy */
    entry->callee.runner = 0;
    entry->caller = 0;
    if (gSubroutineCaller == caller)
        gSubroutineCaller = 0;
    __atomic_store_n(entry->busy, 0, __ATOMIC_RELEASE);
    return 1;
}
/* Returns whether nothing waits for the thread or its loop. The first two values are 0 or 1. */
static inline int NobodyWaits(void) { return *gSliceCounter & gKeepsReady && !((unsigned)gReady | gWaiting); }
/* Continues the caller of a subroutine, without the loop if that isn't needed and if no stack frame is left that belongs
   to the subroutine: see BeginCalleesRun. This function needs no frame of its own for that. */
static __attribute__((noinline)) ResumePoint GoOnWithCaller(struct QElement* caller)
{
    ResumePoint (*next)(struct QElement*) = (ResumePoint (*)(struct QElement*))caller->resumePoint;
    if (gStack != gLoopFrame || !NobodyWaits()) {
        gHasCalled = 1;
        return next;
    }
    gDataSpace = caller->dataSpace;
    gElement = caller;
    return next(caller);
}

/* Calls a subroutine. The loop isn't needed to start it if no stack frame is left that belongs to the caller: see
   BeginCalleesRun. This function needs no frame of its own for that. */
static __attribute__((noinline)) ResumePoint EnterSubroutineAt(struct DSHeader* callee, ResumePoint (*next)(struct QElement*))
{
    if (IsBeingStopped() || !TakeFreeSubroutine(callee)) {
        gElement->waitedDataSpace = callee;
        gElement->savedResumePoint = next;
        return AskSubroutine(gElement);
    }
    ResumePoint (*begin)(struct QElement*) = (ResumePoint (*)(struct QElement*))callee->entryAddress;
    gElement->resumePoint = next;
    gRunning = &callee->entry.callee;
    if (gStack != gLoopFrame) {
        gHasCalled = 1;
        return begin;
    }
    gDataSpace = callee;
    gElement = &callee->entry.callee;
    gElement->resumePoint = begin;  /* as the loop does: see IsInFunction */
    return begin(gElement);
}
static inline MUST_BE_RETURNED ResumePoint EnterSubroutine(int place, ResumePoint (*next)(struct QElement*))
{
    return EnterSubroutineAt(**(struct DSHeader***)UNIT_AT(place), next);
}

/* A value of a class: the data of all its levels, ancestors first, and a pointer to the class. */
struct ClassValue { char* data; char* cls; };

/* Returns the terminals in the record of the current call of this unit, or null if no other unit called it. */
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
/* Sets the place to which the engine copies an output at the end of the run. If the caller doesn't want the
   output, this is the unit's own place. */
static inline void TakePlaceOfOutput(const struct KQParam* param, void* pointer, void* panelValue)
{
    *(void**)pointer = param->value && !param->size ? param->value : panelValue;
}
static inline int HasSameBytes(const char* one, const char* other, int size)
{
    while (size && *one++ == *other++)
        size--;
    return !size;
}
/* Sets an output that shares an input's memory. In most cases it is the same value, changed in place. */
static inline void PutInPlace(int type, void* place, void* value, int size)
{
    if (HasSameBytes(place, value, size))
        return;
    if (type != kHasNoHandles) {
        TakeOverHandles(type, value);
        FreeValue(type, place, size);
    }
    memcpy(place, value, size);
}

/* An output that the run hasn't set is 0 or empty for the caller, or has the default that the description gives it. The unit keeps its former value, which panels may show. */
#define IS_SET(status) (((struct FPDCOStatus*)UNIT_AT(status))->isSetByCode)
#define IS_CALLERS(to, from) ((to) && (void*)(to) != (void*)(from))  /* an output that isn't wired stays in the unit */
#define GIVE_OUTPUT(Type, to, from, status, setDefault) \
    if ((to) && IS_SET(status))                         \
        *(Type*)(to) = *(Type*)(from);                  \
    else if (IS_CALLERS(to, from))                      \
        setDefault;
/* Exchanges the values, so that the caller and the unit still own one value each. */
#define SWAP_OUTPUT(Type, to, from, status, setDefault) \
    if ((to) && IS_SET(status)) {                       \
        Type old = *(Type*)(to);                        \
        *(Type*)(to) = *(Type*)(from);                  \
        *(Type*)(from) = old;                           \
    } else if (IS_CALLERS(to, from)) {                  \
        setDefault;                                     \
    }

static void TakeInputs(struct KQParam* call);
static void GiveOutputs(struct KQParam* call);
static struct QElement* EndCall(void);

/* Item number i of a view with one dimension. */
#define ITEM(view, i) (*(__typeof__((view)->items))((char*)(view)->items + (i) * (view)->of[0].stride))

/* Returns a view of the input: the caller's value, or else the panel's newest. */
static inline const void* ViewOf(int element, int pointer, int value, int status)
{
    if (!CallOfUnit() && ((volatile struct FPDCOStatus*)UNIT_AT(status))->changedOnPanel)
        CopyFromPanel(element, UNIT_AT(value));
    return *(void**)UNIT_AT(pointer);
}
/* Sets the view of an array, which is stored after the pointer. */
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

/* Clumps that run at the same time use separate records for the same call. After a call, its outputs are read
   from the record of the clump that made it. A clump that made no such call reads the record of another one
   that did. */
static inline int HasMadeCall(unsigned clump, unsigned call) { return CallsOf(clump)[call / 32] >> call % 32 & 1; }
static inline unsigned OwnCallRecord(unsigned call)
{
    const unsigned clump = ClumpNumber(), record = clump < gDataSpace->clumpCount ? clump : 0;
    CallsOf(record)[call / 32] |= 1u << call % 32;
    return record;
}
static inline unsigned CallRecordOf(unsigned call)
{
    const unsigned own = ClumpNumber(), count = gDataSpace->clumpCount;
    unsigned caller = own < count ? own : 0;
    for (unsigned i = 0; i < count && !HasMadeCall(caller, call); i++)
        if (HasMadeCall(i, call))
            caller = i;
    return caller;
}
/* Other clumps read the last call of all, also in later runs: it may have opened something for them. */
static inline struct OutsideCall* OutsideCallOf(struct OutsidePlace place, unsigned call)
{
    const unsigned clump = ClumpNumber(), own = clump < gDataSpace->clumpCount ? clump : 0;
    return OutsideCallAt(gDataSpace, place, HasMadeCall(own, call) ? own : ((struct OutsideFunction*)UNIT_AT(place.function))->last);
}
/* Copies the debugger's settings for a call from the first clump's record, the only one that debuggers know. */
static inline void TakeWishes(int record, int first) { ((struct KQParamTable*)UNIT_AT(record))->flags = ((struct KQParamTable*)UNIT_AT(first))->flags; }

static ResumePoint LeaveCall(void)
{
    struct QElement* caller = gDataSpace->entry.caller;
    if (IsSubroutine() && FreeSubroutine(caller))
        return GoOnWithCaller(caller);
    caller = EndCall();
    return (unsigned)caller > 1 ? caller->resumePoint : 0;
}
static ResumePoint LeaveUnit(void)
{
    if (CallOfUnit())
        return LeaveCall();
    struct QElement* caller = EndCall();
    return (unsigned)caller > 1 ? gDataSpace->procs[kProcRun](gDataSpace, caller) : 0;
}

static ResumePoint EndRun(struct QElement* element);
static int HasSeveralClumps(void);

/* Ends the run. The last clump of a run must return the result, also when it is stopped; other clumps return
   0. If others still run, the run ends after them, and only once. */
static inline MUST_BE_RETURNED ResumePoint RunIsDone(void)
{
    struct KQParam* call = CallOfUnit();
    if (HasSeveralClumps()) {
        struct QElement* ending = 0;
        const int isFirstTry = __atomic_compare_exchange_n(&SignalsOf(gDataSpace)->ending, &ending, gElement, 0, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
        if (!isFirstTry && ending != gElement)
            return 0;  /* that clump ends the run */
        if (!MayEndRun(isFirstTry))
            return WaitForBusyClumps(EndRun);
        LeaveTimerOfEnd(SignalsOf(gDataSpace));
    }
    if (SignalsOf(gDataSpace)->endOfRun)
        SignalsOf(gDataSpace)->endOfRun(SignalsOf(gDataSpace));
    if (call)
        GiveOutputs(call);
    if (call && IsWatchedCall())
        return TellOfCall(kPanelMayClose);
    if (gDataSpace->hasListC && gDataSpace->entry.caller != &gDataSpace->invariantElement)
        AskEngine(kShowOutputs);
    return call ? LeaveCall() : LeaveUnit();
}

/* Ends a clump. Every clump returns this if it isn't known which one ends last; running counts the clumps
   that haven't ended. The run must not end before all of them: a clump left behind would no longer be told to
   stop, and would use memory that has been freed. */
static inline MUST_BE_RETURNED ResumePoint ClumpIsDone(int* running)
{
    EndClump();
    const int left = __atomic_sub_fetch(running, 1, __ATOMIC_ACQ_REL);
    if (left < 0)
        Print("ClumpIsDone: the value wasn't set to the number of clumps");
    return left > 0 ? 0 : RunIsDone();
}

static ResumePoint EndRun(struct QElement* element) { return RunIsDone(); }

/* Error codes for StopWith. kNoMemory is the most common. */
enum { kNoMemory = 2, kHasOtherTerminals = 1031 };

/* "return StopWith(error, node);" ends the run with an error that is attributed to this node. */
static inline MUST_BE_RETURNED ResumePoint StopWith(int error, int node)
{
    enum { kErrorStop = 22 };
    int record[4] = {0, (int)((char*)EndRun - (char*)gDataSpace->codeBase), error, node};
    gElement->savedResumePoint = record;
    gElement->stage = kErrorStop;
    return gDataSpace->procs[kProcRun](gDataSpace, gElement);
}

static ResumePoint LeaveMethod(struct QElement* element)
{
    ResumePoint (*next)(struct QElement*) = (ResumePoint (*)(struct QElement*))gElement->codeWord;
    METHOD_OF(gElement) = 0;
    return next(gElement);
}

/* Finds the unit that implements a method for the class of the value. The method's number is the same for as
   long as the caller is ready to run, so it is looked up once and stored in *known. If a class has no method
   with that number, it is looked up again, so that the error names the method. */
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
        error = kHasOtherTerminals;  /* the method was changed after the caller was built */
    if (error)
        return StopWith(error, 0);
    UseCalleesValues(callee);
    gElement->codeWord = (unsigned)next;
    METHOD_OF(gElement) = (unsigned)callee;
    return callee->isSubroutine ? EnterSubroutineAt(callee, LeaveMethod) : EnterDataSpace(callee, LeaveMethod);
}

#include "unitfile/VariableCode.h"

/* Stops a called unit when its caller is stopped. */

static inline void PassReset(struct DSHeader* stopped, struct DSHeader* callee)
{
    CodeProc reset = callee && callee->procs ? callee->procs[kProcReset] : 0;  /* null if its code is damaged */
    if (reset && IsWritten(kRunsInCallee))
        reset(callee, &stopped->entry.callee);
    for (unsigned clump = 0; reset && clump < stopped->clumpCount; clump++)
        reset(callee, &stopped->clumps[clump]);
}

static int ReserveLinks(struct DSHeader* dataSpace);
static void StopLinks(struct DSHeader* dataSpace);

static RARELY_RUNS struct DSHeader* UnitReset(struct DSHeader* dataSpace, struct QElement* element)
{
    struct DSHeader* stopped = RemQEKQEntry(element, &dataSpace->entry);  /* may be another instance of the unit */
    if (!stopped || !stopped->initialized)
        return stopped;
    StopLinks(stopped);
    const struct DSInit* init = (const struct DSInit*)(stopped + 1);
    struct DSHeader** const* call = (struct DSHeader** const*)((char*)stopped + init->callOffsets);
    for (int i = 0; i < init->callOffsetCount; i++, call += 2)
        PassReset(stopped, *call ? **call : 0);
    for (unsigned clump = 0; clump < stopped->clumpCount; clump++)
        PassReset(stopped, (struct DSHeader*)METHOD_OF(&stopped->clumps[clump]));
    if (IsWritten(kRunsInCallee))
        PassReset(stopped, (struct DSHeader*)METHOD_OF(&stopped->entry.callee));
    return stopped;
}

/* -- Charts. A chart is a ring buffer with the last values of an output. Its lock exists while the data space
   is ready to run. */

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
static inline void DrawWaveform(int waveform, int element, int chart, const void* value)
{
    WriteNonFlatVectChartHistoryData(gDataSpace, value, 1, chart, gDataSpace->typeMap, waveform, gDataSpace->unit, element, 0);
    ShowChart(element);
}
/* Draws rows of numbers, or an array of waveforms as a single row. waveform is the type of a waveform, or 0
   for numbers. */
static inline void DrawLines(int waveform, int element, int chart, const void* lines)
{
    Write2DStripChartHistoryData(gDataSpace, lines, 0, chart, waveform ? gDataSpace->typeMap : 0, waveform, waveform != 0, gDataSpace->unit, element, 0);
    ShowChart(element);
}
struct ChartRing { int total, filled, next; struct I32Array** buffer; };
struct ChartRecord { struct ChartRing shown; int pointSize; short dimensions, firstPoint; void* lock; struct ChartRing fresh; };

/* Allocates the ring buffer. For a chart with several plots it is empty until the first values are drawn. */
static inline int HasChartRing(struct ChartRing* ring, const struct ChartRecord* chart)
{
    enum { kChartedValues = 100 };
    if (!ring->buffer) {
        ring->buffer = (struct I32Array**)DSNewHClr(chart->firstPoint + (chart->dimensions == 1 ? kChartedValues * chart->pointSize : 0));
        if (ring->buffer)
            (*ring->buffer)->size[0] = kChartedValues;
    }
    return ring->buffer != 0;
}
/* Each instance of the unit has its own charts. */
static inline int PrepareCharts(struct DSHeader* dataSpace, const int* chart, int count)
{
    int error = 0;
    for (; count-- > 0; chart++) {
        struct ChartRecord* record = (struct ChartRecord*)((char*)dataSpace + *chart);
        InitDisposeProtectedStripChartRec(dataSpace, *chart, 1);
        if (!HasChartRing(&record->shown, record) || !HasChartRing(&record->fresh, record))
            error = kNoMemory;
    }
    return error;
}
static inline void EndCharts(struct DSHeader* dataSpace, const int* chart, int count)
{
    while (count-- > 0)
        InitDisposeProtectedStripChartRec(dataSpace, *chart++, 0);
}

/* Returns a flag and clears it. The engine sets these flags when the unit is made ready to run. */
static inline int TakeFlag(int place)
{
    const char isSet = *UNIT_AT(place);
    *UNIT_AT(place) = 0;
    return isSet;
}

/* The functions by which the engine enters the unit. If no other unit called it, the run acquires the unit in
   the same way as a caller, so that it can be stopped. In both cases the unit's own element starts the
   clumps. A suspended call continues at UnitResume. */
#define UNIT_ENTRY(clumps, calls, methods, charts, signals)                               \
    static inline int IsSubroutine(void) { return kIsSubroutine; }                \
    static struct UnitSignals* SignalsOf(struct DSHeader* dataSpace)              \
    {                                                                             \
        return (struct UnitSignals*)((char*)dataSpace + signals);                 \
    }                                                                             \
    static struct QElement* EndCall(void)                                         \
    {                                                                             \
        return kIsSubroutine ? SubrKQExit(&gDataSpace->entry) : KQExit(&gDataSpace->entry); \
    }                                                                             \
    static ResumePoint StartUnitRun(void)                                        \
    {                                                                             \
        BeginSignals(SignalsOf(gDataSpace));                                      \
        FreeCopiesOfTexts();                                                      \
        if (kRunsOnce && gDataSpace->entry.caller == &gDataSpace->invariantElement) \
            return RunOnce_(gElement = &gDataSpace->entry.callee);                \
        gElement = &gDataSpace->entry.callee;                                     \
        if (kIsSubroutine)                                                        \
            return clumps[0].run(gElement);                                       \
        if (sizeof clumps) /* the others may still have to leave a wait of the former run */ \
            ((struct QElement*)UNIT_AT(clumps[0].place))->resumePoint = clumps[0].run; \
        if (sizeof clumps && IsWritten(kRunsInCallee)) {                          \
            gElement->resumePoint = clumps[0].run;  /* see IsInFunction */        \
            return clumps[0].run(gElement);                                       \
        }                                                                         \
        return sizeof clumps ? BecomeClump(UNIT_AT(clumps[0].place), clumps[0].run) : 0; \
    }                                                                             \
    ResumePoint UnitResume(struct QElement* element) { return StartUnitRun(); }  \
    ResumePoint UnitBegin(struct QElement* element)                               \
    {                                                                             \
        struct KQParam* call = CallOfUnit();                                      \
        LinkCalls(calls, sizeof calls / sizeof(struct UnitCallSite));             \
        if (call)                                                                 \
            TakeInputs(call);                                                     \
        if (!call)                                                                \
            return StartUnitRun();                                               \
        if (IsWatchedCall())                                                      \
            return TellOfCall(kBeginOfCall);                                      \
        const int hasLists = gDataSpace->hasListA | gDataSpace->hasListC;         \
        return hasLists && AskEngine(kTakeInputsOnly) != kCallGoesOn ? LeaveUnit() : StartUnitRun(); \
    }                                                                             \
    ResumePoint UnitEntry(struct QElement* element)                               \
    {                                                                             \
        if (!kIsSubroutine)                                                       \
            return KQEntrance(element, &gDataSpace->entry) ? UnitBegin(element) : 0;\
        gElement->waitedDataSpace = gDataSpace;                                   \
        gElement->savedResumePoint = gElement->resumePoint;                       \
        return AskSubroutine(gElement);                                           \
    }                                                                             \
    static RARELY_RUNS int UnitDispose(struct DSHeader* dataSpace)                \
    {                                                                             \
        DisposeVariables(dataSpace);                                              \
        if (dataSpace->initialized) {                                             \
            EndAllSignals(SignalsOf(dataSpace), dataSpace->clumpCount);           \
            EndCharts(dataSpace, charts, sizeof charts / sizeof(int));            \
        }                                                                         \
        return NormalKQDisposeProc(dataSpace);                                      \
    }                                                                             \
    static RARELY_RUNS int UnitInit(struct DSHeader* dataSpace)                   \
    {                                                                             \
        if (dataSpace->initialized)                                               \
            return 0;                                                             \
        dataSpace->invariantCode = kRunsOnce;                                     \
        int error = NormalKQInitProc(dataSpace);                                  \
        if (error)                                                                \
            return error;                                                         \
        for (int i = 0; i < kMeasuredCount; i++)                                  \
            GeneratedCodeProfiler_InitCallback((char*)dataSpace + kMeasured_, i); \
        error = PrepareCharts(dataSpace, charts, sizeof charts / sizeof(int));    \
        if (error) {                                                              \
            EndCharts(dataSpace, charts, sizeof charts / sizeof(int));            \
            NormalKQDisposeProc(dataSpace);                                       \
        }                                                                         \
        return error;                                                             \
    }                                                                             \
    static int UnitReserve(struct DSHeader* dataSpace)                            \
    {                                                                             \
        for (unsigned i = 0; i < sizeof methods / sizeof(int); i++)               \
            *(int*)((char*)dataSpace + methods[i]) = 0;                           \
        const int error = ReserveLinks(dataSpace);                                \
        return error ? error : NormalKQReserveUnReserveProc(dataSpace);           \
    }                                                                             \
    RARELY_RUNS void InitCodePtrs(struct DSHeader* dataSpace)                     \
    {                                                                             \
        KQNormalInitCProcsHelper(dataSpace);                                             \
        dataSpace->procs[kProcEntry] = (CodeProc)UnitEntry;                       \
        if (!kIsSubroutine)                                                       \
            dataSpace->procs[kProcReset] = (CodeProc)UnitReset;                   \
        if (kRunsOnce || kMeasuredCount || sizeof charts)                         \
            dataSpace->procs[kProcInit] = (CodeProc)UnitInit;                     \
        dataSpace->procs[kProcReserveUnreserve] = (CodeProc)UnitReserve;          \
        if (sizeof charts)                                                        \
            dataSpace->procs[kProcDispose] = (CodeProc)UnitDispose;               \
        UNIT_PROCS(dataSpace)                                                     \
        ClearSignals(SignalsOf(dataSpace), sizeof clumps / sizeof clumps[0]);     \
    }

/* A function's result says how the clump continues. The compiler refuses calls that lose it, also of functions that the unit's own
   code defines. */
#define ResumePoint __attribute__((warn_unused_result)) ResumePoint
