/*
 * Numbers written descriptors from 0, one index for equal ones, and encodes sizes and indices in 2
 * or 4 bytes.
 */
#include "types/core/saved/TDDataWriter.h"
#include "core/DebugStream.h"

int32_t TDDataWriter::GetTypeIndex(const TDImp* td) const
{
    const auto found = m_types.find(td);
    return found == m_types.end() ? -1 : found->second;
}

MgErr TDDataWriter::AddType(const TDImpPtr& td, OrNull<int32_t*> index)
{
    if (!td)
        return kArgErr;
    const auto entry = m_types.try_emplace(td, GetNumTypes()).first;
    if (index)
        *index = entry->second;
    return kNoErr;
}

uint32_t TDDataWriter::WriteVariableSizeField(int32_t value)
{
    if (value < 0) {
        DBG_REPORT(kDWarn, "Exceeded limits of TDDataWriter::WriteVariableSizeField");
        SetError(kArgErr);
    }
    // The top bit marks the long form: 0x7FFF takes 2 bytes, while 0x8000 is written as
    // 0x80008000.
    return GetVariableSizeFieldSize(value) == 2 ? WriteI16(value) : WriteU32(0x80000000 | value);
}
