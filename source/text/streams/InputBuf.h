// Where binary readers get their bytes from. A buffer keeps its first error, and its position stays
// where it was then. An error that is left at the end goes to the debug stream.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "text/streams/BytesAhead.h"

// Has no bytes ahead after an error. When there are too few, GetDataPointer decides.
class InputBuf : public BytesAhead {
public:
    // The next n bytes, or null. The buffer's error goes to err, also for n = 0.
    // Without actual, too few bytes are an error (kCorruptErr). With it they are granted as far as they go.
    // With peek the position stays.
    virtual const uint8_t* GetDataPointer(uint32_t n, MgErr& err, OrNull<uint32_t*> actual = nullptr, Bool32 peek = 0) = 0;
    virtual uint32_t GetBytesRead() = 0;
    virtual uint32_t GetSize() = 0;  // of everything, read or not; 0 after an error
    virtual ~InputBuf() = default;
};

// Over a block of the caller, who keeps it.
class MemInputBuf : public InputBuf {
public:
    MemInputBuf(OrNull<const void*> dataToKeep, uint32_t length);
    ~MemInputBuf() override;
    MemInputBuf(const MemInputBuf&) = delete;
    MemInputBuf& operator=(const MemInputBuf&) = delete;
    const uint8_t* GetDataPointer(uint32_t n, MgErr& err, OrNull<uint32_t*> actual = nullptr, Bool32 peek = 0) override;
    uint32_t GetBytesRead() override { return uint32_t(m_next - m_start); }
    uint32_t GetSize() override { return m_error ? 0 : GetBytesRead() + Left(); }

protected:
    MemInputBuf(OrNull<const void*> dataToKeep, uint32_t length, const char* nameToKeep, MgErr error);

private:
    const char* m_name;
    MgErr m_error;
    const uint8_t* m_start;
};
OUTSIDE_API InputBuf* NewMemInputBuf(OrNull<const void*> dataToKeep, uint32_t length);

// Over the text of a handle, which it takes out of the caller's variable and disposes of at the end.
// A null handle is kArgErr.
class LStrInputBuf : public MemInputBuf {
public:
    explicit LStrInputBuf(LStrHandle* filledTextGivenAway);
    ~LStrInputBuf() override;

private:
    LStrHandle m_handle;
};
