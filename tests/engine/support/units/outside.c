#include "outside.h"

struct Work {
    struct { int record; void *function, *reserve, *unreserve, *abort; } names;
    struct { int (*function)(int); void* rest[7]; } record;
    int number, result;
};

void* RT_ROUTINE(17, 3)(unsigned size);
int RT_ROUTINE(17, 1)(void* pointer);
int RT_ROUTINE(13, 7)(void* text, void** path);
int RT_ROUTINE(1, 246)(void* path, struct DSHeader*, int names);
int RT_ROUTINE(1, 170)(int (*glue)(struct DSHeader*), int, int noCatch, struct DSHeader*, int element);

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
    struct Work* work = RT_ROUTINE(17, 3)(sizeof(struct Work));
    block = (unsigned)work;
    work->names.record = PLACE(&work->record);
    work->names.function = Get_function();
    work->number = Get_number();
    RT_ROUTINE(13, 7)(Get_library(), &path);
    int error = RT_ROUTINE(1, 246)(path, gDataSpace, PLACE(&work->names));
    if (!error)
        error = RT_ROUTINE(1, 170)(Glue, 0, 0, gDataSpace, PLACE(element));
    RT_ROUTINE(1, 246)(0, gDataSpace, PLACE(&work->names));
    Set_error(error);
    Set_result(work->result);
    RT_ROUTINE(17, 1)(work);
    return RunIsDone();
}
