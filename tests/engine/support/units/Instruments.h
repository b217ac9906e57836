/* How clumps use instruments: the engine's routines, and what a transfer that goes on beside them is asked by. */
#pragma once

struct VisaIOState {
    int status;
    unsigned mode, pending, deadline;
};
enum { kIOWaits, kIOStarts, kIOPolls, kIOAborts };
enum { kWithdraw, kAcquire, kRelease };  /* a turn */
enum { kGranted, kQueued };
enum { kServiceRequest = 0x3FFF200B, kQueuesEvents = 1 };  /* an event, and how it comes */

typedef struct LStr** String;

