// Builds messages. Everything is written twice: first without a buffer, to measure the size, then into a buffer of exactly that size.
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

// The Put functions return the number of bytes, or -1 if they don't fit, and then write nothing. After measuring, everything fits.
class TCPServerPacket {
public:
    TCPServerPacket() = default;
    TCPServerPacket(const TCPServerPacket&) = delete;
    TCPServerPacket& operator=(const TCPServerPacket&) = delete;

    template <class Put> [[nodiscard]] MgErr Build(Put putAll)  // putAll() is called twice
    {
        const MemoryWatch memory;  // a value left out for want of memory would be read as another one
        const MgErr err = CodeOf([&] {
            putAll();
            OrThrow(AllocatePacket());
            putAll();
        });
        return err || !memory.WasShort() ? err : kMemErr;
    }
    [[nodiscard]] MgErr AllocatePacket();  // ends the measuring. Returns kMemErr
    uint32_t GetSize() const { return m_size; }  // 0 while measuring
    uint8_t* ReleasePacket();  // the caller frees the block with DSDisposePtr

    int32_t PutLong(uint32_t value);
    int32_t PutQuad(uint64_t value);
    int32_t PutWord(uint16_t value);
    int32_t PutPoint(const int16_t coordinates[2]);
    int32_t PutJQBounds(const JQBounds& bounds);
    int32_t PutPStr(OrNull<ConstPStr> text);   // null writes nothing
    int32_t PutLStrHandle(OrNull<LStrHandle> text) { return PutLStrPtr(text ? *text : nullptr); }
    int32_t PutLStrPtr(OrNull<const LStr*> text);
    int32_t PutLStr(const std::string& textOrNone);
    int32_t PutBytes(std::string_view bytes);
    int32_t PutPath(const PathRef& path);      // write its length before it
    int32_t Align2();
    // peerVersion is the version of the peer. Nothing is written for a type that can't be expressed in it.
    int32_t PutTypeDescriptor(const TDR& type, uint32_t peerVersion);
    int32_t PutData(OrNull<const void*> datum, const TDR& type, uint32_t peerVersion);
    void ExchangeRefnums(IRefnumExchange* with) { m_refnums = with; }  // converts refnums inside data for the receiver

private:
    template <class Fill> int32_t Put(uint32_t size, Fill fill);  // fill(uint8_t* to)
    int32_t PutFlat(const char* caller, OrNull<const void*> datum, const TDR& type, uint32_t version);

    AutoDSPtr<uint8_t*> m_buffer;
    uint32_t m_offset = 0;
    uint32_t m_size = 0;
    std::vector<std::string> m_flatTypes;  // flattened while measuring, and written in the same order
    size_t m_typesWritten = 0;
    std::vector<uint32_t> m_flatSizes;  // of the values, measured in the same order: measuring takes as long as writing
    size_t m_valuesWritten = 0;
    IRefnumExchange* m_refnums = nullptr;
};

// Remembers the length of each parameter while measuring, so that the length can be written before the parameter.
class TCPServerParamPacket : public TCPServerPacket {
public:
    [[nodiscard]] MgErr SetNParams(uint32_t count);  // returns kMemErr
    void SetParamSize(uint32_t i, int32_t size) { if (i < m_sizes.size()) m_sizes[i] = uint32_t(size); }
    uint32_t GetParamSize(uint32_t i) const { return i < m_sizes.size() ? m_sizes[i] : 0; }

private:
    std::span<uint32_t> m_sizes;
    std::array<uint32_t, 8> m_few{};  // enough for most messages
    std::vector<uint32_t> m_many;
};

// Returns what PutTypeDescriptor writes. Throws JQExcept if there is no memory.
std::string FlatTypeFor(const TDR& type, uint32_t peerVersion);

// Writes the header, with which every message begins.
void WriteMessageHeader(TCPServerPacket& packet, MgErr err, TSMessage msg, uint32_t uniqueIDRefOrVersion);
