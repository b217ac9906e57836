// Where binary readers get their bytes from. A buffer keeps its first error, and its position stays
// where it was then. An error that is left at the end goes to the debug stream.
#pragma once
#include "core/Types.h"

// The bytes that a buffer has ready: the short way for single values, which are read by the million.
class BytesAhead {
public:
    bool Has(uint32_t n) const { return n <= Left(); }
    const uint8_t* Next() const { return m_next; }
    const uint8_t* Take(uint32_t n)  // only what it has
    {
        const uint8_t* data = m_next;
        m_next += n;
        return data;
    }

    // Passes over a number of at most 8 bytes if it is there.
    bool Step(uint32_t size)
    {
        const uint8_t* const after = m_next + size;
        if (after > m_end)
            return false;
        m_next = after;
        return true;
    }

protected:
    uint32_t Left() const { return uint32_t(m_end - m_next); }

    const uint8_t* m_next = nullptr;
    const uint8_t* m_end = nullptr;  // one pointer changes for each value, not a count beside it
};

// Has no bytes ahead after an error. When there are too few, GetDataPointer decides.
class InputBuf : public BytesAhead {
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
    MemInputBuf(const MemInputBuf&) = delete;
    MemInputBuf& operator=(const MemInputBuf&) = delete;
    const uint8_t* GetDataPointer(uint32_t n, MgErr& err, uint32_t* actual = nullptr, int32_t peek = 0) override;
    uint32_t GetBytesRead() override { return uint32_t(m_next - m_start); }
    uint32_t GetSize() override { return m_error ? 0 : GetBytesRead() + Left(); }

protected:
    MemInputBuf(const void* data, uint32_t length, const char* name, MgErr error);

private:
    const char* m_name;
    MgErr m_error;
    const uint8_t* m_start;
};
InputBuf* NewMemInputBuf(const void* data, uint32_t length);

// Over the text of a handle, which it takes out of the caller's variable and disposes of at the end.
// A null handle is kArgErr.
class LStrInputBuf : public MemInputBuf {
public:
    explicit LStrInputBuf(LStrHandle* h);
    ~LStrInputBuf() override;

private:
    LStrHandle m_handle;
};
