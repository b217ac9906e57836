// Where binary writers put their bytes. After an error, a buffer keeps that error and its position.
// An error that is still there when the buffer is deleted is written to the debug stream.
#pragma once
#include "core/Types.h"
#include "text/streams/BytesAhead.h"

// After an error there is no room ahead. If too little room is ahead, GetDataPointer decides.
class OutputBuf : public RoomAhead {
public:
    virtual ~OutputBuf() = default;
    // Returns room for n bytes, valid until the next call, or null. Stores the buffer's error in
    // err, even for n = 0. If the result is null and err is 0, the buffer only measures.
    virtual uint8_t* GetDataPointer(uint32_t n, MgErr& err) = 0;
    virtual uint32_t GetBytesWritten() = 0;
};

// Counts bytes without storing them. Use it in a first pass to find out how much room the second
// one needs.
class PreflightOutputBuf : public OutputBuf {
public:
    uint8_t* GetDataPointer(uint32_t n, MgErr& err) override;
    uint32_t GetBytesWritten() override { return m_count; }

private:
    uint32_t m_count = 0;
};

// Writes to a block of memory that the caller keeps. Returns kCorruptErr when the block is full.
class StaticOutputBuf : public OutputBuf {
public:
    StaticOutputBuf(void* bufferToKeep, uint32_t capacity);
    ~StaticOutputBuf() override;
    StaticOutputBuf(const StaticOutputBuf&) = delete;
    StaticOutputBuf& operator=(const StaticOutputBuf&) = delete;
    uint8_t* GetDataPointer(uint32_t n, MgErr& err) override;
    uint32_t GetBytesWritten() override { return uint32_t(m_next - m_block); }

private:
    MgErr m_error = kNoErr;
    uint8_t* m_block;
};

// Writes to a handle that grows.
class HandleOutputBuf : public OutputBuf {
public:
    explicit HandleOutputBuf(uint32_t capacity);  // initial capacity
    ~HandleOutputBuf() override;
    HandleOutputBuf(const HandleOutputBuf&) = delete;
    HandleOutputBuf& operator=(const HandleOutputBuf&) = delete;
    uint8_t* GetDataPointer(uint32_t n, MgErr& err) override;
    uint32_t GetBytesWritten() override { return uint32_t(m_next - m_start); }

    // Returns the handle, resized to what was written, or null after an error. If `release` is set,
    // the caller owns the handle from then on, and nothing more can be written.
    UHandle GetHandle(bool release);

protected:
    // Writes behind a header in the handle. Takes over the handle; null creates a new one.
    HandleOutputBuf(OrNull<UHandle> handleGivenAway, uint32_t capacity, uint32_t headerSize, const char* nameToKeep);

private:
    void Resize(uint64_t capacity);
    void MoveToFittingHandle();

    const char* m_name;
    uint32_t m_header;
    MgErr m_error = kNoErr;
    UHandle m_handle;
    uint8_t* m_start = nullptr;
};

// Writes to a long string that grows. Sizes are in characters.
class LStrOutputBuf : public HandleOutputBuf {
public:
    explicit LStrOutputBuf(uint32_t capacity);
    // Takes over the handle and writes from the start of its text. Capacity 0 stands for the
    // handle's present size, or 4096 for a null handle.
    LStrOutputBuf(OrNull<LStrHandle> handleGivenAway, uint32_t capacity);
    LStrHandle GetLStrHandle(bool release);  // see HandleOutputBuf::GetHandle
};
