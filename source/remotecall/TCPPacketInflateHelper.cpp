/*
 * Decodes a message body from a handle that the caller keeps. The readers of numbers, strings,
 * paths and types get their bytes from Take, which checks the bounds and moves m_offset; CopyAhead
 * and UnFlattenData check the bounds themselves. What Take finds missing sets m_failed, which
 * nothing here clears, so a caller can read several values and ask HasFailed once at the end. With
 * `advance` false a reader only looks, which lets a length be read before the whole item is taken.
 */
#include "remotecall/TCPPacketInflateHelper.h"
#include "classes/data/ClassDataProblems.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "data/space/FlatBuffer.h"
#include "files/paths/PathRef.h"
#include "remotecall/Messages.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatStandardize.h"
#include <algorithm>
#include <cstring>
#include <vector>

TCPPacketInflateHelper::TCPPacketInflateHelper(OrNull<const JQContext*> context, OrNull<UHandle> body, int32_t sizeOrAll)
    : m_context(context), m_body(body), m_room(body ? DSGetHandleSize(body) : 0)
{
    // A size beyond the handle is cut to the handle's: with 20 bytes in it, 50 gives 20 and 12
    // gives 12. Without a body m_size stays 0, whatever size was passed.
    if (body)
        m_size = int32_t(sizeOrAll < 0 ? DSGetHandleSize(body) : std::min(uint32_t(sizeOrAll), DSGetHandleSize(body)));
    else if (sizeOrAll < 0)
        DBG_REPORT(kDWarnInternal, "TCPPacketInflateHelper(data) : no data given");
}

TCPPacketInflateHelper::~TCPPacketInflateHelper()
{
    if (m_offset != m_size)
        DBG_REPORT(kDWarnInternal, "~TCPServerParamPacket : didn't read correct amount. offset=" << m_offset << ", size=" << m_size);
}

const uint8_t* TCPPacketInflateHelper::Take(const char* what, uint32_t byteCount, bool advance)
{
    // The count is compared with what is left instead of being added to the offset, so a count
    // near 4294967295 can't wrap round and pass. On failure the position stays where it was.
    if (byteCount > uint32_t(Left())) {
        DBG_REPORT(kDWarnInternal, "TCPPacketInflateHelper::" << what << ": ofst(" << m_offset << ")+" << byteCount << " > size(" << m_size << ")");
        Fail();
        return nullptr;
    }
    // Points into the handle's block, so it is good only until that block moves or is freed. The
    // readers below copy or decode the bytes before they return.
    const uint8_t* const at = m_body ? *m_body + m_offset : nullptr;
    if (advance)
        m_offset += int32_t(byteCount);
    return at;
}

bool TCPPacketInflateHelper::CopyAhead(void* to, uint32_t aheadOffset, uint32_t size) const
{
    // The first test keeps the subtraction in the second from wrapping below 0. With 10 bytes
    // left, an aheadOffset of 8 and a size of 4 pass the first and fail the second, as 4 > 2. Too
    // few bytes are neither reported nor marked as a failure here.
    if (aheadOffset > uint32_t(Left()) || size > Left() - aheadOffset)
        return false;
    std::memcpy(to, *m_body + m_offset + aheadOffset, size);
    return true;
}

uint32_t TCPPacketInflateHelper::ReadLong(bool advance)
{
    const uint8_t* const at = Take("ReadLong", 4, advance);
    // A missing value and a 0 that was sent look the same to the caller; HasFailed tells them
    // apart.
    return at ? ReadBigEndian<uint32_t>(at) : 0;
}

uint64_t TCPPacketInflateHelper::ReadQuad(bool advance)
{
    const uint8_t* const at = Take("ReadQuad", 8, advance);
    return at ? ReadBE64(at) : 0;
}

uint16_t TCPPacketInflateHelper::ReadWord(bool advance)
{
    const uint8_t* const at = Take("ReadWord", 2, advance);
    return at ? uint16_t(ReadBE16(at)) : 0;
}

