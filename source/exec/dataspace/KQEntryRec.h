/* How callers take turns on a unit: a record inside every data space's header. Program code in C includes this too. */
#pragma once
#include "exec/systems/QElement.h"

struct ExecQ;
struct PrEQ;
struct ThMutexRec;

#define kKQEntryRecTag 0x56454E54u /* "VENT": its users check it */

struct KQEntryRec {
    struct ThMutexRec* rights;      /* dsRights: entry, reset, and the state of the data space's elements */
    struct ThMutexRec* messageLock; /* dsMessageLock; null where the unit needs none */
    union {
        struct ExecQ* waitQueue;    /* callers that wait for the unit; under rights */
        int32_t* busy;              /* of a subroutine unit: 1 while it runs */
    };
    struct QElement* caller;        /* who holds the data space; changed by compare-and-swap */
    struct QElement callee;         /* QE 3: runs the unit for its caller */
    struct PrEQ* system;            /* that the callee runs on, unless the data space has one for each element */
    uint32_t tag;
};

#ifdef __cplusplus
#include "core/MgErr.h"

static_assert(sizeof(KQEntryRec) == 88);

// Anything but kNoErr leaves an empty record. Nobody else knows the record yet, or any more.
[[nodiscard]] MgErr InitKQEntryRec(KQEntryRec* entry, bool withMessageLock, bool isSubroutine);
void DisposeKQEntryRec(KQEntryRec* entry);  // an empty one too
#endif
