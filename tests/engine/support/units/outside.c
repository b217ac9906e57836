#include "outside.h"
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

ResumePoint Main(struct QElement* element)
{
    void* path = 0;
    struct Work* work = RT_ROUTINE(17, 3)(sizeof(struct Work));
    block = (unsigned)work;
    work->call.names.record = PLACE(&work->call.record);
    work->call.names.function = Get_function();
    work->number = Get_number();
    RT_ROUTINE(13, 7)(Get_library(), &path);
    int error = RT_ROUTINE(1, 246)(path, gDataSpace, PLACE(&work->call.names));
    if (!error)
        error = RT_ROUTINE(1, 170)(Glue, 0, Get_noCatch(), gDataSpace, PLACE(element));
    RT_ROUTINE(1, 246)(0, gDataSpace, PLACE(&work->call.names));
    Set_error(error);
    Set_result(work->result);
    Set_quotient(1. / work->number);
    RT_ROUTINE(17, 1)(work);
    return RunIsDone();
}
