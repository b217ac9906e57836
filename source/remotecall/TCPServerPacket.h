// Builds messages. All is written twice: first without a buffer, which only measures, then into one of just that size.
//     TCPServerPacket packet;
//     const MgErr err = packet.Build([&] { WriteMessageHeader(packet, kNoErr, kTSPingReturn, id); packet.PutLong(5); });
#pragma once
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryWatch.h"
#include "files/paths/PathRef.h"
#include "remotecall/Messages.h"
#include "types/core/descriptors/TDR.h"
#include <array>
#include <span>
#include <string>
#include <vector>

class IRefnumExchange;

struct JQBounds {
    uint32_t first, second;
};

// What puts gives the number of bytes, or -1 where they don't fit; nothing is written then. After the measuring all fits.
class TCPServerPacket {
public:
    TCPServerPacket() = default;
    TCPServerPacket(const TCPServerPacket&) = delete;
    TCPServerPacket& operator=(const TCPServerPacket&) = delete;

    template <class Put> [[nodiscard]] MgErr Build(Put putAll)  // putAll(), twice
    {
        const MemoryWatch memory;  // what wasn't written for want of it would look like a value
        const MgErr err = CodeOf([&] {
            putAll();
            OrThrow(AllocatePacket());
            putAll();
        });
        return err || !memory.WasShort() ? err : kMemErr;
    }
    [[nodiscard]] MgErr AllocatePacket();  // ends the measuring. kMemErr
    uint32_t GetSize() const { return m_size; }  // 0 while it measures
    uint8_t* ReleasePacket();  // the caller disposes of the block, with DSDisposePtr

    int32_t PutLong(uint32_t value);
    int32_t PutQuad(uint64_t value);
    int32_t PutWord(uint16_t value);
    int32_t PutPoint(const int16_t coordinates[2]);
    int32_t PutJQBounds(const JQBounds& bounds);
    int32_t PutPStr(OrNull<ConstPStr> text);   // null takes no bytes at all
    int32_t PutLStrHandle(OrNull<LStrHandle> text) { return PutLStrPtr(text ? *text : nullptr); }
    int32_t PutLStrPtr(OrNull<const LStr*> text);
    int32_t PutLStr(const std::string& textOrNone);
    int32_t PutBytes(std::string_view bytes);
    int32_t PutPath(const PathRef& path);      // its length must travel ahead
    int32_t Align2();
    // The version is that of the peer. A type that its form can't hold takes no bytes.
    int32_t PutTypeDescriptor(const TDR& type, uint32_t peerVersion);
    int32_t PutData(OrNull<const void*> datum, const TDR& type, uint32_t peerVersion);
    void ExchangeRefnums(IRefnumExchange* with) { m_refnums = with; }  // for whom the data are

private:
    template <class Fill> int32_t Put(uint32_t size, Fill fill);  // fill(uint8_t* to)
    int32_t PutFlat(const char* caller, OrNull<const void*> datum, const TDR& type, uint32_t version);

    AutoDSPtr<uint8_t*> m_buffer;
    uint32_t m_offset = 0;
    uint32_t m_size = 0;
    std::vector<std::string> m_flatTypes;  // that have been measured, and are written in the same order
    size_t m_typesWritten = 0;
    IRefnumExchange* m_refnums = nullptr;
};

// Remembers from the measuring how long each parameter is, so that its length can travel ahead of it.
class TCPServerParamPacket : public TCPServerPacket {
public:
    [[nodiscard]] MgErr SetNParams(uint32_t count);  // kMemErr
    void SetParamSize(uint32_t i, int32_t size) { if (i < m_sizes.size()) m_sizes[i] = uint32_t(size); }
    uint32_t GetParamSize(uint32_t i) const { return i < m_sizes.size() ? m_sizes[i] : 0; }

private:
    std::span<uint32_t> m_sizes;
    std::array<uint32_t, 8> m_few{};  // most messages have no more
    std::vector<uint32_t> m_many;
};

// As PutTypeDescriptor puts it. JQExcept: no memory
std::string FlatTypeFor(const TDR& type, uint32_t peerVersion);

// Every message begins with it.
void WriteMessageHeader(TCPServerPacket& packet, MgErr err, TSMessage msg, uint32_t uniqueIDRefOrVersion);
