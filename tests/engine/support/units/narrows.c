#include "narrows.h"
#include "Libraries.h"

/* The numbers that the compiler uses, from the engine's ExtFuncParams.h. */
enum { kArrayData = 64, kGuard = 1, kNarrow = 2, kReturned = 4, kSigned = 8, kTextHeader = 4, kArrayHeader = 8, kNarrowSize = 4, kWideSize = 8 };

struct Work {
    struct LibraryCall call;
    unsigned char** text;
    struct I64Array** numbers;
    int writes, result;
};

static int Glue(struct DSHeader* dataSpace)
{
    struct Work* const work = KEPT_BLOCK(dataSpace);
    int (*const function)(void*, void*, int) = (void*)work->call.record.function;
    work->result = function(*work->text + kTextHeader, (*work->numbers)->items, work->writes);
    return 0;
}

static int HandOver(struct Work* work)
{
    const int error = ExtFuncParamSrcGuardWrapper(Get_text(), &work->text, 1, kTextHeader, 1, Get_textKind(), kGuard);
    return error ? error : ExtFuncParamSrcGuardWrapper(Get_numbers(), &work->numbers, 1, kArrayHeader, kWideSize, kArrayData, kNarrow | kGuard);
}

static int TakeBack(struct Work* work)
{
    int damage = ExtFuncParamSrcCheckGuardWrapper(&work->text, 1, kTextHeader, 1, Get_textKind());
    if (!damage)
        damage = ExtFuncParamSrcCheckGuardWrapper(&work->numbers, 1, kArrayHeader, kNarrowSize, kArrayData);
    return damage ? damage : ExtFuncParamSizeWrapper(0, &work->numbers, 1, kArrayHeader, kWideSize, kArrayData, kReturned | kSigned);
}

ResumePoint Main(struct QElement* element)
{
    long long total = 0;
    struct Work* const work = DSNewPClr(sizeof(struct Work));
    block = (unsigned)work;
    work->call.names.record = PLACE(&work->call.record);
    work->call.names.function = Get_function();
    work->writes = Get_writes();
    FStringToPath(Get_library(), &place);
    int error = ExtFuncDynLibWrapper(place, gDataSpace, PLACE(&work->call.names));
    if (!error)
        error = HandOver(work);
    if (!error)
        error = ExtFuncWrapper(Glue, 0, 0, gDataSpace, PLACE(element));
    const int damage = error ? 0 : TakeBack(work);
    for (int i = 0; !error && !damage && i < (*work->numbers)->size[0]; i++)
        total += (*work->numbers)->items[i];
    ExtFuncDynLibWrapper(0, gDataSpace, PLACE(&work->call.names));
    Set_error(error);
    Set_damage(damage);
    Set_result(work->result);
    Set_sum(total);
    DSDisposeHandle(work->text);
    DSDisposeHandle(work->numbers);
    DSDisposePtr(work);
    return RunIsDone();
}
