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

void* RT_ROUTINE(17, 3)(unsigned size);
int RT_ROUTINE(17, 1)(unsigned pointer);
int RT_ROUTINE(1, 11)(const void* name, unsigned* refnum, const DSTM* types, int type);
int RT_ROUTINE(7, 5)(unsigned refnum);
int RT_ROUTINE(7, 9)(unsigned refnum, unsigned event, unsigned short mechanism, unsigned context, const DSTM* types, int type);
int RT_ROUTINE(7, 12)(unsigned refnum, unsigned event, unsigned timeout, const DSTM* types, int type, unsigned* came, unsigned* eventRefnum,
                      struct VisaIOState*);
int RT_ROUTINE(7, 13)(unsigned refnum, void* text, unsigned limit, unsigned* count, struct VisaIOState*, const DSTM* types, int type);
int RT_ROUTINE(7, 14)(unsigned refnum, void* text, unsigned* count, struct VisaIOState*, const DSTM* types, int type);
int RT_ROUTINE(7, 16)(unsigned refnum, unsigned short* status, const DSTM* types, int type);
int RT_ROUTINE(7, 27)(unsigned* refnum, struct QElement*, int fn, int onlyBoards, int* status);
int RT_ROUTINE(7, 44)(unsigned refnum, unsigned accessMode, unsigned timeout, const DSTM* types, int type, unsigned* out, int duplicate);
