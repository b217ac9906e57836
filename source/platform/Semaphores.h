// The target's semaphores. Functions return 0, or -1 with one of the errors listed here in errnoGet().
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

struct Semaphore;
using SEM_ID = Semaphore*;

enum : int32_t {  // options, added up
    kSemQueueFifo = 0,
    kSemQueuePriority = 1,   // the most urgent waiting task gets it first
    kSemDeleteSafe = 4,      // for mutexes: the owner can't be deleted
    kSemInversionSafe = 8,   // for mutexes: the owner inherits the priority of waiting tasks
};
enum : int32_t { kSemEmpty = 0, kSemFull = 1 };
enum : int32_t { kWaitForever = -1, kNoWait = 0 };
enum : int32_t {
    kObjIdError = 0x3D0001,       // null or deleted, or the caller doesn't own it
    kObjUnavailable = 0x3D0002,   // taken, and the caller didn't want to wait
    kObjDeleted = 0x3D0003,       // deleted while the caller waited
    kObjTimeout = 0x3D0004,
};

// Options are added up: kSemQueueFifo or kSemQueuePriority, and for a mutex also kSemDeleteSafe and
// kSemInversionSafe. state is kSemEmpty or kSemFull.
SEM_ID semBCreate(int32_t options, int32_t state);  // binary semaphore, for signals; null if memory runs out
SEM_ID semMCreate(int32_t options);              // mutex; its owner may take it again
int32_t semDelete(SEM_ID semaphore);                // waiting tasks get kObjDeleted

int32_t semTake(SEM_ID semaphore, int32_t ticks);
int32_t semGive(SEM_ID semaphore);
int32_t semFlush(SEM_ID binarySemaphore);  // wakes all tasks that wait for a binary semaphore; doesn't change its state
