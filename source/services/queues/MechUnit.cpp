#include "services/queues/MechUnit.h"
#include "core/JQExcept.h"

MechUnit::MechUnit(JQContext* owner, std::string_view text, int32_t initialSpace, int32_t maxSpace, const TDR& elementType, bool lossy)
    : buffer(initialSpace, maxSpace, ElementType(elementType, owner), lossy), context(owner), name(text)
{
    if (const MgErr err = ThMutexCreate(&mutex, nullptr))
        throw JQExcept(err, "Failed create mutex in MechUnit", __FILE__, __LINE__);
}

MechUnit::~MechUnit() { ThMutexDestroy(mutex); }

MgErr QueueUnit::GetAll(const TDR& arrayType, void* destination, bool keep)
{
    const MgErr err = buffer.GetAll(arrayType, static_cast<UHandle*>(destination), keep);
    return err == kBufferEmptyErr ? kNoErr : err;
}

MgErr NotifierUnit::GetAll(const TDR&, void* destination, bool keep)
{
    const MgErr err = buffer.Remove(destination, keep);
    if (err != kBufferEmptyErr)
        return err;
    return destination ? buffer.Type().Td().ResetToDefaultData(destination) : kNoErr;
}
