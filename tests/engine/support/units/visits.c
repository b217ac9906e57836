#include "visits.h"

struct Work {
    struct { int record; void *function, *reserve, *unreserve, *abort; } names;
    struct { int (*function)(void); void* rest[7]; } record;
};

#define PLACE(pointer) ((int)((char*)(pointer) - (char*)gDataSpace))

/* Called like a C function: the registers aren't ours. */
static int Glue(struct DSHeader* dataSpace)
{
    return (*(struct Work**)((char*)dataSpace + PLACE(&block)))->record.function();
}

ResumePoint Main(struct QElement* element)
{
    struct StringArray* const all = *Get_libraries();
    void* path = 0;
    int digits = 0;
    struct Work* const work = DSNewPClr(sizeof(struct Work));
    block = (unsigned)work;
    work->names.record = PLACE(&work->record);
    work->names.function = Get_count();
    work->names.reserve = Get_reserve();
    work->names.unreserve = Get_unreserve();
    for (int i = 0; i < all->size[0]; i++) {
        FStringToPath(all->items[i], &path);
        const int error = ExtFuncDynLibWrapper(path, gDataSpace, PLACE(&work->names));
        digits = digits * 10 + (error ? 9 : ExtFuncWrapper(Glue, 0, 0, gDataSpace, PLACE(element)));
    }
    ExtFuncDynLibWrapper(0, gDataSpace, PLACE(&work->names));
    Set_counts(digits);
    DSDisposePtr(work);
    return RunIsDone();
}
