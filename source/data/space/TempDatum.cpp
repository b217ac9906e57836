/*
 * Holds one datum, in the inline buffer or in a heap block, and releases it together with what it
 * refers to. Init and Read both release the old datum first, and Read fills the datum that Init
 * made. m_data is null whenever there is no datum.
 */
#include "data/space/TempDatum.h"
#include "core/memory/MemoryManager.h"
#include "data/space/FlatString.h"
#include "types/core/variants/DataDepth.h"
#include "types/kinds/containers/ArrayData.h"
#include <utility>

void TempDatum::Init(const TDR& type, int32_t sizeOrDefault)
{
    (void)Release(true);
    // Release needs the type and size of the old datum, so they may only change after it.
    m_type = type;
    m_size = sizeOrDefault > 0 ? sizeOrDefault : type.DataSize();
    // 256 bytes still fit into the buffer; 257 need a block.
    if (m_size > kInlineSize) {
        m_data = DSNewPClr(m_size);
    } else {
        ClearMem(m_buffer, m_size);
        m_data = m_buffer;
    }
    if (m_data && TDContainsBoundedOrFixedData(type) && type.InflateDefData(m_data, kForNewDatum, kClearsFirst))
        (void)Release(true);
}

MgErr TempDatum::Read(const TDR& type, OrNull<LStrHandle> flat, OrNull<const JQContext*> context, uint32_t version)
{
    const auto read = [&](void* datum) {
        return UnFlattenFromLStr(flat, type, datum, context, version, true, GetNonSwappingEndianizer());
    };
    const auto size = uint32_t(LHStrLen(flat));
    const double room = RoomOfDefaultValue(*type.GetTDImpPtr());
    (void)Release(true);
    MgErr err = RoomForData(size).Take(room) ? kNoErr : kMemErr;
    if (!err && RoomForData::IsMuch(room, size))
        err = read(nullptr);  // for a large datum: first checks that the text contains the data
    if (err)
        return err;
    Init(type);
    err = m_data ? read(m_data) : kMemErr;
    if (err)
        (void)Release(true);
    return err;
}

int32_t TempDatum::Release(bool deflate)
{
    if (!m_data)
        return kArgErr;
    // m_data is cleared before the data are released, so a second call finds no datum and returns
    // kArgErr.
    void* const data = std::exchange(m_data, nullptr);
    const int32_t released = deflate ? m_type.DeflateData(data, static_cast<uint8_t*>(data) + m_size, true) : 0;
    if (data != m_buffer)
        DSDisposePtr(data);
    return released;
}
