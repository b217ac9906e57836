/* The code of units that call a function of an outside library, which a path names, with a number. They keep "block" and "place". */
#pragma once
#include "Libraries.h"

struct Work {
    struct LibraryCall call;
    int number, result;
};

static int Glue(struct DSHeader* dataSpace)
{
    struct Work* const work = KEPT_BLOCK(dataSpace);
    work->result = work->call.record.function(work->number);
    return 0;
}

/* Returns 15 if no function is named. */
static int CallOutside(struct LStr** library, struct LStr** function, int number, int noCatch, int* result)
{
    struct Work* work = DSNewPClr(sizeof(struct Work));
    block = (unsigned)work;
    work->call.names.record = PLACE(&work->call.record);
    work->call.names.function = function;
    work->number = number;
    FStringToPath(library, &place);
    int error = ExtFuncDynLibWrapper(place, gDataSpace, PLACE(&work->call.names));
    if (!error)
        error = work->call.record.function ? ExtFuncWrapper(Glue, 0, noCatch, gDataSpace, PLACE(gElement)) : 15;
    ExtFuncDynLibWrapper(0, gDataSpace, PLACE(&work->call.names));
    *result = work->result;
    DSDisposePtr(work);
    return error;
}
