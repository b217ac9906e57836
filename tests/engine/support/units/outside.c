#include "outside.h"

struct Work {
    struct { int record; void *function, *reserve, *unreserve, *abort; } names;
    struct { int (*function)(int); void* rest[7]; } record;
    int number, result;
};

#define PLACE(pointer) ((int)((char*)(pointer) - (char*)gDataSpace))

/* Called like a C function: the registers aren't ours. */
static int Glue(struct DSHeader* dataSpace)
{
    struct Work* work = *(struct Work**)((char*)dataSpace + PLACE(&block));
    work->result = work->record.function(work->number);
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    void* path = 0;
    struct Work* work = DSNewPClr(sizeof(struct Work));
    block = (unsigned)work;
    work->names.record = PLACE(&work->record);
    work->names.function = Get_function();
    work->number = Get_number();
    FStringToPath(Get_library(), &path);
    int error = ExtFuncDynLibWrapper(path, gDataSpace, PLACE(&work->names));
    if (!error)
        error = ExtFuncWrapper(Glue, 0, Get_noCatch(), gDataSpace, PLACE(element));
    ExtFuncDynLibWrapper(0, gDataSpace, PLACE(&work->names));
    Set_error(error);
    Set_result(work->result);
    Set_quotient(1. / work->number);
    DSDisposePtr(work);
    return RunIsDone();
}
