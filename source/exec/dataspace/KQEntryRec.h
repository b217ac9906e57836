/* How callers take turns on a unit: a record inside the header of every data space. Program code in C includes
   this file, too. */
#pragma once
#include "exec/systems/QElement.h"

struct ExecQ;
struct PrEQ;
struct ThMutexRec;

#define kKQEntryRecTag 0x56454E54u /* "VENT"; functions that use the record check it */

struct KQEntryRec {
    struct ThMutexRec* rights;      /* called dsRights: protects entry, reset, and the state of the data space's elements */
    struct ThMutexRec* messageLock; /* called dsMessageLock; null if the unit doesn't need it */
    union {
        struct ExecQ* waitQueue;    /* callers that wait for the unit; protected by rights */
        int32_t* busy;              /* for a subroutine unit: 1 while it runs */
    };
    struct QElement* caller;        /* the caller that has the data space; changed by compare-and-swap */
    struct QElement callee;         /* index kQECallee: runs the unit for its caller */
    struct PrEQ* system;            /* the callee's system, unless the data space has one for each element */
    uint32_t tag;
};

#ifdef __cplusplus
#include "core/MgErr.h"

static_assert(sizeof(KQEntryRec) == 88);

// After an error the record is empty. Call InitKQEntryRec and DisposeKQEntryRec only while no other
// thread uses the record.
[[nodiscard]] MgErr InitKQEntryRec(KQEntryRec* entry, bool withMessageLock, bool isSubroutine);
void DisposeKQEntryRec(KQEntryRec* entry);  // may also be called for an empty record
#endif
