// Reads the body of a message, and never beyond its end: what isn't there is 0 or null, and reported.
#pragma once
#include "core/Types.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/descriptors/TDR.h"
#include <string_view>
#include <utility>

class IRefnumExchange;
class JQContext;
class PathRef;

class TCPPacketInflateHelper {
public:
    // The body stays the caller's. Size -1: all of it.
    TCPPacketInflateHelper(OrNull<const JQContext*> context, OrNull<UHandle> body, int32_t sizeOrAll = -1);
    ~TCPPacketInflateHelper();  // reports what has been left unread
    TCPPacketInflateHelper(const TCPPacketInflateHelper&) = delete;
    TCPPacketInflateHelper& operator=(const TCPPacketInflateHelper&) = delete;

    int32_t Left() const { return m_size - m_offset; }  // to check a count against before memory is made for it
    bool HasFailed() const { return m_failed; }         // something was missing or could not be read

    IRefnumExchange* ExchangeRefnums(OrNull<IRefnumExchange*> with) { return std::exchange(m_refnums, with); }  // who sent the data. The one before

    const JQContext* Context() const { return m_context; }
    std::string_view Ahead() const { return m_body ? std::string_view(reinterpret_cast<const char*>(*m_body) + m_offset, size_t(Left())) : ""; }
    void Skip(uint32_t byteCount) { (void)Take("Skip", byteCount, true); }
    // Size bytes that begin extra bytes further on; all stay. False: they are not all there.
    bool CopyAhead(void* to, uint32_t aheadOffset, uint32_t size) const;
    void SkipRest() { m_offset = m_size; }  // the message is refused
    void SkipToEven() { m_offset += m_offset & 1 && Left(); }

    // Without advance the same is read again.
    uint32_t ReadLong(bool advance = true);
    uint64_t ReadQuad(bool advance = true);
    uint16_t ReadWord(bool advance = true);
    // What these give is the caller's. Null: there is none, no memory, or, for a long string, it is empty.
    uint8_t* ReadPStr(bool advance = true);  // a block for DSDisposePtr
    PathRef* ReadPath(int32_t size, bool advance = true);
    LStrHandle ReadLStrHandle(bool advance = true);

    // In the form of the peer's version. *bytes: how many it took; may be null.
    TDR ReadTypeDescriptor(bool advance, uint32_t peerVersion, OrNull<uint32_t*> bytes);
    // How long the next type is, which stays; 0: none follows, or one that differs by those flags. Flat: how the expected one travels.
    uint32_t SizeOfTypeLike(const TDR& expected, std::string_view flatOrNone, CmpFlags compareFlags, uint32_t peerVersion);
    TDR ReadTypeDescriptorFromTDP(bool advance, OrNull<uint32_t*> bytes);
    TDR ReadTypeDescriptorFromFlatTDR(bool advance, uint32_t peerVersion, OrNull<uint32_t*> bytes);

    // Size bytes that begin extra bytes further on, into an existing datum. After an error the rest of the body is given up, and
    // the datum holds nothing.
    [[nodiscard]] MgErr UnFlattenData(const TDR& type, OrNull<void*> datum, uint32_t peerVersion, int32_t aheadOffset, int32_t size,
                                      OrNull<const JQContext*> context, bool advance = true);
    // For a datum of a type that came with the message. False: more than such a message may ask for.
    [[nodiscard]] bool TakeRoomFor(const TDR& type) { return m_room.Take(RoomOfDefaultValue(*type.GetTDImpPtr())); }

private:
    // Where they lie; null, reported under that name: they are not all there.
    const uint8_t* Take(const char* what, uint32_t byteCount, bool advance);
    void Fail() { m_failed = true; }

    const JQContext* m_context;
    UHandle m_body;
    int32_t m_offset = 0;
    int32_t m_size = 0;
    RoomForData m_room;
    IRefnumExchange* m_refnums = nullptr;
    bool m_failed = false;
};
