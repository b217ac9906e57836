/* Calls of functions in outside libraries. Names and record lie in a block whose address the unit keeps. */
#pragma once

struct LibraryCall {
    struct { int record; void *function, *reserve, *unreserve, *abort; } names;
    struct { int (*function)(int); void* rest[7]; } record;
};

void* RT_ROUTINE(17, 3)(unsigned size);
int RT_ROUTINE(17, 1)(void* pointer);
int RT_ROUTINE(13, 7)(void* text, void** path);
int RT_ROUTINE(1, 246)(void* path, struct DSHeader*, int names);
int RT_ROUTINE(1, 170)(int (*glue)(struct DSHeader*), int, int noCatch, struct DSHeader*, int element);

#define PLACE(pointer) ((int)((char*)(pointer) - (char*)gDataSpace))
/* In code that is called like a C function: the registers aren't ours. */
#define KEPT_BLOCK(dataSpace) (*(void**)((char*)(dataSpace) + PLACE(&block)))
