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
    struct Work* work = DSNewPClr(sizeof(struct Work));
    block = (unsigned)work;
    work->call.names.record = PLACE(&work->call.record);
    work->call.names.function = Get_function();
    work->number = Get_number();
    FStringToPath(Get_library(), &path);
    int error = ExtFuncDynLibWrapper(path, gDataSpace, PLACE(&work->call.names));
    if (!error)
        error = ExtFuncWrapper(Glue, 0, Get_noCatch(), gDataSpace, PLACE(element));
    ExtFuncDynLibWrapper(0, gDataSpace, PLACE(&work->call.names));
    Set_error(error);
    Set_result(work->result);
    Set_quotient(1. / work->number);
    DSDisposePtr(work);
    return RunIsDone();
}
