/* Connects a unit's code with global units, functions of outside libraries, and references. UnitCode.h
   includes this file. */
#pragma once

/* The data space of a global unit. The linker has stored its address at this place. */
#define GLOBAL_AT(place) (**(struct DSHeader***)UNIT_AT(place))

/* A call of an outside function. The first members are the engine's ExtFuncRecord, which the linker fills. */
enum LibraryHelper { kReserveHelper, kReleaseHelper, kStopHelper, kLibraryHelpers };
struct OutsideCall {
    void* function;                  /* 0 if the library or the function is missing */
    void* helpers[kLibraryHelpers];  /* 0 for each helper that the library doesn't have */
    int isEngineCalled;
    void* instance;                  /* used by the library's helpers */
    void *path, *library;
    int result, error, isInside, unused;
    char values[];                   /* the arguments, 8 bytes each */
};

/* These are functions, because the unit may have kept values called "result" and "error", which are macros. */
static inline int* ResultOfOutsideCall(int place) { return &((struct OutsideCall*)UNIT_AT(place))->result; }
static inline int* ErrorOfOutsideCall(int place) { return &((struct OutsideCall*)UNIT_AT(place))->error; }

/* Calls an outside function. If the thread has continued with other clumps during the call, the engine has
   queued this clump, and it continues without being started here. */
static inline ResumePoint EnterLibrary(struct OutsideCall* call, int (*enter)(struct DSHeader*), ResumePoint (*next)(struct QElement*))
{
    enum { kGoesOnByItself = 1, kNoSuchFunction = 15 };
    call->error = kNoSuchFunction;
    if (!call->function)
        return next;
    gElement->resumePoint = next;
    call->error = 0;
    call->isInside = 1;
    const int error = ExtFuncWrapper(enter, 0, 0, gDataSpace, (char*)gElement - (char*)gDataSpace);
    if (error == kGoesOnByItself)
        return 0;
    call->isInside = 0;
    call->error = error;
    return next;
}

static inline void TellLibrary(struct OutsideCall* call, enum LibraryHelper helper)
{
    if (call->helpers[helper])
        ExtFuncCBWrapper(call->helpers[helper], 0, &call->instance);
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
        for (unsigned i = 0; i < sizeof functions / sizeof(int); i++)                                  \
            TellLibrary((struct OutsideCall*)((char*)dataSpace + functions[i]), reserves ? kReserveHelper : kReleaseHelper); \
        for (unsigned i = 0; i < sizeof references / sizeof(struct StaticReference); i++) {            \
            const int itsError = ReserveReference(dataSpace, &references[i], reserves);                \
            error = error ? error : itsError;                                                          \
        }                                                                                              \
        return error;                                                                                  \
    }                                                                                                  \
    static void StopLinks(struct DSHeader* dataSpace)                                                  \
    {                                                                                                  \
        for (unsigned i = 0; i < sizeof functions / sizeof(int); i++) {                                \
            struct OutsideCall* call = (struct OutsideCall*)((char*)dataSpace + functions[i]);         \
            if (call->isInside)                                                                        \
                TellLibrary(call, kStopHelper);                                                        \
        }                                                                                              \
    }
