/* Connects a unit's code with global units, functions of outside libraries, and references. UnitCode.h
   includes this file. */
#pragma once

/* The data space of a global unit. The linker has stored its address at this place. */
#define GLOBAL_AT(place) (**(struct DSHeader***)UNIT_AT(place))

/* An outside function: the engine's ExtFuncRecord, which the linker fills. A record for each clump's calls follows. */
enum LibraryHelper { kReserveHelper, kReleaseHelper, kStopHelper, kLibraryHelpers };
struct OutsideFunction {
    void* function;                  /* 0 if the library or the function is missing */
    void* helpers[kLibraryHelpers];  /* 0 for each helper that the library doesn't have */
    int isEngineCalled;
    void* instance;                  /* used by the library's helpers */
    void *path, *library;
    unsigned last, unused;           /* the record of the last call; see OutsideCallOf */
};
struct OutsideCall {
    void* function;
    int result, error, isInside;
    char values[];                   /* the arguments, 8 bytes each */
};
_Static_assert(sizeof(struct OutsideFunction) == kOutsideFunctionSize && sizeof(struct OutsideCall) == kOutsideCallSize, "see Sizes.h");
struct OutsidePlace { int function, callSize; };

static inline struct OutsideCall* OutsideCallAt(struct DSHeader* dataSpace, struct OutsidePlace place, unsigned record)
{
    return (struct OutsideCall*)((char*)dataSpace + place.function + kOutsideFunctionSize + record * place.callSize);
}
static inline struct OutsideCall* NewOutsideCall(struct OutsidePlace place, unsigned record)
{
    ((struct OutsideFunction*)UNIT_AT(place.function))->last = record;
    return OutsideCallAt(gDataSpace, place, record);
}
/* These are functions, because the unit may have kept values called "result" and "error", which are macros. */
static inline int* ResultOfOutsideCall(struct OutsideCall* call) { return &call->result; }
static inline int* ErrorOfOutsideCall(struct OutsideCall* call) { return &call->error; }

/* Calls an outside function. If the thread has continued with other clumps during the call, the engine has
   queued this clump, and it continues without being started here. The engine hands its fourth argument on to enter, which
   can't know the clump otherwise, and finds the clump at the distance from there. */
static inline ResumePoint EnterLibrary(int function, struct OutsideCall* call, int (*enter)(struct OutsideCall*), ResumePoint (*next)(struct QElement*))
{
    enum { kGoesOnByItself = 1, kNoSuchFunction = 15 };
    call->error = kNoSuchFunction;
    call->function = ((struct OutsideFunction*)UNIT_AT(function))->function;
    if (!call->function)
        return next;
    gElement->resumePoint = next;
    call->error = 0;
    call->isInside = 1;
    const int error = ExtFuncWrapper((int (*)(struct DSHeader*))enter, 0, 0, (struct DSHeader*)call, (char*)gElement - (char*)call);
    if (error == kGoesOnByItself)
        return 0;
    call->isInside = 0;
    call->error = error;
    return next;
}

static inline void TellLibrary(struct DSHeader* dataSpace, struct OutsidePlace place, enum LibraryHelper helper)
{
    struct OutsideFunction* function = (struct OutsideFunction*)((char*)dataSpace + place.function);
    if (function->helpers[helper])
        ExtFuncCBWrapper(function->helpers[helper], 0, &function->instance);
}
static inline int IsLibraryBusy(struct DSHeader* dataSpace, struct OutsidePlace place)
{
    unsigned clump = 0;
    while (!OutsideCallAt(dataSpace, place, clump)->isInside)
        if (++clump >= dataSpace->clumpCount)
            return 0;
    return 1;
}

/* The linker fills the word at place; the next word is the reference's number. */
struct StaticReference { int place; unsigned options; };
enum { kStaticReferenceCalls = 0x10000000 };

static inline int ReserveReference(struct DSHeader* dataSpace, const struct StaticReference* reference, int reserves)
{
    unsigned* number = (unsigned*)((char*)dataSpace + reference->place) + 1;
    if (reserves)
        return GetKQRefForStatKQRef(&dataSpace->goElement, reference->place, number, reference->options);
    const unsigned released = *number;
    *number = 0;
    return released ? KQRefDestroyMessage(released) : 0;
}

/* ReserveLinks runs when the unit is made ready to run, and when it no longer is. StopLinks runs when the
   unit is stopped. Neither runs in a clump, so both use dataSpace and not the clump's registers. */
#define UNIT_LINKS(functions, references)                                                              \
    static int ReserveLinks(struct DSHeader* dataSpace)                                                \
    {                                                                                                  \
        const int reserves = dataSpace->reservationCount != 0;                                         \
        int error = 0;                                                                                 \
        for (unsigned i = 0; i < sizeof functions / sizeof(struct OutsidePlace); i++)                  \
            TellLibrary(dataSpace, functions[i], reserves ? kReserveHelper : kReleaseHelper);          \
        for (unsigned i = 0; i < sizeof references / sizeof(struct StaticReference); i++) {            \
            const int itsError = ReserveReference(dataSpace, &references[i], reserves);                \
            error = error ? error : itsError;                                                          \
        }                                                                                              \
        return error;                                                                                  \
    }                                                                                                  \
    static void StopLinks(struct DSHeader* dataSpace)                                                  \
    {                                                                                                  \
        for (unsigned i = 0; i < sizeof functions / sizeof(struct OutsidePlace); i++)                  \
            if (IsLibraryBusy(dataSpace, functions[i]))                                                     \
                TellLibrary(dataSpace, functions[i], kStopHelper);                                     \
    }
