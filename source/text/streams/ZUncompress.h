// Compressed blocks of program files: the size of the plain data in 4 big-endian bytes, then a zlib
// stream.
//
// The functions return kArgErr for a null input or output, kCorruptErr if the data are damaged or
// don't have the size that the block states, and kMemErr. The caller owns a handle that it
// receives; after an error there is none.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

class OutputBuf;

[[nodiscard]] MgErr ZUncompressDataChecked(UHandle block, UHandle* newHandle);
// If checkSize is false, data that are too short are filled up with zeros, and data that are too
// long give kArgErr.
[[nodiscard]] MgErr ZUncompressData(UHandle block, UHandle* newHandle, bool checkSize);

// Unpack a block that is stored in a long string. *out is resized, or created if it is null; an
// error leaves it unchanged.
CPP_API [[nodiscard]] MgErr ZUncompressLStr(const LStrHandle* filledPackedText, LStrHandle* out);
CPP_API [[nodiscard]] MgErr ZUncompressLStrNoSizeCheck(const LStrHandle* filledPackedText, LStrHandle* out);

// Also returns kArgErr for a block without data.
[[nodiscard]] MgErr ZDecompressToOutputBuf(UHandle block, OutputBuf* buffer);
// Unpacks a block that isn't stored in a handle. Also returns kArgErr for a block without data.
[[nodiscard]] MgErr ZDecompressToOutputBuf(const void* block, uint32_t size, OutputBuf* buffer);

// Unpacks and checks a block for code that reads its data only once. Small blocks need no memory of
// their own.
class UnpackedBlock {
public:
    UnpackedBlock() = default;
    ~UnpackedBlock();
    UnpackedBlock(const UnpackedBlock&) = delete;
    UnpackedBlock& operator=(const UnpackedBlock&) = delete;

    [[nodiscard]] MgErr Unpack(const void* block, uint32_t size);  // call only once
    const uint8_t* Data() const { return m_data; }                 // null before Unpack, and after an error
    uint32_t Size() const { return m_size; }

private:
    uint8_t m_room[2048];
    uint8_t* m_data = nullptr;
    uint32_t m_size = 0;
};
