#include "visits.h"
#include "Libraries.h"

static int Glue(struct DSHeader* dataSpace) { return ((struct LibraryCall*)KEPT_BLOCK(dataSpace))->record.function(0); }

ResumePoint Main(struct QElement* element)
{
    struct StringArray* const all = *Get_libraries();
    int digits = 0;
    struct LibraryCall* const call = DSNewPClr(sizeof(struct LibraryCall));
    block = (unsigned)call;
    call->names.record = PLACE(&call->record);
    call->names.function = Get_count();
    call->names.reserve = Get_reserve();
    call->names.unreserve = Get_unreserve();
    for (int i = 0; i < all->size[0]; i++) {
        FStringToPath(all->items[i], &place);
        const int error = ExtFuncDynLibWrapper(place, gDataSpace, PLACE(&call->names));
        digits = digits * 10 + (error ? 9 : ExtFuncWrapper(Glue, 0, 0, gDataSpace, PLACE(element)));
    }
    ExtFuncDynLibWrapper(0, gDataSpace, PLACE(&call->names));
    Set_counts(digits);
    DSDisposePtr(call);
    return RunIsDone();
}
