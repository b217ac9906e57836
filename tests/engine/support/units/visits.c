#include "visits.h"

struct Work {
    struct { int record; void *function, *reserve, *unreserve, *abort; } names;
    struct { int (*function)(void); void* rest[7]; } record;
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
    return (*(struct Work**)((char*)dataSpace + PLACE(&block)))->record.function();
}

ResumePoint Main(struct QElement* element)
{
    struct StringArray* const all = *Get_libraries();
    void* path = 0;
    int digits = 0;
    struct Work* const work = RT_ROUTINE(17, 3)(sizeof(struct Work));
    block = (unsigned)work;
    work->names.record = PLACE(&work->record);
    work->names.function = Get_count();
    work->names.reserve = Get_reserve();
    work->names.unreserve = Get_unreserve();
    for (int i = 0; i < all->size[0]; i++) {
        RT_ROUTINE(13, 7)(all->items[i], &path);
        const int error = RT_ROUTINE(1, 246)(path, gDataSpace, PLACE(&work->names));
        digits = digits * 10 + (error ? 9 : RT_ROUTINE(1, 170)(Glue, 0, 0, gDataSpace, PLACE(element)));
    }
    RT_ROUTINE(1, 246)(0, gDataSpace, PLACE(&work->names));
    Set_counts(digits);
    RT_ROUTINE(17, 1)(work);
    return RunIsDone();
}
