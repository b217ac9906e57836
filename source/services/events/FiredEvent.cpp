/*
 * Copies and disposes of the values that events carry, and prints events for debugging. A copy is
 * a block of its own, which DisposeDatum must free with the type that the copy has.
 */
#include "services/events/FiredEvent.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/descriptors/ReleaseData.h"
#include <algorithm>

MgErr NewConvertedCopy(const TDR& type, OrNull<const void*> source, const TDR& copyType, void** copy)
{
    *copy = nullptr;
    if (!source && type.DataSize() > 0)
        return kArgErr;
    // At least one byte is allocated, so that even a type without data yields a block and null can
    // only mean failure. The block is cleared, so disposing of it after a copy that failed halfway
    // meets no stray pointers.
    void* const datum = DSNewPClr(uint32_t(std::max(copyType.DataSize(), 1)));
    if (!datum)
        return kMemErr;
    source = source ? source : datum;  // types without data have no source
    if (const MgErr err = type == copyType ? type.CopyData(source, datum, nullptr, 0) : type.CopyDataConvert(copyType, source, datum, 0)) {
        DisposeDatum(copyType, datum);
        return err;
    }
    *copy = datum;
    return kNoErr;
}

MgErr NewDatumCopy(const TDR& type, OrNull<const void*> source, void** copy) { return NewConvertedCopy(type, source, type, copy); }

void DisposeDatum(const TDR& typeOrNone, OrNull<void*> datum)
{
    if (!datum)
        return;
    // What the datum refers to must be released first, while the block that holds the references
    // still exists.
    ReleaseDatum(typeOrNone, datum);
    DSDisposePtr(datum);
}

void AbstractEvent::Print()
{
    const EventData& data = Data();
    const auto pointer = [](uint32_t value) { return reinterpret_cast<const void*>(uintptr_t(value)); };
    DBG_REPORT(kDPrintf, "\t\t\t\tm_heap = " << pointer(data.m_heap));
    DBG_REPORT(kDPrintf, "\t\t\t\tm_uid = " << DbgFmtHex(data.m_uid));
    DBG_REPORT(kDPrintf, "\t\t\t\tm_flags = " << DbgFmtHex(data.m_flags));
    DBG_REPORT(kDPrintf, "\t\t\t\tm_callback = 0x" << data.m_callback);
    DBG_REPORT(kDPrintf, "\t\t\t\tm_cbarg = " << pointer(data.m_cbarg));
    DBG_REPORT(kDPrintf, "\t\t\t\tm_eSource = " << data.m_eSource);
    DBG_REPORT(kDPrintf, "\t\t\t\tm_eType = " << DbgFmtHex(data.m_eType));
    DBG_REPORT(kDPrintf, "\t\t\t\tm_ref = 0x" << pointer(data.m_ref));
}
