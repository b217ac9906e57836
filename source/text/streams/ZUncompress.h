// Compressed blocks of program files: the plain data's size in 4 big-endian bytes, then a zlib stream.
//
// Results: kArgErr: nothing to read from or to write to; kCorruptErr: damaged data, or data of another size
// than the block says; kMemErr. A handle that is handed out is the caller's; after an error there is none.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

// A compressed block of a program file: the plain data's size in 4 big-endian bytes, then a zlib stream.
using PackedBlock = UHandle;

class OutputBuf;

[[nodiscard]] MgErr ZUncompressDataChecked(PackedBlock block, UHandle* newHandle);
// Without checkSize, data that end early are filled up with zeros, and data that are too long are kArgErr.
[[nodiscard]] MgErr ZUncompressData(PackedBlock block, UHandle* newHandle, bool checkSize);

// The same for a block in a long string. *out is resized, or made when it is null; an error leaves it as it is.
OUTSIDE_API [[nodiscard]] MgErr ZUncompressLStr(const LStrHandle* filledPackedText, LStrHandle* out);
OUTSIDE_API [[nodiscard]] MgErr ZUncompressLStrNoSizeCheck(const LStrHandle* filledPackedText, LStrHandle* out);

// kArgErr also for a block without data.
[[nodiscard]] MgErr ZDecompressToOutputBuf(PackedBlock block, OutputBuf* buffer);
// block: the same outside of a handle.
[[nodiscard]] MgErr ZDecompressToOutputBuf(const void* block, uint32_t size, OutputBuf* buffer);

// A block's plain data, checked, for whoever reads them once. Small ones need no memory of their own.
class UnpackedBlock {
public:
    UnpackedBlock() = default;
    ~UnpackedBlock();
    UnpackedBlock(const UnpackedBlock&) = delete;
    UnpackedBlock& operator=(const UnpackedBlock&) = delete;

    [[nodiscard]] MgErr Unpack(const void* block, uint32_t size);  // once
    const uint8_t* Data() const { return m_data; }                 // null before that, and after an error
    uint32_t Size() const { return m_size; }

private:
    uint8_t m_room[2048];
    uint8_t* m_data = nullptr;
    uint32_t m_size = 0;
};
