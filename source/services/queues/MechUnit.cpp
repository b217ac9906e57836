#include "services/queues/MechUnit.h"

MechUnit::MechUnit(OrNull<JQContext*> owner, std::string_view text, int32_t capacity, QueueBound limitOrNone, const TDR& elementType, bool lossy)
    : buffer(capacity, limitOrNone, ElementType(elementType, owner), lossy), context(owner), name(text)
{
}

MgErr QueueUnit::GetAll(const TDR& arrayTypeOrNone, OrNull<void*> destination, bool keep)
{
    const MgErr err = buffer.GetAll(arrayTypeOrNone, static_cast<UHandle*>(destination), keep);
    return err == kBufferEmptyErr ? kNoErr : err;
}

MgErr NotifierUnit::GetAll(const TDR&, OrNull<void*> destination, bool keep)
{
    const MgErr err = buffer.Remove(destination, keep);
    if (err != kBufferEmptyErr)
        return err;
    return destination ? buffer.Type().Td().ResetToDefaultData(destination) : kNoErr;
}
