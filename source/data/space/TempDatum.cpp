#include "data/space/TempDatum.h"
#include "core/memory/MemoryManager.h"
#include "types/core/variants/DataDepth.h"
#include "types/kinds/containers/ArrayData.h"
#include <utility>

void TempDatum::Init(const TDR& type, int32_t size)
{
    (void)Release(true);
    m_type = type;
    m_size = size > 0 ? size : type.DataSize();
    if (m_size > kInlineSize) {
        m_data = DSNewPClr(m_size);
    } else {
        ClearMem(m_buffer, m_size);
        m_data = m_buffer;
    }
    if (m_data && TDContainsBoundedOrFixedData(type) && type.InflateDefData(m_data, false, true))
        (void)Release(true);
}

void TempDatum::InitToRead(const TDR& type, uint32_t flatSize)
{
    if (RoomForData(flatSize).Take(RoomOfDefaultValue(*type.GetTDImpPtr())))
        Init(type);
    else
        (void)Release(true);
}

int32_t TempDatum::Release(bool deflate)
{
    if (!m_data)
        return kArgErr;
    void* const data = std::exchange(m_data, nullptr);
    const int32_t released = deflate ? m_type.DeflateData(data, static_cast<uint8_t*>(data) + m_size, true) : 0;
    if (data != m_buffer)
        DSDisposePtr(data);
    return released;
}
