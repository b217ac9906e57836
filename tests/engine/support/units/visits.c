#include "visits.h"
#include "Libraries.h"

static int Glue(struct DSHeader* dataSpace) { return ((struct LibraryCall*)KEPT_BLOCK(dataSpace))->record.function(0); }

ResumePoint Main(struct QElement* element)
{
    struct StringArray* const all = *Get_libraries();
    void* path = 0;
    int digits = 0;
    struct LibraryCall* const call = RT_ROUTINE(17, 3)(sizeof(struct LibraryCall));
    block = (unsigned)call;
    call->names.record = PLACE(&call->record);
    call->names.function = Get_count();
    call->names.reserve = Get_reserve();
    call->names.unreserve = Get_unreserve();
    for (int i = 0; i < all->size[0]; i++) {
        RT_ROUTINE(13, 7)(all->items[i], &path);
        const int error = RT_ROUTINE(1, 246)(path, gDataSpace, PLACE(&call->names));
        digits = digits * 10 + (error ? 9 : RT_ROUTINE(1, 170)(Glue, 0, 0, gDataSpace, PLACE(element)));
    }
    RT_ROUTINE(1, 246)(0, gDataSpace, PLACE(&call->names));
    Set_counts(digits);
    RT_ROUTINE(17, 1)(call);
    return RunIsDone();
}
