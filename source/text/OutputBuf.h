// Where binary writers put their bytes. A buffer keeps its first error, and its position stays where it
// was then. An error that is left at the end goes to the debug stream.
#pragma once
#include "core/Types.h"

class OutputBuf {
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
    StaticOutputBuf(void* block, uint32_t capacity);
    ~StaticOutputBuf() override;
    uint8_t* GetDataPointer(uint32_t n, MgErr& err) override;
    uint32_t GetBytesWritten() override { return m_position; }

private:
    MgErr m_error = kNoErr;
    uint8_t* m_block;
    uint32_t m_capacity;
    uint32_t m_position = 0;
};

// Into a handle that grows.
class HandleOutputBuf : public OutputBuf {
public:
    explicit HandleOutputBuf(uint32_t size);  // room to start with
    ~HandleOutputBuf() override;
    HandleOutputBuf(const HandleOutputBuf&) = delete;
    HandleOutputBuf& operator=(const HandleOutputBuf&) = delete;
    uint8_t* GetDataPointer(uint32_t n, MgErr& err) override;
    uint32_t GetBytesWritten() override { return m_position; }

    // The handle, as large as what was written; null after an error. With release it is the caller's from now on.
    UHandle GetHandle(int32_t release);

private:
    MgErr m_error = kNoErr;
    UHandle m_handle;
    uint32_t m_capacity;
    uint32_t m_position = 0;
};

// Into a long string that grows. Sizes count characters.
class LStrOutputBuf : public OutputBuf {
public:
    explicit LStrOutputBuf(uint32_t capacity);
    // Takes the handle over and writes from the start of its text. Capacity 0: what the handle has;
    // 4096 when it is null.
    LStrOutputBuf(LStrHandle h, uint32_t capacity);
    ~LStrOutputBuf() override;
    LStrOutputBuf(const LStrOutputBuf&) = delete;
    LStrOutputBuf& operator=(const LStrOutputBuf&) = delete;
    uint8_t* GetDataPointer(uint32_t n, MgErr& err) override;
    uint32_t GetBytesWritten() override { return m_position; }
    LStrHandle GetLStrHandle(int32_t release);  // as HandleOutputBuf::GetHandle

private:
    MgErr m_error = kNoErr;
    LStrHandle m_handle;
    uint32_t m_capacity;
    uint32_t m_position = 0;
};
