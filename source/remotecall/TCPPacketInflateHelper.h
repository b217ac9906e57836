// Reads the body of a message, never beyond its end: what is missing is read as 0 or null, and reported.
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
    // The caller keeps the body. A size of -1 means all of it.
    TCPPacketInflateHelper(OrNull<const JQContext*> context, OrNull<UHandle> body, int32_t sizeOrAll = -1);
    ~TCPPacketInflateHelper();  // reports unread bytes
    TCPPacketInflateHelper(const TCPPacketInflateHelper&) = delete;
    TCPPacketInflateHelper& operator=(const TCPPacketInflateHelper&) = delete;

    int32_t Left() const { return m_size - m_offset; }  // check a count against it before allocating memory for it
    bool HasFailed() const { return m_failed; }         // true if something was missing or unreadable

    // Sets the object that converts refnums inside data from their sender. Returns the previous one.
    IRefnumExchange* ExchangeRefnums(OrNull<IRefnumExchange*> with) { return std::exchange(m_refnums, with); }

    const JQContext* Context() const { return m_context; }
    std::string_view Ahead() const { return m_body ? std::string_view(reinterpret_cast<const char*>(*m_body) + m_offset, size_t(Left())) : ""; }
    void Skip(uint32_t byteCount) { (void)Take("Skip", byteCount, true); }
    // Copies `size` bytes from `aheadOffset` bytes after the current position, which doesn't move. Returns false if there are fewer.
    bool CopyAhead(void* to, uint32_t aheadOffset, uint32_t size) const;
    void SkipRest() { m_offset = m_size; }  // after the message was refused
    void SkipToEven() { m_offset += m_offset & 1 && Left(); }

    // Without `advance`, the position doesn't move.
    uint32_t ReadLong(bool advance = true);
    uint64_t ReadQuad(bool advance = true);
    uint16_t ReadWord(bool advance = true);
    // The caller owns the results. They are null if the value is missing, if there is no memory, or if a long string is empty.
    uint8_t* ReadPStr(bool advance = true);  // free it with DSDisposePtr
    PathRef* ReadPath(int32_t size, bool advance = true);
    LStrHandle ReadLStrHandle(bool advance = true);

    // Reads a type in the form of the peer's version. *bytes, which may be null, gets its size.
    TDR ReadTypeDescriptor(bool advance, uint32_t peerVersion, OrNull<uint32_t*> bytes);
    // Returns the size of the next type, without moving the position; 0 if none follows, or if it differs from the expected one when
    // compared with compareFlags. flatOrNone is the flattened form of the expected type.
    uint32_t SizeOfTypeLike(const TDR& expected, std::string_view flatOrNone, CmpFlags compareFlags, uint32_t peerVersion);
    TDR ReadTypeDescriptorFromTDP(bool advance, OrNull<uint32_t*> bytes);
    TDR ReadTypeDescriptorFromFlatTDR(bool advance, uint32_t peerVersion, OrNull<uint32_t*> bytes);

    // Reads a value of `size` bytes from `aheadOffset` bytes after the current position into an existing datum. After an error the rest
    // of the body is skipped, and the datum is empty.
    [[nodiscard]] MgErr UnFlattenData(const TDR& type, OrNull<void*> datum, uint32_t peerVersion, int32_t aheadOffset, int32_t size,
                                      OrNull<const JQContext*> context, bool advance = true);
    // Call before making a datum of a type that came with the message. Returns false if a message may not ask for that much memory.
    [[nodiscard]] bool TakeRoomFor(const TDR& type) { return m_room.Take(RoomOfDefaultValue(*type.GetTDImpPtr())); }

private:
    // Returns the next bytes, without copying them. Returns null, and reports it with the name `what`, if there are too few.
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
