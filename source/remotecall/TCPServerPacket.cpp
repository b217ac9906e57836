/*
 * Lays out messages in two passes over the same calls. While m_buffer is null, Put only adds up
 * sizes in m_offset; AllocatePacket makes a zeroed buffer of that size and sets the offset back to
 * 0, and the second pass fills it. Flattened types and the sizes of values are kept in lists by
 * the first pass and used up in the same order by the second, so both passes must make the same
 * calls in the same order.
 */
#include "remotecall/TCPServerPacket.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "remotecall/Messages.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/flat/FlatStandardize.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>

MgErr TCPServerPacket::AllocatePacket()
{
    m_size = m_offset;
    // Cleared memory matters: a value that turns out shorter than it was measured leaves zeros
    // behind it, not old contents of the heap.
    m_buffer.Reset(static_cast<uint8_t*>(DSNewPClr(m_size)));
    if (!m_buffer) {
        m_size = 0;
        return kMemErr;
    }
    m_offset = 0;
    return kNoErr;
}

uint8_t* TCPServerPacket::ReleasePacket()
{
    if (m_offset != m_size)
        DBG_REPORT(kDWarnInternal, "TCPServerPacket::ReleasePacket: offset (" << m_offset << ") != size (" << m_size << ")");
    return m_buffer.Detach();
}

template <class Fill> int32_t TCPServerPacket::Put(uint32_t size, Fill fill)
{
    if (m_buffer) {
        // m_offset never exceeds m_size once there is a buffer, so the subtraction can't wrap,
        // whereas m_offset + size could. With a size of 20 and an offset of 16, 8 more bytes are
        // refused and the offset stays 16.
        if (size > m_size - m_offset)
            return -1;
        fill(m_buffer + m_offset);
    }
    m_offset += size;
    return int32_t(size);
}

int32_t TCPServerPacket::PutLong(uint32_t value) { return Put(4, [&](uint8_t* to) { WriteBigEndian<uint32_t>(to, value); }); }
int32_t TCPServerPacket::PutQuad(uint64_t value) { return Put(8, [&](uint8_t* to) { WriteBigEndian<uint64_t>(to, value); }); }
int32_t TCPServerPacket::PutWord(uint16_t value) { return Put(2, [&](uint8_t* to) { WriteBigEndian<uint16_t>(to, value); }); }
int32_t TCPServerPacket::PutPoint(const int16_t coordinates[2]) { return PutWord(coordinates[0]) + PutWord(coordinates[1]); }
int32_t TCPServerPacket::PutJQBounds(const JQBounds& bounds) { return PutLong(bounds.first) + PutLong(bounds.second); }

int32_t TCPServerPacket::PutPStr(OrNull<ConstPStr> text)
{
    return text ? Put(text[0] + 1, [&](uint8_t* to) { MoveBlock(text, to, text[0] + 1); }) : 0;
}

int32_t TCPServerPacket::PutLStrPtr(OrNull<const LStr*> text)
{
    // Null is sent as a length of 0, so the reader still finds a length there. PutPStr, in
    // contrast, writes nothing for null.
    return text ? Put(kLStrHeader + text->cnt, [&](uint8_t* to) { MoveBlock(text, to, kLStrHeader + text->cnt); }) : PutLong(0);
}

int32_t TCPServerPacket::PutLStr(const std::string& textOrNone)
{
    return Put(kLStrHeader + textOrNone.size(), [&](uint8_t* to) {
        WriteBE32(to, textOrNone.size());
        MoveBlock(textOrNone.data(), to + kLStrHeader, textOrNone.size());
    });
}

int32_t TCPServerPacket::PutBytes(std::string_view bytes)
{
    return Put(uint32_t(bytes.size()), [&](uint8_t* to) { MoveBlock(bytes.data(), to, uint32_t(bytes.size())); });
}

int32_t TCPServerPacket::PutPath(const PathRef& path)
{
    // The value of a path is a pointer to a PathRef, so the flattener needs the address of such a
    // pointer.
    const PathRef* const datum = &path;
    return PutFlat("PutPath", &datum, GetPathTD(), gJQAPIVersion);
}

int32_t TCPServerPacket::Align2()
{
    // The offset counts from the start of the message in both passes, so both pad at the same
    // places: 13 becomes 14, and 14 stays.
    return m_offset & 1 ? Put(1, [](uint8_t*) {}) : 0;  // nothing to write, since the buffer is all zeros
}

