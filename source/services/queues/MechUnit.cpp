/*
 * Sets up a unit's buffer with its element type, and gives queues and notifiers their own ways to
 * hand out what they hold.
 */
#include "services/queues/MechUnit.h"

MechUnit::MechUnit(OrNull<JQContext*> owner, std::string_view text, int32_t capacity, int32_t limitOrNone, const TDR& elementType, bool lossy)
    : buffer(capacity, limitOrNone, ElementType(elementType, owner), lossy), context(owner), name(text)
{
}

MgErr QueueUnit::GetAll(const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue, bool keep)
{
    const MgErr err = buffer.GetAll(arrayTypeOrNone, static_cast<UHandle*>(arrayOrValue), keep);
    return err == kBufferEmptyErr ? kNoErr : err;
}

MgErr NotifierUnit::GetAll(const TDR&, OrNull<void*> arrayOrValue, bool keep)
{
    const MgErr err = buffer.Remove(arrayOrValue, keep);
    if (err != kBufferEmptyErr)
        return err;
    // Without this, the caller would take whatever its destination held before for a notification.
    return arrayOrValue ? buffer.Type().Td().ResetToDefaultData(arrayOrValue) : kNoErr;
}
