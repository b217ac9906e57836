// The target's semaphores. Results are 0, or -1 with one of the errors below in errnoGet().
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

struct Semaphore;
using SEM_ID = Semaphore*;

enum : int32_t {  // options, added up
    kSemQueueFifo = 0,
    kSemQueuePriority = 1,   // the most urgent waiter first
    kSemDeleteSafe = 4,      // mutexes: the owner cannot be deleted
    kSemInversionSafe = 8,   // mutexes: the owner inherits the priority of those who wait
};
enum : int32_t { kSemEmpty = 0, kSemFull = 1 };
enum : int32_t { kWaitForever = -1, kNoWait = 0 };
enum : int32_t {
    kObjIdError = 0x3D0001,       // null, deleted, or not the caller's to give
    kObjUnavailable = 0x3D0002,   // not free, and the caller did not want to wait
    kObjDeleted = 0x3D0003,       // deleted while the caller waited
    kObjTimeout = 0x3D0004,
};

// state: kSemEmpty or kSemFull.
// options: kSemQueueFifo or kSemQueuePriority, and for a mutex those behind them, added up.
SEM_ID semBCreate(int32_t options, int32_t state);  // binary: a signal; null without memory
SEM_ID semMCreate(int32_t options);              // mutual exclusion: its owner may take it again
int32_t semDelete(SEM_ID semaphore);                // who waits gets kObjDeleted

int32_t semTake(SEM_ID semaphore, int32_t ticks);
int32_t semGive(SEM_ID semaphore);
int32_t semFlush(SEM_ID binarySemaphore);  // binary: lets everybody go who waits now, and stays as it is