static std::string FlatTypeAsTDP(const TDR& type)
{
    const AutoDSPtr<int16_t*> flat(TDIterReadWrite::FlattenTD(type, kOldFlatVersion));
    auto* const bytes = reinterpret_cast<uint8_t*>(flat.Get());
    const uint32_t size = FlatTD(flat).Size();
    const bool isGood = size && !TDStandardize(bytes, size, true, kOldFlatVersion);
    return isGood ? std::string(bytes, bytes + size) : std::string();
}

static std::string FlatTypeWithSize(const TDR& type, uint32_t peerVersion)
{
    JQDataOptions options(TypeVersionFor(peerVersion));
    AutoDSHandle<UHandle> flat;
    const MgErr err = FlattenSingleTD(&options, type, flat.Slot(), nullptr);
    // Only want of memory is thrown and stops the message. After another error the type can't be
    // expressed for this peer, and the empty string leaves it out.
    OrThrow(err == kMemErr ? err : kNoErr);
    if (err)
        return {};
    const uint32_t size = DSGetHandleSize(flat);
    // The length doesn't count its own 4 bytes: a type of 20 bytes gives a string of 24 that
    // begins with 20. ReadTypeDescriptorFromFlatTDR expects this form.
    std::string bytes(sizeof size, '\0');
    WriteBE32(reinterpret_cast<uint8_t*>(bytes.data()), size);
    return bytes.append(reinterpret_cast<const char*>(*flat.Get()), size);
}

std::string FlatTypeFor(const TDR& type, uint32_t peerVersion)
{
    return peerVersion > kLastOldTypeDescriptorsVersion ? FlatTypeWithSize(type, peerVersion) : FlatTypeAsTDP(type);
}

int32_t TCPServerPacket::PutTypeDescriptor(const TDR& type, uint32_t peerVersion)
{
    // A type that can't be expressed is kept as an empty string, so that the types after it are
    // still found at their places in the second pass.
    if (!m_buffer)
        return PutBytes(m_flatTypes.emplace_back(FlatTypeFor(type, peerVersion)));
    return m_typesWritten < m_flatTypes.size() ? PutBytes(m_flatTypes[m_typesWritten++]) : 0;
}

int32_t TCPServerPacket::PutData(OrNull<const void*> datum, const TDR& type, uint32_t peerVersion)
{
    return PutFlat("PutData", datum, type, DataVersionFor(peerVersion));
}

int32_t TCPServerPacket::PutFlat(const char* caller, OrNull<const void*> datum, const TDR& type, uint32_t version)
{
    if (!m_buffer)
        return Put(m_flatSizes.emplace_back(FlatSizeTDR(type, datum, int32_t(version))), [](uint8_t*) {});
    const uint32_t size = m_valuesWritten < m_flatSizes.size() ? m_flatSizes[m_valuesWritten++] : 0;
    return Put(size, [&](uint8_t* to) {
        StaticOutputBuf output(to, size);
        JQDataWriter writer(&output, version, GetNonSwappingEndianizer());
        writer.GetDataOptions()->refnums = m_refnums;
        writer.WriteData(type, datum, 1);
        // A difference means that the value was flattened otherwise than it was measured. It is
        // only reported: the offset moves by the measured size all the same, so what follows keeps
        // its place.
        if (const uint32_t written = output.GetBytesWritten(); written != size)
            DBG_REPORT(kDWarnInternal, "TCPServerPacket::" << caller << ": FlattenData (" << written << ") != FlatSize (" << size << ")");
    });
}

MgErr TCPServerParamPacket::SetNParams(uint32_t count)
{
    m_few = {};
    // Up to 8 lengths need no allocation. For 12, m_sizes first covers the 8 in m_few and moves to
    // m_many once that has been filled; if memory runs out it still points to valid storage.
    m_sizes = std::span(m_few).first(std::min<size_t>(count, m_few.size()));
    if (count <= m_few.size())
        return kNoErr;
    return CodeOf([&] {
        m_many.assign(count, 0);
        m_sizes = m_many;
        return kNoErr;
    });
}

void WriteMessageHeader(TCPServerPacket& packet, MgErr err, TSMessage msg, uint32_t uniqueIDRefOrVersion)
{
    packet.PutLong(uint32_t(err));
    packet.PutLong(msg);
    packet.PutLong(uniqueIDRefOrVersion);
    // While measuring, GetSize is 0 and the subtraction wraps, but nothing is stored then. In the
    // second pass this is the number of bytes after the header.
    packet.PutLong(packet.GetSize() - sizeof(TSMessageHeader));
}
