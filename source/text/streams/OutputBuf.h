// Where binary writers put their bytes. A buffer keeps its first error, and its position stays where it
// was then. An error that is left at the end goes to the debug stream.
#pragma once
#include "core/Types.h"
#include "text/streams/BytesAhead.h"

// Has no room ahead after an error. When there is too little, GetDataPointer decides.
class OutputBuf : public RoomAhead {
public:
    virtual ~OutputBuf() = default;
    // Room for n bytes, valid until the next call, or null. The buffer's error goes to err, also for n = 0.
    // Null without an error: the buffer only measures.
    virtual uint8_t* GetDataPointer(uint32_t n, MgErr& err) = 0;
    virtual uint32_t GetBytesWritten() = 0;
};

// Counts bytes and stores none: the first pass, which tells the second one how much room it needs.
class PreflightOutputBuf : public OutputBuf {
public:
    uint8_t* GetDataPointer(uint32_t n, MgErr& err) override;
    uint32_t GetBytesWritten() override { return m_count; }

private:
    uint32_t m_count = 0;
};

// Over a block of the caller, who keeps it. Beyond its end: kCorruptErr.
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

// Into a handle that grows.
class HandleOutputBuf : public OutputBuf {
public:
    explicit HandleOutputBuf(uint32_t capacity);  // room to start with
    ~HandleOutputBuf() override;
    HandleOutputBuf(const HandleOutputBuf&) = delete;
    HandleOutputBuf& operator=(const HandleOutputBuf&) = delete;
    uint8_t* GetDataPointer(uint32_t n, MgErr& err) override;
    uint32_t GetBytesWritten() override { return uint32_t(m_next - m_start); }

    // The handle, just as large as what was written; null after an error. With release it is the caller's
    // from now on, and nothing more can be written.
    UHandle GetHandle(bool release);

protected:
    // Behind a header of the handle. Takes the handle over; null makes a new one.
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

// Into a long string that grows. Sizes count characters.
class LStrOutputBuf : public HandleOutputBuf {
public:
    explicit LStrOutputBuf(uint32_t capacity);
    // Takes the handle over and writes from the start of its text. Capacity 0: what the handle has room for;
    // 4096 when it is null.
    LStrOutputBuf(OrNull<LStrHandle> handleGivenAway, uint32_t capacity);  // capacity 0: what the handle has room for
    LStrHandle GetLStrHandle(bool release);  // as HandleOutputBuf::GetHandle
};
