/* What the code of a unit uses outside of it beside the units that it calls: global units, functions of outside libraries, and
   references. UnitCode.h includes this. */
#pragma once

/* The data space of a global unit, where the linker has put it. */
#define GLOBAL_AT(place) (**(struct DSHeader***)UNIT_AT(place))

/* The first part is the engine's ExtFuncRecord, which the linker fills. */
enum LibraryHelper { kReserveHelper, kReleaseHelper, kStopHelper, kLibraryHelpers };
struct OutsideCall {
    void* function;                  /* 0: the library isn't there */
    void* helpers[kLibraryHelpers];  /* 0: it has none */
    int isEngineCalled;
    void* instance;                  /* the library's, for its helpers */
    void *path, *library;
    int result, error, isInside, unused;
    char values[];                   /* that it takes, in 8 bytes each */
};

/* The thread may have gone on with other clumps meanwhile: then this one has been queued, and goes on by itself. */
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

/* The first word is the linker's. */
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

/* Who is made ready to run, and who no longer is; and who is stopped. These have no registers of a clump. */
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