uint8_t* TCPPacketInflateHelper::ReadPStr(bool advance)
{
    // The length byte is only looked at, then taken together with the text: a length of 5 takes 6
    // bytes. If the text is cut off, the position therefore still stands before the length.
    const uint8_t* const length = Take("ReadPStr", 1, false);
    const uint8_t* const text = length ? Take("ReadPStr", *length + 1, advance) : nullptr;
    auto* const copy = static_cast<uint8_t*>(text ? DSNewPtr(text[0] + 1) : nullptr);
    if (copy)
        MoveBlock(text, copy, text[0] + 1);
    return copy;
}

PathRef* TCPPacketInflateHelper::ReadPath(int32_t size, bool advance)
{
    // A size of 0 or less means that there is no path. That gives null, but isn't a failure.
    const uint8_t* const flat = size > 0 ? Take("ReadPath", uint32_t(size), advance) : nullptr;
    if (!flat)
        return nullptr;
    PathRef* path = nullptr;
    MgErr err;
    // With `advance` the position has already moved by `size`, however many bytes are used here,
    // so what follows the path is read from the right place.
    const uint32_t read = UnflattenDataFromBuffer(flat, uint32_t(size), GetPathTD(), &path, m_context, &err, gJQAPIVersion,
                                                  GetNonSwappingEndianizer(), 0);
    if (read != uint32_t(size)) {
        DBG_REPORT(kDWarnInternal, "TCPPacketInflateHelper::ReadPath: nBytesEaten (" << read << ") != size (" << size << ")");
        m_failed = m_failed || err;
    }
    return path;
}

LStrHandle TCPPacketInflateHelper::ReadLStrHandle(bool advance)
{
    const uint8_t* const length = Take("ReadLStrHandle", kLStrHeader, false);
    const uint32_t count = length ? ReadBE32(length) : 0;
    // The count is checked alone first, because kLStrHeader + count could wrap to a small number
    // that Take would accept. The Take in this branch can't succeed; it is called for its report
    // and for the failure mark.
    if (count > uint32_t(Left())) {  // also refuses negative counts
        (void)Take("ReadLStrHandle", count, false);
        return nullptr;
    }
    const uint8_t* const text = length ? Take("ReadLStrHandle", kLStrHeader + count, advance) : nullptr;
    LStrHandle copy = nullptr;
    // An empty string gives null without a failure, though its header has been taken.
    if (text && count && DSCopyBlockToHandle(&copy, text, kLStrHeader + count))
        Fail();
    return copy;
}

TDR TCPPacketInflateHelper::ReadTypeDescriptor(bool advance, uint32_t peerVersion, OrNull<uint32_t*> bytes)
{
    // Newer peers send a 4-byte length and then the type. Older ones send a record whose first
    // word is its own size.
    return peerVersion > kLastOldTypeDescriptorsVersion ? ReadTypeDescriptorFromFlatTDR(advance, peerVersion, bytes)
                                                        : ReadTypeDescriptorFromTDP(advance, bytes);
}

uint32_t TCPPacketInflateHelper::SizeOfTypeLike(const TDR& expected, std::string_view flatOrNone, CmpFlags compareFlags, uint32_t peerVersion)
{
    // If the next bytes equal the expected type's flattened form, the type needn't be decoded.
    // Other bytes may still mean an equal type under compareFlags, so they are decoded and
    // compared. A body that is null has nothing left, so isThere also keeps *m_body from being
    // used then.
    const bool isThere = !flatOrNone.empty() && flatOrNone.size() <= size_t(Left());
    if (isThere && flatOrNone == std::string_view(reinterpret_cast<const char*>(*m_body) + m_offset, flatOrNone.size()))
        return uint32_t(flatOrNone.size());
    uint32_t size = 0;
    const TDR type = ReadTypeDescriptor(false, peerVersion, &size);
    return type && !type.CmpTD(expected, compareFlags) ? size : 0;
}

