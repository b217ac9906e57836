// Where binary readers get their bytes from. A buffer keeps its first error, and its position stays
// where it was then. An error that is left at the end goes to the debug stream.
#pragma once
#include "core/Types.h"

class InputBuf {
public:
    // The next n bytes, or null. The buffer's error goes to err, also for n = 0.
    // Without actual, too few bytes are an error (kCorruptErr). With it they are granted as far as they go.
    // With peek the position stays.
    virtual const uint8_t* GetDataPointer(uint32_t n, MgErr& err, uint32_t* actual = nullptr, int32_t peek = 0) = 0;
    virtual uint32_t GetBytesRead() = 0;
    virtual uint32_t GetSize() = 0;  // of everything, read or not; 0 after an error
    virtual ~InputBuf() = default;
};

// Over a block of the caller, who keeps it.
class MemInputBuf : public InputBuf {
public:
    MemInputBuf(const void* data, uint32_t length);
    ~MemInputBuf() override;
    const uint8_t* GetDataPointer(uint32_t n, MgErr& err, uint32_t* actual = nullptr, int32_t peek = 0) override;
    uint32_t GetBytesRead() override { return m_position; }
    uint32_t GetSize() override { return m_error ? 0 : m_size; }

private:
    MgErr m_error = kNoErr;
    const uint8_t* m_data;
    uint32_t m_size;
    uint32_t m_position = 0;
};
InputBuf* NewMemInputBuf(const void* data, uint32_t length);

// Takes the handle out of the caller's variable and disposes of it at the end. A null handle is kArgErr.
class LStrInputBuf : public InputBuf {
public:
    explicit LStrInputBuf(LStrHandle* h);
    ~LStrInputBuf() override;
    LStrInputBuf(const LStrInputBuf&) = delete;
    LStrInputBuf& operator=(const LStrInputBuf&) = delete;
    const uint8_t* GetDataPointer(uint32_t n, MgErr& err, uint32_t* actual = nullptr, int32_t peek = 0) override;
    uint32_t GetBytesRead() override { return m_position; }
    uint32_t GetSize() override;

private:
    LStrHandle m_handle;
    MgErr m_error;
    uint32_t m_position = 0;
};
