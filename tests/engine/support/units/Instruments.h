/* How clumps use instruments: the engine's routines, and the requests to a transfer that goes on while the clump runs. */
#pragma once

struct VisaIOState {
    int status;
    unsigned mode, pending, deadline;
};
enum { kIOWaits, kIOStarts, kIOPolls, kIOAborts };
enum { kWithdraw, kAcquire, kRelease };  /* what a clump does with its turn */
enum { kGranted, kQueued };
enum { kServiceRequest = 0x3FFF200B, kQueuesEvents = 1 };  /* an event, and how the engine gets it */

typedef struct LStr** String;

