/* Calls of functions in outside libraries. Names and record lie in a block whose address the unit keeps. */
#pragma once

struct LibraryCall {
    struct { int record; void *function, *reserve, *unreserve, *abort; } names;
    struct { int (*function)(int); void* rest[7]; } record;
};

#define PLACE(pointer) ((int)((char*)(pointer) - (char*)gDataSpace))
/* For code that is called like a C function, where the registers don't lead to the unit's data. */
#define KEPT_BLOCK(dataSpace) (*(void**)((char*)(dataSpace) + PLACE(&block)))