TDR TCPPacketInflateHelper::ReadTypeDescriptorFromTDP(bool advance, OrNull<uint32_t*> bytes)
{
    if (bytes)
        *bytes = 0;
    constexpr uint32_t kSmallest = 4;
    const uint8_t* const start = Take("ReadTypeDescriptorFromTDP", kSmallest, false);
    // The size counts the whole record, this word included: 12 means these 2 bytes and 10 more. A
    // size below 4 is refused at isGood.
    const uint32_t size = start ? uint16_t(ReadBE16(start)) : 0;
    const uint8_t* const flat = start ? Take("ReadTypeDescriptorFromTDP", size, advance) : nullptr;
    if (!flat)
        return TDR();
    if (bytes)
        *bytes = size;
    std::vector<uint8_t> record(flat, flat + size);  // a copy, because the packet's owner may read the record again
    const bool isGood = size >= kSmallest && !TDStandardize(record.data(), size, false, kOldFlatVersion);
    const TDR type = isGood ? TDIterReadWrite::UnflattenTD(FlatTD(record.data(), size), m_context, kOldFlatVersion) : TDR();
    m_failed = m_failed || !type;
    return type;
}

TDR TCPPacketInflateHelper::ReadTypeDescriptorFromFlatTDR(bool advance, uint32_t peerVersion, OrNull<uint32_t*> bytes)
{
    if (bytes)
        *bytes = 0;
    const int32_t start = m_offset;
    const uint8_t* const length = Take("ReadTypeDescriptorFromFlatTDR", 4, true);
    const uint32_t size = length ? ReadBE32(length) : 0;
    const uint8_t* const flat = length ? Take("ReadTypeDescriptorFromFlatTDR", size, true) : nullptr;
    // Both calls of Take had to move the position, so that the second began after the length. It
    // is put back before decoding, so an unreadable type leaves it unchanged. A type of 20 bytes
    // at offset 100 gives an end of 124, and *bytes becomes 24.
    const int32_t end = std::exchange(m_offset, start);
    TDR type;
    AutoDSHandle<UHandle> record;
    if (!flat || DSCopyBlockToHandle(record.Slot(), flat, size) ||
        UnFlattenOneType(JQDataOptions(nullptr, m_context, TypeVersionFor(peerVersion)), record, &type, nullptr)) {
        Fail();
        return TDR();
    }
    if (advance)
        m_offset = end;
    if (bytes)
        *bytes = uint32_t(end - start);
    return type;
}

MgErr TCPPacketInflateHelper::UnFlattenData(const TDR& type, OrNull<void*> datum, uint32_t peerVersion, int32_t aheadOffset, int32_t size,
                                            OrNull<const JQContext*> context, bool advance)
{
    if (!m_body)
        return kNoErr;
    if (aheadOffset < 0 || aheadOffset > Left()) {
        DBG_REPORT(kDWarnInternal, "TCPPacketInflateHelper::UnFlattenData: (ofst(" << m_offset << ")+extra(" << aheadOffset << ")) >= size(" << m_size << ")");
        Fail();
        return kFailureErr;
    }
    if (size <= 0)
        return kNoErr;
    // The unflattener is given no more than the body has, even if `size` promises more. The
    // comparison with `size` below then finds the difference.
    const auto there = uint32_t(std::min(size, Left() - aheadOffset));
    constexpr int32_t kAsInFiles = 2;
    MgErr err;
    const uint32_t read = UnflattenDataFromBuffer(*m_body + m_offset + aheadOffset, there, type, datum, context, &err, DataVersionFor(peerVersion),
                                                  GetNonSwappingEndianizer(), kAsInFiles, &m_room, m_refnums);
    // For example, 7 bytes read of a size of 8 are whole. The position moves by 7 then, and the
    // padding byte is left to the caller.
    const bool isWhole = read == uint32_t(size) || read + 1 == uint32_t(size);  // a padding byte may follow an odd number of bytes
    if (!err && isWhole) {
        if (advance)
            m_offset += int32_t(read);
        return kNoErr;
    }
    if (err != kClassDataMismatchErr)
        DBG_REPORT(kDWarnInternal, "TCPPacketInflateHelper::UnFlattenData: flatAmt=" << read << "; expected " << size << "; TypeCode="
                                                                                     << DbgFmtHex(type.GetTypeCode(), "0x%04x"));
    // No error but a wrong length means that a value was made from the wrong bytes. It must not
    // stay in the datum.
    if (!err)
        EmptyDatum(type, datum);
    // Where the next value begins is unknown now, so nothing more is read. This also keeps the
    // destructor from reporting unread bytes.
    m_offset = m_size;
    Fail();
    return err ? err : kFailureErr;
}
