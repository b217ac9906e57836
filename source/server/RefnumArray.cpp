#include "server/RefnumArray.h"

struct RefnumArray {
    int32_t count;
    uint32_t refs[1];
};

MgErr RefnumArrayRelease(OrNull<const UHandle> refs, MgErr (*release)(uint32_t), OrNull<CleanupProc> cleanup)
{
    MgErr first = kNoErr;
    for (int32_t i = 0; refs && i < reinterpret_cast<const RefnumArray*>(*refs)->count; i++) {
        const uint32_t ref = reinterpret_cast<const RefnumArray*>(*refs)->refs[i];
        if (cleanup)
            RTSetCleanupProc(cleanup, reinterpret_cast<void*>(uintptr_t(ref)), kCleanupRemove);
        const MgErr err = release(ref);
        first = first ? first : err;
    }
    return first;
}
